/*
 * Turns keys into mouse events for the view's viewport, so that its tools need not know of the
 * keyboard. keyPress picks the action, move shifts the system's cursor or scrolls the page beneath
 * it, and send builds the event at the cursor's present place. A left button that stays down
 * between two Enters is remembered in m_held, and the event filter adds it to the moves of a real
 * mouse in the meantime.
 */
#include "ui/view/KeyPointer.h"

#include <QApplication>
#include <QPointer>
#include <QScrollBar>

#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"

static const int step = 10, fineStep = 1; // with Shift
static const int border = 40;             // where the page moves in place of the pointer

KeyPointer::KeyPointer(KWDocViewScene *view)
    : QObject(view)
    , m_view(view)
{
    view->viewport()->installEventFilter(this);
}

QPoint KeyPointer::place() const
{
    const QWidget *viewport = m_view->viewport();
    const QPoint pointer = viewport->mapFromGlobal(QCursor::pos());
    return viewport->rect().contains(pointer) ? pointer : viewport->rect().center();
}

bool KeyPointer::keyPress(QKeyEvent *event)
{
    const int mode = m_view->mouseMode();
    const QWidget *focus = QApplication::focusWidget();
    // Escape lets go of the button without a release event and is still answered with false, so
    // that it reaches whoever handles it next.
    if (event->key() == Qt::Key_Escape)
        m_held = false;
    if (mode <= TextTool || (focus && m_view->viewport()->isAncestorOf(focus))) // there somebody types
        return false;
    const int by = dpiScaled(event->modifiers() & Qt::ShiftModifier ? fineStep : step);
    switch (event->key()) {
    case Qt::Key_Left:
        move({ -by, 0 });
        return true;
    case Qt::Key_Right:
        move({ by, 0 });
        return true;
    case Qt::Key_Up:
        move({ 0, -by });
        return true;
    case Qt::Key_Down:
        move({ 0, by });
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (!event->isAutoRepeat()) // nor does a finger that still rests on a dialog's Enter click here
            click();
        return true;
    default:
        return false;
    }
}

static bool scrollsBy(QScrollBar *bar, int distance)
{
    // The bar keeps the value within its range, so an unchanged value means its end: then the
    // pointer itself has to move.
    const int before = bar->value();
    bar->setValue(before + distance);
    return bar->value() != before;
}

void KeyPointer::move(QPoint by)
{
    const QRect all = m_view->viewport()->rect();
    const QPoint from = place();
    QPoint to = from + by;
    // In a viewport 800 wide, a step of 10 from 755 would lead to 765, beyond 760: the page
    // scrolls and the pointer stays at 755.
    const auto leaves = [](int place, int distance, int size) {
        return distance < 0 ? place < border : distance > 0 && place > size - border;
    };
    if (leaves(to.x(), by.x(), all.width()) && scrollsBy(m_view->horizontalScrollBar(), by.x()))
        to.setX(from.x());
    if (leaves(to.y(), by.y(), all.height()) && scrollsBy(m_view->verticalScrollBar(), by.y()))
        to.setY(from.y());
    // Outside the viewport place() would answer the middle, and the pointer would jump there with
    // the next key.
    to = { qBound(0, to.x(), all.width() - 1), qBound(0, to.y(), all.height() - 1) };
    QCursor::setPos(m_view->viewport()->mapToGlobal(to));
    // Where the page scrolled under a resting pointer, the system has no move to report.
    send(QEvent::MouseMove, Qt::NoButton);
}

void KeyPointer::click()
{
    const QPointer<KeyPointer> alive(this); // the click may ask the user
    const QPoint here = place();
    if (!m_held) {
        const bool again = here == m_clicked;
        // After a double click no place matches, so a third Enter there is a single press again.
        m_clicked = again ? QPoint(-1, -1) : here;
        send(again ? QEvent::MouseButtonDblClick : QEvent::MouseButtonPress, Qt::LeftButton);
        if (!alive)
            return;
        // Only the tool knows, once it had the press, whether it is drawing. If so, the next Enter
        // skips the press and comes straight to the release.
        m_held = m_view->isDragging();
        if (m_held)
            return;
    }
    m_held = false;
    send(QEvent::MouseButtonRelease, Qt::LeftButton);
}

void KeyPointer::clickRight()
{
    const QPointer<KeyPointer> alive(this);
    send(QEvent::MouseButtonPress, Qt::RightButton);
    if (alive)
        send(QEvent::MouseButtonRelease, Qt::RightButton);
}

void KeyPointer::send(QEvent::Type type, Qt::MouseButton button)
{
    const QPoint here = place();
    const bool released = type == QEvent::MouseButtonRelease;
    // As with a real mouse, a release no longer counts its own button, while a move names the one
    // that is held.
    const Qt::MouseButtons down = released ? Qt::MouseButtons()
                                           : button | (m_held ? Qt::LeftButton : Qt::NoButton);
    QMouseEvent event(type, here, m_view->viewport()->mapToGlobal(here), button, down, Qt::NoModifier);
    QCoreApplication::sendEvent(m_view->viewport(), &event);
}

// The screen tells of the pointer's way, but knows nothing of the button.
bool KeyPointer::eventFilter(QObject *watched, QEvent *event)
{
    // What send() makes while the button is held carries the left button and passes here; without
    // that test it would be caught and sent again without end.
    if (!m_held || event->type() != QEvent::MouseMove
        || static_cast<QMouseEvent *>(event)->buttons() & Qt::LeftButton)
        return QObject::eventFilter(watched, event);
    send(QEvent::MouseMove, Qt::NoButton);
    return true;
}
