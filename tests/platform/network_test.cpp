// The network plug-in against a server with good and bad answers.
#include <gtest/gtest.h>

#include <QDir>
#include <QLibrary>
#include <QProcess>
#include <QTemporaryDir>

#include "base/platform/ILocalHostNetPlugin.h"

// Loads the plug-in through its exported GetPlugin and starts a web server anew for each test,
// which is killed afterwards.
class NetworkPlugin : public testing::Test {
protected:
    QProcess server;
    QByteArray address;
    ILocalHostNetPlugin *plugin = nullptr;

    void SetUp() override
    {
        // The QLibrary is a temporary, but its destructor does not unload the library, so the
        // function stays callable.
        const auto getPlugin = reinterpret_cast<IPlugin *(*)(const char *)>(
            QLibrary(qEnvironmentVariable("KW_INST") + "/bin/UtilityPlugin").resolve("GetPlugin"));
        ASSERT_TRUE(getPlugin);
        EXPECT_EQ(getPlugin("ISealSignPlugin"), nullptr);
        plugin = static_cast<ILocalHostNetPlugin *>(getPlugin("ILocalHostNetPlugin"));
        server.start("python3", { qEnvironmentVariable("KW_SOURCE") + "/tests/platform/webserver.py" });
        ASSERT_TRUE(server.waitForReadyRead());
        // The first line the server prints is its port, so no fixed port has to be free.
        address = "http://127.0.0.1:" + server.readLine().trimmed();
        // A request that went through this proxy would end at port 1 and fail the tests.
        qputenv("http_proxy", "http://127.0.0.1:1"); // nobody asks it about this machine
    }
    void TearDown() override
    {
        server.kill();
        server.waitForFinished();
    }
    QByteArray post(const QByteArray &path, const QByteArray &body, int *status)
    {
        const HttpReply *reply = plugin->request((address + path).constData(), "POST",
            reinterpret_cast<const uchar *>(body.constData()), body.size(),
            "Content-Type: application/json\r\nAccept: application/json\r\n");
        *status = reply->status;
        // Taken with its length, so that a zero byte does not end the body.
        return QByteArray(reinterpret_cast<const char *>(reply->body), reply->length);
    }
};

TEST_F(NetworkPlugin, exchangesBytes)
{
    int status = 0;
    // The lengths are given because the body holds a zero byte: 22 characters of text and the 2
    // bytes sent make 24.
    EXPECT_EQ(
        post("/echo", QByteArray("\0\xff", 2), &status), QByteArray("POST application/json \0\xff", 24));
    EXPECT_EQ(status, 200);
    EXPECT_EQ(post("/none", "", &status), "none");
    EXPECT_EQ(status, 404);
    // An answer that cannot be used gives status 0 and an empty body, whereas a 404 above keeps
    // both its status and its text.
    for (const char *path : { "/cut", "/round", "/away" }) {
        EXPECT_EQ(post(path, "", &status), "") << path;
        EXPECT_EQ(status, 0) << path;
    }
}

TEST_F(NetworkPlugin, downloadsWholeFilesOnly)
{
    const QTemporaryDir folder;
    const QByteArray path = (folder.path() + "/安装包").toUtf8();
    QFile file(QString::fromUtf8(path));
    // All downloads go to the same path, so each failure below could harm the 500000 bytes that
    // the first one brought.
    const auto download = [&](const char *from) {
        return plugin->downloadToFile(
            (address + from).constData(), "GET", nullptr, 0, nullptr, path.constData());
    };
    EXPECT_EQ(download("/moved"), 200);
    EXPECT_EQ(plugin->downloadProgress(), 100);
    EXPECT_EQ(file.size(), 500000);
    EXPECT_EQ(download("/cut"), DownloadBrokenOff);
    EXPECT_EQ(download("/endless"), DownloadTooLarge);
    EXPECT_EQ(download("/none"), 404);
    EXPECT_EQ(file.size(), 500000) << "the old file stays";
    EXPECT_EQ(QDir(folder.path()).count(), 3u) << "nothing half done stays"; // with "." and ".."
}
