/*
 * Drives a real main window whose tabs hold pages without documents, and checks tabs, closing,
 * JSON commands, opened and dropped files, and settings made by a host. A page adds itself to the
 * window when it is constructed, then records the commands it gets and counts how often it is
 * asked to close. Closing can take two steps: a page with an open question first answers false,
 * and onChildFrameClosed() later brings the outcome. Tests call settle() where queued work or
 * deferred deletion has to happen before they look.
 */
#include <memory>

#include <QApplication>
#include <QDialog>
#include <QDropEvent>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMimeData>
#include <QSignalSpy>
#include <QTimer>
#include <gtest/gtest.h>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/IKWSetting.h"
#include "base/Version.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWChildFrame.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"

namespace {

// A document's window without a document.
class Page : public KWChildFrame {
public:
    Page(IKWMainWindow *window, const QString &name)
        : KWChildFrame(window, false)
        , name(name)
    {
        // The window takes the page over here, so tests create one with a bare new and do not
        // delete it. The members are already initialised, so the window may call back at once.
        window->addChildFrame(this, true);
    }

    // Kind 4 is the path, every other kind the plain name. findChildFrame() is tested with both.
    QString infoText(int kind) override { return kind == 4 ? "/tmp/" + name : name; }
    bool close() override { return mayClose(); }
    bool mayClose() override
    {
        ++asked;
        // False here means "not yet": the test answers later through onChildFrameClosed().
        return !asks;
    }
    QVariant invoke(const QString &command, const QVariantList &args) override
    {
        // Recorded before it is answered, so commands passed on to the base class are in the list
        // too.
        commands << command;
        // Arguments are converted one by one, so 1 and "2" make 3, and an absent one counts as 0.
        if (command == "sum")
            return args.value(0).toInt() + args.value(1).toInt();
        return command == "no" ? QVariant(false) : KWChildFrame::invoke(command, args);
    }
    bool hasCommand(const QString &command) override { return command != "unknown"; }

    const QString name;
    bool asks = false; // a question is open when close() is called
    int asked = 0;
    QStringList commands;
};

// As a document's window does, it needs the main window until its end.
class LastWish : public Page {
public:
    using Page::Page;
    // Works only if the window deletes its pages while it is still a whole main window. Left to
    // the QObject base class, children would go after the derived parts of the window were
    // destroyed.
    ~LastWish() override
    {
        mainWindow()->globalManager()->recentFileManager()->addRecentFile(name, name, "ofd");
    }
};

} // namespace

class MainWindow : public testing::Test {
protected:
    MainWindow()
    {
        IKWMainWindow *made = nullptr;
        KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &made);
        window.reset(made);
        window->show();
        // Belongs to the window, so it dangles once a test resets that.
        tabs = window->titleBar()->navigationBar();
    }

    void settle()
    {
        // processEvents() leaves deferred deletions alone, so they are sent explicitly. They come
        // second because the queued work may itself ask for deletions.
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    QJsonObject command(const QByteArray &request)
    {
        // A reply that is not a JSON object becomes an empty one.
        return QJsonDocument::fromJson(window->jsonCommand(request)).object();
    }

    std::unique_ptr<IKWMainWindow> window;
    KWNavigationBar *tabs;
};

TEST_F(MainWindow, tabsShowTheirPagesAndTitle)
{
    auto *a = new Page(window.get(), "a.ofd"), *b = new Page(window.get(), "b.ofd");
    settle();
    EXPECT_EQ(window->currentChildFrame(), b);
    EXPECT_EQ(window->windowTitle(), "b.ofd");
    EXPECT_EQ(window->findChildFrame("/tmp/a.ofd"), a);
    EXPECT_EQ(window->findChildFrame("a.ofd"), a);
    // Nothing has to exist at this path: page a reports it as its own, so its tab is raised and no
    // file is loaded.
    EXPECT_TRUE(window->openFile("/tmp/a.ofd")) << "an open document comes to the front";
    EXPECT_EQ(window->currentChildFrame(), a);
    EXPECT_TRUE(a->commands.contains("updateRibbons"));
    EXPECT_TRUE(a->isVisible());
    // The tabs stand as home, a, b. From a the next is b, and from b it is a again.
    window->nextTab();
    EXPECT_EQ(window->currentChildFrame(), b);
    window->nextTab();
    EXPECT_EQ(window->currentChildFrame(), a) << "round, past the home page";
    tabs->setCurrentItem(tabs->itemAt(0));
    // The home page does not count as a child frame, so there is no current one.
    EXPECT_EQ(window->currentChildFrame(), nullptr);
    EXPECT_EQ(window->windowTitle(), "岫云办公套件");
    EXPECT_EQ(tabs->itemAt(0)->text(), "首页");

    QSignalSpy opened(window.get(), &IKWMainWindow::OnPageNoChange);
    // The window passes the signal on even though the home page is in front.
    emit b->OnPageNoChange("3");
    ASSERT_EQ(opened.size(), 1);
    EXPECT_EQ(opened[0][0].toString(), "3");
    EXPECT_TRUE(b->closeTab());
    EXPECT_FALSE(window->homePage()->closeTab());
}

TEST_F(MainWindow, aHostMayDeleteTheWindowWithItsDocuments)
{
    new LastWish(window.get(), "last");
    // Deletes the window directly, without close(), while its page is still open.
    window.reset();
    EXPECT_EQ(kwGlobal()->recentFileManager()->recentFiles().value(0).name, "last");
    // The list of recent files is shared beyond this window, so the entry is taken out again.
    kwGlobal()->recentFileManager()->removeRecentFile("last");
}

TEST_F(MainWindow, closingATabWaitsForItsQuestion)
{
    // QPointer becomes null when the page is deleted, which is how the test notices it.
    QPointer<Page> page = new Page(window.get(), "a.ofd");
    page->asks = true;
    EXPECT_FALSE(page->closeTab());
    // False reports that the user cancelled. The page stays and can be asked again.
    window->onChildFrameClosed(page, false);
    settle();
    ASSERT_TRUE(page);
    EXPECT_FALSE(page->closeTab());
    window->onChildFrameClosed(page, true);
    EXPECT_EQ(tabs->count(), 2) << "the call may come from inside close()";
    settle();
    EXPECT_FALSE(page);
    // Only the home page is left, and closing the last document does not close the window.
    EXPECT_EQ(tabs->count(), 1);
    EXPECT_TRUE(window->isVisible());
}

TEST_F(MainWindow, closingTheWindowAsksEveryTabOnceAndStopsAtARefusal)
{
    QPointer<Page> a = new Page(window.get(), "a.ofd"), b = new Page(window.get(), "b.ofd");
    b->asks = a->asks = true;
    // The tabs are asked one at a time: while b's question is open, a is not asked at all.
    EXPECT_FALSE(window->close());
    EXPECT_EQ(b->asked, 1);
    EXPECT_EQ(a->asked, 0);
    window->onChildFrameClosed(b, false); // cancelled: the window stays
    window->onChildFrameClosed(a, true);  // and does not go on when another tab closes later
    settle();
    EXPECT_FALSE(a);
    ASSERT_TRUE(b);
    EXPECT_TRUE(window->isVisible());

    EXPECT_FALSE(window->close());
    // Should b be asked once more while the window goes on closing, it now agrees.
    b->asks = false;
    window->onChildFrameClosed(b, true);
    settle();
    EXPECT_FALSE(window->isVisible());
}

TEST_F(MainWindow, jsonCommandsAnswerWithTheirCode)
{
    // -1 stands for a reply without a numeric code, so it cannot be taken for a real one.
    auto code = [this](const QByteArray &request) { return command(request)["ret_code"].toInt(-1); };
    // The codes as used below: 0 is done, 1 is an answer of false, 2 is a request that is
    // malformed or unknown, 3 is a command that cannot be reached, be it for want of a document or
    // because outsiders may not call it.
    EXPECT_EQ(code("{\"interface\":\"isOpen\"}"), 1);
    EXPECT_EQ(code("{\"interface\":\"sum\",\"params\":[1,2]}"), 3);
    EXPECT_EQ(code("{\"interface\":\"removeFile\",\"params\":[\"/tmp/x\"]}"), 3) << "not for the outside";
    new Page(window.get(), "a.ofd");
    EXPECT_EQ(
        command("{\"interface\":\"isOpen\"}"), QJsonObject({ { "ret_code", 0 }, { "ret_msg", "true" } }));
    EXPECT_EQ(command("{\"interface\":\"sum\",\"params\":[1,\"2\"]}")["ret_msg"], "3");
    EXPECT_EQ(code("{\"interface\":\"no\"}"), 1);
    EXPECT_EQ(code("{\"interface\":\"unknown\"}"), 2);
    EXPECT_EQ(command("{\"interface\":\"getVersion\"}")["ret_msg"], productVersion());
    // A single parameter may stand without its array.
    EXPECT_EQ(code("{\"interface\":\"setUserName\",\"params\":\"张三\"}"), 0);
    EXPECT_EQ(command("{\"interface\":\"getUserName\",\"params\":[]}")["ret_msg"], "张三");
    // In turn: nothing, broken JSON, no object, no command name, a parameter too many, a list
    // where a plain value belongs, and a word that is no boolean.
    for (const char *bad :
        { "", "{", "[]", "{\"params\":[]}", "{\"interface\":\"getVersion\",\"params\":[1]}",
            "{\"interface\":\"EnableTools\",\"params\":[\"a\",[1]]}",
            "{\"interface\":\"setCompositeEnable\",\"params\":[\"f_save\",\"off\"]}" })
        EXPECT_EQ(code(bad), 2) << bad;
}

TEST_F(MainWindow, aFullWindowAnswersOnceForAllFilesThatAreLeft)
{
    // Ten documents fill the window, so only files that are already open can still be shown.
    for (int i = 0; i < 10; ++i)
        new Page(window.get(), QString::number(i));
    int boxes = 0;
    QTimer answer;
    // openFiles() does not return while its box is open, so the answer has to come from a timer
    // running in the box's event loop.
    QObject::connect(&answer, &QTimer::timeout, [&] {
        if (auto *box = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
            // Calls openFiles() again from within the first call. The late file must join those
            // already refused and not raise a second box.
            if (++boxes == 1)
                window->openFiles({ "/tmp/late" }); // comes while the box is open
            box->accept();
        }
    });
    answer.start(1);
    // /tmp/5 is the path of an open page and comes to the front; the other two do not fit and
    // share one box.
    window->openFiles({ "/tmp/5", "/tmp/new", "/tmp/newer" });
    EXPECT_EQ(boxes, 1);
    EXPECT_EQ(window->currentChildFrame()->infoText(0), "5");
}

TEST_F(MainWindow, filesThatComeBehindADialogWaitForItsEnd)
{
    new Page(window.get(), "late.ofd");
    auto *page = new Page(window.get(), "a.ofd");
    window->show();
    QDialog dialog(window.get());
    // Fires once dialog.exec() runs its event loop, so the files arrive while the dialog is open.
    QTimer::singleShot(0, &dialog, [&] {
        window->openFiles({ "late.ofd" });
        // Gives queued work its chance to run, so that the check shows real waiting and not mere
        // delay.
        settle();
        EXPECT_EQ(window->currentChildFrame(), page) << "the dialog is about this document";
        dialog.accept();
    });
    dialog.exec();
    settle();
    EXPECT_EQ(window->currentChildFrame()->infoText(0), "late.ofd");
}

TEST_F(MainWindow, droppedFilesStayWhereTheyAre)
{
    auto *page = new Page(window.get(), "a.ofd");
    new Page(window.get(), "b.ofd");
    QMimeData files;
    // The path of page a, so the drop raises an open tab and needs no file on disk.
    files.setUrls({ QUrl::fromLocalFile("/tmp/a.ofd") });
    const Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction;
    QDragEnterEvent enter(QPoint(9, 9), offered, &files, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(window.get(), &enter);
    QDropEvent drop(QPointF(9, 9), offered, &files, Qt::LeftButton, Qt::NoModifier);
    // The source proposes a move, and the window has to change that to a copy itself.
    drop.setDropAction(Qt::MoveAction);
    QCoreApplication::sendEvent(window.get(), &drop);
    EXPECT_TRUE(drop.isAccepted());
    EXPECT_EQ(drop.dropAction(), Qt::CopyAction) << "else their owner may delete them";
    settle();
    EXPECT_EQ(window->currentChildFrame(), page);
}

TEST_F(MainWindow, hostSettingsBelongToOneWindow)
{
    IKWMainWindow *embedded = nullptr;
    // The embedded window is a child widget of this one and is destroyed with it, so no smart
    // pointer holds it.
    QWidget host;
    KWMainFrame_CreateMainWindow(&host, true, nullptr, &embedded);
    EXPECT_EQ(window->invoke("getSettingValue", { "RibbonXml" }).toMap().contains("ofd"), true);
    EXPECT_EQ(embedded->invoke("getSettingValue", { "RibbonXml" }).toMap().size(), 0) << "its host decides";
    EXPECT_FALSE(embedded->isWindow());
    EXPECT_TRUE(embedded->titleBar()->isHidden());

    auto *page = new Page(window.get(), "a.ofd");
    window->setCompositeEnable("f_saveas", false);
    window->setCompositeVisible("w_navigator", false);
    // Must change nothing: the navigator stays hidden, as checked below.
    window->setCompositeEnable("w_navigator", true); // no such command
    window->setViewPreference("navigator", "thumbnail");
    // The names are split at the semicolon and each one gets the value 2.
    window->EnableTools("a;b", 2);
    // Set as text, but it has to come back as an int.
    window->setting()->setValue("ZoomPercent", "150");
    window->setting()->setValue("Unknown", 1);
    EXPECT_EQ(window->invoke("getSettingValue", { "SaveAsEnble" }), false);
    EXPECT_EQ(window->invoke("getSettingValue", { "NavigatorVisible" }), false);
    EXPECT_EQ(window->invoke("getSettingValue", { "DefaultNaviIndex" }), 1);
    EXPECT_EQ(window->invoke("getSettingValue", { "ToolEnabled" }).toMap().value("b"), 2);
    EXPECT_EQ(window->invoke("getSettingValue", { "ZoomPercent" }).userType(), int(QMetaType::Int));
    EXPECT_FALSE(window->invoke("getSettingValue", { "Unknown" }).isValid());
    // The same setting in the other window keeps its value.
    EXPECT_EQ(embedded->invoke("getSettingValue", { "SaveAsEnble" }), true);
    EXPECT_TRUE(page->commands.contains("EnableTools"));
}
