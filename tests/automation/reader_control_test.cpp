// The reader control in a program of its own.
#include <csignal>
#include <memory>

#include <QDir>
#include <QFileInfo>
#include <QPointer>
#include <QSignalSpy>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QtTest>
#include <gtest/gtest.h>

#include "automation/control/CQuorelReaderCtrl.h"
#include "automation/control/ControlMembers.h"
#include "automation/server/QuorelReaderAPI.h"
#include "tests/automation/plain_host.h"
#include "tests/document/sample_files.h"

// Drives CQuorelReaderCtrl inside a widget while the reader itself runs in a server process, and
// compares the control's members with the server's. Calls go through ask and read, which expect
// Done, or straight to the control where another status is wanted. The later tests kill the
// server, hide its registration or delete the window during a call, and check which status comes
// back.
class ReaderControl : public testing::Test {
protected:
    QTemporaryDir folder;
    std::unique_ptr<QWidget> window = std::make_unique<QWidget>();
    // The window owns the control. The QPointer turns null when the window deletes it, which the
    // tests on closing check.
    QPointer<CQuorelReaderCtrl> control = new CQuorelReaderCtrl(window.get());

    QString write(const QString &name, const QByteArray &data)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return file.fileName();
    }
    QVariant ask(const QString &method, const QVariantList &arguments = {})
    {
        QVariant answer;
        EXPECT_EQ(control->call(method, arguments, &answer), KWComponentObject::Done) << qPrintable(method);
        return answer;
    }
    QVariant read(const QString &property)
    {
        QVariant value;
        EXPECT_EQ(control->readProperty(property, &value), KWComponentObject::Done) << qPrintable(property);
        return value;
    }
};

TEST_F(ReaderControl, AsksTheServerOnlyForWhatItHas)
{
    const KWComponentClass server = QuorelReaderAPI::type();
    EXPECT_EQ(CQuorelReaderCtrl::type().methods.size(), 62);
    for (const KWComponentMember &member : CQuorelReaderCtrl::type().methods) {
        // The control has numbers of its own; controlMethod leads from them to the server's
        // member, which must take as many parameters.
        const KWComponentMember *asked = server.method(controlMethod(member.number).serverMember);
        ASSERT_TRUE(asked) << qPrintable(member.name);
        EXPECT_EQ(asked->parameters.size(), member.parameters.size()) << qPrintable(member.name);
    }
    for (const char *name :
        { "SaveRight", "PrintRight", "Rotate", "CurPageNo", "PageCount", "EditStatus", "PrintStatus",
            "isOpen", "ContentText", "Version", "CursorState", "DocumentModified", "AppKey" }) {
        const ControlProperty *property = controlProperty(name);
        ASSERT_TRUE(property) << name;
        EXPECT_TRUE(server.method(property->reader)) << name;
        // A writer may be null or an empty string; a name is looked up on the server only if there
        // is one.
        EXPECT_TRUE(!property->writer || !*property->writer || server.method(property->writer)) << name;
    }
    // The other direction: an event the server can raise must exist on the control with as many
    // parameters.
    for (const KWComponentMember &event : server.events) {
        const KWComponentMember *raised = CQuorelReaderCtrl::type().event(event.name);
        ASSERT_TRUE(raised) << qPrintable(event.name);
        EXPECT_EQ(raised->parameters.size(), event.parameters.size()) << qPrintable(event.name);
    }
}

// Callers know these answers from before, odd as some are.
TEST_F(ReaderControl, AnswersInTheFormThatCallersKnow)
{
    // In a row, answer is what the server said and known is what the caller gets for the declared
    // type. A plain true becomes 65535 as an Int, while Inverted turns true into 0 and false into
    // 1. A number where a string is declared gives an invalid QVariant, and an invalid answer
    // stays invalid even when inverted.
    const struct {
        int type;
        QVariant answer;
        ControlMethod::Kind kind;
        QVariant known;
    } cases[] = {
        { QMetaType::Int, true, ControlMethod::Plain, 65535 }, // PrintOut
        { QMetaType::Int, false, ControlMethod::Plain, 0 },
        { QMetaType::Int, true, ControlMethod::Inverted, 0 }, // CreateSignatureByDlg
        { QMetaType::Int, false, ControlMethod::Inverted, 1 },
        { QMetaType::Bool, 1, ControlMethod::Plain, true }, // SaveRight
        { QMetaType::Double, 595, ControlMethod::Plain, 595.0 },
        { QMetaType::QString, 5, ControlMethod::Plain, QVariant() },
        { QMetaType::Int, QVariant(), ControlMethod::Inverted, QVariant() },
    };
    for (const auto &row : cases)
        EXPECT_EQ(controlAnswer(row.type, row.answer, row.kind), row.known)
            << qPrintable(row.known.toString());
}

TEST_F(ReaderControl, DrivesTheReaderOnceItIsShown)
{
    QVariant answer = "untouched";
    // Before the window is shown the control reports NoMember even for names it has, and leaves
    // the caller's answer as it was.
    EXPECT_EQ(control->call("getPluginVersion", {}, &answer), KWComponentObject::NoMember);
    EXPECT_EQ(control->writeProperty("PageCount", 5), KWComponentObject::NoMember);
    EXPECT_EQ(answer, "untouched");

    // The spies must be in place before show, or the first signals would be missed.
    QSignalSpy created(control, &CQuorelReaderCtrl::OnPulginCreated),
        opened(control, &CQuorelReaderCtrl::OnOpen), turned(control, &CQuorelReaderCtrl::OnPageNoChange);
    window->show();
    EXPECT_EQ(ask("OpenLocalFile", { write("a.ofd", ofdOf({ "one", "two", "three" })) }), true);
    EXPECT_EQ(ask("FindText", { "three", false, false }), true);
    EXPECT_EQ(read("PageCount"), 3);
    EXPECT_EQ(control->writeProperty("PageCount", 5), KWComponentObject::Done);
    EXPECT_EQ(read("PageCount"), 3) << "it takes any value and keeps none";
    EXPECT_EQ(control->writeProperty("CurPageNo", 2), KWComponentObject::Done);
    EXPECT_EQ(read("CurPageNo"), 2);
    // Pages count from 1 here: from page 2 of three the next is 3, the last.
    EXPECT_EQ(ask("GotoNextPage"), 3);
    EXPECT_EQ(control->call("setZoomRadio", { 125 }), KWComponentObject::Done);
    EXPECT_FLOAT_EQ(ask("getZoomRadio").toFloat(), 125);
    EXPECT_EQ(ask("GetPageSize", { 1, 0 }).userType(), int(QMetaType::Double));
    // A missing argument and a wrong name give different statuses, and names are case-sensitive.
    EXPECT_EQ(control->call("GotoBookMark", {}, &answer), KWComponentObject::BadArguments);
    EXPECT_EQ(control->call("gotonextpage", {}, &answer), KWComponentObject::NoMember);
    // Events may arrive later than the answers to the calls that caused them, so they are waited
    // for.
    EXPECT_TRUE(QTest::qWaitFor([&] { return created.size() == 2 && opened.size() == 1; }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !turned.isEmpty(); }));
    EXPECT_EQ(ask("Close"), true);
}

// Whoever wants a document from it waits.
class SilentServer {
public:
    // Listens on a free local port, but nothing here takes a connection or replies, so a download
    // from it stays pending and holds openFile open.
    SilentServer() { EXPECT_TRUE(m_server.listen(QHostAddress::LocalHost)); }
    QString address() const { return QStringLiteral("http://127.0.0.1:%1/a.ofd").arg(m_server.serverPort()); }

private:
    QTcpServer m_server;
};

TEST_F(ReaderControl, OutlivesItsServer)
{
    window->show();
    // This first call makes sure that a server process is running, so that the timer has one to
    // kill.
    EXPECT_EQ(read("isOpen"), 0);
    QSignalSpy ended(control, &CQuorelReaderCtrl::OnReaderEnded);
    // Fires while openFile waits below, which works because the waiting call still runs events.
    QTimer::singleShot(200, [] {
        for (const pid_t process : serverProcesses("-connection"))
            kill(process, SIGKILL);
    });
    QVariant answer = "untouched";
    const SilentServer silent;
    EXPECT_EQ(control->call("openFile", { silent.address(), false }, &answer), KWComponentObject::Gone);
    EXPECT_EQ(answer, "untouched");
    // The control does not restart its server by itself: further calls also end with Gone, and
    // OnReaderEnded comes once.
    EXPECT_EQ(control->call("getPluginVersion"), KWComponentObject::Gone);
    EXPECT_EQ(ended.size(), 1);
    // Hiding and showing the control is what starts a new server, which has no file open.
    control->hide();
    control->show();
    EXPECT_EQ(read("isOpen"), 0) << "of a new one";
}

TEST_F(ReaderControl, SaysThatItsServerIsMissing)
{
    // One value is enough to restore both variables, because main gives them the same folder.
    const QByteArray data = qgetenv("XDG_DATA_HOME");
    for (const char *place : { "XDG_DATA_HOME", "XDG_DATA_DIRS" })
        qputenv(place, folder.path().toUtf8());
    // Both places now point to a folder without any registration, so no server can be found.
    window->show();
    EXPECT_EQ(control->call("getPluginVersion"), KWComponentObject::NoServer);
    for (const char *place : { "XDG_DATA_HOME", "XDG_DATA_DIRS" })
        qputenv(place, data);
    control->hide();
    control->show();
    EXPECT_EQ(read("isOpen"), 0) << "it has been installed meanwhile";
}

TEST_F(ReaderControl, MayBeClosedWhileItStarts)
{
    window->show();
    // With a delay of 0 this runs as soon as the call first handles events, while the server is
    // still starting. The control is deleted inside its own call, which must return Gone without
    // touching it again.
    QTimer::singleShot(0, [this] { window.reset(); });
    EXPECT_EQ(control->call("getPluginVersion"), KWComponentObject::Gone);
    EXPECT_FALSE(control);
}

TEST_F(ReaderControl, MayBeClosedInTheMiddleOfACall)
{
    window->show();
    // Gets the start over with, so that the window is closed during a running call and not during
    // the start.
    EXPECT_EQ(read("isOpen"), 0);
    QTimer::singleShot(200, [this] { window.reset(); });
    const SilentServer silent;
    EXPECT_EQ(control->call("openFile", { silent.address(), false }), KWComponentObject::Gone);
    EXPECT_FALSE(control);
}
