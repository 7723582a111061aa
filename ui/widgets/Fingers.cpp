/*
 * Turns touch events on the viewport of a scroll area into scrolling or into mouse events made
 * here. A touch starts as Down; moving far enough, or a second finger, makes it Scrolls or Draws,
 * the timer makes it Done, and lifting the finger while still Down is a tap. One state is left
 * before the next is entered, so a touch is taken for one thing only. The mouse events go out
 * through send(), whose receivers may destroy this object.
 */
#include "ui/widgets/Fingers.h"

#include <utility>

#include <QAbstractScrollArea>
#include <QApplication>
#include <QContextMenuEvent>
#include <QDateTime>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStyleHints>
#include <QTouchEvent>

#include "ui/widgets/KWTools.h"

static int tremble() { return dpiScaled(12); } // fingers move more than a mouse while they rest

Fingers::Fingers(QAbstractScrollArea *area, const Scroll &scroll)
    : QObject(area)
    , m_area(area)
    , m_scroll(scroll)
{
    area->viewport()->setAttribute(Qt::WA_AcceptTouchEvents);
    area->viewport()->ungrabGesture(Qt::PanGesture); // two fingers would scroll twice as far
    area->viewport()->installEventFilter(this);
    m_rests.setSingleShot(true);
    connect(&m_rests, &QTimer::timeout, this, &Fingers::rest);
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *before, QWidget *now) {
        // Away means that begin() has not run yet: the touch itself has just moved the focus here.
        // follow() gives it back to `before` if the touch becomes a scroll.
        if (m_state == Away && (now == m_area || now == m_area->viewport()))
            m_typing = before;
    });
}

bool Fingers::eventFilter(QObject *watched, QEvent *event)
{
    const auto *touch = static_cast<const QTouchEvent *>(event);
    switch (event->type()) {
    case QEvent::TouchBegin:
        if (m_area->viewport()->childAt(touch->touchPoints().first().pos().toPoint())) {
            event->ignore(); // it comes again from the mouse
            return true;
        }
        begin(touch);
        break;
    case QEvent::TouchUpdate:
        follow(touch);
        break;
    case QEvent::TouchEnd:
        end();
        break;
    case QEvent::TouchCancel: // somebody else has it now
        if (m_state == Draws)
            send(QEvent::MouseButtonRelease, m_last, Qt::LeftButton);
        m_state = Away;
        m_typing = nullptr;
        m_rests.stop();
        break;
    default:
        return QObject::eventFilter(watched, event);
    }
    event->accept();
    return true;
}

void Fingers::begin(const QTouchEvent *event)
{
    m_first = m_last = event->touchPoints().first().pos().toPoint();
    m_state = Down;
    m_rests.start(QGuiApplication::styleHints()->mousePressAndHoldInterval());
}

void Fingers::follow(const QTouchEvent *event)
{
    const QPoint place = event->touchPoints().first().pos().toPoint();
    const bool several = event->touchPoints().size() > 1;
    // A second finger decides at once, a single one only after more than tremble(). With a limit
    // of 12, a way of 7 across and 5 down makes 12 and is still Down; one more pixel decides.
    if (m_state == Down && (several || (place - m_first).manhattanLength() > tremble())) {
        m_rests.stop();
        m_state = !several && draws && draws() ? Draws : Scrolls;
        // The press goes to where the finger came down, not to where it is now, so that the drawn
        // line has its beginning.
        if (m_state == Draws)
            send(QEvent::MouseButtonPress, m_first, Qt::LeftButton);
        else if (m_typing && m_area->isAncestorOf(m_typing)) // who scrolls goes on typing
            m_typing->setFocus();
    }
    const QPoint before = std::exchange(m_last, place);
    if (m_state == Draws)
        return send(QEvent::MouseMove, place, Qt::LeftButton);
    if (m_state != Scrolls || place == before)
        return;
    if (m_scroll)
        return m_scroll(place - before);
    // The content follows the finger: moving up from y 200 to 170 raises the vertical value by 30.
    // The bars themselves keep the value in their range.
    m_area->horizontalScrollBar()->setValue(m_area->horizontalScrollBar()->value() + before.x() - place.x());
    m_area->verticalScrollBar()->setValue(m_area->verticalScrollBar()->value() + before.y() - place.y());
}

void Fingers::end()
{
    m_rests.stop();
    m_typing = nullptr;
    // The state is reset before anything is sent, because the receiver may destroy this object or
    // begin something new. After rest() the state is Done, and lifting the finger sends nothing
    // more.
    const State was = std::exchange(m_state, Away);
    if (was == Draws)
        send(QEvent::MouseButtonRelease, m_last, Qt::LeftButton);
    else if (was == Down)
        tap();
}

void Fingers::tap()
{
    const QPointer<Fingers> alive(this); // a click may ask the user, and close the window
    const qint64 now = QDateTime::currentMSecsSinceEpoch();
    // The second tap may lie up to twice tremble() from the first, since a finger seldom hits the
    // same place.
    const bool again = now - m_tappedAt < QApplication::doubleClickInterval()
        && (m_first - m_tapped).manhattanLength() <= 2 * tremble();
    m_tapped = m_first;
    // Zero makes the next tap a first one again, so three quick taps are a click, a double click
    // and a click.
    m_tappedAt = again ? 0 : now;
    // A finger arrives without the moves that a mouse would have made, so what depends on the
    // pointer's place hears of it before the press.
    send(QEvent::MouseMove, m_first, Qt::NoButton);
    if (alive)
        send(again ? QEvent::MouseButtonDblClick : QEvent::MouseButtonPress, m_first, Qt::LeftButton);
    if (alive)
        send(QEvent::MouseButtonRelease, m_first, Qt::LeftButton);
}

void Fingers::rest()
{
    const QPointer<Fingers> alive(this);
    // Set before sending: neither follow() nor end() acts on Done, so the finger may move or leave
    // without a scroll or a click.
    m_state = Done;
    send(QEvent::MouseButtonPress, m_first, Qt::RightButton);
    if (alive)
        send(QEvent::MouseButtonRelease, m_first, Qt::RightButton);
    if (!alive)
        return;
    QWidget *const viewport = m_area->viewport();
    QContextMenuEvent menu(QContextMenuEvent::Mouse, m_first, viewport->mapToGlobal(m_first));
    QCoreApplication::sendEvent(viewport, &menu);
}

void Fingers::send(QEvent::Type type, QPoint place, Qt::MouseButton button)
{
    QWidget *const viewport = m_area->viewport();
    const bool moves = type == QEvent::MouseMove, released = type == QEvent::MouseButtonRelease;
    // As Qt expects, a move names no button but lists the one held, and a release names its button
    // but no longer lists it.
    QMouseEvent event(type, place, viewport->window()->mapFromGlobal(viewport->mapToGlobal(place)),
        viewport->mapToGlobal(place), moves ? Qt::NoButton : button, released ? Qt::NoButton : button,
        QGuiApplication::keyboardModifiers(), Qt::MouseEventSynthesizedByApplication);
    QCoreApplication::sendEvent(viewport, &event);
}
