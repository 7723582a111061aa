/*
 * Shows a served widget inside an X11 window of another program and keeps its dialogs and keyboard
 * working there. The widget starts out laid out but off the screen; change() then moves it into
 * the parent that the host names, and places, shows or focuses it. An event filter on the whole
 * application ties dialogs to the host's window as they open and takes the keyboard after a click
 * or a closed dialog. While questions are open, a timer cancels them once isSeen() finds that
 * nobody can see the widget. The free functions for dialogs also tell the session whether a call
 * waits for a person.
 */
#include "automation/component/PlacedWindow.h"

#include <algorithm>
#include <cstdlib>

#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QJsonArray>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <QX11Info>

#include <xcb/xcb.h>

#include "automation/component/KWComponentServer.h"

// Asks the X server, since Qt does not know when another program has destroyed a window. No reply
// means that it is gone.
static bool exists(WId window)
{
    xcb_connection_t *x = QX11Info::connection();
    const auto reply = xcb_get_geometry_reply(x, xcb_get_geometry(x, xcb_window_t(window)), nullptr);
    const bool found = reply;
    free(reply);
    return found;
}

// XCB_NONE for the root window and for one that no longer exists, which ends the loops that climb
// with it.
static xcb_window_t parentOf(xcb_window_t window)
{
    xcb_connection_t *x = QX11Info::connection();
    xcb_query_tree_reply_t *reply = xcb_query_tree_reply(x, xcb_query_tree(x, window), nullptr);
    const xcb_window_t parent = reply ? reply->parent : XCB_NONE;
    free(reply);
    return parent;
}

static bool isMapped(xcb_window_t window)
{
    xcb_connection_t *x = QX11Info::connection();
    const auto reply = xcb_get_window_attributes_reply(x, xcb_get_window_attributes(x, window), nullptr);
    // Looks at the window's own state only: one that is mapped inside an unmapped parent still
    // counts as mapped.
    const bool mapped = reply && reply->map_state != XCB_MAP_STATE_UNMAPPED;
    free(reply);
    return mapped;
}

// The window manager holds it: on the screen, minimised or on another desktop.
static bool isManaged(xcb_window_t window)
{
    xcb_connection_t *x = QX11Info::connection();
    const char name[] = "WM_STATE";
    // Asks only for an atom that exists already. If there is none, no window can have the
    // property.
    xcb_intern_atom_reply_t *atom = xcb_intern_atom_reply(
        x, xcb_intern_atom(x, true, sizeof name - 1, name), nullptr);
    xcb_get_property_reply_t *reply = atom && atom->atom
        ? xcb_get_property_reply(
            x, xcb_get_property(x, false, window, atom->atom, XCB_GET_PROPERTY_TYPE_ANY, 0, 1), nullptr)
        : nullptr;
    // The first word of the property is the state: 1 for a normal window and 3 for a minimised one
    // both count as managed, 0 or no property does not.
    const uint32_t withdrawn = 0;
    const bool managed = reply && xcb_get_property_value_length(reply) >= int(sizeof withdrawn)
        && *static_cast<uint32_t *>(xcb_get_property_value(reply)) != withdrawn;
    free(reply);
    free(atom);
    return managed;
}

// Begins with the parent, so the window itself is never the answer; 0 when nothing up to the root
// is managed.
static xcb_window_t managedAround(xcb_window_t window)
{
    do
        window = parentOf(window);
    while (window && !isManaged(window));
    return window;
}

// One of the windows around it has the keyboard.
static bool hostHasKeyboard(WId placed)
{
    xcb_connection_t *x = QX11Info::connection();
    xcb_get_input_focus_reply_t *reply = xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr);
    const xcb_window_t focus = reply ? reply->focus : XCB_NONE;
    free(reply);
    // Begins with the parent: when the placed window has the keyboard already this is false, and
    // nothing needs to be taken.
    xcb_window_t around = parentOf(xcb_window_t(placed));
    while (around && around != focus)
        around = parentOf(around);
    return around;
}

static QList<QPointer<QDialog>> openDialogs(KWServedObject *over)
{
    QList<QPointer<QDialog>> open; // one may take others with it
    for (QDialog *dialog : over->findChildren<QDialog *>()) {
        if (dialog->isVisible())
            open.append(dialog);
    }
    return open;
}

static void dismiss(const QList<QPointer<QDialog>> &dialogs)
{
    for (const QPointer<QDialog> &dialog : dialogs) {
        if (dialog)
            dialog->reject();
    }
}

// Takes the dialogs that ask nothing as well, unlike the timer in PlacedWindow, which leaves those
// to their work.
void dismissDialogs(KWServedObject *over) { dismiss(openDialogs(over)); }

// To close what shows how far some work is would end the work.
QList<QPointer<QDialog>> openQuestions(KWServedObject *over)
{
    QList<QPointer<QDialog>> open = openDialogs(over);
    // A dialog without this property counts as a question.
    const auto asksNothing = [](const QDialog *dialog) { return dialog->property("asksNothing").toBool(); };
    open.erase(std::remove_if(open.begin(), open.end(), asksNothing), open.end());
    return open;
}

bool asksBeside(const QList<QPointer<QDialog>> &questions, KWServedObject *over)
{
    const QList<QPointer<QDialog>> open = openQuestions(over);
    return std::any_of(open.begin(), open.end(), [&questions](const QPointer<QDialog> &dialog) {
        // A dialog that is not modal does not show that a call waits.
        return dialog->isModal() && !questions.contains(dialog);
    });
}

PlacedWindow::PlacedWindow(KWServedObject *widget, std::function<void()> entered)
    : m_widget(widget)
    , m_entered(std::move(entered))
{
    widget->resize(1024, 768);
    widget->seenBy = [this] { return isSeen(); };
    showNowhere();
    // Runs only while there are questions: eventFilter() starts it when a dialog shows, and it
    // stops itself once none is open.
    m_asking.setInterval(500);
    connect(&m_asking, &QTimer::timeout, this, [this] {
        const QList<QPointer<QDialog>> questions = openQuestions(m_widget);
        if (questions.isEmpty())
            m_asking.stop();
        else if (!isSeen()) // the host's window has closed
            dismiss(questions);
    });
    // On the application, because dialogs are windows of their own that do not exist yet.
    qApp->installEventFilter(this);
}

bool PlacedWindow::isSeen() const
{
    if (!m_parent)
        return false;
    xcb_window_t window = xcb_window_t(m_widget->winId());
    // Climbs to the managed window, and each window below that must be mapped. A minimised host
    // still counts as seen, a hidden panel between it and the widget does not. Reaching the root
    // without a managed window counts as seen too.
    while (window && !isManaged(window)) {
        if (!isMapped(window))
            return false;
        window = parentOf(window);
    }
    return true;
}

// Until it has a place it is laid out and works like one that shows.
void PlacedWindow::showNowhere()
{
    // Changing the flags hides a widget, so show() has to come last.
    m_widget->setWindowFlags(Qt::FramelessWindowHint);
    m_widget->setAttribute(Qt::WA_DontShowOnScreen);
    m_widget->show();
}

PlacedWindow::~PlacedWindow()
{
    // The widget outlives this object, and the function set before would use it.
    m_widget->seenBy = [] { return false; };
    m_widget->hide();
    if (m_widget->windowHandle())
        m_widget->windowHandle()->setParent(nullptr); // else it would go with m_parent
}

bool PlacedWindow::change(const QJsonObject &wanted)
{
    const auto part = [&wanted](const char *name) { return wanted.value(QLatin1String(name)); };
    if (!QX11Info::isPlatformX11())
        return false;
    // The move comes first, because all that follows needs a parent. Without "parent" the rest
    // applies to the one it has.
    if (wanted.contains(QLatin1String("parent")) && !moveInto(WId(part("parent").toInt())))
        return false;
    if (!m_parent || !exists(m_widget->winId()))
        return false;
    const QJsonArray place = part("place").toArray();
    if (place.size() == 4) {
        // The host counts in device pixels, Qt in its own: at a ratio of 2, 800 becomes 400. Width
        // and height are at least 1.
        const auto length = [&](int i) { return int(place[i].toInt() / m_widget->devicePixelRatioF()); };
        const QSize most = m_widget->screen()->virtualSize(); // its picture takes memory
        m_widget->setGeometry(
            length(0), length(1), qBound(1, length(2), most.width()), qBound(1, length(3), most.height()));
    }
    // A message that does not mention "visible" shows the window, even if an earlier one hid it.
    m_widget->setVisible(part("visible").toBool(true));
    if (part("focus").toBool())
        takeKeyboard();
    return true;
}

bool PlacedWindow::moveInto(WId parent)
{
    // Comes before any change, so a wrong id leaves the widget where it is.
    if (!exists(parent))
        return false;
    // X destroys a window together with its parent, while Qt still holds the dead one. Going into
    // another widget and out again makes Qt drop it. The widget must be out before the block ends,
    // else it would be deleted with "elsewhere".
    if (!exists(m_widget->winId())) { // it went with the window that it was in
        QWidget elsewhere;
        m_widget->setParent(&elsewhere);
        m_widget->setParent(nullptr);
        showNowhere();
    }
    m_widget->hide();
    m_widget->setAttribute(Qt::WA_DontShowOnScreen, false);
    std::unique_ptr<QWindow> wanted(QWindow::fromWinId(parent));
    // Must come before m_parent is replaced: the old parent deletes the windows that are still in
    // it.
    m_widget->windowHandle()->setParent(wanted.get());
    m_parent = std::move(wanted);
    return true;
}

// No window manager gives the keyboard to a window inside another one.
void PlacedWindow::takeKeyboard()
{
    // If this window disappears, the keyboard falls back to the nearest visible window around it.
    xcb_set_input_focus(
        QX11Info::connection(), XCB_INPUT_FOCUS_PARENT, xcb_window_t(m_widget->winId()), XCB_CURRENT_TIME);
    xcb_flush(QX11Info::connection());
}

// Keeps the dialogs of the widget above the host's window, and holds up no other widget of this process with
// them.
void PlacedWindow::tieDialog(QWidget *dialog)
{
    if (dialog->windowHandle()->modality() == Qt::ApplicationModal)
        dialog->windowHandle()->setModality(Qt::WindowModal);
    // A dialog over another dialog stays tied to that one. The parent widget exists, since
    // isDialogOf() has found m_widget above the dialog.
    if (!m_parent || dialog->parentWidget()->window() != m_widget)
        return;
    // Looked up for each dialog, since the host may have moved its window into another one since
    // the last.
    const xcb_window_t around = managedAround(xcb_window_t(m_widget->winId()));
    if (around != (m_host ? m_host->winId() : 0))
        m_host.reset(around ? QWindow::fromWinId(around) : nullptr);
    if (m_host)
        m_host->setTransientParent(m_parent.get()); // so the dialog still blocks what is in there
    dialog->windowHandle()->setTransientParent(m_host ? m_host.get() : m_parent.get());
}

static bool isDialogOf(const QWidget *widget, const QWidget *dialog)
{
    if (!dialog || !dialog->windowHandle() || dialog->windowType() != Qt::Dialog)
        return false;
    // Climbs through other windows too, so a dialog opened by a dialog belongs to the widget as
    // well.
    const QWidget *around = dialog->parentWidget();
    while (around && around != widget)
        around = around->parentWidget();
    return around;
}

// The keyboard comes with a click, and comes back when a dialog has closed. Both times the window manager
// gives it to the whole window of the host first.
bool PlacedWindow::eventFilter(QObject *watched, QEvent *event)
{
    // The event comes before the window is mapped, so the window manager meets the dialog with its
    // transient parent already set.
    if (event->type() == QEvent::Show && isDialogOf(m_widget, qobject_cast<QWidget *>(watched))) {
        tieDialog(static_cast<QWidget *>(watched));
        m_asking.start();
    }
    // Events reach the native window before the child widget under the mouse, so this one
    // comparison covers clicks anywhere in it.
    const bool clicked = event->type() == QEvent::MouseButtonPress && watched == m_widget->windowHandle();
    const QPointer<QWidget> left = event->type() == QEvent::WindowDeactivate
        ? qobject_cast<QWidget *>(watched)
        : nullptr;
    const bool leftDialog = left && left->isWindow() && left->parentWidget()
        && left->parentWidget()->window() == m_widget;
    if (m_parent && (clicked || leftDialog)) {
        // The delay gives the window manager time to focus the host. If the host has no keyboard
        // then, the user went to another program; if the dialog is still visible, he only switched
        // away from it. The dialog may be deleted meanwhile, hence the QPointer.
        QTimer::singleShot(100, this, [this, left] {
            if (!hostHasKeyboard(m_widget->winId()) || (left && left->isVisible()))
                return;
            takeKeyboard();
            m_entered();
        });
    }
    return QObject::eventFilter(watched, event);
}
