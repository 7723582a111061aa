// The updater against a server of its own, with packages that are signed well and badly.
#include <memory>

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QLabel>
#include <QProcess>
#include <QPushButton>
#include <QTemporaryDir>
#include <QtTest>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"
#include "programs/common/ServiceCertificate.h"
#include "programs/yPlatformUpdate/MainWindow.h"
#include "programs/yPlatformUpdate/UpdateManager.h"

// A file that cannot be opened reads as empty, so a test can poll for one that a package has yet
// to write.
static QByteArray contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// The server gets these bytes in hex on its command line, the updater in its settings, so both
// work with the same key.
static const QByteArray requestKey = "0123456789abcdef";

// Runs the server as a child process for as long as the object lives. The folder is declared
// first: it exists before the process starts and is removed after the destructor has ended it.
struct UpdateServer {
    const QTemporaryDir folder;
    QProcess process;
    QString address;

    UpdateServer()
    {
        process.start("python3",
            { qEnvironmentVariable("KW_SOURCE") + "/tests/programs/updateserver.py", folder.path(),
                QString::fromLatin1(requestKey.toHex()), UpdateManager::runningSystem()[1],
                UpdateManager::runningSystem()[2] });
        // The first line that the server prints is its port. Waiting for it means that the address
        // is complete once the constructor returns.
        process.waitForReadyRead();
        address = "http://127.0.0.1:" + process.readLine().trimmed() + '/';
    }
    ~UpdateServer()
    {
        process.kill();
        process.waitForFinished();
    }
};

// Shares one server among the tests and gives each of them fresh certificates and settings. A test
// puts a package into the server's folder and writes the server's address, ending in a mood or the
// package's name, into the user's settings, from where the updater takes it.
class UpdateProgram : public testing::Test {
protected:
    static std::unique_ptr<UpdateServer> server; // starting one takes longer than any test
    // gtest builds the fixture after SetUpTestSuite, so the server exists when these references
    // are bound.
    const QTemporaryDir &folder = server->folder;
    const QString &address = server->address;
    UpdateSettings settings;

    static void SetUpTestSuite() { server = std::make_unique<UpdateServer>(); }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override
    {
        newCertificate("signer");
        // This certificate is not among settings.signers, so what it signs must be refused.
        newCertificate("stranger");
        settings.requestKey = requestKey;
        settings.signers = contentOf(folder.filePath("signer.pem"));
    }
    void openssl(const QString &arguments)
    {
        QProcess program;
        program.setWorkingDirectory(folder.path());
        // The arguments are split at blanks, so none of them may contain one.
        program.start("openssl", arguments.split(' '));
        ASSERT_TRUE(program.waitForFinished() && program.exitCode() == 0)
            << program.readAllStandardError().data();
    }
    void newCertificate(const QString &name)
    {
        openssl(QString("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=%1 "
                        "-keyout %1.key -out %1.pem")
                    .arg(name));
    }
    void newPackage(const QString &name, const QByteArray &script, const QString &signer = "signer",
        const QByteArray &version = "99.0.0.1", const QByteArray &system = here())
    {
        const QByteArray package = "#!/bin/sh\n" + script + '\n';
        ASSERT_TRUE(replaceFile(folder.filePath(name), package));
        // What gets signed is this short text and not the package: the hash ties the package to
        // it, the other lines tie it to a version and a system. The signature file encloses the
        // text, so it can be read from there.
        ASSERT_TRUE(replaceFile(folder.filePath("release"),
            "version " + version + "\nsystem " + system + "\nsha256 "
                + QCryptographicHash::hash(package, QCryptographicHash::Sha256).toHex() + '\n'));
        if (!signer.isEmpty())
            openssl(QString("cms -sign -binary -nodetach -outform DER -in release -signer %2.pem -inkey "
                            "%2.key -out %1.p7s")
                        .arg(name, signer));
    }
    static QByteArray here() { return UpdateManager::runningSystem().join(' ').toLatin1(); }
    void serverFeels(const QString &mood) // names the package that it offers, too
    {
        KWXmlConfig(userCfgFile("yMarkMainCfg.dll"))
            .setValue("Global", "Server", (address + mood).toStdString());
    }
    static QString textsOf(const QWidget &window)
    {
        QStringList texts;
        // Labels count even when hidden, as long as they have a text, while buttons count when
        // visible. Labels come first, so startsWith() looks at the messages and endsWith() at the
        // last button.
        for (const QLabel *label : window.findChildren<QLabel *>())
            texts << label->text();
        for (const QPushButton *button : window.findChildren<QPushButton *>()) {
            if (button->isVisible())
                texts << button->text();
        }
        texts.removeAll(QString());
        return texts.join('|');
    }
    static void press(const QWidget &window, const QString &text)
    {
        for (QPushButton *button : window.findChildren<QPushButton *>()) {
            if (button->text() == text && button->isVisible())
                QTest::mouseClick(button, Qt::LeftButton);
        }
    }
};

std::unique_ptr<UpdateServer> UpdateProgram::server;

TEST_F(UpdateProgram, tellsWhatTheServerSays)
{
    const QString version = UpdateManager::readConfig("Global", "Version");
    const struct {
        const char *mood;
        QString texts;
    } cases[] = {
        { "newer", "检测到新版本|最新版本号：99.0.0.1|暂不更新|立即更新" },
        { "same", "当前已是最新版本|版本号：" + version + "|关闭" },
        { "nothing", "当前已是最新版本|版本号：" + version + "|关闭" },
        { "short", "检测失败\n更新服务器的答复无法识别|版本号：" + version + "|关闭" },
        { "broken", "检测失败\n更新服务器的答复无法识别|版本号：" + version + "|关闭" },
        { "proxy", "检测失败\n更新服务器的答复无法识别|版本号：" + version + "|关闭" },
        { "gone", "检测失败\n无法连接更新服务器|版本号：" + version + "|关闭" },
    };
    // One window goes through all cases, so each check must replace the texts of the one before
    // and read the server's address anew.
    Updater::MainWindow window(settings);
    window.show();
    for (const auto &row : cases) {
        serverFeels(row.mood);
        window.handleMessage("/UPDATE ");
        // The check goes on after handleMessage() has returned: first comes the waiting text, and
        // the result follows through the event loop.
        EXPECT_EQ(textsOf(window), "正在检测版本...");
        EXPECT_TRUE(QTest::qWaitFor([&] { return textsOf(window) == row.texts; }))
            << row.mood << ": " << qUtf8Printable(textsOf(window));
    }
}

TEST_F(UpdateProgram, runsOnlyWhatItsSignersSigned)
{
    newPackage("good", "touch ran; exit 0");
    newPackage("failing", "touch ran; exit 3");
    newPackage("lacking", "touch ran; echo 缺少运行库 >&2; exit 1");
    newPackage("unsigned", "touch ran", "");
    newPackage("foreign", "touch ran", "stranger");
    newPackage("changed", "touch ran");
    // The signed text still holds the hash of the content before this change.
    ASSERT_TRUE(replaceFile(folder.filePath("changed"), "#!/bin/sh\ntouch ran; exit 0\n"));
    newPackage("cut", "touch ran");
    // Signed properly, but for another version than the one offered; "elsewhere" below does the
    // same with the system.
    newPackage("another", "touch ran", "signer", "98.0.0.0");
    newPackage("old", "touch ran", "signer", "0.0.0.1");
    newPackage("elsewhere", "touch ran", "signer", "99.0.0.1", "windows x86 32");
    const char *const notMeant = "升级失败\n安装包与所提示的版本或本机系统不符，已拒绝运行";
    // An empty text stands for success, after which the window closes by itself. "lacking" expects
    // what its script wrote to stderr below the heading. "runs" tells whether the script was
    // started at all, which a failing one is and a refused one must not be.
    const struct {
        const char *package, *text;
        bool runs;
    } cases[] = {
        { "good", "", true },
        { "failing", "安装失败...", true },
        { "lacking", "安装失败...\n缺少运行库", true },
        { "unsigned", "升级失败\n安装包没有签名，已拒绝运行", false },
        { "foreign", "升级失败\n安装包的签名无效或来自未知的签名者，已拒绝运行", false },
        { "changed", "升级失败\n安装包的签名无效或来自未知的签名者，已拒绝运行", false },
        { "another", notMeant, false },
        { "elsewhere", notMeant, false },
        { "cut", "升级失败\n与更新服务器的连接中断，请检查网络后重试", false },
        { "missing", "升级失败\n更新服务器上没有安装包", false },
    };
    const QString before = QDir::currentPath();
    QDir::setCurrent(folder.path()); // the packages leave their mark here
    for (const auto &row : cases) {
        serverFeels(row.package);
        Updater::MainWindow window(settings);
        window.show();
        window.handleTimeout();
        EXPECT_TRUE(QTest::qWaitFor([&] { return textsOf(window).contains("立即更新"); })) << row.package;
        press(window, "立即更新");
        EXPECT_TRUE(textsOf(window).startsWith("正在进行升级..."));
        // An update ends in one of two ways: the window has gone, or it offers the button to close
        // it.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !window.isVisible() || textsOf(window).endsWith("关闭"); }));
        EXPECT_EQ(window.isVisible(), *row.text != 0) << row.package;
        EXPECT_TRUE(textsOf(window).startsWith(row.text))
            << row.package << ": " << qUtf8Printable(textsOf(window));
        // remove() succeeds if the file was there, so this one call checks the mark and clears it
        // for the next row.
        EXPECT_EQ(QFile::remove("ran"), row.runs) << row.package;
    }
    serverFeels("old");
    UpdateManager manager(settings, nullptr);
    EXPECT_FALSE(manager.checkVersion(false));
    // doUpdate() has to refuse on its own, even when called against the result of checkVersion().
    EXPECT_FALSE(manager.doUpdate());
    EXPECT_FALSE(QFile::exists("ran"));
    QDir::setCurrent(before);
}

TEST_F(UpdateProgram, installsOnceAtATime)
{
    // Each run adds one line break, and the sleep keeps the first run busy while the second window
    // tries. A single line break at the end proves a single run.
    newPackage("good", "echo >> ran; sleep 3");
    serverFeels("good");
    const QString before = QDir::currentPath();
    QDir::setCurrent(folder.path());
    Updater::MainWindow first(settings), second(settings);
    for (Updater::MainWindow *window : { &first, &second }) {
        window->show();
        window->handleTimeout();
        EXPECT_TRUE(QTest::qWaitFor([&] { return textsOf(*window).contains("立即更新"); }));
        press(*window, "立即更新");
        // For the first window this makes sure that its package is running before the second
        // window starts; the second finds the file there already.
        EXPECT_TRUE(QTest::qWaitFor([] { return QFile::exists("ran"); }));
    }
    EXPECT_TRUE(QTest::qWaitFor([&] { return textsOf(second).startsWith("该程序正在进行升级"); }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !first.isVisible(); }));
    EXPECT_EQ(contentOf("ran"), "\n");
    QFile::remove("ran");
    QDir::setCurrent(before);
}

TEST_F(UpdateProgram, installsInTheBackgroundWhenAskedTo)
{
    // The script writes down its own path and the mode of its directory, then fails. So the test
    // learns where the package lay, and that even a failure removes it and brings up no window.
    newPackage(
        "newer", "echo \"$0\" > ran; stat -c %a \"$(dirname \"$0\")\" >> ran; exit 3", "signer", "99.0.0.2");
    serverFeels("newer");
    UpdateManager manager(settings, nullptr);
    EXPECT_TRUE(manager.checkVersion(true));
    EXPECT_EQ(manager.remoteVersion(), "99.0.0.2") << "servers may answer such requests otherwise";
    const QString before = QDir::currentPath();
    QDir::setCurrent(folder.path());
    Updater::MainWindow window(settings);
    window.show();
    window.handleMessage("/silent /update ");
    EXPECT_FALSE(window.isVisible());
    EXPECT_TRUE(QTest::qWaitFor([] { return contentOf("ran").count('\n') == 2; }));
    const QList<QByteArray> lines = contentOf("ran").split('\n');
    EXPECT_EQ(lines.value(1), "700") << "nobody else can exchange the package";
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(QString::fromUtf8(lines[0])); }))
        << "nothing stays";
    EXPECT_FALSE(window.isVisible());
    QDir::setCurrent(before);
}

TEST_F(UpdateProgram, closesWhileADownloadRuns)
{
    newPackage("slow", QByteArray(1000, '#'));
    serverFeels("slow");
    QElapsedTimer time;
    {
        // The window dies at the end of this block, before the time is read, so the limit of 5 s
        // covers its destructor as well as close().
        Updater::MainWindow window(settings);
        window.show();
        window.handleTimeout();
        EXPECT_TRUE(QTest::qWaitFor([&] { return textsOf(window).contains("立即更新"); }));
        press(window, "立即更新");
        QTest::qWait(500);
        time.start();
        EXPECT_TRUE(window.close());
    }
    EXPECT_LT(time.elapsed(), 5000) << "the whole package takes 10 s";
}

TEST_F(UpdateProgram, renewsTheCertificateOfTheService)
{
    const QString own = getUserDataPath(), installed = getInstallPath();
    const auto files = [&] {
        return QStringList{ own + "/ymarkcet.pem", own + "/ymarkcet.key", installed + "/ymarkcet.pem",
            installed + "/ymarkcet.key" };
    };
    newCertificate("service");
    // The default server is asked before the one in the user's settings, and its incomplete answer
    // is final: the second one is not tried in its place.
    settings.defaultServer = address + "half";
    serverFeels("newer");
    EXPECT_FALSE(UpdateManager(settings, nullptr).checkSSL()) << "a certificate without its key";
    EXPECT_FALSE(QFile::exists(files()[0]));
    ASSERT_TRUE(QDir().mkpath(files()[1])); // so the key cannot be written
    EXPECT_FALSE(UpdateManager(settings, nullptr).checkSSL());
    EXPECT_FALSE(QFile::exists(files()[0])) << "with it the server would never send the key again";
    QDir().rmdir(files()[1]);
    settings.defaultServer = "http://127.0.0.1:1/"; // nobody there: the other one is asked
    EXPECT_TRUE(UpdateManager(settings, nullptr).checkSSL());
    for (const QString &file : files()) {
        EXPECT_EQ(contentOf(file), contentOf(folder.filePath("service." + file.right(3))));
        // The private keys are among these files, so neither the group nor others may read them.
        EXPECT_EQ(QFileInfo(file).permissions() & (QFile::ReadGroup | QFile::ReadOther), 0);
    }
    EXPECT_FALSE(UpdateManager(settings, nullptr).checkSSL()) << "the server has no other";
    // The files lie in the folders of the user and the installation, not in a temporary one, and
    // would change what later tests find.
    for (const QString &file : files())
        QFile::remove(file);
}

TEST(UpdateVersions, areComparedNumberByNumber)
{
    // Numbers are compared, not texts: 10 is more than 9, and 04 equals 4. An offer that is not
    // made of four numbers does not count as newer, be it 1.2.4 with three, 1.2.3.5. with a dot at
    // the end or 1.2.3.x with a letter.
    const struct {
        const char *installed, *offered;
        bool newer;
    } cases[] = { { "1.2.9.9", "1.2.10.0", true }, { "1.2.3.4", "1.2.3.04", false },
        { "2.0.0.0", "1.9.9.9", false }, { "1.2.3.4", "1.2.4", false }, { "1.2.3.4", "1.2.3.5.", false },
        { "1.2.3.0", "1.2.3.x", false } };
    for (const auto &row : cases)
        EXPECT_EQ(UpdateManager::compareVersion(row.installed, row.offered), row.newer) << row.offered;
}
