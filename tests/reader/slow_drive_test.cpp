// Documents on a drive that takes its time, in the real window.
#include <dlfcn.h>
#include <unistd.h>

#include <atomic>

#include <QGraphicsView>

#include "base/KWWaiting.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/reader/document_window.h"
#include "tests/ui/longest_event.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWBusyMark.h"

static std::atomic_int driveTakes{ 0 }; // milliseconds

extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    static const auto flush = reinterpret_cast<int (*)(int)>(dlsym(RTLD_NEXT, "fsync"));
    usleep(useconds_t(driveTakes) * 1000);
    return flush(file);
}

class SlowDrive : public DocumentWindow {
protected:
    ~SlowDrive() override { driveTakes = 0; }

    QWidget *editor(IKWFixedChildFrame *frame)
    {
        for (auto *view : frame->getView()->findChildren<QGraphicsView *>())
            if (view->focusPolicy() != Qt::NoFocus)
                return view;
        return nullptr;
    }
    IKWFixedChildFrame *typing() // "!" behind the first line
    {
        IKWFixedChildFrame *frame = openPages(1);
        click(frame, "ribb_edit_edittxt");
        const QPointF letter = frame->getDoc()->textManager()->getText(1).first().rect.center();
        QTest::mouseDClick(frame->getView()->viewport(), Qt::LeftButton, {},
            frame->getView()->pagePointToViewport(1, letter).toPoint());
        EXPECT_TRUE(editor(frame));
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_End);
        press('!');
        return frame;
    }
    // As the keyboard does: to who has the keys now.
    void press(char letter) { QTest::keyClick(window->windowHandle(), letter); }
    std::string offered(IKWFixedChildFrame *frame)
    {
        QStringList ids;
        for (auto *control : frame->ribbonBar()->findChildren<KWRibbonControl *>())
            if (control->widget() && control->widget()->isEnabledTo(frame->ribbonBar()))
                ids += control->objectName();
        return ids.join(' ').toStdString();
    }
    QString text(IKWFixedChildFrame *frame) { return frame->invoke("ContentText", {}).toString().trimmed(); }

    // Saves, and has `act` happen again and again once the window says so. Until then a screen's server would
    // keep what the user does.
    bool saveWhile(IKWFixedChildFrame *frame, const std::function<void()> &act)
    {
        driveTakes = 600;
        QTimer steps;
        QObject::connect(&steps, &QTimer::timeout, frame, [&] {
            if (frame->findChild<KWBusyMark *>())
                act();
        });
        steps.start(100);
        const bool saved = frame->save();
        driveTakes = 0;
        return saved;
    }
};

TEST_F(SlowDrive, KeepsWhatIsTypedWhileItSaves)
{
    IKWFixedChildFrame *frame = typing();
    QString typed;
    EXPECT_TRUE(saveWhile(frame, [&] {
        typed += QChar('a' + typed.size());
        press(typed.back().toLatin1());
        window->resize(window->width() - 20, window->height()); // the page lies elsewhere
    }));
    press('.'); // behind it, although it comes first
    QTest::qWait(50);
    EXPECT_GT(typed.size(), 4);
    ASSERT_TRUE(editor(frame)) << "who saves goes on typing";
    QTest::mouseClick(frame->getView()->viewport(), Qt::LeftButton, {}, QPoint(5, 5));
    EXPECT_EQ(text(frame), "page 1!" + typed + ".");
    frame->getDoc()->changeDocStatus(false);
}

// The window closes by itself when the work is done, if nothing is lost by that.
TEST_F(SlowDrive, AsksBeforeItClosesOverWhatWasTypedMeanwhile)
{
    const QPointer<IKWFixedChildFrame> frame = typing();
    int typed = 0;
    bool asked = false;
    QTimer answers;
    QObject::connect(&answers, &QTimer::timeout, [&] {
        auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
        auto *text = box ? box->findChild<QLabel *>("messageText") : nullptr;
        if (text) puts(qUtf8Printable(text->text()));
        if (text && text->text().startsWith("是否保存")) {
            asked = true;
            box->reject();
        }
    });
    answers.start(20);
    saveWhile(frame, [&] {
        if (typed++ < 3)
            press('x');
        else if (typed == 4)
            QMetaObject::invokeMethod(window.get(), &QWidget::close, Qt::QueuedConnection);
    });
    EXPECT_TRUE(QTest::qWaitFor([&] { return asked; }));
    ASSERT_TRUE(frame);
    EXPECT_EQ(text(frame), "page 1!xxx");
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(SlowDrive, HoldsUpNoQuestionOfTheWindow)
{
    for (const char *name : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(3, name);
        IKWDocument *document = frame->getDoc();
        QTest::qWait(200); // the pages show
        document->changeDocStatus(true);
        const int signatures = document->signatureCount();
        const std::string offered = this->offered(frame);
        qint64 longest = 0;
        int asked = 0;
        EXPECT_TRUE(saveWhile(frame, [&] {
            ++asked;
            LongestEvent event;
            stAnnotProp annot;
            document->annotManager()->annotInfoAt(100, 100, 1, &annot);
            frame->updateRibbons(0xffff);
            frame->getView()->gotoPage(1 + asked % 3);
            document->getDocProperty("Title");
            EXPECT_EQ(document->signatureCount(), signatures);
            EXPECT_TRUE(document->grants(KWRight::Edits));
            longest = qMax(longest, event.milliseconds());
        })) << name;
        EXPECT_GT(asked, 3);
        EXPECT_LT(longest, 200) << name;
        frame->getView()->gotoPage(1);
        EXPECT_EQ(this->offered(frame), offered) << name;
        frame->closeTab();
    }
}

// It would take a missing answer for the document's.
TEST_F(SlowDrive, HasHostsWait)
{
    IKWFixedChildFrame *frame = openPages(1);
    frame->getDoc()->setDocProperty("Title", "first");
    bool called = false;
    LongestEvent pause;
    EXPECT_TRUE(saveWhile(frame, [&] {
        if (std::exchange(called, true))
            return;
        const HostCall call(window.get());
        EXPECT_EQ(frame->getDoc()->getDocProperty("Title"), "first");
        frame->getDoc()->setDocProperty("Title", "second");
    }));
    EXPECT_LT(pause.milliseconds(), 200);
    EXPECT_EQ(frame->getDoc()->getDocProperty("Title"), "second");
    EXPECT_TRUE(frame->getDoc()->isModified()) << "that is not saved";
    frame->getDoc()->changeDocStatus(false);
}

// Who has clicked 打印 and closes the window at once would lose the print without a word.
TEST_F(SlowDrive, ShowsAPrintBeforeItsWindowCloses)
{
    const QPointer<IKWFixedChildFrame> frame = openPages();
    const QString out = folder.filePath("out.pdf");
    driveTakes = 600;
    QTimer::singleShot(0, frame, [&] {
        auto *dialog = qobject_cast<KWAbstractPrintDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->setPrinters({ out }, false);
        dialog->accept();
        EXPECT_TRUE(QApplication::activeModalWidget()) << "nothing can be clicked behind it";
        EXPECT_FALSE(QFileInfo::exists(out));
    });
    frame->invoke("ribbonControlAction", { "print" });
    EXPECT_TRUE(QTest::qWaitFor([&] { return QFileInfo::exists(out); }, 9000));
}
