// The reader's methods, in this process.
#include <QApplication>
#include <QFile>
#include <QLabel>
#include <QMetaMethod>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

#include "automation/server/QuorelReaderAPI.h"
#include "automation/server/ReaderMethods.h"
#include "tests/document/sample_files.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWMessageBox.h"

// Calls the reader's methods directly on a QuorelReaderAPI object, with no server process between.
// Tests write small OFD files to a temporary folder, open them and check answers by method name,
// along with the method tables behind those names. Several tests turn on which document the host's
// calls mean: the one it opened last, which may differ from the tab in front.
class Methods : public testing::Test {
protected:
    QString write(const QString &name, const QByteArray &data)
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(data) == data.size());
        return file.fileName();
    }
    void open(const QString &name, const QByteArray &data)
    {
        // A failed ASSERT leaves this helper alone; the test that called it runs on.
        ASSERT_TRUE(reader.openFile(write(name, data), false));
    }
    QTemporaryDir folder;
    QuorelReaderAPI reader;
};

// Their numbers are what old hosts call.
TEST_F(Methods, KeepTheirNumbers)
{
    const KWComponentClass type = QuorelReaderAPI::type();
    EXPECT_EQ(type.methods.size(), 101);
    EXPECT_EQ(type.events.size(), 16);
    EXPECT_EQ(type.method("openFile")->number, 4);
    EXPECT_EQ(type.method("PrintOut")->number, 73);
    EXPECT_EQ(type.method("setAppKey")->number, 99);
    EXPECT_EQ(type.event("OnFileUploadFinished")->number, 16);
}

static bool declares(const QMetaObject &type, const QString &name)
{
    // Starting at methodOffset leaves out inherited methods, so a name that merely exists in a Qt
    // base class does not count.
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        if (QString::fromLatin1(type.method(i).name()) == name)
            return true;
    }
    return false;
}

TEST_F(Methods, AllLeadSomewhere)
{
    open("a.ofd", ofdOf({ "one" }));
    IKWChildFrame *document = reader.findChild<IKWMainWindow *>()->currentChildFrame();
    const auto leads = [=](const ReaderMethod &method, const QString &name) {
        // Without a target the method must be declared by QuorelReaderAPI under its own name. With
        // one, the target must be a method of the main window or a command of the open document,
        // which is why a file is opened first.
        return method.target.isEmpty()
            ? declares(QuorelReaderAPI::staticMetaObject, name)
            : declares(IKWMainWindow::staticMetaObject, method.target) || document->hasCommand(method.target);
    };
    // Member numbers start at 1 and the table at 0: openFile, number 4, is entry 3.
    for (const KWComponentMember &member : QuorelReaderAPI::type().methods)
        EXPECT_TRUE(leads(readerMethods()[member.number - 1], member.name)) << qPrintable(member.name);
    // Inner methods are checked with an empty name, which no class declares, so each of them needs
    // a target.
    for (const ReaderMethod &method : innerMethods())
        EXPECT_TRUE(leads(method, QString())) << qPrintable(method.declaration);
}

// No event runs between these calls.
TEST_F(Methods, FindWhatWasOpenedAtOnce)
{
    open("a.ofd", ofdOf({ "one", "two", "three" }));
    reader.call("setCurPage", { 2 });
    // Pages count from 0 here: page 2 of three is the last one, whose text is "three".
    EXPECT_EQ(reader.call("getCurPage", {}), 2);
    EXPECT_TRUE(reader.call("getContentText", {}).toString().contains("three"));

    // The period is long past, yet saving still works in the open document; the saved copy is what
    // can no longer be opened.
    reader.call("setValidPeriod", { "2001-01-01", "2001-01-02" });
    EXPECT_TRUE(reader.call("SaveLocalFile", { folder.filePath("over.ofd") }).toBool());
    EXPECT_TRUE(reader.closeFile());
    EXPECT_FALSE(reader.openFile(folder.filePath("over.ofd"), false)) << "nobody may read it any more";
}

TEST_F(Methods, OpenWhatTheFileHoldsNow)
{
    open("current.ofd", ofdOf({ "first customer" }));
    open("current.ofd", ofdOf({ "second", "customer" }));
    EXPECT_EQ(reader.call("getPageCount", {}), 2) << "the same name is no sign of the same paper";

    const QVariantList mark{ 1, 1, "w", 30, 40, 0, false, 0, 0, "", "#ff0000", 0, 1. };
    // The mark is an unsaved change, and that is what makes the next openFile refuse, even for the
    // same path.
    ASSERT_TRUE(reader.call("AddWaterMark", mark).toBool());
    EXPECT_EQ(reader.call("openFile", { folder.filePath("current.ofd"), false }), false)
        << "the file has no such mark";
    EXPECT_TRUE(reader.call("getLastMessage", {}).toString().contains("尚未保存"));
    // After a refused open the host has no current document, so the answer is an invalid QVariant
    // and not the old file's 2 pages.
    EXPECT_FALSE(reader.call("getPageCount", {}).isValid()) << "of the file that did not open";
    EXPECT_EQ(reader.call("openFile", { write("current.ofd", ofdOf({ "third customer" })), false }), false)
        << "the mark would be lost";
    // Saving to another path is refused as well; otherwise the old paper would end up under the
    // next customer's name.
    EXPECT_FALSE(reader.call("saveFile", { folder.filePath("next customer.ofd") }).toBool());
    // Once the save right is withdrawn, closeFile succeeds with the mark unsaved. The open after
    // it reads what was written last, which has 1 page instead of 2.
    reader.call("setSaveRight", { 0 });
    EXPECT_EQ(reader.call("closeFile", {}), true);
    EXPECT_EQ(reader.call("openFile", { folder.filePath("current.ofd"), false }), true);
    EXPECT_EQ(reader.call("getPageCount", {}), 1);

    // What a user has written into it is not lost: the host's button for saving works on.
    ASSERT_TRUE(reader.call("AddWaterMark", mark).toBool());
    EXPECT_EQ(reader.call("openFile", { folder.filePath("current.ofd"), false }), false);
    // Unlike the save above, this one names the path of the document that is still open, so it is
    // allowed, and the calls reach that document again.
    EXPECT_EQ(reader.call("saveFile", { folder.filePath("current.ofd") }), true);
    EXPECT_EQ(reader.call("getPageCount", {}), 1);
}

// Else the host's next call reaches what its customer has opened.
TEST_F(Methods, LeaveTheUserNoKeysOfAHiddenMenu)
{
    const QByteArray ribbon = "<KWRibbonBar><KWRibbonTabBar><KWRibbonTab id='t' name='t' "
                              "text='t'><KWRibbonGroup>"
                              "<KWRibbonButton id='ribb_btn_stamp_handwriting_sign' text='s'/>"
                              "</KWRibbonGroup></KWRibbonTab></KWRibbonTabBar></KWRibbonBar>";
    // Opens a document, sends Ctrl+W to its view and tells whether the reader then has nothing
    // open.
    const auto closesByKey = [this] {
        open("a.ofd", ofdOf({ "one" }));
        auto *frame = qobject_cast<IKWFixedChildFrame *>(
            reader.findChild<IKWMainWindow *>()->currentChildFrame());
        QTest::keyClick(frame->getView(), Qt::Key_W, Qt::ControlModifier);
        return reader.call("getisOpen", {}) == 0;
    };
    EXPECT_TRUE(closesByKey());
    for (const char *part : { "w_menu", "w_tool" }) {
        reader.call("setCompositeVisible", { part, false });
        EXPECT_FALSE(closesByKey()) << part;
        // Shown again, so that the next round tests its own part alone.
        reader.call("setCompositeVisible", { part, true });
    }
    // The last Ctrl+W closed nothing, so there is still a document to close here.
    EXPECT_TRUE(reader.closeFile());
    reader.call("setRibbonXml", { "ofd", ribbon });
    EXPECT_FALSE(closesByKey()) << "a ribbon without a menu";
}

TEST_F(Methods, MeanTheHostsDocumentWhateverItsUserDoes)
{
    auto *window = reader.findChild<IKWMainWindow *>();
    const auto opened = [&](const QString &name) {
        const QString path = write(name, ofdOf({ name.toUtf8() }));
        return reader.call("openFile", { path, false }).toBool() ? window->currentChildFrame() : nullptr;
    };
    const auto text = [this] { return reader.call("getContentText", {}).toString(); };
    const auto marks = [this] {
        return reader.call("AddWaterMark", { 1, 1, "w", 30, 40, 0, false, 0, 0, "", "#ff0000", 0, 1. })
            .toBool();
    };
    ASSERT_TRUE(opened("first.ofd"));
    IKWChildFrame *second = opened("second.ofd");
    ASSERT_TRUE(second);
    // With two tabs open this brings the first to the front, while the host's document remains the
    // second.
    window->nextTab();
    EXPECT_NE(window->currentChildFrame(), second);
    EXPECT_EQ(text(), "second.ofd") << "the user looks at another one";
    EXPECT_TRUE(marks());
    // The mark went into the host's document; the one in front is unmodified.
    EXPECT_EQ(window->currentChildFrame()->invoke("DocumentModified", {}), 0);
    EXPECT_TRUE(reader.call("saveFile", { folder.filePath("marked.ofd") }).toBool());

    // Opened through the window, as a user would, so it does not become the host's document.
    ASSERT_TRUE(window->openFile(write("own.ofd", ofdOf({ "the user's own" }))));
    second->closeTab();
    EXPECT_FALSE(marks()) << "its user has closed it";
    EXPECT_TRUE(reader.call("getLastMessage", {}).toString().contains("已被关闭"));
    // Until the host calls closeFile its calls fail, rather than reach another tab. That call
    // acknowledges the loss and brings back the host's earlier document, first.ofd.
    EXPECT_EQ(reader.call("closeFile", {}), true);
    EXPECT_EQ(text(), "first.ofd");
    // Must be set before the call: the failed open shows a modal dialog, and the timer closes it
    // while the call waits.
    QTimer::singleShot(50, [] { QApplication::activeModalWidget()->close(); });
    EXPECT_EQ(reader.call("openFile", { "/no/such.ofd", false }), false);
    // After a failed open the host has nothing to close, and the user's own tab stays.
    EXPECT_EQ(reader.call("closeFile", {}), false) << "not the user's";
    EXPECT_TRUE(window->findChildFrame("own.ofd"));
}

TEST_F(Methods, TellTheHostWhyTheyFailedWhereAUserLooksOn)
{
    open("a.ofd", ofdOf({ "one" }));
    reader.show();
    EXPECT_EQ(reader.call("PrintOut", { "no printer", "", 0, 1, "" }), false);
    EXPECT_EQ(reader.call("getLastMessage", {}), "没有这台打印机") << "no dialog tells the user";

    QTimer::singleShot(50, [] { QApplication::activeModalWidget()->close(); });
    // A bare file name is refused, and the message asks for a full path.
    EXPECT_EQ(reader.call("saveFile", { "b.ofd" }), false);
    EXPECT_TRUE(reader.call("getLastMessage", {}).toString().contains("完整路径"))
        << "the user has read it, too";
}

TEST_F(Methods, CoverTheReaderWhileItsHostIsBusy)
{
    reader.show();
    const auto marks = [this] { return reader.findChildren<KWBusyMark *>(); };
    reader.call("setBusyMarkVisible", { true, "first" });
    // Showing the mark twice adds no second one and keeps the first text; a single call to hide it
    // is enough below.
    reader.call("setBusyMarkVisible", { true, "second" });
    reader.resize(500, 400);
    ASSERT_EQ(marks().size(), 1);
    EXPECT_EQ(marks()[0]->findChild<QLabel *>()->text(), "first");
    // The reader was resized after the mark appeared, so the mark has to follow its size.
    EXPECT_EQ(marks()[0]->geometry(), reader.rect());
    reader.call("setBusyMarkVisible", { false, "" });
    EXPECT_TRUE(marks().isEmpty());
}

TEST_F(Methods, WaitForAMessageOnlyWhenToldTo)
{
    EXPECT_TRUE(reader.Alert("one"));
    // Without blocking, Alert returns while its box is still open, so the box can be found here as
    // the active modal widget.
    auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
    ASSERT_TRUE(box);
    box->close();

    reader.call("setAlertBlocking", { true });
    bool closed = false;
    // The timer can fire only if Alert runs an event loop. Had it returned at once, closed would
    // still be false when it is checked.
    QTimer::singleShot(50, [&closed] {
        QApplication::activeModalWidget()->close();
        closed = true;
    });
    EXPECT_TRUE(reader.Alert("two"));
    EXPECT_TRUE(closed);
}
