#include "automation/control/CPluginMngr.h"

#include <QGuiApplication>
#include <QPointer>

CPluginMngr::CPluginMngr(QWidget *control, const QString &classId)
    : m_control(control)
    , m_classId(classId)
{
    // The host's window shows first.
    QMetaObject::invokeMethod(this, &CPluginMngr::create, Qt::QueuedConnection);
}

void CPluginMngr::create()
{
    if (std::exchange(m_tried, true))
        return;
    const QPointer<CPluginMngr> alive(this);
    QString error;
    std::unique_ptr<KWComponentObject> object = KWComponentObject::create(m_classId, &error);
    if (!alive)
        return;
    m_error = error;
    if (!object)
        return emit activeChanged(); // it shows why
    m_object = std::move(object);
    connect(m_object.get(), &KWComponentObject::gone, this, [this] {
        const QPointer<CPluginMngr> alive(this);
        setActive(false);
        if (alive)
            emit gone();
    });
    // The host remembers who had the keyboard, for when the user comes back to its window.
    connect(m_object.get(), &KWComponentObject::entered, m_control, [this] { m_control->setFocus(); });
    emit created();
    if (!alive)
        return;
    connect(m_object.get(), &KWComponentObject::raised, this, &CPluginMngr::raised);
    activate();
}

// In pixels of the screen.
QRect CPluginMngr::place() const { return { QPoint(), m_control->size() * m_control->devicePixelRatioF() }; }

void CPluginMngr::setActive(bool active)
{
    if (m_active == active)
        return;
    m_active = active;
    emit activeChanged();
}

void CPluginMngr::showAgain()
{
    if (m_object ? m_object->isAlive() : m_error.isEmpty())
        return activate();
    m_object.reset();
    m_tried = false;
    create();
}

void CPluginMngr::activate()
{
    if (m_active || !m_object)
        return;
    if (QGuiApplication::platformName().startsWith(QLatin1String("wayland"))) {
        m_error = QStringLiteral(
            "阅读器只能显示在 X11 窗口中。\n请设置环境变量 QT_QPA_PLATFORM=xcb，再启动本程序。");
        qWarning("The reader has no place in a Wayland window: start this program with QT_QPA_PLATFORM=xcb.");
        return emit activeChanged();
    }
    const QPointer<CPluginMngr> alive(this);
    m_place = place();
    if (!m_object->showIn(m_control->winId(), m_place) || !alive)
        return;
    setActive(true);
    resize(); // what happened to the control meanwhile
    m_control->setFocus();
}

void CPluginMngr::deactivate()
{
    if (!m_active)
        return;
    const QPointer<CPluginMngr> alive(this);
    m_object->hideWindow();
    if (alive)
        setActive(false);
}

void CPluginMngr::resize()
{
    if (!m_active || m_place == place())
        return;
    m_place = place();
    m_object->setPlace(m_place);
}

void CPluginMngr::focus()
{
    if (m_active)
        m_object->focusWindow();
}

KWComponentObject::Status CPluginMngr::invoke(
    const QString &member, const QVariantList &arguments, QVariant *result)
{
    const QPointer<CPluginMngr> alive(this);
    create();
    if (!alive)
        return KWComponentObject::Gone;
    return m_object ? m_object->call(member, arguments, result) : KWComponentObject::NoServer;
}
