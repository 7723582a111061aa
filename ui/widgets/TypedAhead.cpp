#include "ui/widgets/TypedAhead.h"

#include <utility>

#include <QApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QThread>

static const QString name = QStringLiteral("typedAhead");

TypedAhead *TypedAhead::in(QWidget *part)
{
    return static_cast<TypedAhead *>(part->findChild<QObject *>(name, Qt::FindDirectChildrenOnly));
}

TypedAhead *TypedAhead::of(QWidget *part)
{
    TypedAhead *const waits = in(part);
    return waits ? waits : new TypedAhead(part);
}

TypedAhead::TypedAhead(QWidget *part)
    : QObject(part)
    , m_part(part)
{
    setObjectName(name);
}

TypedAhead::~TypedAhead() { endComposing(); }

void TypedAhead::compose()
{
    m_composes = QApplication::focusWidget();
    if (m_composes && m_composes->testAttribute(Qt::WA_InputMethodEnabled))
        m_composes = nullptr; // a field
    if (!m_composes)
        return;
    m_composes->setAttribute(Qt::WA_InputMethodEnabled);
    qApp->installEventFilter(this);
}

void TypedAhead::endComposing()
{
    if (!m_composes)
        return;
    QGuiApplication::inputMethod()->commit();
    m_composes->setAttribute(Qt::WA_InputMethodEnabled, false);
    m_composes = nullptr;
}

bool TypedAhead::keep(QObject *receiver, QEvent *event)
{
    std::unique_ptr<QEvent> copy;
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease)
        copy = std::make_unique<QKeyEvent>(*static_cast<QKeyEvent *>(event));
    else if (event->type() == QEvent::InputMethod)
        copy = std::make_unique<QInputMethodEvent>(*static_cast<QInputMethodEvent *>(event));
    else
        return false;
    event->accept(); // or it would come again for the parent
    const auto *widget = qobject_cast<QWidget *>(receiver);
    m_typed.push_back({ receiver, widget && widget->window() != m_part->window(), std::move(copy) });
    m_loopLevel = -1;
    return true;
}

void TypedAhead::workEnded()
{
    m_loopLevel = QThread::currentThread()->loopLevel();
    m_looks.start(0, this);
    qApp->installEventFilter(this);
}

// What he types from now on waits its turn.
bool TypedAhead::eventFilter(QObject *watched, QEvent *event)
{
    const auto *widget = qobject_cast<QWidget *>(watched);
    const int level = m_loopLevel;
    const bool takes = level >= 0 || (m_composes && event->type() == QEvent::InputMethod);
    if (m_hands || !takes || !widget || !m_part->isAncestorOf(widget) || !keep(watched, event))
        return false;
    m_loopLevel = level;
    return true;
}

QWidget *TypedAhead::takerOf(const Typed &typed) const
{
    auto *field = qobject_cast<QWidget *>(typed.receiver);
    if (typed.isElsewhere)
        return field && field->isVisible() ? field : nullptr;
    if (field && field->isVisibleTo(m_part) && field->testAttribute(Qt::WA_InputMethodEnabled))
        return field;
    QWidget *const focus = QApplication::focusWidget();
    return focus && m_part->isAncestorOf(focus) ? focus : m_part->focusWidget();
}

void TypedAhead::timerEvent(QTimerEvent *)
{
    const QWidget *question = QApplication::activeModalWidget();
    if (m_loopLevel < 0 || QThread::currentThread()->loopLevel() > m_loopLevel
        || (question && !question->isAncestorOf(m_part))) {
        m_looks.start(20, this);
        return;
    }
    handOver(true);
}

void TypedAhead::handOver(QWidget *widget)
{
    for (; widget; widget = widget->parentWidget()) {
        TypedAhead *const typed = in(widget);
        if (typed && typed->m_loopLevel >= 0 && !typed->m_hands)
            return typed->handOver(false); // who saves or closes asks for it
    }
}

void TypedAhead::drop(QWidget *widget)
{
    for (; widget; widget = widget->parentWidget())
        delete in(widget);
}

void TypedAhead::handOver(bool saves)
{
    m_looks.stop();
    m_hands = true;
    setObjectName(QString());               // what is typed from now on goes its own way
    const QPointer<TypedAhead> alive(this); // a key may close the window
    for (const Typed &typed : std::exchange(m_typed, {})) {
        const bool saving = typed.event->type() == QEvent::KeyPress
            && static_cast<QKeyEvent *>(typed.event.get())->matches(QKeySequence::Save);
        QWidget *const taker = alive && (saves || !saving) ? takerOf(typed) : nullptr;
        if (taker)
            QCoreApplication::sendEvent(taker, typed.event.get());
    }
    if (alive)
        deleteLater();
}
