// The server as its users see it: through the library, and as lines on a socket.
#include <csignal>
#include <memory>
#include <poll.h>
#include <unistd.h>

#include <QFile>
#include <QImage>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "automation/component/KWComponentObject.h"
#include "base/Version.h"
#include "tests/automation/display.h"
#include "tests/automation/plain_host.h"
#include "tests/document/sample_files.h"
#include "tests/reader/http_server.h"

// Drives the reader's server from two sides, through KWComponentObject in this process and through
// PlainHost, which exchanges JSON lines on a socket. Tests of the fixture Server keep their files
// in a temporary folder and compare answers; SeenServer turns the environment to a real display,
// where a question holds its call open. Several tests depend on the order of their calls, because
// the open document and its unsaved changes carry over from one call to the next on the same
// reader.
static const QString readerId = "{F914F684-9AE9-4564-BF3E-9596E97A65B0}";

class Server : public testing::Test {
protected:
    // Returns the full path, which openFile insists on. The QFile closes as it goes out of scope,
    // so the data is on its way to disk before another process opens the file.
    QString write(const QString &name, const QByteArray &data)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return file.fileName();
    }
    // For calls that must be carried out, since any result but Done fails the test. Tests that
    // expect BadArguments, NoMember or Gone use call() directly.
    static QVariant ask(KWComponentObject &reader, const QString &method, const QVariantList &args = {})
    {
        QVariant answer;
        EXPECT_EQ(reader.call(method, args, &answer), KWComponentObject::Done) << qPrintable(method);
        return answer;
    }

    QTemporaryDir folder;
};

// On a display, where a host gives its reader a window. Somebody sees its questions then, and they wait.
class SeenServer : public Server {
protected:
    // The member display is built before this body runs, so its name can be used here. Both
    // variables have to be set before a test connects, as a server inherits them when it starts.
    SeenServer()
    {
        qputenv("DISPLAY", display.name);
        qputenv("QT_QPA_PLATFORM", "xcb");
    }
    // The environment belongs to the whole test process, and later tests count on a platform
    // without windows.
    ~SeenServer() override { qputenv("QT_QPA_PLATFORM", "offscreen"); }

    const TestDisplay display;
};

TEST_F(Server, TwoUsersEachDriveAReaderOfTheirOwn)
{
    // One reader is made by name and the other by id. Their documents differ in length, 3 pages
    // against 2, so an answer from the wrong reader shows up at once.
    const auto first = KWComponentObject::create("QuorelReaderAPI");
    ASSERT_TRUE(first);
    // A spy records only what is raised after it is attached, so it comes directly after create.
    QSignalSpy events(first.get(), &KWComponentObject::raised);
    const auto second = KWComponentObject::create(readerId);
    ASSERT_TRUE(second);
    QSignalSpy others(second.get(), &KWComponentObject::raised);

    EXPECT_EQ(ask(*first, "getDocProperty", { "PermsEdit" }), -1); // no document yet
    EXPECT_EQ(ask(*first, "GetFilePath"), "");
    EXPECT_EQ(ask(*first, "closeFile"), false);
    EXPECT_EQ(ask(*first, "CreateSignature", { "", "0", "1", 1, 1, "9*9", "" }), -1); // 0 is success
    EXPECT_TRUE(
        ask(*first, "openFile", { write("a.ofd", ofdOf({ "one", "two", "three" })), false }).toBool());
    EXPECT_TRUE(ask(*second, "openFile", { write("b.pdf", pdfOf({ "four", "five" })), true }).toBool());
    EXPECT_EQ(ask(*first, "setDocProperty", { "Title", 1 }), 0); // the command has no answer
    EXPECT_EQ(ask(*first, "getPageCount"), 3);
    EXPECT_EQ(ask(*second, "getPageCount"), 2);
    ask(*first, "setCurPage", { 2 });
    EXPECT_EQ(ask(*first, "getCurPage"), 2);
    EXPECT_EQ(ask(*second, "getCurPage"), 1);
    // The word is on page 3 while page 2 is current, so the search has to go beyond the current
    // page.
    EXPECT_TRUE(ask(*first, "yFindText", { "three", false, false }).toBool());
    // Page 1 is current here and the word is on page 2, so the text is that of more than the
    // current page.
    EXPECT_TRUE(ask(*second, "getContentText").toString().contains("five"));

    const auto names = [](const QSignalSpy &spy) {
        QStringList all;
        // The first argument of the signal is the name of the event.
        for (const QList<QVariant> &event : spy)
            all << event[0].toString();
        return all;
    };
    // Events arrive by way of the event loop, which qWaitFor keeps running until the name turns up
    // or its time is over.
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(events).contains("OnPulginCreated"); }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(events).contains("OnPageNoChange"); }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(others).contains("OnOpen"); }));
}

TEST_F(Server, ArgumentsAreConvertedOrRefused)
{
    const auto reader = KWComponentObject::create(readerId);
    ASSERT_TRUE(reader);
    EXPECT_EQ(ask(*reader, "GetUKeySN", { 2 }), ""); // a number for a text
    EXPECT_EQ(ask(*reader, "FindNext"), false);      // may be left out
    // The text "1" is turned into a number, while "one" below cannot be and is refused.
    EXPECT_EQ(ask(*reader, "getSystemDir", { "1" }), QDir::homePath());
    // Too few arguments, one that cannot be converted and one too many all end alike.
    EXPECT_EQ(reader->call("getSystemDir", {}), KWComponentObject::BadArguments);
    EXPECT_EQ(reader->call("getSystemDir", { "one" }), KWComponentObject::BadArguments);
    EXPECT_EQ(reader->call("getSystemDir", { 1, 2 }), KWComponentObject::BadArguments);
    // Names are matched with their case. Members can be called by number too, and an unknown
    // number gets the same result as an unknown name.
    EXPECT_EQ(reader->call("getsystemdir", { 1 }), KWComponentObject::NoMember);
    EXPECT_EQ(reader->call(1000), KWComponentObject::NoMember);
    // Only the first group differs from readerId, so the id has to match as a whole.
    EXPECT_EQ(KWComponentObject::create("{00000000-9AE9-4564-BF3E-9596E97A65B0}"), nullptr);
}

TEST_F(Server, HostsWithOtherKeysHaveAnotherServer)
{
    const PlainHost one;
    // Set between the two hosts, because the name of the server depends on the environment at the
    // time a host connects. It is removed again for the tests that follow.
    qputenv("SOFTSEAL_STORE", folder.filePath("store").toUtf8());
    const PlainHost other;
    qunsetenv("SOFTSEAL_STORE");
    EXPECT_NE(one.socket.fullServerName(), other.socket.fullServerName());
}

TEST_F(Server, NonsenseEndsOnlyItsOwnConnection)
{
    PlainHost good, bad;
    // No reader has been created on this connection yet, so there is nothing that could have
    // pages.
    EXPECT_TRUE(good.ask(R"({"id": 7, "call": "getPageCount"})").contains("error")); // of what?
    EXPECT_EQ(good.ask(R"({"id": 8, "create": "QuorelReaderAPI"})")["id"], 8);
    // Each of these is a valid JSON object with an unknown or unusable content. Such a request
    // fails by itself, and the connection stays open for the next one.
    for (const char *line :
        { R"({"call": "rm"})", R"({"call": 0})", R"({"call": {}})", R"({"call": "Alert", "args": 5})",
            R"({"window": {"parent": 1, "place": [0, 0, 9, 9]}})", R"({})" })
        EXPECT_NE(good.ask(line)["result"], true) << line;

    // These are no JSON objects: an array, stray bytes and a text that breaks off. The length 3 is
    // given because the second one holds a zero byte, at which the constructor would otherwise
    // stop.
    for (const QByteArray &line :
        { QByteArray("[1, 2]"), QByteArray("\xff\x00{", 3), QByteArray("{\"id\":") }) {
        // A new host for each line, as the server answers with an error and then cuts the
        // connection.
        PlainHost host;
        EXPECT_TRUE(host.ask(line).contains("error")) << line.constData();
        EXPECT_TRUE(host.isCut());
    }
    // The connection that sent only well-formed objects still has its reader.
    EXPECT_EQ(good.ask(R"({"call": "getPluginVersion"})")["result"], productVersion());
}

TEST_F(Server, WaitsForNobodyWhereNobodySeesIt)
{
    const QString file = write("a.ofd", ofdOf({ "one" }));
    const QString photo = folder.filePath("photo.png");
    ASSERT_TRUE(QImage(30, 40, QImage::Format_RGB32).save(photo));
    const QByteArray whole = ofdOf({ "one" });
    // An OFD file is a ZIP archive, whose end record of at least 22 bytes comes last. Without its
    // last 30 bytes the archive has lost that record, yet openFile still answers true, with a
    // message about the damage.
    const QString torn = write("torn.ofd", whole.left(whole.size() - 30));
    const auto reader = KWComponentObject::create(readerId);
    ASSERT_TRUE(reader);
    // The rows run in this order on one reader, and each relies on the document the earlier ones
    // left. The first six find none open; then come the torn file, the photo and the intact file.
    // The watermark near the end leaves an unsaved change, so signing and closing are refused
    // after it. Rows with a wrong PIN and another message show the order of the checks: place and
    // unsaved changes are looked at before the PIN.
    const struct {
        const char *method;
        QVariantList arguments;
        QVariant answer;
        const char *message; // a part of it
    } calls[] = {
        { "openFile", { "/no/such.ofd", false }, false, "文件不存在" },
        { "openFile", { QStringLiteral("/no/\uFFFD\uFFFD.ofd"), false }, false, "请先重命名" },
        { "openFile", { QString(QStringLiteral("/no/caf") + QChar(0xDCE9)), false }, false, "请先重命名" },
        { "openFile", { "a.ofd", false }, false, "完整路径" },
        { "OpenLocalDialog", {}, "", "打开文件" },
        { "CreateSignature", { "", "0", "123456", 1, 1, "9*9", "" }, -1, "没有打开的文档" },
        { "openFile", { torn, false }, true, "已损坏" },
        { "CreateSignature", { "", "0", "123456", 1, 1, "300*300", "" }, -1, "不能签章" },
        { "closeFile", {}, true, "" }, // the host has changed nothing
        { "openFile", { photo, false }, true, "" },
        { "CreateSignature", { "", "0", "123456", 1, 1, "9*9", "" }, -1, "不支持" },
        { "openFile", { file, false }, true, "" },
        { "saveFile", { "/no/such/folder/b.ofd" }, false, "文件夹不存在" },
        { "saveFile", { "b.ofd" }, false, "完整路径" },
        { "saveFile", { "/no/such/folder/b.pdf" }, false, "文件夹不存在" }, // a copy of another format
        { "SaveLocal", {}, false, "另存为" },
        { "PrintOut", { "no printer", "", 0, 1, "" }, false, "没有这台打印机" },
        { "PrintOut", { folder.filePath("p.pdf"), "9", 0, 1, "" }, false, "没有要打印的页面" },
        { "Alert", { "done" }, true, "done" },
        { "PrintWidthSignStatus", { 1, "", "", true, 0, false }, false, "打印" },
        { "CreateSignature", { "", "0", "no PIN", 1, 1, "300*300", "" }, -1, "密码错误" },
        { "CreateSignature", { "no key", "0", "123456", 1, 1, "300*300", "" }, -1, "没有这个密钥" },
        { "CreateSignature", { "", "0", "no PIN", 1, 9, "300*300", "" }, -1, "签章位置" },
        { "AddWaterMark", { 1, 1, "w", 30, 40, 0, false, 0, 0, "", "#ff0000", 0, 1. }, true, "" },
        { "CreateSignature", { "", "0", "no PIN", 1, 1, "300*300", "" }, -1, "请先保存" },
        { "closeFile", {}, false, "是否保存" },
    };
    for (const auto &call : calls) {
        EXPECT_EQ(ask(*reader, call.method, call.arguments), call.answer) << call.method;
        // Asked directly after the call, since the next one replaces the message. A call that
        // succeeds quietly has to leave it empty, even after a refusal.
        const QString message = ask(*reader, "getLastMessage").toString();
        // Every text contains the empty one, so the second condition is needed: a message must be
        // empty exactly when the row expects none.
        EXPECT_TRUE(message.contains(call.message) && message.isEmpty() == !*call.message)
            << call.method << ": " << qPrintable(message);
    }
}

TEST_F(Server, AWindowThatOnlyShowsProgressWaitsForNobody)
{
    write("late.pdf", pdfOf({ "one" }));
    QProcess http;
    // Serves the temporary folder over HTTP, so that opening the file includes a download.
    const QString address = startServer(&http, folder.path());
    const auto reader = KWComponentObject::create(readerId);
    ASSERT_TRUE(reader);
    EXPECT_TRUE(ask(*reader, "openFile", { address + "/late.pdf", false }).toBool());
    // The HTTP server ends when its input is closed. Waiting for it keeps QProcess from having to
    // kill it on destruction.
    http.closeWriteChannel();
    http.waitForFinished();
}

TEST_F(Server, TwoUsersChangeOneFileAndNeitherLosesHisWork)
{
    const QString file = write("a.ofd", ofdOf({ "one", "two" }));
    const auto first = KWComponentObject::create(readerId), second = KWComponentObject::create(readerId),
               signer = KWComponentObject::create(readerId);
    ASSERT_TRUE(first && second && signer);
    // Makes a change that is not saved yet, so that each reader has something to lose.
    const auto mark = [](KWComponentObject &reader) {
        return ask(reader, "AddWaterMark", { 1, 1, "w", 30, 40, 0, false, 0, 0, "", "#ff0000", 0, 1. })
            .toBool();
    };
    for (KWComponentObject *reader : { first.get(), second.get() })
        EXPECT_TRUE(ask(*reader, "openFile", { file, false }).toBool() && mark(*reader));
    // Opened before the first reader saves, so from then on the signer's document is older than
    // the file.
    EXPECT_TRUE(ask(*signer, "openFile", { file, false }).toBool());
    EXPECT_TRUE(ask(*first, "saveFile", { file }).toBool());
    EXPECT_TRUE(ask(*first, "closeFile").toBool());
    // The same arguments without a fault in key, PIN or place, so the refusal comes from the
    // changed file alone. No signature may be left in the document either.
    EXPECT_EQ(ask(*signer, "CreateSignature", { "", "0", "123456", 1, 1, "300*300", "" }), -1);
    EXPECT_TRUE(ask(*signer, "getLastMessage").toString().contains("其他程序"));
    EXPECT_EQ(ask(*signer, "GetSignatureCount"), 0);
    EXPECT_TRUE(ask(*second, "getContentText").toString().contains("two")) << "it went with the other one";
    const auto content = [&file] {
        QFile saved(file);
        return saved.open(QIODevice::ReadOnly) ? saved.readAll() : QByteArray();
    };
    // Taken after the first reader's save and before the second one's attempt, so it holds the
    // work that must survive.
    const QByteArray kept = content();
    EXPECT_FALSE(ask(*second, "saveFile", { file }).toBool()) << "nobody said that the other's may go";
    EXPECT_EQ(content(), kept);
    // Under another name nothing is overwritten, and the second user's change is kept there.
    EXPECT_TRUE(ask(*second, "saveFile", { folder.filePath("b.ofd") }).toBool());
}

// The host awaits no answer, and goes on after each refusal as if there were none.
TEST_F(Server, EachCustomerGetsHisOwnPaperOrNone)
{
    PlainHost host;
    host.ask(R"({"create": "QuorelReaderAPI"})");
    const QString form = write("form.ofd", ofdOf({ "contract" }));
    // The full stop keeps the names apart: "Customer1." does not occur in "Customer10.".
    const auto customer = [](int i) { return QString("Customer%1.").arg(i); };
    const auto paper = [this](int i) { return folder.filePath(QString("%1.ofd").arg(i)); };
    // All requests of one customer carry his number as id, so the answers can be assigned to him
    // when they are read much later.
    const auto send = [&host](int id, const char *method, const QJsonArray &arguments) {
        host.send(QJsonDocument(QJsonObject{ { "id", id }, { "call", method }, { "args", arguments } })
                      .toJson(QJsonDocument::Compact));
    };
    // Here answers is the index of the last answer, not their number: 0 to 4 makes five for each
    // customer, 60 in all.
    const int customers = 12, withoutForm = 3, withoutPlace = 6, answers = 4;
    for (int i = 0; i < customers; ++i) {
        // Customer 3 gets no document, so there is nothing to save. Customer 6 opens the form but
        // cannot save it; his watermark stays unsaved, closeFile is refused, and the form does not
        // open for customers 7 and 8.
        send(i, "openFile", { i == withoutForm ? "/no/form.ofd" : form, false });
        send(i, "AddWaterMark", { 1, 1, customer(i), 100, 40, 0, false, 0, 0, "", "#ff0000", 0, 1. });
        send(i, "saveFile", { i == withoutPlace ? "/no/such/folder/a.ofd" : paper(i) });
        // Customer 8 sends setSaveRight with 0, after which the next closeFile lets the changes
        // go. His own saveFile came before that and was refused, so customer 9 is the first to get
        // a paper again.
        send(i, i == withoutPlace + 2 ? "setSaveRight" : "getPageCount",
            i == withoutPlace + 2 ? QJsonArray{ 0 } : QJsonArray());
        send(i, "closeFile", {});
    }
    // Nothing is read until all requests are sent, so the server has to keep them in order by
    // itself.
    for (int i = 0; i < customers; ++i) {
        QList<QJsonValue> said;
        for (int answer = 0; answer <= answers; ++answer) {
            const QJsonObject message = host.answer();
            EXPECT_EQ(message["id"], i) << "one after the other";
            said.append(message["result"]);
        }
        // Until its host gives them up, the unsaved changes of one customer keep the form from the next.
        const bool refused = i == withoutForm || (i >= withoutPlace && i <= withoutPlace + 2);
        // Index 2 is the answer to saveFile, the third request of each customer.
        EXPECT_EQ(said[2], !refused) << i;
        EXPECT_EQ(QFile::exists(paper(i)), !refused) << i;
        if (refused)
            continue;
        // With -p all files of the archive go to the output, so the counts below cover the whole
        // document.
        QProcess unzip;
        unzip.start("unzip", { "-p", paper(i) });
        unzip.waitForFinished();
        const QString content = QString::fromUtf8(unzip.readAll());
        // Another customer's name would add to the left count only.
        EXPECT_EQ(content.count("Customer"), content.count(customer(i))) << i;
        // Needed besides the line above, where 0 and 0 would be equal as well.
        EXPECT_TRUE(content.contains(customer(i))) << i;
    }
}

// A method that asks the user goes on when its caller is gone, and the server goes when nobody is left.
TEST_F(SeenServer, OutlivesAUserWhoDiesDuringACall)
{
    PlainHost other;
    // Taken while the host is connected, because it is needed after the socket has been aborted.
    const QString path = other.socket.fullServerName();
    {
        PlainHost dying;
        dying.ask(R"({"create": "QuorelReaderAPI"})");
        // The root window serves as parent. With a window the reader counts as seen, and its
        // questions stay open.
        const QByteArray root = QByteArray::number(display.root());
        EXPECT_TRUE(
            dying.ask(R"({"window": {"parent": )" + root + R"(, "place": [0, 0, 600, 400]}})")["result"]
                .toBool());
        const QByteArray waits = R"({"call": "openFile", "args": ["/no/such/file.ofd", false]})"; // says so
        dying.send(waits);
        // This answer arrives although the earlier openFile still waits, so the server goes on
        // serving the same connection, and below the other one too.
        EXPECT_EQ(dying.ask(R"({"call": "getPluginVersion"})")["result"], productVersion()); // meanwhile
        EXPECT_TRUE(other.ask(R"({"create": "QuorelReaderAPI"})").contains("result"));
        EXPECT_EQ(other.ask(R"({"call": "getPageCount"})")["result"], 0);
        // With the one before, 100 waiting calls have been sent. The next makes 101, and by then
        // one has to be refused.
        for (int i = 0; i < 99; ++i)
            dying.send(waits);
        EXPECT_TRUE(dying.ask(waits).contains("error")) << "no server has a stack for all that wait";
        dying.socket.abort();
    }
    // The calls the dead host left behind must not take the server down or block it for this one.
    EXPECT_EQ(other.ask(R"({"call": "getPluginVersion"})")["result"], productVersion());
    other.socket.abort();
    // The socket's file disappears when the server ends, which it does once the last host has
    // gone.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !QFile::exists(path); }, 20000));
}

TEST_F(SeenServer, ItsEndIsNoticedAndANewOneStarts)
{
    const auto reader = KWComponentObject::create(readerId);
    ASSERT_TRUE(reader);
    ASSERT_TRUE(reader->showIn(display.root(), QRect(0, 0, 600, 400)));
    QSignalSpy gone(reader.get(), &KWComponentObject::gone);
    // Fires while the call below is waiting, which works only because that call keeps the event
    // loop running.
    QTimer::singleShot(300, [] {
        for (const pid_t process : serverProcesses())
            kill(process, SIGKILL);
    });
    EXPECT_EQ(reader->call("openFile", { "/no/such/file.ofd", false }), KWComponentObject::Gone); // it waits
    // The loss is signalled once, and the object does not connect again: its later calls end with
    // Gone, and a new reader has to be created.
    EXPECT_EQ(gone.size(), 1);
    EXPECT_EQ(reader->call("getCurPage"), KWComponentObject::Gone);

    int ends[2];
    // Made before the new server starts, so that it would inherit both ends if they were passed
    // on.
    ASSERT_EQ(pipe(ends), 0);
    EXPECT_TRUE(KWComponentObject::create(readerId)); // in spite of what the old one left behind
    close(ends[1]);
    pollfd other = { ends[0], POLLIN, 0 };
    // With our writing end closed, poll reports the hang-up at once, unless another process still
    // holds a copy of that end.
    EXPECT_EQ(poll(&other, 1, 0), 1) << "the new one keeps a pipe of ours open";
    close(ends[0]);
}
