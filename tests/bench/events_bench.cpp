// How long the reader's window is held by single events, while somebody uses it on documents that hurt.
// Prints the longest event of every act, and where those above 50 ms spent their time. `events-bench [-v]
// [FOLDER] [NAME...]`: writes the documents into the folder once, and tries those whose names contain one of
// the others. Run it in a release build (-DKW_BENCH=ON) with a HOME of its own, under xvfb-run.
#include <QCursor>
#include <QDir>
#include <QElapsedTimer>
#include <QListWidget>
#include <QScrollBar>
#include <QStandardPaths>
#include <QTabWidget>
#include <QTest>
#include <QTextEdit>
#include <QTimer>
#include <QWheelEvent>

#include <cstdio>

#include "document/IKWDocObjectManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "tests/bench/event_watch.h"
#include "tests/bench/hard_documents.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/pages/KWPageEditFeature.h"
#include "ui/pages/PageEditScene.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/panel/KWPropertiesFeature.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/PageByPage.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTinyTabWidget.h"
#include "ui/window/KWFixedChildFrame.h"

namespace {

// Plays a user at the window and prints a line for what is measured. use() runs the acts for one
// document in a fixed order; they share m_view and m_frame, which it sets anew, and later acts
// build on what earlier ones leave, such as the chosen tool or the open panel.
class User {
public:
    User(IKWMainWindow *window, EventWatch *watch, bool verbose)
        : m_window(window)
        , m_watch(watch)
        , m_verbose(verbose)
    {
        // Questions that nobody expects here must not end the run.
        QObject::connect(&m_impatience, &QTimer::timeout, window, [this] {
            // A box is rejected when two ticks in a row find the same one, so it stays open for
            // one to two seconds.
            auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
            if (box && m_seen == box)
                box->reject();
            m_seen = box;
        });
        m_impatience.start(1000);
    }

    // The file at path may be changed and saved; other is a second document for the acts with
    // tabs. A view outside a KWFixedChildFrame is only read, since text, panels and editing go
    // through m_frame.
    void use(const QString &path, const QString &other)
    {
        m_name = QFileInfo(path).fileName();
        act(
            "open", [&] { m_window->openFile(path); }, 0);
        IKWChildFrame *frame = m_window->currentChildFrame();
        m_view = frame ? frame->findChild<KWDocViewScene *>() : nullptr;
        if (!m_view) {
            printf("%s does not open\n", qUtf8Printable(m_name));
            return;
        }
        m_frame = qobject_cast<KWFixedChildFrame *>(frame);
        report("first show", [&] {
            until([&] { return m_view->document() != nullptr; });
            wait(2000);
        });
        read();
        if (m_frame) {
            text();
            panels();
            edit();
        }
        act(
            "another tab", [&] { m_window->openFile(other); }, 500);
        act(
            "back", [&] { m_window->nextTab(); }, 300);
        act(
            "to and fro", [&] { m_window->nextTab(); }, 300);
        // This must close the other document, as m_view and frame are used again below.
        act(
            "close", [&] { m_window->currentChildFrame()->closeTab(); }, 300);
        m_view->document()->changeDocStatus(false);
        act(
            "zoom again", [&] { m_view->document()->setScale(1.7f); }, 60);
        act(
            "close while drawing", [&] { frame->closeTab(); }, 1000);
    }

private:
    void wait(int milliseconds) { QTest::qWait(milliseconds); }
    void until(const std::function<bool()> &done)
    {
        // Events are handled during the wait, which lasts ten minutes at most; then qFatal() ends
        // the whole run.
        if (!QTest::qWaitFor(done, 600000))
            qFatal("nothing comes of it");
    }

    void report(const char *name, const std::function<void()> &steps)
    {
        // Throws away what was gathered before the steps, so that it is not charged to them.
        m_watch->take();
        steps();
        const QVector<HeldBy> events = m_watch->take();
        // The list has at least one event, even if none reached the limit. With events of 60, 120
        // and 75 ms the line shows 120, and the verbose list has all three.
        HeldBy longest = events.first();
        for (const HeldBy &event : events)
            if (event.milliseconds > longest.milliseconds)
                longest = event;
        printf("%-26s %-24s %7.1f ms (%.1f working, %ld new pages) %s\n", qUtf8Printable(m_name), name,
            longest.milliseconds, longest.working, longest.newPages, qUtf8Printable(longest.what));
        for (const HeldBy &event :
            m_verbose &&longest.milliseconds >= EventWatch::limit ? events : QVector<HeldBy>()) {
            printf("        %.1f ms (%.1f working) %s\n", event.milliseconds, event.working,
                qUtf8Printable(event.what));
            for (const QString &way : event.where)
                printf("            %s\n", qUtf8Printable(way));
        }
        // A later qFatal() would lose lines that are still in the buffer.
        fflush(stdout);
    }
    // What the window does for the user it does in an event.
    void act(const char *name, const std::function<void()> &step, int after)
    {
        // EventWatch times events only, so the step is not called directly but from a timer that
        // the loop delivers. If the step runs a loop of its own, done is set only after that loop
        // has ended. The references stay valid because until() does not return before the step is
        // through.
        report(name, [&] {
            bool done = false;
            QTimer::singleShot(0, m_window, [&] {
                step();
                done = true;
            });
            until([&] { return done; });
            wait(after);
        });
    }
    // The angle is in eighths of a degree, 120 for a notch. The event goes straight to notify(),
    // which times it as if the loop had brought it.
    void turnWheel(QWidget *over, int angle, Qt::KeyboardModifiers keys = {})
    {
        const QPoint place = over->rect().center();
        QWheelEvent event(place, over->mapToGlobal(place), QPoint(), QPoint(0, angle), Qt::NoButton, keys,
            Qt::NoScrollPhase, false);
        m_watch->notify(over, &event);
    }

    void read()
    {
        QWidget *const pages = m_view->viewport();
        report("wheel", [&] {
            for (int i = 0; i < 60; ++i) {
                // Nineteen turns of four notches down, then one of ten notches up, so the
                // direction changes while the view still moves on towards the end.
                turnWheel(pages, i % 20 == 19 ? 1200 : -480);
                wait(12);
            }
            wait(300);
        });
        report("scroll bar", [&] {
            QScrollBar *bar = m_view->verticalScrollBar();
            for (int i = 0; i <= 20; ++i) {
                // The product is made in 64 bits, as a maximum of 200000000 times 20 would not fit
                // an int. The maximum is read when the timer fires, since the range may have
                // changed by then.
                QTimer::singleShot(0, bar, [=] { bar->setValue(int(qint64(bar->maximum()) * i / 20)); });
                wait(15);
            }
            wait(300);
        });
        report("zoom with the wheel", [&] {
            for (int i = 0; i < 24; ++i) {
                turnWheel(pages, i < 12 ? 120 : -120, Qt::ControlModifier);
                wait(15);
            }
            wait(500);
        });
        report("turn pages", [&] {
            for (int key :
                { Qt::Key_Home, Qt::Key_PageDown, Qt::Key_Right, Qt::Key_Right, Qt::Key_End, Qt::Key_Home }) {
                QTest::keyClick(m_view, Qt::Key(key));
                wait(100);
            }
        });
        report("hover and click", [&] {
            for (int i = 0; i < 30; ++i) {
                QTest::mouseMove(pages, QPoint(100 + 20 * i, 100 + 15 * i));
                wait(25);
            }
            QTest::mouseClick(pages, Qt::LeftButton, {}, pages->rect().center());
            wait(100);
        });
        report("resize", [&] {
            for (int i = 0; i < 10; ++i) {
                // The last round gives 940 by 720; afterwards the window returns to the size from
                // main(), for which the fixed mouse positions of later acts are meant.
                m_window->resize(1300 - 40 * i, 900 - 20 * i);
                wait(20);
            }
            m_window->resize(1300, 900);
            wait(500);
        });
        act(
            "turn the view", [&] { m_view->document()->setRotate(90); }, 300);
        act(
            "turn it back", [&] { m_view->document()->setRotate(0); }, 500);
    }

    // Long searches are given up.
    void escapeSoon()
    {
        // Must be called before the act it is meant for, because the act comes back only when its
        // step has ended. With the view as context, nothing happens if the view is gone by then.
        // Escape is sent only while pages are being read, so a quick search gets no stray key.
        QTimer::singleShot(2000, m_view, [this] {
            if (PageByPage::of(m_view)->isReading())
                QTest::keyClick(m_view, Qt::Key_Escape);
        });
    }
    void text()
    {
        QWidget *const pages = m_view->viewport();
        m_frame->setTool(TextTool, 1);
        escapeSoon();
        report("select by dragging", [&] {
            QTest::mousePress(pages, Qt::LeftButton, {}, QPoint(250, 60));
            for (int i = 0; i < 25; ++i) {
                // Built by hand to say that the left button is held during the move. The moves go
                // from (250, 60) to (730, 660), and the release follows a little further on.
                QMouseEvent move(
                    QEvent::MouseMove, QPoint(250 + 20 * i, 60 + 25 * i), Qt::NoButton, Qt::LeftButton, {});
                m_watch->notify(pages, &move);
                wait(10);
            }
            QTest::mouseRelease(pages, Qt::LeftButton, {}, QPoint(750, 700));
            wait(100);
        });
        act(
            "copy", [&] { m_view->copyShortCut(); }, 50);
        escapeSoon();
        report("double click", [&] {
            QTest::mouseDClick(pages, Qt::LeftButton, {}, QPoint(400, 300));
            wait(100);
        });
        report("select all", [&] {
            QTest::keyClick(m_view, Qt::Key_A, Qt::ControlModifier);
            wait(500);
        });
        escapeSoon();
        act(
            "copy all", [&] { m_view->copyShortCut(); }, 50);
        m_frame->setTool(HandTool, 0);
        escapeSoon();
        act(
            "search",
            [&] {
                m_frame->invoke("GoToText", { "nowhere", false, false, false, false });
            },
            50);
        escapeSoon();
        act(
            "find",
            [&] {
                // The words come from latinPages() and textPages(), which must keep them. The
                // suffix of the name decides: whatever is not a PDF is searched for the Chinese
                // one.
                m_frame->invoke(
                    "GoToText", { m_name.endsWith("pdf") ? "fox" : "永和", false, false, false, false });
            },
            300);
    }

    void panels()
    {
        // Only labels for the output: their order must match the tabs of the panel, and their
        // number the loop below.
        static const char *const names[] = { "outline", "thumbnails", "bookmarks", "tags", "annotations",
            "layers", "signatures", "documents", "revisions", "attachments" };
        act(
            "panel opens", [&] { m_frame->invoke("showNaviPanel", { true }); }, 300);
        for (int i = 0; i < 10; ++i) {
            act(
                names[i], [&] { m_frame->naviPanel()->setCurrentIndex(i); }, 500);
            auto *list = i == 1 ? m_frame->naviPanel()->findChild<QListWidget *>() : nullptr;
            if (!list)
                continue;
            report("scroll thumbnails", [&] {
                for (int turn = 0; turn < 40; ++turn) {
                    turnWheel(list->viewport(), -960);
                    wait(12);
                }
                wait(500);
            });
            report("pages beside them", [&] {
                for (int turn = 0; turn < 20; ++turn) {
                    turnWheel(m_view->viewport(), -960);
                    wait(12);
                }
                wait(300);
            });
        }
        act(
            "panel closes", [&] { m_frame->invoke("showNaviPanel", { false }); }, 300);
    }

    // The steps depend on each other: the key for deleting goes to what the move has left chosen,
    // and typing needs the editor that the act before it has opened.
    void objects()
    {
        QWidget *const pages = m_view->viewport();
        act(
            "edit objects", [&] { m_frame->setTool(EditObjectTool, 37); }, 500);
        report("choose objects", [&] {
            for (int i = 0; i < 10; ++i) {
                QTest::mouseMove(pages, QPoint(300 + 20 * i, 200 + 15 * i));
                QTest::mouseClick(pages, Qt::LeftButton, {}, QPoint(300 + 20 * i, 200 + 15 * i));
                wait(50);
            }
        });
        IKWDocObjectManager *const manager = m_view->document()->objectManager();
        const int page = m_view->firstVisiblePage();
        QPoint from;
        // Looks for an object whose centre is at least 100 pixels inside the view, so that the
        // drag by (40, 30) stays within it. If there is none, the centre of the last object is
        // used.
        for (const stPageObject &object : manager->pageObjects(page)) {
            from = m_view->pagePointToViewport(page, object.rect.center()).toPoint();
            if (pages->rect().adjusted(100, 100, -100, -100).contains(from))
                break;
        }
        report("move an object", [&] {
            QTest::mousePress(pages, Qt::LeftButton, {}, from);
            QTest::mouseMove(pages, from + QPoint(10, 10));
            QTest::mouseMove(pages, from + QPoint(40, 30));
            QTest::mouseRelease(pages, Qt::LeftButton, {}, from + QPoint(40, 30));
            wait(300);
        });
        report("delete it", [&] {
            QTest::keyClick(pages, Qt::Key_Delete);
            wait(300);
        });
        act(
            "open a text",
            [&] {
                auto *scene = m_view->layer<KWFixedDocEditScene>();
                // The objects are fetched again, as the deletion may have changed their indexes.
                // The first one that agrees to be edited ends the loop.
                for (const stPageObject &object : manager->pageObjects(page))
                    if (object.type == 0 && scene->beginEdit(page, object.index, {}, 0))
                        break;
            },
            300);
        if (auto *text = pages->findChild<QTextEdit *>()) {
            report("type", [&] {
                QTest::keyClicks(text, "abc", {}, 30);
                wait(300);
            });
            report("close it", [&] {
                QTest::mouseClick(pages, Qt::LeftButton, {}, QPoint(20, 20));
                wait(500);
            });
        }
        act(
            "edit no objects", [&] { m_frame->setTool(HandTool, 0); }, 100);
    }

    void edit()
    {
        QTimer steps;
        // The dialog holds up the step, so this timer works it from inside the dialog's loop. page
        // lives in the lambda and counts the ticks that find the tabs: the first four show the
        // tabs 1 to 4, the fifth closes the dialog, after about two seconds.
        QObject::connect(&steps, &QTimer::timeout, m_window, [&, page = 0]() mutable {
            QWidget *dialog = QApplication::activeModalWidget();
            auto *tabs = dialog ? dialog->findChild<KWTinyTabWidget *>() : nullptr;
            if (tabs && ++page < 5)
                tabs->setCurrentIndex(page);
            else if (tabs)
                dialog->close();
        });
        steps.start(400);
        act(
            "properties", [&] { m_frame->feature<KWPropertiesFeature>()->on_appmenu_docproperty_clicked(); },
            100);
        // Otherwise the timer would turn and close other dialogs with such tabs.
        steps.stop();
        if (!m_name.endsWith("pdf")) {
            objects();
            act(
                "page grid", [&] { m_frame->invoke("selectRibbinPage", { "tab_page" }); }, 800);
            report("scroll the grid", [&] {
                for (int turn = 0; turn < 40; ++turn) {
                    turnWheel(m_frame->feature<KWPageEditFeature>()->scene()->viewport(), -960);
                    wait(12);
                }
                wait(500);
            });
            act(
                "back to the pages", [&] { m_frame->invoke("selectRibbinPage", { "tab_start" }); }, 500);
        }
        act(
            "note",
            [&] {
                m_frame->invoke("addTextAnnot", { 1, "x", "宋体", "12", 50, 50, "#ff0000" });
            },
            300);
        act(
            "save", [&] { m_frame->save(); }, 300);
    }

    IKWMainWindow *m_window;
    EventWatch *m_watch;
    bool m_verbose;
    QTimer m_impatience;
    // Becomes null when the box is deleted, so a new box at the same address is not taken for the
    // old one.
    QPointer<KWMessageBox> m_seen;
    QString m_name;
    KWDocViewScene *m_view = nullptr;
    KWFixedChildFrame *m_frame = nullptr;
};

} // namespace

int main(int argc, char **argv)
{
    EventWatch watch(argc, argv);
    QStringList names = watch.arguments().mid(1);
    // Removed first, so that -v may stand anywhere and is not taken for the folder. The folder is
    // the first argument left, and names can be given only after it.
    const bool verbose = names.removeAll("-v") > 0;
    QDir folder(names.isEmpty() ? QDir::tempPath() + "/hard-documents" : names.takeFirst());
    folder.mkpath(".");
    const auto pathOf = [&](const HardDocument &document) {
        const QString path = folder.filePath(QString::fromLatin1(document.name));
        QFile file(path);
        // Existing files are kept, because some take long to make. After a change to a generator
        // its old file must be deleted by hand.
        if (!file.exists() && file.open(QIODevice::WriteOnly))
            file.write(document.bytes());
        return path;
    };

    if (KWMainFrame_Init("default") != 0)
        return 1;
    IKWMainWindow *window = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &window);
    window->resize(1300, 900);
    window->show();
    QTest::qWait(1000);
    User user(window, &watch, verbose);
    // Written even when the names leave it out, as the acts with tabs need it.
    const QString other = pathOf(hardDocuments().first());
    for (const HardDocument &document : hardDocuments()) {
        const auto meant = [&](const QString &name) {
            return QString::fromLatin1(document.name).contains(name);
        };
        if (!names.isEmpty() && std::none_of(names.begin(), names.end(), meant))
            continue;
        const QString copy = folder.filePath("copy-of-" + QString::fromLatin1(document.name)); // it is saved
        // QFile::copy() does not overwrite, so a copy left by an aborted run has to go first.
        QFile::remove(copy);
        QFile::copy(pathOf(document), copy);
        user.use(copy, other);
        QFile::remove(copy);
    }
    // Widgets must be gone before the application object, which is destroyed at the end of main().
    delete window;
    return 0;
}
