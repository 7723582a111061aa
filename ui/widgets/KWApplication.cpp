#include "ui/widgets/KWApplication.h"

#include <QEvent>
#include <QPointer>
#include <QWidget>
#include <QX11Info>
#include <utility>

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

namespace {

class WholeDoubleClicks : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (!watched->isWidgetType() || !event->spontaneous()) // keys stand for clicks, too
            return false;
        const QWidget *window = static_cast<QWidget *>(watched)->window();
        if (event->type() == QEvent::MouseButtonPress)
            m_pressed = window;
        else if (event->type() == QEvent::MouseButtonDblClick)
            m_isHalf = m_pressed != window;
        else if (event->type() == QEvent::MouseButtonRelease)
            return std::exchange(m_isHalf, false);
        return event->type() == QEvent::MouseButtonDblClick && m_isHalf;
    }

private:
    QPointer<const QWidget> m_pressed;
    bool m_isHalf = false;
};

} // namespace

void keepDoubleClicksWhole() { qApp->installEventFilter(new WholeDoubleClicks(qApp)); }

void bringToFront(QWidget *window)
{
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    if (QX11Info::isPlatformX11())
        QX11Info::setAppTime(QX11Info::getTimestamp());
    window->activateWindow();
}
