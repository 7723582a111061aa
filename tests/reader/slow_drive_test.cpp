// Documents on a drive that takes its time, in the real window.
#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include <QDir>
#include <QGraphicsView>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QPushButton>

#include "base/KWWaiting.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/model/KWDocument.h"
#include "tests/reader/document_window.h"
#include "tests/ui/longest_event.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/view/KWFindDialog.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/Composed.h"
#include "ui/widgets/KWBusyMark.h"

// Puts its own fsync and sendfile before the system's, so that a test decides how long a flush or
// a copy lasts, and then plays a user or a host at work in a real window meanwhile. The two
// atomics are the switches: tests set them from their own thread, and whichever thread flushes or
// copies reads them. Most tests open a document, hand saveWhile() a step that is repeated while
// the tab shows its busy mark, and compare the page's text or the window's state afterwards. Text
// typed into an open editor has to be finished before it is compared.
static std::atomic_int driveTakes{ 0 }; // milliseconds

// Being exported from the program itself, this definition is found before the C library's, also by
// calls from shared libraries. It sleeps in the calling thread and then flushes for real, so saved
// files stay intact.
extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    // RTLD_NEXT looks for the definition behind this one; a plain call to fsync here would call
    // itself without end.
    static const auto flush = reinterpret_cast<int (*)(int)>(dlsym(RTLD_NEXT, "fsync"));
    usleep(useconds_t(driveTakes) * 1000);
    return flush(file);
}

// What lies in a folder "far" comes from a server that answers no more.
static std::atomic_bool hangs{ false };

// Holds up a copy by where its source lies, not its target: test files can be written to "far"
// while hangs is set. The result and errno of the real call pass through unchanged.
extern "C" __attribute__((visibility("default"))) ssize_t sendfile(int to, int from, off_t *at, size_t length)
{
    static const auto send = reinterpret_cast<ssize_t (*)(int, int, off_t *, size_t)>(
        dlsym(RTLD_NEXT, "sendfile"));
    // A descriptor has no name of its own, but its link under /proc/self/fd leads to the path. It
    // is read once, before the waiting.
    const QString name = QFile::symLinkTarget(QString("/proc/self/fd/%1").arg(from));
    // The flag is looked at again each millisecond, so clearing it lets copies that already wait
    // go on.
    while (hangs && name.contains("/far/"))
        usleep(1000);
    return send(to, from, at, length);
}

class SlowDrive : public DocumentWindow {
protected:
    // The switches are static and would slow down the next test. This body runs before the base
    // class is torn down, so a copy that still hangs is let go first.
    ~SlowDrive() override
    {
        driveTakes = 0;
        hangs = false;
    }

    // The text editor is told from other graphics views in the tab by taking the focus. Null means
    // that nobody is editing text, which tests check for after a save.
    QWidget *editor(IKWFixedChildFrame *frame)
    {
        for (auto *view : frame->getView()->findChildren<QGraphicsView *>())
            if (view->focusPolicy() != Qt::NoFocus)
                return view;
        return nullptr;
    }
    // Gives the tests their common start: an open editor whose cursor stands at the end of the
    // line, so that "page 1" has become "page 1!" and further keys follow the mark.
    IKWFixedChildFrame *typing(bool isFullScreen = false) // "!" behind the first line
    {
        IKWFixedChildFrame *frame = openPages(1);
        click(frame, "ribb_edit_edittxt");
        if (isFullScreen) {
            frame->getView()->switchFullScreenRead();
            // The keys below go to QApplication::focusWidget(), which has to be inside the
            // full-screen view by then.
            QApplication::setActiveWindow(frame->getView());
        }
        // Takes the middle of the page's first letter in page coordinates, so the double click
        // meets text at whatever zoom the page is shown. The page must have text, as first() needs
        // an element.
        const QPointF letter = frame->getDoc()->textManager()->getText(1).first().rect.center();
        QTest::mouseDClick(frame->getView()->viewport(), Qt::LeftButton, {},
            frame->getView()->pagePointToViewport(1, letter).toPoint());
        EXPECT_TRUE(editor(frame));
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_End);
        QTest::keyClick(QApplication::focusWidget(), '!');
        return frame;
    }
    // As the keyboard does: to who has the keys now.
    void press(char letter) { QTest::keyClick(window->windowHandle(), letter); }
    // Sent to the native window and not to a widget, so the focus at the time of delivery decides
    // who gets the key, and shortcuts work.
    void press(Qt::Key key, Qt::KeyboardModifiers with = {})
    {
        QTest::keyClick(window->windowHandle(), key, with);
    }
    // A list of names that can be compared before and after. Being enabled is asked relative to
    // the ribbon bar, so disabling something above the bar does not change the result.
    std::string offered(IKWFixedChildFrame *frame)
    {
        QStringList ids;
        for (auto *control : frame->ribbonBar()->findChildren<KWRibbonControl *>())
            if (control->widget() && control->widget()->isEnabledTo(frame->ribbonBar()))
                ids += control->objectName();
        return ids.join(' ').toStdString();
    }
    // Moves by way of the middle, such as (450, 250) between (400, 200) and (500, 300), so that
    // the view sees a movement and not just two ends. The view is left in AnnotTool; who wants to
    // select afterwards has to change the mode.
    void drag(IKWFixedChildFrame *frame, int annotType, QPoint from, QPoint to)
    {
        style.type = annotType;
        style.linewidth = 3;
        frame->getDoc()->annotManager()->setAnnotStyle(&style);
        frame->getView()->setMouseMode(AnnotTool);
        QWidget *const pages = frame->getView()->viewport();
        QTest::mousePress(pages, Qt::LeftButton, {}, from);
        QTest::mouseMove(pages, (from + to) / 2);
        QTest::mouseMove(pages, to);
        QTest::mouseRelease(pages, Qt::LeftButton, {}, to);
    }
    int annots(IKWFixedChildFrame *frame) { return frame->getDoc()->annotManager()->loadAnnot(1).size(); }
    QString text(IKWFixedChildFrame *frame) { return frame->invoke("ContentText", {}).toString().trimmed(); }

    // Saves, and has `act` happen again and again once the window says so. Until then a screen's server would
    // keep what the user does.
    bool saveWhile(IKWFixedChildFrame *frame, const std::function<void()> &act)
    {
        // One flush of 600 ms against a step each 100 ms leaves room for about five steps. Tests
        // that count on them check how many there were, as otherwise they would pass with nothing
        // done.
        driveTakes = 600;
        QTimer steps;
        // With the tab as context, the steps end if it is deleted during the save.
        QObject::connect(&steps, &QTimer::timeout, frame, [&] {
            if (frame->findChild<KWBusyMark *>())
                act();
        });
        steps.start(100);
        // Events have to be handled inside this call, or the timer would not fire before it
        // returns.
        const bool saved = frame->save();
        // Also undoes a longer time that a step has set.
        driveTakes = 0;
        return saved;
    }

    // Its address is handed to setAnnotStyle(), and here it outlives that call.
    stAnnotParam style;
};

TEST_F(SlowDrive, KeepsWhatIsTypedWhileItSaves)
{
    IKWFixedChildFrame *frame = typing();
    QString typed;
    EXPECT_TRUE(saveWhile(frame, [&] {
        // The size is taken before the letter is added, so the steps give a, b, c and so on. A
        // lost, doubled or swapped letter shows in the comparison.
        typed += QChar('a' + typed.size());
        press(typed.back().toLatin1());
        window->resize(window->width() - 20, window->height()); // the page lies elsewhere
    }));
    press('.'); // behind it, although it comes first
    QTest::qWait(50);
    EXPECT_GT(typed.size(), 4);
    ASSERT_TRUE(editor(frame)) << "who saves goes on typing";
    // A click in the corner, away from the text, ends the editing, so that the page holds what was
    // typed when text() reads it.
    QTest::mouseClick(frame->getView()->viewport(), Qt::LeftButton, {}, QPoint(5, 5));
    EXPECT_EQ(text(frame), "page 1!" + typed + ".");
    // Nothing counts as changed any more, so closing the window raises no question about saving.
    frame->getDoc()->changeDocStatus(false);
}

// His input method composes only where the window says that somebody writes. What it still holds is text
// when he saves, and when he ends.
TEST_F(SlowDrive, KeepsWhatIsComposedWhileItSaves)
{
    watchComposing(); // as every program does
    for (bool isFullScreen : { false, true }) {
        IKWFixedChildFrame *frame = typing(isFullScreen);
        const auto compose = [](const QString &holds, const QString &commits = {}) {
            QInputMethodEvent composes(holds, {});
            composes.setCommitString(commits);
            QCoreApplication::sendEvent(QGuiApplication::focusObject(), &composes);
        };
        QString composed;
        int step = 0;
        QTimer steps;
        QObject::connect(&steps, &QTimer::timeout, frame, [&] {
            // Asks as an input method does before it composes. The answer has to stay yes while
            // the busy mark is shown.
            QInputMethodQueryEvent asks(Qt::ImEnabled);
            QCoreApplication::sendEvent(QGuiApplication::focusObject(), &asks);
            ASSERT_TRUE(asks.value(Qt::ImEnabled).toBool()) << isFullScreen;
            // Goes in threes: "n", then "ni", then a commit of one character. The first commit is
            // U+4E00, the next U+4E01, so their order can be checked.
            if (++step % 3)
                return compose(QString("ni").left(step % 3));
            composed += QChar(0x4e00 + composed.size());
            compose({}, composed.right(1));
        });
        // The focus of a window that has just gone full screen arrives later, and compose() sends
        // to whoever has it at that moment.
        EXPECT_TRUE(
            QTest::qWaitFor([] { return QGuiApplication::focusObject() == QApplication::focusWidget(); }));
        // This is never committed by the input method, yet has to be in the text ahead of all that
        // is composed during the save.
        compose("hao");
        steps.start(20);
        EXPECT_TRUE(saveWhile(frame, [] {}));
        steps.stop();
        QTest::qWait(50);
        // Replaces an "n" or "ni" that the last step may have left, so exactly "ma" is still being
        // composed when the editing ends.
        compose("ma");
        frame->getView()->finishAnnotDrawing();
        EXPECT_GT(composed.size(), 4);
        EXPECT_EQ(text(frame).toStdString(), "page 1!hao" + composed.toStdString() + "ma") << isFullScreen;
        frame->getDoc()->changeDocStatus(false);
        frame->closeTab();
    }
}

// What follows a shortcut is for what it opens, and answers nothing there.
TEST_F(SlowDrive, KeepsShortcutsWhileItSaves)
{
    IKWFixedChildFrame *frame = typing();
    // The first letter belongs to the page, the second one and Return to the dialog that the
    // shortcut opens. At least four steps must have run, or the keys behind the shortcut were
    // never pressed.
    const auto saveThenType = [&](Qt::Key key) {
        int step = 0;
        EXPECT_TRUE(saveWhile(frame, [&] {
            if (++step == 1)
                press('a');
            else if (step == 2)
                press(key, Qt::ControlModifier);
            else if (step == 3)
                press('b');
            else if (step == 4)
                press(Qt::Key_Return);
        }));
        EXPECT_GE(step, 4);
    };
    saveThenType(Qt::Key_F);
    KWFindDialog *const finds = KWFindDialog::of(window.get());
    // The dialog comes after the save, and the letter after the dialog, so both are waited for.
    EXPECT_TRUE(QTest::qWaitFor(
        [=] { return finds->isVisible() && !finds->findChild<QLineEdit *>()->text().isEmpty(); }));
    EXPECT_EQ(finds->findChild<QLineEdit *>()->text(), "b");
    finds->close();

    ASSERT_TRUE(editor(frame));
    editor(frame)->setFocus();
    bool asked = false;
    QTimer answers;
    QObject::connect(&answers, &QTimer::timeout, [&] {
        auto *prints = qobject_cast<KWAbstractPrintDialog *>(QApplication::activeModalWidget());
        if (!prints)
            return;
        // The first tick that finds the dialog just notes it, and the next one, 500 ms later,
        // closes it. In between the kept "b" and Return have time to arrive.
        if (std::exchange(asked, true))
            prints->reject();
    });
    answers.start(500);
    saveThenType(Qt::Key_P);
    EXPECT_TRUE(QTest::qWaitFor([&] { return asked && !QApplication::activeModalWidget(); }));
    QTest::qWait(300);
    frame->getView()->finishAnnotDrawing();
    // One "a" from each of the two saves; a "b" here would mean that a dialog's key went to the
    // page.
    EXPECT_EQ(text(frame), "page 1!aa");
    frame->getDoc()->changeDocStatus(false);
}

// He has begun to save the second one later, and that takes longer.
TEST_F(SlowDrive, UncoversATabWhenItsOwnWorkHasEnded)
{
    IKWFixedChildFrame *other = openPages(1, "b.ofd");
    other->getDoc()->changeDocStatus(true);
    IKWFixedChildFrame *frame = typing();
    const auto isCovered = [](IKWFixedChildFrame *tab) { return tab->findChild<KWBusyMark *>() != nullptr; };
    bool isUncovered = false;
    int step = 0;
    EXPECT_TRUE(saveWhile(frame, [&] {
        if (++step != 1)
            return;
        press('a');
        press(Qt::Key_Tab, Qt::ControlModifier);
        EXPECT_FALSE(frame->isVisible()) << "he goes on there";
        // A flush that already sleeps keeps its 600 ms, and those that begin from now on take
        // 1200, so this tab is done while the other still saves.
        driveTakes = 1200;
        QTimer types;
        QObject::connect(&types, &QTimer::timeout, frame, [&] {
            // Waits for the moment when this tab is uncovered and the other is not, and acts on it
            // once.
            if (isUncovered || isCovered(frame) || !isCovered(other))
                return;
            isUncovered = true;
            window->nextTab(true);
            EXPECT_TRUE(frame->isVisible());
            press('b');
        });
        types.start(50);
        // Runs inside a step of the first save, so that save() cannot return before this one does.
        // The cover of the first tab must not wait for that return.
        EXPECT_TRUE(other->save());
    }));
    EXPECT_TRUE(isUncovered);
    press('c');
    QTest::qWait(50);
    frame->getView()->finishAnnotDrawing();
    EXPECT_EQ(text(frame), "page 1!abc");
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(SlowDrive, StopsASearchByItsButtonAndWithItsTab)
{
    for (const bool closes : { false, true }) {
        const QPointer<IKWFixedChildFrame> frame = openPages(1, closes ? "a.ofd" : "b.ofd");
        KWProgress progress;
        progress.inTab = true;
        QTimer::singleShot(600, [&] {
            auto *mark = frame->findChild<KWBusyMark *>();
            ASSERT_TRUE(mark);
            if (closes)
                frame->closeTab();
            else
                QTest::mouseClick(mark->findChild<QPushButton *>(), Qt::LeftButton);
        });
        // Looks at the flag every 50 ms and gives up after 100 rounds, about 5 seconds, so a stop
        // that fails ends in a failed check and not in a test that hangs.
        const auto search = [&] {
            for (int i = 0; i < 100 && !progress.stopped; ++i)
                usleep(50000);
        };
        static_cast<KWDocument *>(frame->getDoc())->work("...", search, &progress);
        EXPECT_TRUE(progress.stopped);
        QTest::qWait(100);
        // The pointer turns null when the tab is deleted, which must happen after closing and must
        // not after the button.
        EXPECT_EQ(!frame, closes);
    }
}

TEST_F(SlowDrive, SavesAgainWhatIsTypedMeanwhile)
{
    IKWFixedChildFrame *frame = typing();
    int step = 0;
    EXPECT_TRUE(saveWhile(frame, [&] {
        if (++step == 1)
            press('a');
        else if (step == 2)
            press(Qt::Key_S, Qt::ControlModifier);
    }));
    QTest::qWait(50); // the letter comes
    // Right after the first save the document is unmodified too, so this would hold too early if
    // the letter had not been waited for. The editor must still be open after the second save.
    EXPECT_TRUE(QTest::qWaitFor([=] { return !frame->getDoc()->isModified() && editor(frame); }));
    frame->getView()->finishAnnotDrawing();
    EXPECT_EQ(text(frame), "page 1!a");
}

// The keys of one window would delete what is selected in the other.
TEST_F(SlowDrive, KeepsNoKeysOfAnotherWindow)
{
    IKWFixedChildFrame *frame = openPages(1);
    drag(frame, AnnotRectangle, { 400, 200 }, { 500, 300 });
    frame->getView()->setMouseMode(HandTool);
    // Meets the left edge of the rectangle halfway down and selects it, so a Delete that reached
    // this window would remove it.
    QTest::mouseClick(frame->getView()->viewport(), Qt::LeftButton, {}, { 400, 250 });
    ASSERT_EQ(annots(frame), 1);
    QWidget other;
    other.show();
    // The key goes to a window that does nothing with it; it must not be kept and given to this
    // one after the save.
    EXPECT_TRUE(saveWhile(frame, [&] { QTest::keyClick(&other, Qt::Key_Delete); }));
    QTest::qWait(50);
    EXPECT_EQ(annots(frame), 1);
}

// It clicks where the pointer is by then, be it with a seal.
TEST_F(SlowDrive, KeepsNoEnterForThePages)
{
    IKWFixedChildFrame *frame = openPages(1);
    auto *view = static_cast<KWDocViewScene *>(frame->getView());
    style.type = AnnotRectangle;
    frame->getDoc()->annotManager()->setAnnotStyle(&style);
    view->setMouseMode(AnnotTool);
    view->setFocus();
    frame->getDoc()->changeDocStatus(true);
    EXPECT_TRUE(saveWhile(frame, [&] { press(Qt::Key_Return); }));
    QTest::qWait(50);
    EXPECT_FALSE(view->isDragging());
    // Shows that Return does begin a drag in this mode, without which the check before would prove
    // nothing. Escape then ends the drag.
    press(Qt::Key_Return);
    EXPECT_TRUE(view->isDragging());
    press(Qt::Key_Escape);
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(SlowDrive, KeepsInkThatDriesMeanwhile)
{
    IKWFixedChildFrame *frame = openPages(1);
    drag(frame, AnnotTablet, { 400, 200 }, { 500, 300 });
    // Longer than in saveWhile(), so that the stroke, which becomes an annotation some time after
    // the pen is lifted, does so during the save. The destructor sets the time back.
    driveTakes = 1200;
    EXPECT_TRUE(frame->getDoc()->save());
    EXPECT_TRUE(QTest::qWaitFor([=] { return annots(frame) == 1; }));
    frame->getDoc()->changeDocStatus(false);
}

// A page that comes into sight meanwhile.
TEST_F(SlowDrive, ShowsTheCardsOfRevisions)
{
    IKWFixedChildFrame *frame = openPages(3);
    auto *view = static_cast<KWDocViewScene *>(frame->getView());
    stTextChar letter;
    letter.page = 3;
    letter.code = 'x';
    letter.rect = QRectF(100, 200, 20, 15);
    frame->getDoc()->annotManager()->addHighLightAnnot({ letter }, AnnotDeletion);
    view->setReviseColumnVisible(true);
    // Page 3 has not been shown before the save, so its card has to be made while the document is
    // busy or be made up for afterwards.
    EXPECT_TRUE(saveWhile(frame, [&] { view->gotoPage(3); }));
    EXPECT_TRUE(QTest::qWaitFor([=] {
        const QImage column = view->viewport()
                                  ->grab(QRect(view->viewport()->width() * 3 / 4, 100, 200, 300))
                                  .toImage();
        return column != QImage(column.size(), column.format())
            && column.convertToFormat(QImage::Format_Indexed8).colorCount() > 2;
    }));
}

// It was read, and nobody asked about it.
TEST_F(SlowDrive, ReplacesNothingThatAnotherProgramWroteMeanwhile)
{
    IKWFixedChildFrame *frame = typing();
    const QString path = frame->getDoc()->filePath();
    // Set before saving, because the question comes up inside save().
    answerNext("CancelBtn");
    bool isReplaced = false;
    EXPECT_FALSE(saveWhile(frame, [&] {
        if (std::exchange(isReplaced, true))
            return;
        // Removing first puts a new file at the path, while whoever has the old one open keeps its
        // content.
        QFile::remove(path);
        write("a.ofd", "other");
    }));
    EXPECT_TRUE(said.contains("其他程序")) << said.toStdString();
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly) && file.readAll() == "other");
    frame->getView()->finishAnnotDrawing();
    // The refused save loses nothing: the typed mark is still in the document.
    EXPECT_EQ(text(frame), "page 1!");
    frame->getDoc()->changeDocStatus(false);
}

// The window closes by itself when the work is done, if nothing is lost by that.
TEST_F(SlowDrive, AsksBeforeItClosesOverWhatWasTypedMeanwhile)
{
    const QPointer<IKWFixedChildFrame> frame = typing();
    int typed = 0;
    bool asked = false;
    QTimer answers;
    // The question blocks in an event loop of its own, so a timer answers it. Rejecting it keeps
    // the window open, and with it the tab that is looked at below.
    QObject::connect(&answers, &QTimer::timeout, [&] {
        auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
        auto *text = box ? box->findChild<QLabel *>("messageText") : nullptr;
        if (text && text->text().startsWith("是否保存")) {
            asked = true;
            box->reject();
        }
    });
    answers.start(20);
    saveWhile(frame, [&] {
        // The count goes up in the test itself: steps one to three type, the fourth finds 3, makes
        // it 4 and closes, later ones do nothing. The close is queued so that it does not run
        // inside the step.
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
        // Each step puts the questions that the window itself asks, and pages go 2, 3, 1. Each
        // step has to stay below 200 ms although a flush takes 600, so none may wait for the save.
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
        // Back to the page where the first list was taken, so that the two lists can be compared.
        // What was disabled for the save has to be offered again.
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
        // This waits until the save is over, and events go on being handled during it. That is why
        // the title set further down is not part of the saved file.
        const HostCall call(window.get());
        EXPECT_LT(pause.milliseconds(), 200);
        // Drawing at eight times the size keeps the document in use on another thread, while the
        // title is read 20 times over about 100 ms. Each answer has to be the title and not an
        // empty one.
        std::thread draws([frame] { frame->getDoc()->getPageImage(1, QRectF(), 8); });
        for (int i = 0; i < 20; ++i) { // whatever holds the document
            EXPECT_EQ(frame->getDoc()->getDocProperty("Title"), "first");
            QTest::qSleep(5);
        }
        draws.join();
        frame->getDoc()->setDocProperty("Title", "second");
    }));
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
    QTimer look;
    look.callOnTimeout([&] {
        auto *dialog = qobject_cast<KWAbstractPrintDialog *>(QApplication::activeModalWidget());
        if (!dialog) // the printers are being asked
            return;
        // Stopped before accept(), which may handle events and would otherwise let this run again.
        look.stop();
        dialog->setPrinters({ out }, false);
        dialog->accept();
        // Something modal has to follow the dialog at once, before the file exists, or the user
        // could close the window in between.
        EXPECT_TRUE(QApplication::activeModalWidget()) << "nothing can be clicked behind it";
        EXPECT_FALSE(QFileInfo::exists(out));
    });
    look.start(0);
    frame->invoke("ribbonControlAction", { "print" });
    EXPECT_TRUE(QTest::qWaitFor([&] { return QFileInfo::exists(out); }, 9000));
}

// Such as for a panel that lists what stands on them.
TEST_F(SlowDrive, KeepsWhatIsTypedWhilePagesAreRead)
{
    IKWFixedChildFrame *frame = typing();
    QString typed;
    QTimer steps;
    QObject::connect(&steps, &QTimer::timeout, frame, [&] {
        typed += QChar('a' + typed.size());
        press(typed.back().toLatin1());
    });
    steps.start(40);
    // Three readings of 100 ms each, on the one page there is, against a letter each 40 ms: about
    // seven fit in, and more than three are asked for.
    PageByPage::of(static_cast<KWDocViewScene *>(frame->getView()))->read({ 1, 1, 1 }, "reads", [](int) {
        QTest::qSleep(100);
        return true;
    });
    steps.stop();
    QTest::qWait(50);
    frame->getView()->finishAnnotDrawing();
    EXPECT_GT(typed.size(), 3);
    EXPECT_EQ(text(frame), "page 1!" + typed);
    frame->getDoc()->changeDocStatus(false);
}

// One that stores his text now and then.
TEST_F(SlowDrive, LetsTheUserTypeWhateverAHostStores)
{
    IKWFixedChildFrame *frame = typing();
    const QVector<QPair<const char *, QVariantList>> calls{ { "saveFile", { "" } },
        { "saveFile", { folder.filePath("copy.ofd") } },
        { "exportFile", { folder.filePath("x.png"), 0, 72, "all", 0 } }, { "getFileStream", { false } } };
    for (const auto &call : calls) {
        {
            // The host's call ends with these braces, before the user's key is pressed. The editor
            // has to outlast each of the four calls, which gives four letters.
            const HostCall host(window.get());
            EXPECT_TRUE(frame->invoke(call.first, call.second).toBool()) << call.first;
        }
        press('a');
    }
    frame->getView()->finishAnnotDrawing();
    EXPECT_EQ(text(frame), "page 1!aaaa");
    frame->getDoc()->changeDocStatus(false);
}

TEST_F(SlowDrive, OpensDocumentsBesideTheWindow)
{
    QDir(folder.path()).mkdir("far");
    const QStringList far{ write("far/a.ofd", ofdOf({ "a" })), write("far/b.pdf", pdfOf({ "b" })) };
    IKWFixedChildFrame *here = openPages(1);
    // Set after the first document has opened; the one opened further down lies outside "far" and
    // is not held up either.
    hangs = true;
    window->openFiles(far);
    EXPECT_EQ(window->currentChildFrame()->infoText(BareFileName), "b.pdf");
    // These are the tabs that stand in for files on their way. The pointers tell when they go: one
    // for the document that arrives, the other because its button is clicked.
    const QPointer<IKWChildFrame> a = window->findChildFrame(far[0]), b = window->findChildFrame(far[1]);
    ASSERT_TRUE(a && b);
    window->openFiles({ far[1] });
    EXPECT_EQ(window->currentChildFrame(), b) << "it is on its way";
    IKWFixedChildFrame *other = openPages(1, "other.pdf");
    window->openFiles({ here->infoText(DocumentPath) });
    EXPECT_EQ(window->currentChildFrame(), here);
    QTest::mouseClick(b->findChild<QPushButton *>(), Qt::LeftButton);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !b; }));

    hangs = false;
    EXPECT_TRUE(QTest::qWaitFor([&] { return !a; }));
    QTest::qWait(50);
    EXPECT_EQ(window->currentChildFrame(), here) << "he goes on there";
    // Its copy is let go as well, but a file that was given up must not open a tab afterwards.
    EXPECT_FALSE(window->findChildFrame(far[1]));
    auto *came = qobject_cast<IKWFixedChildFrame *>(window->findChildFrame(far[0]));
    ASSERT_TRUE(came);
    window->nextTab();
    EXPECT_EQ(window->currentChildFrame(), came) << "in the place where it was awaited";
    EXPECT_EQ(came->getDoc()->pageCount(), 1);
    window->nextTab();
    EXPECT_EQ(window->currentChildFrame(), other);
}

TEST_F(SlowDrive, TellsHostsHowAnOpeningEnds)
{
    QDir(folder.path()).mkdir("far");
    const QString sound = write("far/a.ofd", ofdOf({ "a" })), torn = write("far/torn.ofd", "PK\3\4 nothing"),
                  stopped = write("far/b.ofd", ofdOf({ "b" }));
    for (const QString &name : { sound, torn, stopped }) {
        hangs = true;
        LongestEvent pause;
        // A file that is to be stopped goes on hanging, so closing its tab alone has to end the
        // call. For the other two the copy is let go after 600 ms.
        QTimer::singleShot(600, window.get(), [&] {
            if (name == stopped)
                window->currentChildFrame()->closeTab();
            hangs = name == stopped;
        });
        if (name == torn)
            answerNext("OkBtn");
        // For a host openFile() returns when the outcome is known: true for the sound file, false
        // for the torn and the stopped one, which also leave a message to be fetched.
        const HostCall call(window.get());
        EXPECT_EQ(window->openFile(name), name == sound) << name.toStdString();
        EXPECT_LT(pause.milliseconds(), 200);
        EXPECT_EQ(lastUnheard(window.get()).isEmpty(), name == sound);
    }
}

TEST_F(SlowDrive, ClosesItsWindowAlthoughAFileDoesNotCome)
{
    QDir(folder.path()).mkdir("far");
    hangs = true;
    window->openFiles({ write("far/a.ofd", ofdOf({ "a" })) });
    EXPECT_TRUE(window->close());
    // Done here and not left to the fixture, whose destructor would first let the copy go. The
    // window has to be deleted while the file still hangs.
    window.reset();
}
