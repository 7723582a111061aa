#include "automation/component/PlacedWindow.h"

#include <cstdlib>

#include <QApplication>
#include <QEvent>
#include <QJsonArray>
#include <QPointer>
#include <QTimer>
#include <QX11Info>

#include <xcb/xcb.h>

static bool exists(WId window)
{
    xcb_connection_t *x = QX11Info::connection();
    const auto reply = xcb_get_geometry_reply(x, xcb_get_geometry(x, xcb_window_t(window)), nullptr);
    const bool found = reply;
    free(reply);
    return found;
}

static xcb_window_t parentOf(xcb_window_t window)
{
    xcb_connection_t *x = QX11Info::connection();
    xcb_query_tree_reply_t *reply = xcb_query_tree_reply(x, xcb_query_tree(x, window), nullptr);
    const xcb_window_t parent = reply ? reply->parent : XCB_NONE;
    free(reply);
    return parent;
}

// One of the windows around it has the keyboard.
static bool hostHasKeyboard(WId placed)
{
    xcb_connection_t *x = QX11Info::connection();
    xcb_get_input_focus_reply_t *reply = xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr);
    const xcb_window_t focus = reply ? reply->focus : XCB_NONE;
    free(reply);
    xcb_window_t around = parentOf(xcb_window_t(placed));
    while (around && around != focus)
        around = parentOf(around);
    return around;
}

PlacedWindow::PlacedWindow(QWidget *widget)
    : m_widget(widget)
{
    widget->resize(1024, 768);
    showNowhere();
    qApp->installEventFilter(this);
}

// Until it has a place it is laid out and works like one that shows.
void PlacedWindow::showNowhere()
{
    m_widget->setWindowFlags(Qt::FramelessWindowHint);
    m_widget->setAttribute(Qt::WA_DontShowOnScreen);
    m_widget->show();
}

PlacedWindow::~PlacedWindow()
{
    m_widget->hide();
    if (m_widget->windowHandle())
        m_widget->windowHandle()->setParent(nullptr); // else it would go with m_parent
}

bool PlacedWindow::change(const QJsonObject &wanted)
{
    const auto part = [&wanted](const char *name) { return wanted.value(QLatin1String(name)); };
    if (!QX11Info::isPlatformX11())
        return false;
    if (wanted.contains(QLatin1String("parent")) && !moveInto(WId(part("parent").toInt())))
        return false;
    if (!m_parent || !exists(m_widget->winId()))
        return false;
    const QJsonArray place = part("place").toArray();
    if (place.size() == 4) {
        const qreal ratio = m_widget->devicePixelRatioF();
        const auto length = [&](int i) { return int(place[i].toDouble() / ratio); };
        m_widget->setGeometry(length(0), length(1), qMax(1, length(2)), qMax(1, length(3)));
    }
    m_widget->setVisible(part("visible").toBool(true));
    if (part("focus").toBool())
        takeKeyboard();
    return true;
}

bool PlacedWindow::moveInto(WId parent)
{
    if (!exists(parent))
        return false;
    if (!exists(m_widget->winId())) { // it went with the window that it was in
        QWidget elsewhere;
        m_widget->setParent(&elsewhere);
        m_widget->setParent(nullptr);
        showNowhere();
    }
    m_widget->hide();
    m_widget->setAttribute(Qt::WA_DontShowOnScreen, false);
    std::unique_ptr<QWindow> wanted(QWindow::fromWinId(parent));
    m_widget->windowHandle()->setParent(wanted.get());
    m_parent = std::move(wanted);
    return true;
}

// No window manager gives the keyboard to a window inside another one.
void PlacedWindow::takeKeyboard()
{
    xcb_set_input_focus(
        QX11Info::connection(), XCB_INPUT_FOCUS_PARENT, xcb_window_t(m_widget->winId()), XCB_CURRENT_TIME);
    xcb_flush(QX11Info::connection());
}

// It comes with a click, and comes back when a dialog has closed. Both times the window manager gives it to
// the whole window of the host first.
bool PlacedWindow::eventFilter(QObject *watched, QEvent *event)
{
    const bool clicked = event->type() == QEvent::MouseButtonPress && watched == m_widget->windowHandle();
    const QPointer<QWidget> left = event->type() == QEvent::WindowDeactivate
        ? qobject_cast<QWidget *>(watched)
        : nullptr;
    const bool leftDialog = left && left->isWindow() && left->parentWidget()
        && left->parentWidget()->window() == m_widget;
    if (m_parent && (clicked || leftDialog)) {
        QTimer::singleShot(100, this, [this, left] {
            if (hostHasKeyboard(m_widget->winId()) && !(left && left->isVisible()))
                takeKeyboard();
        });
    }
    return QObject::eventFilter(watched, event);
}
