#include "automation/control/CQuorelReaderCtrl.h"

#include <QEvent>
#include <QPainter>
#include <QPointer>

#include "automation/control/CPluginMngr.h"
#include "automation/control/ControlMembers.h"

static const char ReaderServer[] = "{F914F684-9AE9-4564-BF3E-9596E97A65B0}";

CQuorelReaderCtrl::CQuorelReaderCtrl(QWidget *parent)
    : QWidget(parent)
{
    setAttribute(Qt::WA_DontCreateNativeAncestors);
    setAttribute(Qt::WA_NativeWindow); // the server's window lies in it
    setFocusPolicy(Qt::StrongFocus);
}

CQuorelReaderCtrl::~CQuorelReaderCtrl() = default;

const KWComponentClass &CQuorelReaderCtrl::type()
{
    static const KWComponentClass type = KWComponentClass::of(staticMetaObject, controlDeclarations());
    return type;
}

// ---- members ----

CQuorelReaderCtrl::Status CQuorelReaderCtrl::call(
    const QString &method, const QVariantList &arguments, QVariant *result)
{
    const KWComponentMember *known = type().method(method);
    if (!known || !m_manager)
        return KWComponentObject::NoMember;
    QVariantList converted = arguments;
    if (!convertArguments(*known, &converted))
        return KWComponentObject::BadArguments;
    const ControlMethod &row = controlMethod(known->number);
    const QPointer<CPluginMngr> manager(m_manager.get());
    if (row.kind == ControlMethod::OpensDocument)
        manager->activate();
    if (!manager)
        return KWComponentObject::Gone;
    QVariant answer;
    const Status status = manager->invoke(QString::fromLatin1(row.serverMember), converted, &answer);
    const QVariant value = controlAnswer(known->result, answer, row.kind);
    if (result && value.isValid())
        *result = value;
    return status;
}

CQuorelReaderCtrl::Status CQuorelReaderCtrl::readProperty(const QString &name, QVariant *value)
{
    const ControlProperty *property = controlProperty(name);
    if (!property || !m_manager)
        return KWComponentObject::NoMember;
    QVariant answer;
    const Status status = m_manager->invoke(QString::fromLatin1(property->reader), {}, &answer);
    answer = controlAnswer(property->type, answer);
    if (answer.isValid())
        *value = answer;
    return status;
}

CQuorelReaderCtrl::Status CQuorelReaderCtrl::writeProperty(const QString &name, const QVariant &value)
{
    const ControlProperty *property = controlProperty(name);
    if (!property || !property->writer || !m_manager)
        return KWComponentObject::NoMember;
    return *property->writer ? m_manager->invoke(QString::fromLatin1(property->writer), { value }, nullptr)
                             : KWComponentObject::Done;
}

// The server's event, as the one of ours that has its name.
void CQuorelReaderCtrl::raise(const QString &event, QVariantList arguments)
{
    const KWComponentMember *known = type().event(event);
    if (!known || known->parameters.size() != arguments.size())
        return;
    QGenericArgument values[2];
    for (int i = 0; i < arguments.size(); ++i) {
        arguments[i].convert(known->parameters[i].type);
        values[i] = QGenericArgument(arguments[i].typeName(), arguments[i].constData());
    }
    QMetaObject::invokeMethod(
        this, known->name.toLatin1().constData(), Qt::DirectConnection, values[0], values[1]);
}

// ---- the window ----

QSize CQuorelReaderCtrl::sizeHint() const
{
    const QFontMetrics letters = fontMetrics();
    return { 344 * letters.averageCharWidth() / 4, 236 * letters.height() / 8 };
}

void CQuorelReaderCtrl::showEvent(QShowEvent *)
{
    if (m_manager)
        return m_manager->showAgain();
    m_manager = std::make_unique<CPluginMngr>(this, QString::fromLatin1(ReaderServer));
    connect(m_manager.get(), &CPluginMngr::created, this, &CQuorelReaderCtrl::OnPulginCreated);
    connect(m_manager.get(), &CPluginMngr::gone, this, &CQuorelReaderCtrl::OnReaderEnded);
    connect(m_manager.get(), &CPluginMngr::raised, this, &CQuorelReaderCtrl::raise);
    connect(m_manager.get(), &CPluginMngr::activeChanged, this, [this] { update(); });
}

bool CQuorelReaderCtrl::event(QEvent *event)
{
    // The window of a widget that moves to another one may end, with all that lies in it.
    if (event->type() == QEvent::ParentAboutToChange && m_manager)
        m_manager->deactivate();
    return QWidget::event(event);
}

void CQuorelReaderCtrl::resizeEvent(QResizeEvent *)
{
    if (m_manager)
        m_manager->resize();
}

void CQuorelReaderCtrl::focusInEvent(QFocusEvent *)
{
    if (m_manager)
        m_manager->focus();
}

void CQuorelReaderCtrl::paintEvent(QPaintEvent *)
{
    if (!m_manager || !m_manager->isActive())
        QPainter(this).drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap,
            QStringLiteral("QuorelReaderCtrl\n") + (m_manager ? m_manager->whyMissing() : QString()));
}
