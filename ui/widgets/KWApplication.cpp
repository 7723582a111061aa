#include "ui/widgets/KWApplication.h"

#include <QAbstractNativeEventFilter>
#include <QPointer>
#include <QWidget>
#include <QX11Info>
#include <xcb/xcb.h>

#include "ui/widgets/Attendance.h"

static const char variable[] = "QT_QPA_PLATFORM";

X11First::X11First()
    : m_chosen(!qEnvironmentVariableIsSet(variable) && !qEnvironmentVariableIsEmpty("DISPLAY"))
{
    if (m_chosen)
        qputenv(variable, "xcb;wayland");
}

void X11First::settle()
{
    if (m_chosen)
        qunsetenv(variable);
}

// The screen's server tells its time with each change of a window's property, also one by nothing. Qt's own
// question for it changes the root window and waits for ever where `ssh -X` forbids that.
class ActivatesNow : public QAbstractNativeEventFilter {
public:
    explicit ActivatesNow(QWidget *window)
        : m_window(window)
    {
        xcb_connection_t *server = QX11Info::connection();
        xcb_change_property(server, XCB_PROP_MODE_APPEND, xcb_window_t(window->winId()), XCB_ATOM_WM_CLASS,
            XCB_ATOM_STRING, 8, 0, nullptr);
        xcb_flush(server);
        qApp->installNativeEventFilter(this);
    }
    bool nativeEventFilter(const QByteArray &, void *message, long *) override
    {
        const auto *event = static_cast<const xcb_property_notify_event_t *>(message);
        if (m_window
            && ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY || event->atom != XCB_ATOM_WM_CLASS
                || event->window != m_window->winId()))
            return false;
        if (m_window) {
            QX11Info::setAppTime(event->time);
            m_window->activateWindow();
        }
        delete this;
        return false;
    }

private:
    const QPointer<QWidget> m_window;
};

void bringToFront(QWidget *window)
{
    window = dialogParent(window)->window(); // which may fill the screen in its place
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    if (QX11Info::isPlatformX11())
        new ActivatesNow(window);
    else
        window->activateWindow();
}
