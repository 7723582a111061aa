// Uses the reader's real window as people do who don't wait: everything that its ribbon offers, and all that
// can happen next, on a drive that takes a second for each write. Prints every pair after which the document
// is another, a typed text is gone, or the window stood still; a crash ends the run, and `-from N` goes on
// behind it.
//
//     window-sweep [-from N] [-only TEXT] [-part 0/4] [-finger SOCKET] a.ofd|a.pdf|a.png
//
// It presses keys and buttons with xdotool, so it needs a screen of its own with a window manager, and a HOME
// of its own: Xvfb :9 & DISPLAY=:9 openbox & DISPLAY=:9 HOME=/tmp/home window-sweep a.ofd
//
// Xvfb has no finger: Qt is told what it would hear of one. Xorg has, with the video driver "dummy" and a
// device of the driver "inputtest" (Option "DeviceType" "Touch"), whose "SocketPath" is the socket.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <future>
#include <thread>

#include <QDialog>
#include <QDir>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QStandardPaths>
#include <QTest>
#include <QTreeView>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWApplication.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWTools.h"

// ---- the drive ----

static std::string slowFolder;
// Atomic because the driving thread sets it while other threads read it in the middle of their
// writes.
static std::atomic_bool isSlow{ false };

// RTLD_NEXT finds the definition behind this program's own, which is the one of the C library. A
// plain call to fsync or rename from here would end up in the wrappers below and call itself
// without end.
template <class Function> static Function realOne(const char *name)
{
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

// Sleeps in the thread that writes, so a save in the window's thread makes the window stand still
// and one in another thread does not. The folder's name is set before the driver starts and is
// only read after that.
static void takeTime(const char *path)
{
    if (isSlow && !strncmp(path, slowFolder.c_str(), slowFolder.size()))
        usleep(1000000);
}

// Exported under the C name, so that calls from the shared libraries find this function before the
// system's.
extern "C" __attribute__((visibility("default"))) int fsync(int file)
{
    static const auto flush = realOne<int (*)(int)>("fsync");
    // readlink() writes no closing zero. The buffer starts out zeroed and its last byte is held
    // back, so the path ends properly. If the link can't be read, the flush goes ahead without
    // delay.
    char path[PATH_MAX] = "";
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    if (readlink(link.c_str(), path, sizeof path - 1) > 0)
        takeTime(path);
    return flush(file);
}

extern "C" __attribute__((visibility("default"))) int rename(const char *from, const char *to) noexcept
{
    static const auto move = realOne<int (*)(const char *, const char *)>("rename");
    // The wait comes before the move, so during that second the old file is still in its place.
    takeTime(to);
    return move(from, to);
}

// ---- the finger ----

namespace {

// Sends touches to the socket of the screen's input driver. Without a path it stays closed,
// isReal() is false, and the user below pretends the touches through Qt.
class Finger {
public:
    explicit Finger(const QString &socketPath)
    {
        sockaddr_un address = {};
        address.sun_family = AF_UNIX;
        qstrncpy(address.sun_path, qPrintable(socketPath), sizeof address.sun_path);
        m_socket = socketPath.isEmpty() ? -1 : socket(AF_UNIX, SOCK_STREAM, 0);
        if (m_socket < 0)
            return;
        // Sent byte for byte, so the order and sizes of the members matter: 4 + 4 + 2 + 2 are the
        // 12 bytes that the first member states.
        const struct {
            uint32_t length = 12, version = 0;
            uint16_t major = 1, minor = 1;
        } hello;
        char answer[12];
        // The reply is waited for but not looked into. A failure ends the program, so a run that
        // asked for a real finger does not go on without one.
        if (connect(m_socket, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0
            || write(m_socket, &hello, sizeof hello) != sizeof hello
            || read(m_socket, answer, sizeof answer) != sizeof answer) {
            perror(qPrintable(socketPath));
            exit(1);
        }
    }
    bool isReal() const { return m_socket >= 0; }
    void touch(Qt::TouchPointState state, QPoint place)
    {
        const int began = 18, moved = 19, ended = 20; // as XInput counts them
        struct {
            uint32_t length = 1056, touch = 6;
            uint32_t id = 0, phase = 0;
            uint32_t hasRaw = 0;
            uint8_t given[8] = { 3 }; // the first two values
            double values[64] = {}, raw[64] = {};
        } event;
        // Five numbers of 4 bytes and 8 flags make 28, padded to 32 for the doubles. These are 128
        // of 8 bytes, or 1024, and the sum is 1056.
        static_assert(sizeof event == 1056, "the driver's own");
        const QSize screen = QGuiApplication::primaryScreen()->size();
        // Pressing adds 1 and the other states add 0, so the moves and the release carry the
        // number of the touch that they belong to.
        event.id = m_id += state == Qt::TouchPointPressed;
        event.phase = state == Qt::TouchPointPressed ? began : state == Qt::TouchPointMoved ? moved : ended;
        // The driver's range is 65536 wide, whatever the screen has. Half a pixel is added to hit
        // the middle: 960 of 1920 becomes 960.5 * 65536 / 1920, about 32785.
        event.values[0] = (place.x() + 0.5) * 65536 / screen.width();
        event.values[1] = (place.y() + 0.5) * 65536 / screen.height();
        if (write(m_socket, &event, sizeof event) != sizeof event)
            perror("finger");
    }

private:
    int m_socket = -1;
    uint32_t m_id = 0;
};

// ---- the user ----

struct State {
    QByteArray text;
    // One line for each annotation, so the line breaks count them.
    QString annots;
    int pages = 0, signatures = 0;
    bool isOpen = false;

    QString differenceFrom(const State &before) const
    {
        QStringList all;
        // If one of the two has no document, its other members are empty, and to list them as
        // differences would mean nothing.
        if (isOpen != before.isOpen)
            return "closed";
        if (text != before.text)
            all += QString("text (%1 for %2 letters)").arg(text.size()).arg(before.text.size());
        if (annots != before.annots)
            all += QString("annotations (%1 for %2)").arg(annots.count('\n')).arg(before.annots.count('\n'));
        if (pages != before.pages)
            all += QString("pages (%1 for %2)").arg(pages).arg(before.pages);
        if (signatures != before.signatures)
            all += QString("signatures (%1 for %2)").arg(signatures).arg(before.signatures);
        return all.join(", ");
    }
};

// Its methods run in the driving thread, and the work on widgets is sent to the window's thread
// with atWindow() or start(). run() goes through the pairs, and tryPair() begins an action, lets
// the event happen, tidies up and compares the states.
class User {
public:
    // "1/4" gives the part 1 of 4. An empty part gives 0 of 1, which fits each number. A touch
    // device is made only if there is no real finger.
    User(IKWMainWindow *window, const QString &path, int from, const QString &only, const QString &part,
        const QString &finger)
        : m_window(window)
        , m_source(path)
        , m_from(from)
        , m_only(only)
        , m_part(part.section('/', 0, 0).toInt())
        , m_of(qMax(1, part.section('/', 1).toInt()))
        , m_finger(finger)
        , m_touch(m_finger.isReal() ? nullptr : QTest::createTouchDevice())
    {
    }

    void run()
    {
        open();
        QStringList ids;
        atWindow([&] {
            // Asks whether the control itself is enabled, whatever the state of the widget that
            // holds it, so controls on a disabled page are tried as well.
            for (auto *control :
                m_frame ? m_frame->findChildren<KWRibbonControl *>() : QList<KWRibbonControl *>())
                if (control->widget() && control->widget()->isEnabledTo(control->parentWidget()))
                    ids += control->objectName();
        });
        ids.removeDuplicates();
        // The sorted order gives a pair the same number in each run on the same kind of document,
        // which -from and -part rely on.
        ids.sort();
        ids = QStringList({ "nothing", "saves", "panel", "full screen", "seal" }) + ids;
        QStringList typed{ "a remark", "a note", "a revision" };
        // Typing into the page is tried only where the ribbon has the control for it.
        if (ids.contains("ribb_btn_insertText"))
            typed.prepend("text");
        for (const QString &what : typed)
            ids += { QString("types %1").arg(what), QString("types %1, saves").arg(what) };
        const auto events = this->events();
        int number = 0, shown = 0;
        for (const QString &id : qAsConst(ids))
            for (const auto &event : events) {
                const QString pair = id + " | " + event.first;
                // The number grows before the filters are asked, so it does not depend on them.
                // With -part 1/4 the pairs 1, 5, 9 and so on are run; an empty -only is contained
                // in any name.
                if (++number < m_from || number % m_of != m_part || !pair.contains(m_only))
                    continue;
                printf("%d %-70s\r", number, qUtf8Printable(pair)); // the last one, should it end here
                fflush(stdout);
                const QString fault = tryPair(id, event.second);
                if (!fault.isEmpty())
                    printf("%d %s: %s\n", number, qUtf8Printable(pair), qUtf8Printable(fault));
                ++shown;
            }
        printf("%d pairs\n", shown);
        fflush(stdout);
    }

private:
    using Act = std::function<void()>;

    // Runs it in the window's thread, whatever the window waits for; answers after how long.
    int atWindow(const Act &act)
    {
        // Shared because the queued function has to be copyable and a promise is not.
        auto done = std::make_shared<std::promise<void>>();
        QElapsedTimer since;
        since.start();
        // A queued call is also run by the event loop of an open dialog or menu, so this gets
        // through while the window waits for an answer.
        QMetaObject::invokeMethod(
            m_window,
            [act, done] {
                act();
                done->set_value();
            },
            Qt::QueuedConnection);
        // The act may refer to variables of the caller, which stay alive because this waits. After
        // a minute the process ends instead of returning, so the act can't run later on variables
        // that are gone.
        if (done->get_future().wait_for(std::chrono::seconds(60)) != std::future_status::ready) {
            printf("\nthe window answers no more\n");
            fflush(stdout);
            // Leaves without destructors or exit handlers, which might wait for the window that
            // hangs.
            std::_Exit(2);
        }
        return int(since.elapsed());
    }
    // Returns at once. Use it for acts that may open a dialog and come back only when that is
    // closed, and let them capture values and not local variables by reference.
    void start(const Act &act) { QMetaObject::invokeMethod(m_window, act, Qt::QueuedConnection); }
    // For so long; answers the longest time in which nothing else could happen.
    int wait(int milliseconds)
    {
        QElapsedTimer since;
        since.start();
        int longest = 0;
        while (since.elapsed() < milliseconds) {
            // An empty act takes as long as the window is busy with something else, so the longest
            // round trip is the time for which it stood still.
            longest = qMax(longest, atWindow([] {}));
            usleep(5000);
        }
        return longest;
    }
    // Waits for xdotool to end, but in the driving thread, so the window can handle the input
    // meanwhile.
    void xdo(const QString &commands) { m_failed |= system(qPrintable("xdotool " + commands)) != 0; }
    // Counts from the middle of the visible page area and answers in screen coordinates, as
    // xdotool needs them.
    QPoint onPage(int x, int y)
    {
        QPoint place;
        atWindow([&] {
            if (m_view)
                place = m_view->viewport()->mapToGlobal(m_view->viewport()->rect().center() + QPoint(x, y));
        });
        return place;
    }
    void click(QPoint place, int button = 1, int times = 1)
    {
        // X counts the right button as 3 and a wheel step down as 5. 60 ms between repeats is
        // short enough for a double click.
        xdo(QString("mousemove %1 %2 click --repeat %3 --delay 60 %4")
                .arg(place.x())
                .arg(place.y())
                .arg(times)
                .arg(button));
    }
    // Two moves of half the way each, so the window sees the pointer on its way and not just at
    // the end. The "--" keeps xdotool from taking negative distances for options.
    void drag(QPoint from, QPoint by)
    {
        xdo(QString(
            "mousemove %1 %2 mousedown 1 mousemove_relative -- %3 %4 mousemove_relative -- %3 %4 mouseup 1")
                .arg(from.x())
                .arg(from.y())
                .arg(by.x() / 2)
                .arg(by.y() / 2));
    }
    void touch(Qt::TouchPointState state, QPoint place)
    {
        if (m_finger.isReal())
            m_finger.touch(state, place);
        else
            start([=] { pretend(state, place); });
        // Leaves the window time between the points of a swipe.
        usleep(15000);
    }
    void pretend(Qt::TouchPointState state, QPoint place)
    {
        // A modal dialog gets the touch in place of the page, because it would keep a finger from
        // what lies behind it.
        QWidget *modal = QApplication::activeModalWidget();
        QWidget *on = modal ? modal : m_view ? m_view->viewport() : nullptr;
        if (!on || !on->isVisible())
            return;
        place = on->mapFromGlobal(place);
        QTest::QTouchEventSequence touch = QTest::touchEvent(on, m_touch, false);
        state == Qt::TouchPointPressed     ? touch.press(0, place, on)
            : state == Qt::TouchPointMoved ? touch.move(0, place, on)
                                           : touch.release(0, place, on);
        // False keeps Qt from handling further events inside this act; they come later, from the
        // window's own loop.
        touch.commit(false);
    }
    void swipe(QPoint from, QPoint by)
    {
        touch(Qt::TouchPointPressed, from);
        // A swipe by (20, -200) moves in steps of (4, -40). With no distance the five moves stay
        // in place and it is a tap.
        for (int step = 1; step <= 5; ++step)
            touch(Qt::TouchPointMoved, from + by * step / 5);
        touch(Qt::TouchPointReleased, from + by);
    }

    // What can happen after an action. The order counts, as it goes into the numbers of the pairs.
    QVector<QPair<QString, Act>> events()
    {
        QVector<QPair<QString, Act>> all;
        for (const char *key : { "Escape", "Return", "space", "Delete", "BackSpace", "Tab", "Next", "F11",
                 "x", "ctrl+s", "ctrl+z", "ctrl+a", "ctrl+p", "ctrl+f", "ctrl+w" })
            all.append({ key, [this, key] { xdo(QString("key ") + key); } });
        all.append({ "click", [this] { click(onPage(-60, 80)); } });
        all.append({ "right click", [this] { click(onPage(-60, 80), 3); } });
        all.append({ "double click", [this] { click(onPage(-60, 80), 1, 2); } });
        all.append({ "drag", [this] { drag(onPage(-60, 80), QPoint(100, 60)); } });
        all.append({ "wheel", [this] { click(onPage(0, 0), 5, 3); } });
        all.append({ "swipe", [this] { swipe(onPage(-60, 80), QPoint(20, -200)); } });
        all.append({ "tap", [this] { swipe(onPage(-60, 80), QPoint()); } });
        all.append({ "Escape, then a click", [this] {
                        xdo("key Escape");
                        wait(50);
                        click(onPage(-60, 80));
                    } });
        // The other file opens in a tab of its own; after 300 ms the next tab is chosen, to come
        // back to the document under test.
        all.append({ "another file arrives", [this] {
                        start([this] {
                            bringToFront(m_window);
                            m_window->openFiles({ m_other });
                        });
                        wait(300);
                        start([this] { m_window->nextTab(); });
                    } });
        all.append({ "the file is changed", [this] {
                        QFile(m_path).open(QIODevice::Append);
                        start(
                            [this] { m_window->setGeometry(m_window->geometry().adjusted(0, 0, -40, -40)); });
                    } });
        // Only started, since closing may ask a question that dismiss() has to answer.
        all.append({ "closes", [this] { start([this] { m_window->close(); }); } });
        return all;
    }

    // Picks the tool by the word in the name, opens its field the way that tool needs it, and
    // types. m_types then tells whether a field on the page had the keys.
    void beginToType(const QString &id)
    {
        const QPoint place = onPage(-100, -100);
        const auto choose = [this](const char *control) {
            press(control);
            wait(100);
        };
        if (id.contains("text")) {
            choose("ribb_btn_insertText");
            click(place);
        } else if (id.contains("remark")) {
            // The drag gives the size of the box to write in.
            choose("ribb_btn_annot_free_text");
            drag(place, QPoint(200, 80));
        } else if (id.contains("note")) {
            choose("ribb_btn_annot_note_box");
            click(place);
            wait(500); // two clicks are none that is double
            click(place + QPoint(60, 60));
        } else {
            // A revision belongs to letters, so the drag has to start on one.
            choose("ribb_btn_review_annotrevise");
            drag(onText(), QPoint(80, 0));
        }
        wait(150);
        xdo("type --delay 10 typed");
        wait(50);
        m_types = isTyping();
    }
    QPoint onText()
    {
        QPoint place;
        atWindow([&] {
            const int page = m_view->firstVisiblePage();
            IKWDocTextManager *texts = document()->textManager(); // a picture has none
            // Stops at the first letter that is in view and no blank or control character (code
            // above 32). If there is none, the place of the last letter is used.
            for (const stTextChar &letter : texts ? texts->getText(page) : stTextChars()) {
                place = m_view->pagePointToViewport(page, letter.rect.center()).toPoint();
                if (letter.code > 32 && m_view->viewport()->rect().contains(place))
                    break;
            }
            place = m_view->viewport()->mapToGlobal(place);
        });
        return place;
    }
    // Brings the window into the state that the event is to hit. Names that are not handled here
    // are taken as controls of the ribbon.
    void beginTo(const QString &id)
    {
        const bool saves = id.endsWith("saves");
        if (id.startsWith("types"))
            beginToType(id);
        else if (saves)
            atWindow([this] { document()->changeDocStatus(true); });
        // The drive becomes slow before the key is sent, or the first write might slip through at
        // full speed. After 400 ms the save is still within its first slow second, so "more" is
        // typed while it runs.
        if (saves) {
            isSlow = true;
            xdo("key ctrl+s");
            wait(400);
            if (m_types)
                xdo("type --delay 10 more");
        } else if (id == "panel") {
            // The list gets the focus, so that the keys of the events go to the panel and not to
            // the page.
            atWindow([this] {
                m_frame->invoke("showNaviPanel", { true });
                auto *panel = m_frame->findChild<KWNaviPanel *>();
                if (!panel)
                    return;
                panel->setCurrentIndex(0);
                if (auto *list = panel->findChild<QTreeView *>())
                    list->setFocus();
            });
        } else if (id == "full screen") {
            xdo("key F11");
        } else if (id == "seal") {
            press("ribb_btn_stamp_sign");
            wait(600);
            atWindow([] {
                QWidget *dialog = QApplication::activeModalWidget();
                auto *pin = dialog ? dialog->findChild<QLineEdit *>("keyPinEdit") : nullptr;
                if (pin)
                    pin->setText("123456");
            });
            // Started without waiting, because the click may open something that has to be
            // answered first.
            start([] {
                QWidget *dialog = QApplication::activeModalWidget();
                if (auto *ok = dialog ? dialog->findChild<QPushButton *>("dlgOK") : nullptr)
                    ok->click();
            });
            wait(700); // it does not trust the first moment
        } else if (!id.startsWith("types") && id != "nothing") {
            press(id);
        }
        wait(150);
    }
    void press(const QString &control)
    {
        // A control may open a dialog and return only when that closes, so nothing waits for the
        // click.
        start([=] {
            if (auto *ribbon = m_frame ? m_frame->findChild<KWFrameRibbon *>() : nullptr)
                ribbon->click(control);
        });
    }
    IKWDocument *document() { return m_view ? m_view->document() : nullptr; }

    QString tryPair(const QString &id, const Act &event)
    {
        // A new copy is opened only if the last pair left something behind, so harmless pairs can
        // share a document.
        if (!m_frame || m_spoiled)
            open();
        const State fresh = state();
        m_types = false;
        beginTo(id);
        const bool types = m_types;
        // Taken after the action has begun, so what the action itself changed is not blamed on the
        // event. The comparison with the fresh state further down only decides whether to open a
        // new copy.
        const State before = state();
        const bool wasModified = isModified();
        event();
        int longest = wait(250);
        // Off before the tidying, which would otherwise have to sit through the slow writes too.
        isSlow = false;
        dismiss();
        const State after = state();
        QStringList faults;
        if (id.startsWith("types") && !types)
            faults += "nothing could be typed";
        State expected = before;
        if (types) { // and nothing else
            expected.text = after.text;
            // Typing may add or change an annotation. If there are fewer than before, the old list
            // stays expected and the loss is reported.
            if (after.annots.count('\n') >= before.annots.count('\n'))
                expected.annots = after.annots;
        }
        const QString changed = after.differenceFrom(expected);
        if (!changed.isEmpty() && (after.isOpen || wasModified)) // an unchanged one may close
            faults += changed;
        // The wait above lasts 250 ms, but a single answer may take longer and is then returned in
        // full, such as about 1000 for a save in the window's own thread.
        if (longest > 300)
            faults += QString("stood still for %1 ms").arg(longest);
        // Only "typ" is looked for, since an event may take off the last letters. For the same
        // reason "typedmor" is enough after a save: BackSpace turns "typedmore" into just that.
        if (types && after.isOpen && !(after.text.contains("typ") || after.annots.contains("typ")))
            faults += "what was typed is gone";
        else if (types && id.contains("saves") && after.isOpen
            && !(after.text.contains("typedmor") || after.annots.contains("typedmor")))
            faults += "what was typed while it saved is gone: " + after.annots.simplified().right(80);
        // Measured against the state before the action. A document marked as modified counts as
        // well, even if its content is the same.
        m_spoiled = !after.differenceFrom(fresh).isEmpty() || isModified();
        return faults.join("; ");
    }

    bool isTyping()
    {
        bool is = false;
        atWindow([&] {
            // The viewport is no ancestor of itself, so a focus on the bare page does not count,
            // only one in a field that lies on it.
            const QWidget *keys = QApplication::focusWidget();
            is = keys && m_view && m_view->viewport()->isAncestorOf(keys);
        });
        return is;
    }
    bool isModified()
    {
        // Starts as true, and a missing document counts as modified, so that the next pair opens a
        // new one.
        bool is = true;
        atWindow([&] { is = !document() || document()->isModified(); });
        return is;
    }

    // As it would be saved: what is being typed is not in it yet.
    State state()
    {
        // Without a document this stays as it is, with isOpen false.
        State now;
        atWindow([&] {
            IKWDocument *document = this->document();
            if (!document || !m_frame)
                return;
            now.isOpen = true;
            now.pages = document->pageCount();
            now.signatures = document->signatureCount();
            now.text = m_frame->invoke("ContentText", {}).toString().toUtf8();
            // Pages count from 1. A document without annotations to manage ends the loop at once
            // and leaves the list empty.
            for (int page = 1; document->annotManager() && page <= now.pages; ++page)
                for (const stAnnotProp &annot : document->annotManager()->loadAnnot(page))
                    now.annots += QString("%1 %2 %3,%4 %5\n")
                                      .arg(page)
                                      .arg(annot.annotType)
                                      .arg(annot.rect.x())
                                      .arg(annot.rect.y())
                                      .arg(document->annotManager()
                                               ->getAnnotProperty(annot.handle, AnnotProperty::Text)
                                               .toString()
                                          + annot.remark);
        });
        return now;
    }

    // Ends whatever is open, keeping what was typed.
    void dismiss()
    {
        for (int i = 0; i < 60; ++i) {
            bool isOpen = false;
            atWindow([&] {
                // A popup is closed before a dialog, and one thing goes in each round, as closing
                // one may uncover or open another.
                QWidget *open = QApplication::activePopupWidget();
                if (!open)
                    open = QApplication::activeModalWidget();
                isOpen = open;
                // It may ask whether to stop what it does.
                auto *yes = open && i > 20 ? open->findChild<QPushButton *>("YesBtn") : nullptr;
                // Tried from round 21 on; before that a dialog is rejected. The calls are queued
                // so that a question asked in reply does not hold up this act.
                if (yes)
                    QMetaObject::invokeMethod(yes, &QPushButton::click, Qt::QueuedConnection);
                else if (auto *dialog = qobject_cast<QDialog *>(open))
                    QMetaObject::invokeMethod(dialog, &QDialog::reject, Qt::QueuedConnection);
                else if (open)
                    open->close();
            });
            if (!isOpen)
                break;
            wait(30);
        }
        // Waits while the busy mark is shown, for about 5 seconds at most: 100 rounds of 50 ms.
        for (int i = 0; i < 100; ++i) { // what works ends
            bool works = false;
            atWindow([&] { works = m_frame && m_frame->findChild<KWBusyMark *>(); });
            if (!works)
                break;
            wait(50);
        }
        atWindow([this] {
            if (!m_frame || !m_view || !m_view->document())
                return;
            // Brings what is still being typed into the document, where state() can see it. The
            // tool and the full screen are put back so that the next pair starts from the same
            // place.
            m_view->finishAnnotDrawing();
            m_view->setMouseMode(HandTool);
            if (m_view->isFullScreenRead())
                m_view->exitFullScreenRead();
        });
        wait(30);
    }

    void open()
    {
        // Repeats until no document is shown, as several tabs may be open and each round closes
        // one at most.
        for (bool isOpen = true; isOpen;) {
            start([this] {
                IKWChildFrame *frame = m_window->currentChildFrame();
                auto *view = frame ? frame->findChild<KWDocViewScene *>() : nullptr;
                if (view && view->document()) {
                    // Marked as unchanged, so that closing the tab does not ask whether to save
                    // the document.
                    view->document()->changeDocStatus(false);
                    frame->closeTab();
                }
            });
            // If closing asks a question, the started act above is still waiting in it, and this
            // one runs inside the question's event loop and answers No.
            atWindow([&] {
                QWidget *question = QApplication::activeModalWidget(); // about what is there beside the
                                                                       // document
                if (auto *loses = question ? question->findChild<QPushButton *>("NoBtn") : nullptr)
                    loses->click();
                IKWChildFrame *frame = m_window->currentChildFrame();
                isOpen = frame && frame->findChild<KWDocViewScene *>();
            });
        }
        wait(50);
        static int number = 0;
        // A new name each time, so the check of the path below can't be met by the document that
        // was open before.
        m_path = QString::fromStdString(slowFolder) + QString("/%1.").arg(++number)
            + QFileInfo(m_source).suffix();
        m_other = QString::fromStdString(slowFolder) + "/other." + QFileInfo(m_source).suffix();
        for (const QString &copy : { m_path, m_other }) {
            // QFile::copy() does not overwrite, so an old copy has to go first. It also takes over
            // the permissions of the source, which may forbid writing.
            QFile::remove(copy);
            QFile::copy(m_source, copy);
            QFile::setPermissions(copy, QFile::ReadOwner | QFile::WriteOwner);
        }
        start([this] {
            m_window->show();
            m_window->setGeometry(50, 50, 1300, 850);
            m_window->openFile(m_path);
        });
        // Gives the window about 3 seconds, 100 rounds of 30 ms, to show the document with the new
        // path.
        for (int i = 0; i < 100; ++i) {
            bool shows = false;
            atWindow([&] {
                m_frame = m_window->currentChildFrame();
                m_view = m_frame ? m_frame->findChild<KWDocViewScene *>() : nullptr;
                shows = document() && document()->filePath() == m_path;
            });
            if (shows)
                break;
            wait(30);
        }
        wait(150);
        m_spoiled = false;
    }

    IKWMainWindow *m_window;
    const QString m_source;
    const int m_from;
    const QString m_only;
    const int m_part, m_of;
    // Stands before m_touch because members are set up in this order and m_touch asks it whether
    // the finger is real.
    Finger m_finger;
    QTouchDevice *const m_touch;
    // These two turn null when the window deletes what they point to, which can happen in the
    // middle of a pair. That is why the acts ask before they use them.
    QPointer<IKWChildFrame> m_frame;
    QPointer<KWDocViewScene> m_view;
    QString m_path, m_other;
    bool m_types = false, m_spoiled = false, m_failed = false;
};

} // namespace

int main(int argc, char **argv)
{
    KWApplication application(argc, argv);
    // Some events close the window, and the program has to go on; open() shows it again.
    application.setQuitOnLastWindowClosed(false);
    QStringList given = application.arguments().mid(1);
    // Takes the option and its value out of the list, so that the file is what remains: "-from 5
    // a.ofd" gives "5" and leaves "a.ofd". An option at the very end has an empty value, and the
    // limit keeps the erasing within the list.
    const auto option = [&](const char *name) {
        const int at = given.indexOf(name);
        const QString value = at < 0 ? QString() : given.value(at + 1);
        if (at >= 0)
            given.erase(given.begin() + at, given.begin() + qMin(at + 2, given.size()));
        return value;
    };
    const int from = option("-from").toInt();
    const QString only = option("-only"), part = option("-part"), finger = option("-finger");
    if (given.isEmpty() || KWMainFrame_Init("default") != 0)
        return 1;
    prepareWindows();
    // The process number keeps runs apart that share the work with -part at the same time.
    const QString folder = QDir::tempPath() + QString("/window-sweep-%1").arg(getpid());
    QDir().mkpath(folder);
    slowFolder = folder.toStdString();
    IKWMainWindow *window = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &window);
    window->show();
    User user(window, given.first(), from, only, part, finger);
    // The widgets and their event loop need the main thread, so the user, who sleeps and waits,
    // gets a thread of its own. It starts after the window and the slow folder are set.
    std::thread driver([&] {
        user.run();
        // Removed by hand, since the exit below runs no destructors. That exit also spares the
        // closing down of a window whose event loop is still running.
        QDir(folder).removeRecursively();
        std::_Exit(0);
    });
    application.exec();
    driver.join();
    return 0;
}
