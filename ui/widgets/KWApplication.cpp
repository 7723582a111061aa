#include "ui/widgets/KWApplication.h"

#include <QWidget>
#include <QX11Info>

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

void bringToFront(QWidget *window)
{
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    if (QX11Info::isPlatformX11())
        QX11Info::setAppTime(QX11Info::getTimestamp());
    window->activateWindow();
}
