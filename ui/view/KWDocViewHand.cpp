/*
 * Serves the three hand modes: drags pages, performs the actions of links and reports clicks on a
 * page's lock. A move without a drag just starts a short timer; when it fires, the layers are
 * asked in turn what lies under the pointer, and the first answer other than HandTool becomes the
 * view's mouse mode. That mode then decides the cursor and what the next left press does. During a
 * drag the mode is left alone until the button is released.
 */
#include "ui/view/KWDocViewHand.h"

#include "ui/view/KWDocViewScene_p.h"
#include "ui/widgets/KWTools.h"

KWDocViewHand::KWDocViewHand(KWDocViewScene *view)
    : ViewLayer(view)
    , m_scene(view)
{
    m_hovering.setInterval(15);
    m_hovering.setSingleShot(true);
    connect(&m_hovering, &QTimer::timeout, this, &KWDocViewHand::hover);
}

// Waits while pages are drawn: the document answers one at a time.
void KWDocViewHand::hover()
{
    // The hand modes are 0, 1 and 2, so a mode above HandOverLink belongs to another tool and must
    // not be replaced from here.
    if (!m_scene->d || m_dragging || m_scene->isViewLocked() || view()->mouseMode() > HandOverLink)
        return;
    const QPoint pointer = view()->viewport()->mapFromGlobal(pointerPlace());
    if (m_scene->d->renderer->isBusy())
        m_hovering.start();
    else if (view()->viewport()->rect().contains(pointer))
        lookUnder(pointer);
}

void KWDocViewHand::lookUnder(QPoint place)
{
    // Beside the pages pageAt() gives 0, no layer is asked and the mode falls back to HandTool.
    const int page = view()->pageAt(place);
    int mode = HandTool;
    if (page > 0) {
        const QPointF point = view()->viewportToPagePoint(page, place);
        for (ViewLayer *layer : m_scene->layersOf(HandTool))
            if ((mode = layer->under(page, point)) != HandTool)
                break;
    }
    if (mode != view()->mouseMode())
        view()->setMouseMode(mode);
}

// A link wins over the lock when both lie at the same point.
int KWDocViewHand::under(int page, QPointF point)
{
    if (!m_scene->d->actionsAt(page, point).isEmpty())
        return HandOverLink;
    return m_scene->d->isLockAt(page, point) ? HandOverItem : HandTool;
}

bool KWDocViewHand::mousePress(QMouseEvent *event)
{
    if (event->button() == Qt::RightButton)
        emit view()->contextMenu();
    if (event->button() != Qt::LeftButton)
        return true;
    lookUnder(event->pos()); // the pointer may have come here just now
    const int page = view()->pageAt(event->pos());
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    if (view()->mouseMode() == HandOverLink) {
        // When an action has destroyed this layer, the remaining ones are skipped, and nothing
        // after the loop touches a member.
        const QPointer<KWDocViewHand> alive(this); // an action may ask the user
        for (const stActionInfo &action : m_scene->d->actionsAt(page, point))
            if (alive)
                view()->performAction(action);
    } else if (view()->mouseMode() == HandOverItem && m_scene->d->isLockAt(page, point)) {
        emit view()->lockClicked();
    } else {
        // Also reached over an item that is no lock: the press clears the selected text and begins
        // a drag there too.
        view()->selectText({}, 0);
        m_anchor = event->pos();
        setDragging(true);
    }
    return true;
}

bool KWDocViewHand::mouseMove(QMouseEvent *event)
{
    if (m_dragging) {
        m_scene->d->dragBy(event->pos() - m_anchor);
        // The anchor moves along, so each event passes on just the distance since the last one:
        // from x 100 to 110 to 115 gives 10, then 5.
        m_anchor = event->pos();
    } else {
        m_hovering.start();
    }
    return true;
}

bool KWDocViewHand::mouseRelease(QMouseEvent *)
{
    if (m_dragging) {
        setDragging(false);
        // hover() does nothing during a drag, so what lies under the pointer now has yet to be
        // looked up.
        m_hovering.start();
    }
    return true;
}

void KWDocViewHand::setDragging(bool on)
{
    m_dragging = on;
    m_scene->updateCursor();
}

bool KWDocViewHand::cursor(QCursor *cursor) const
{
    const int mode = view()->mouseMode();
    *cursor = mode == HandOverLink ? Qt::PointingHandCursor
        : mode == HandOverItem     ? Qt::ArrowCursor
        : m_dragging               ? Qt::ClosedHandCursor
                                   : Qt::OpenHandCursor;
    return true;
}

void KWDocViewHand::leave()
{
    // If the flag stayed set, the next move in a hand mode would drag on without a pressed button,
    // and hover() would refuse to look.
    m_dragging = false;
    m_hovering.stop();
}

// Pages can change under a pointer that rests. Each call starts the 15 ms anew, so a quick series
// of changes leads to one look after the last.
void KWDocViewHand::viewChanged() { m_hovering.start(); }
