/*
 * Keeps copies of the keys and input method events typed while a part is busy, and sends them on
 * in their order afterwards. The object is a child of the part, found by its name. keep() fills
 * the queue, workEnded() starts the timer, and timerEvent() looks again until nested event loops
 * and questions are gone; then handOver() empties the queue, with takerOf() choosing who gets each
 * event. A shortcut interrupts this, and the timer brings the rest. Once the queue is empty, the
 * object deletes itself.
 */
#include "ui/widgets/TypedAhead.h"

#include <utility>

#include <QApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QShortcut>
#include <QThread>

#include "ui/widgets/KWTools.h"

static const QString name = QStringLiteral("typedAhead");
static const int opening = 200; // milliseconds, until a new window has the keys

// The keys of pages in full screen go on to what the pages belong to, those of a dialog don't.
static QWidget *nextOf(const QWidget *widget)
{
    return widget->isWindow() && widget->windowType() != Qt::Window ? nullptr : widget->parentWidget();
}

static bool answers(const QEvent *event)
{
    // An input method event is no key event and has no key() to ask for, so it counts as 0.
    const int key = event->type() == QEvent::InputMethod ? 0 : static_cast<const QKeyEvent *>(event)->key();
    return key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape;
}

// Null where somebody writes by these keys, too.
static QShortcut *shortcutFor(QWidget *taker, const QKeyEvent &key)
{
    QKeyEvent asks(QEvent::ShortcutOverride, key.key(), key.modifiers(), key.text());
    // An event starts out accepted. Without this, a widget that ignores the question would seem to
    // want the key for itself.
    asks.ignore();
    QCoreApplication::sendEvent(taker, &asks);
    if (asks.isAccepted())
        return nullptr;
    const QVector<QKeySequence> keys = keysOf(&key);
    for (QWidget *widget = taker; widget; widget = nextOf(widget))
        for (auto *shortcut : widget->findChildren<QShortcut *>(QString(), Qt::FindDirectChildrenOnly))
            if (shortcut->isEnabled() && keys.contains(shortcut->key()))
                return shortcut;
    return nullptr;
}

TypedAhead *TypedAhead::in(QWidget *part)
{
    // The class has no meta object of its own, so it is looked up as a plain QObject and cast.
    // Nothing else directly under a part may bear this name.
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

void TypedAhead::reopenBy(const std::function<void()> &reopen)
{
    m_reopen = reopen;
    m_composes = QApplication::focusWidget();
    if (m_composes && m_composes->testAttribute(Qt::WA_InputMethodEnabled))
        m_composes = nullptr; // a field
    if (!m_composes)
        return;
    // The focus is on something that takes no input method. With this attribute it takes one for
    // the time being, and the filter keeps what is composed there.
    m_composes->setAttribute(Qt::WA_InputMethodEnabled);
    qApp->installEventFilter(this);
}

void TypedAhead::endComposing()
{
    if (!m_composes)
        return;
    // Commit first, while m_composes is still set: the filter then keeps the text that this sends
    // instead of letting it through.
    QGuiApplication::inputMethod()->commit();
    m_composes->setAttribute(Qt::WA_InputMethodEnabled, false);
    m_composes = nullptr;
}

void TypedAhead::reopen()
{
    endComposing();
    // Emptied before the call, so the field is reopened once, even if the call leads back here.
    if (const auto reopen = std::exchange(m_reopen, nullptr))
        reopen();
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
    const bool isElsewhere = widget && widget->window() != m_part->window() && !isInPart(widget);
    m_typed.push_back({ receiver, isElsewhere, std::move(copy) });
    // Something kept means that the part is busy, so nothing is handed over until workEnded() is
    // called.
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
    // keep() resets the level, which would stall the queue after workEnded(). It is put back
    // below.
    const int level = m_loopLevel;
    const bool takes = level >= 0 || (m_composes && event->type() == QEvent::InputMethod);
    // While m_hands is set, the events are those sent on from the queue, and keeping them would
    // send them round in a circle.
    if (m_hands || !takes || !widget || !isInPart(widget) || !keep(watched, event))
        return false;
    m_loopLevel = level;
    return true;
}

bool TypedAhead::isInPart(const QWidget *widget) const
{
    while (widget && widget != m_part)
        widget = nextOf(widget);
    return widget;
}

bool TypedAhead::hasOpened() const
{
    const QWidget *const focus = QApplication::focusWidget();
    return m_followsShortcut && focus && focus->window() != m_part->window() && !isInPart(focus);
}

QWidget *TypedAhead::takerOf(const Typed &typed) const
{
    auto *field = qobject_cast<QWidget *>(typed.receiver);
    if (typed.isElsewhere)
        return field && field->isVisible() ? field : nullptr;
    const bool opened = hasOpened();
    // The field typed in comes first, as long as it still shows in the part. Otherwise the focus
    // decides, or what last had it in the part.
    if (!opened && field && field->isVisibleTo(m_part) && field->testAttribute(Qt::WA_InputMethodEnabled))
        return field;
    QWidget *const focus = QApplication::focusWidget();
    QWidget *const taker = opened || isInPart(focus) ? focus : m_part->focusWidget();
    const bool writes = taker && taker->testAttribute(Qt::WA_InputMethodEnabled);
    // Enter would answer a question, or set down a seal wherever the pointer is by now.
    const bool isAnswer = answers(typed.event.get());
    // After a shortcut has opened a window, only a writing field gets anything, and no Enter or
    // Escape. Otherwise a writing field gets every key, and other widgets all but those: an Enter
    // meant for a closed field is dropped when the page has the focus.
    return (opened ? writes && !isAnswer : writes || !isAnswer) ? taker : nullptr;
}

void TypedAhead::timerEvent(QTimerEvent *)
{
    const QWidget *question = QApplication::activeModalWidget();
    const bool isBehind = !m_part->isWindow() && !m_part->isVisible(); // a field there hears no keys
    // A dialog run by exec() raises the loop level and is modal. If a shortcut opened it,
    // hasOpened() passes over both checks, or its text would wait until it closed.
    if (m_loopLevel < 0 || isBehind
        || (!hasOpened()
            && (QThread::currentThread()->loopLevel() > m_loopLevel
                || (question && !question->isAncestorOf(m_part))))) {
        m_looks.start(isBehind ? 200 : 20, this);
        return;
    }
    m_followsShortcut = hasOpened();
    handOver(true);
}

void TypedAhead::handOver(QWidget *widget)
{
    for (; widget; widget = widget->parentWidget()) {
        TypedAhead *const typed = in(widget);
        // Left alone are those still busy, those already handing over, and those whose next keys
        // are for a dialog.
        if (typed && typed->m_loopLevel >= 0 && !typed->m_hands && !typed->m_followsShortcut)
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
    const QPointer<TypedAhead> alive(this); // a key may close the window
    reopen();
    while (alive && !m_typed.empty()) {
        Typed typed = std::move(m_typed.front());
        // Taken out before it is sent, as sending may run code that comes back to this queue.
        m_typed.pop_front();
        const auto *key = typed.event->type() == QEvent::KeyPress
            ? static_cast<const QKeyEvent *>(typed.event.get())
            : nullptr;
        const bool saving = key && key->matches(QKeySequence::Save);
        // Whoever calls with saves false is about to save or close, so a kept Save key is dropped.
        // Other shortcuts go back to the front below and run from the timer.
        QWidget *const taker = saves || !saving ? takerOf(typed) : nullptr;
        if (!taker)
            continue;
        QShortcut *const shortcut = key ? shortcutFor(taker, *key) : nullptr;
        if (!shortcut) {
            m_hands = true;
            QCoreApplication::sendEvent(taker, typed.event.get());
            if (alive)
                m_hands = false;
            continue;
        }
        // Started before the shortcut is sent, which may not return until its dialog has closed,
        // or may delete this object. Of "a", Ctrl+F and "b", the "b" follows 200 ms later, from
        // the dialog's own loop.
        m_looks.start(saving || !saves ? 0 : opening, this);
        if (saves) {
            m_followsShortcut = !saving;
            QShortcutEvent pressed(shortcut->key(), shortcut->id());
            QCoreApplication::sendEvent(shortcut, &pressed);
        } else { // it comes when he has saved
            m_typed.push_front(std::move(typed));
        }
        return;
    }
    if (!alive)
        return;
    // Without the name, in() no longer finds this object, and of() makes a new one for the next
    // work.
    setObjectName(QString()); // what is typed from now on goes its own way
    m_hands = true;
    // Not deleted at once, because timerEvent() or another caller is still running in it.
    deleteLater();
}
