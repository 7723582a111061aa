#include "ui/widgets/TypedAhead.h"

#include <utility>

#include <QApplication>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QThread>

static const QString name = QStringLiteral("typedAhead");

TypedAhead *TypedAhead::in(QWidget *part)
{
    return static_cast<TypedAhead *>(part->findChild<QObject *>(name, Qt::FindDirectChildrenOnly));
}

TypedAhead::TypedAhead(QWidget *part)
    : QObject(part)
    , m_part(part)
{
    setObjectName(name);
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
    m_typed.emplace_back(receiver, std::move(copy));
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
    if (m_hands || level < 0 || !widget || !m_part->isAncestorOf(widget) || !keep(watched, event))
        return false;
    m_loopLevel = level;
    return true;
}

QWidget *TypedAhead::takerOf(QObject *receiver) const
{
    auto *field = qobject_cast<QWidget *>(receiver);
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
    handOver();
}

void TypedAhead::handOver(QWidget *widget)
{
    for (; widget; widget = widget->parentWidget()) {
        TypedAhead *const typed = in(widget);
        if (typed && typed->m_loopLevel >= 0 && !typed->m_hands)
            return typed->handOver();
    }
}

void TypedAhead::handOver()
{
    m_looks.stop();
    m_hands = true;
    setObjectName(QString()); // what is typed from now on goes its own way
    const QPointer<TypedAhead> alive(this); // a key may close the window
    for (const auto &typed : std::exchange(m_typed, {}))
        if (QWidget *taker = alive ? takerOf(typed.first) : nullptr)
            QCoreApplication::sendEvent(taker, typed.second.get());
    if (alive)
        deleteLater();
}
