/*
 * Runs the curl client against a local Python server that has one port for http and another for
 * https. The server process and its folder are shared by the suite, while each test builds its own
 * client, so headers, timeouts and other settings do not carry over. Synchronous calls return
 * their result and leave name, state, response text and reason to be read from the client.
 * Asynchronous ones report through signals, which need a running event loop.
 */
#include <memory>
#include <thread>

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "base/IKWCurlManager.h"
#include "base/IKWGlobalManager.h"

class HttpClient : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        folder = new QTemporaryDir;
        server = new QProcess;
        server->start("python3",
            { qEnvironmentVariable("KW_SOURCE") + "/tests/reader/http_server.py", folder->path() });
        // The server's first line carries its ports, so the loop goes on until a whole line is
        // there; 20 seconds of silence fail the setup. The first number is the http port, the
        // second the https one.
        while (!server->canReadLine())
            ASSERT_TRUE(server->waitForReadyRead(20000)) << server->readAllStandardError().constData();
        const QList<QByteArray> ports = server->readLine().trimmed().split(' ');
        http = "http://127.0.0.1:" + ports[0].toStdString();
        https = "https://127.0.0.1:" + ports[1].toStdString();
    }
    static void TearDownTestSuite()
    {
        // The input is closed first and the exit awaited, because deleting a QProcess that still
        // runs kills the process.
        server->closeWriteChannel();
        server->waitForFinished();
        delete server;
        delete folder;
    }

    // Body of a download to memory; "failed" without one.
    QByteArray get(const std::string &url)
    {
        // With false the call blocks and hands over a buffer that the caller owns, or null after a
        // failure.
        const std::unique_ptr<QBuffer> buffer(client->downloadToMemory(url, false));
        return buffer ? buffer->data() : QByteArray("failed");
    }

    static QTemporaryDir *folder;
    static QProcess *server;
    static std::string http, https;
    std::unique_ptr<IKWCurlManager> client{ kwGlobal()->newCurlManager(nullptr) };
};

QTemporaryDir *HttpClient::folder;
QProcess *HttpClient::server;
std::string HttpClient::http, HttpClient::https;

TEST_F(HttpClient, downloadsAndTellsTheFileName)
{
    EXPECT_EQ(get(http + "/named"), "text");
    EXPECT_STREQ(client->downloadFileName(), "合同.ofd") << "a name is no path";
    EXPECT_EQ(get(http + "/gbk"), "text");
    EXPECT_STREQ(client->downloadFileName(), "合同.ofd");
    EXPECT_EQ(get(http + "/as-mail"), "text");
    EXPECT_STREQ(client->downloadFileName(), "合同 1.ofd");
    EXPECT_EQ(get(http + "/percent"), "text");
    EXPECT_STREQ(client->downloadFileName(), "增长100%合同.ofd");
    EXPECT_EQ(get(http + "/packed"), "text");
    EXPECT_EQ(get(http + "/moved").size(), 8000);
    EXPECT_STREQ(client->downloadFileName(), "file.pdf");
    EXPECT_EQ(get(http + "/年度 报告.pdf?of=李 雷").size(), 8000) << "addresses come as people write them";
    EXPECT_STREQ(client->downloadFileName(), "年度 报告.pdf");
    EXPECT_EQ(client->state(), 3);

    client->addHeader("X-One", "1");
    // The line break inside this value would begin a third header on the wire. The answer expected
    // has the first header's value and None beside it.
    client->addHeader("X-Two", "2\r\nX-Three: 3");
    EXPECT_EQ(get(http + "/headers"), "1|None");
    EXPECT_EQ(get(http + "/headers"), "None|None") << "headers belong to one request";
    client->addHeader("X-One", "1");
    EXPECT_EQ(get(http + "/elsewhere"), "None|None") << "and to the host that was asked";
}

TEST_F(HttpClient, failuresAreFailures)
{
    client->setProperty("timeoutMs", 500);
    const QString path = folder->filePath("download");
    // The target exists beforehand with known content, so that the last check can tell whether one
    // of the eight failed downloads to it touched the file.
    QFile old(path);
    old.open(QIODevice::WriteOnly);
    old.write("old");
    old.close();
    const std::string addresses[] = { http + "/half", http + "/missing", http + "/loop", http + "/slow",
        http + "/file-scheme", https + "/file", "file:///etc/passwd", "http://127.0.0.1:1/refused" };
    for (const std::string &url : addresses) {
        // A spy for each address starts counting at zero: get() and downloadToFile() fail once
        // each, which makes 2. With the 500 ms limit set above, both together must stay under 3
        // seconds, even for /slow.
        QSignalSpy failed(client.get(), &IKWCurlManager::RequestError);
        QElapsedTimer timer;
        timer.start();
        EXPECT_EQ(get(url), "failed") << url;
        EXPECT_NE(client->downloadToFile(url, path.toStdString(), false), 0) << url;
        EXPECT_EQ(failed.size(), 2) << url;
        EXPECT_EQ(client->state(), 2) << url;
        EXPECT_LT(timer.elapsed(), 3000) << url;
    }
    ASSERT_TRUE(old.open(QIODevice::ReadOnly));
    EXPECT_EQ(old.readAll(), "old") << "a broken download leaves the file alone";
}

TEST_F(HttpClient, failuresNameTheirCause)
{
    const std::pair<std::string, const char *> causes[] = { { https + "/file", "证书" },
        { http + "/missing", "没有这个文件" }, { "http://no-such-host.invalid/a", "找不到这个服务器" },
        { "http://127.0.0.1:1/refused", "无法连接" } };
    for (const auto &[url, cause] : causes) {
        EXPECT_EQ(get(url), "failed") << url;
        const QString reason = client->property("reason").toString();
        EXPECT_TRUE(reason.contains(cause)) << url << ": " << qPrintable(reason);
    }
}

TEST_F(HttpClient, uploadsAndPosts)
{
    // The length is passed beside the data, so the zero byte in the middle does not end it: the
    // server counts 3 bytes.
    EXPECT_EQ(client->uploadData(http + "/upload", "报告.pdf", "a\0b", 3, false), 0);
    EXPECT_STREQ(client->responseText(), "file 报告.pdf 3");
    EXPECT_EQ(client->uploadData(http + "/moved", "b.pdf", "abcd", 4, false), 0);
    EXPECT_STREQ(client->responseText(), "file b.pdf 4") << "a moved address still gets the file";
    EXPECT_EQ(client->uploadData(http + "/taken", "b.pdf", "abcd", 4, false), 0);
    EXPECT_STREQ(client->responseText(), "text") << "what the server says of it, by a plain question";
    EXPECT_NE(client->uploadData(http + "/elsewhere", "b.pdf", "abcd", 4, false), 0)
        << "another host gets none";
    for (const char *login : { "/session-over", "/asks" }) {
        EXPECT_NE(client->uploadData(http + login, "b.pdf", "abcd", 4, false), 0) << login;
        EXPECT_EQ(client->property("reason").toString(), "可能需要先登录");
    }
    EXPECT_NE(client->uploadFile("/no/such/file", http + "/upload", "", false), 0);

    client->addHeader("Content-Type", "application/json");
    EXPECT_EQ(client->post(http + "/post", "{\"a\":\"中\"}", false), 0);
    EXPECT_STREQ(client->responseText(), "application/json {\"a\":\"中\"}");
}

// What a server answers tells whether it has the file, and it gets none twice.
TEST_F(HttpClient, uploadsNeedAReceipt)
{
    const char *login = "可能需要先登录";
    const std::pair<std::string, const char *> cases[] = { { "/shows-itself", "" }, { "/list", "" },
        { "/fine", "" }, { "/asks-again", "服务器的地址不断跳转" },
        { "/leads-nowhere", "服务器出现错误（302）" }, { "/scan", login }, { "/script", login },
        { "/expired", login }, { "/full", "服务器没有接受文件" } };
    get(http + "/posts");
    for (const auto &[path, reason] : cases) {
        // An empty reason marks an upload that must succeed. For /full the text is not empty, so
        // !*reason is false and uploadData() must return something other than 0.
        EXPECT_EQ(client->uploadData(http + path, "a.pdf", "abcd", 4, false) == 0, !*reason) << path;
        EXPECT_EQ(client->property("reason").toString(), reason) << path;
        // The answer holds what was posted since the last look, so a repeated upload would show up
        // here as a second path. The read before the loop discards what earlier tests sent to the
        // shared server.
        EXPECT_EQ(get(http + "/posts").toStdString(), path);
    }
}

// The caller's thread does something else, and whoever waits may stop it.
TEST_F(HttpClient, waitsAsItsCallerLikes)
{
    QStringList said;
    bool stops = false;
    client->setWorkRunner([&](const QString &text, const std::function<void()> &work, KWProgress *progress) {
        said += text;
        // The runner is handed the blocking work and decides where it runs. giveUp() comes from
        // the waiting thread while the worker may still be busy, and the join is needed because
        // destroying a joinable std::thread ends the program.
        std::thread worker(work);
        if (stops)
            progress->giveUp();
        worker.join();
    });
    EXPECT_EQ(client->uploadData(http + "/thinking", "a.pdf", "abcd", 4, false), 0);
    EXPECT_STREQ(client->responseText(), "taken");
    stops = true;
    EXPECT_NE(client->uploadData(http + "/thinking", "a.pdf", "abcd", 4, false), 0);
    EXPECT_EQ(said, QStringList({ "正在上传，请稍候", "正在上传，请稍候" }));
}

TEST_F(HttpClient, handsOutADownloadInPieces)
{
    QByteArray whole;
    std::string name;
    // The name is read at the first piece, so it must be known before the body is delivered; after
    // the redirect from /moved it is that of the final address.
    QObject::connect(client.get(), &IKWCurlManager::DataArrived, [&](const QByteArray &piece) {
        if (whole.isEmpty())
            name = client->downloadFileName();
        whole += piece;
    });
    QSignalSpy succeeded(client.get(), &IKWCurlManager::RequestSuccess);
    client->downloadToMemory(http + "/moved", true);
    ASSERT_TRUE(succeeded.wait(10000));
    EXPECT_EQ(whole.size(), 8000);
    EXPECT_EQ(name, "file.pdf");

    EXPECT_EQ(client->memoryBuffer()->size(), 8000);
    whole.clear();
    client->setProperty("piecesOnly", true);
    client->downloadToMemory(http + "/file", true);
    ASSERT_TRUE(succeeded.wait(10000));
    EXPECT_EQ(whole.size(), 8000);
    EXPECT_EQ(client->memoryBuffer()->size(), 0) << "a large document is not kept twice";

    // piecesOnly is still on here, and no piece may arrive for a request that ends in an error.
    whole.clear();
    QSignalSpy failed(client.get(), &IKWCurlManager::RequestError);
    client->downloadToMemory(http + "/missing", true);
    ASSERT_TRUE(failed.wait(10000));
    EXPECT_EQ(whole, "") << "the page of an error is no document";
}

TEST_F(HttpClient, asynchronousRequestsReportInTheClientsThread)
{
    QSignalSpy done(client.get(), &IKWCurlManager::RequestSuccess),
        progress(client.get(), &IKWCurlManager::Progress);
    // An asynchronous call returns null at once; the data is found in memoryBuffer() after
    // RequestSuccess.
    EXPECT_EQ(client->downloadToMemory(http + "/file", true), nullptr);
    EXPECT_EQ(client->state(), 1);
    ASSERT_TRUE(done.wait(5000));
    ASSERT_NE(client->memoryBuffer(), nullptr);
    EXPECT_EQ(client->memoryBuffer()->readAll().size(), 8000);
    EXPECT_EQ(progress.last().value(0).toInt(), 100);

    client->downloadToMemory(http + "/slow", true);
    QElapsedTimer timer;
    timer.start();
    // Destroying the client has to abandon the request under way instead of sitting out the
    // answer.
    client.reset();
    EXPECT_LT(timer.elapsed(), 2000) << "a client that goes does not wait for its server";
}
