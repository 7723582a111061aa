/*
 * Lets the user draw, see and delete opaque rectangles over the pages. With the mask tool a press
 * begins a rectangle in m_drawn, moves stretch it, and the release adds it to m_masks if it has an
 * area. Masks are kept in page coordinates and mapped to the viewport only for painting, so
 * scrolling and zooming leave them untouched. Drawing, deleting, renumbering and turning end in
 * cover, which hands the whole list to the text manager.
 */
#include "reader/frames/pdf/DisplayMasks.h"

#include <utility>

#include <QMenu>
#include <QScrollBar>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocTextManager.h"
#include "document/TurnedPlace.h"
#include "ui/widgets/KWTools.h"

const stAnnotParam *DisplayMasks::style() const
{
    IKWDocAnnotManager *annots = document() ? document()->annotManager() : nullptr;
    const stAnnotParam *style = annots ? annots->annotStyle() : nullptr;
    return view()->mouseMode() == AnnotTool && style && style->type == AnnotDisplayMask ? style : nullptr;
}

int DisplayMasks::maskAt(int page, QPointF point) const
{
    // Where masks overlap, the one drawn first is found.
    for (int i = 0; i < m_masks.size(); ++i)
        if (m_masks[i].page == page && m_masks[i].rect.contains(point))
            return i;
    return -1;
}

void DisplayMasks::cover()
{
    if (IKWDocTextManager *text = document()->textManager())
        text->setMasks(m_masks);
}

bool DisplayMasks::mousePress(QMouseEvent *event)
{
    const int page = view()->pageAt(event->pos());
    const QPointF point = view()->viewportToPagePoint(page, event->pos());
    if (const stAnnotParam *style = this->style()) {
        m_start = point;
        m_drawn = { page, QRectF(), style->color };
        m_drawn.color.setAlpha(255); // the pen may be a marker, which one can read through
        return true;
    }
    const int mask = maskAt(page, point);
    if (view()->mouseMode() == AnnotTool || event->button() != Qt::RightButton || mask < 0)
        return false;
    QMenu *menu = newMenu(view());
    menu->addAction(QStringLiteral("删除"), this, [this, mask] {
        // popup returns at once, so the list may have become shorter by the time the entry is
        // chosen; the index is tested again for that reason.
        if (mask < m_masks.size())
            m_masks.remove(mask);
        cover();
        view()->updateLayers();
        emit removed();
    });
    menu->popup(event->globalPos());
    return true;
}

bool DisplayMasks::mouseMove(QMouseEvent *event)
{
    if (!style())
        return false;
    if (m_drawn.page > 0) {
        const QRectF sheet(QPointF(), QSizeF(document()->pageSize(m_drawn.page)));
        const QPointF point = view()->viewportToPagePoint(m_drawn.page, event->pos());
        // Dragging may go in any direction and beyond the page: on a larger sheet, from (50, 40)
        // to (10, -5) gives x from 10 to 50 and y from 0 to 40.
        m_drawn.rect = QRectF(m_start, point).normalized() & sheet;
        view()->updateLayers();
    }
    return true;
}

bool DisplayMasks::mouseRelease(QMouseEvent *event)
{
    // The release counts as a last move, so its position sets the final corner. Without the mask
    // tool mouseMove returns false, and the event is left to others.
    if (!mouseMove(event))
        return false;
    // m_drawn is emptied before the signal goes out, so a handler that makes the view leave this
    // tool cannot lose the rectangle, which is kept in the local copy.
    const stDispMask drawn = std::exchange(m_drawn, stDispMask());
    emit view()->annotFinished();
    if (!drawn.rect.isEmpty()) {
        m_masks.append(drawn);
        cover();
        emit added();
    }
    return true;
}

bool DisplayMasks::keyPress(QKeyEvent *event)
{
    // Escape is taken only while a rectangle is being drawn; otherwise the key is left to others.
    if (event->key() != Qt::Key_Escape || m_drawn.page < 1)
        return false;
    m_drawn = stDispMask();
    view()->updateLayers();
    return true;
}

void DisplayMasks::paintMask(QPainter *painter, const stDispMask &mask) const
{
    if (mask.rect.isEmpty())
        return;
    // In a turned view the mapped corners may no longer be top left and bottom right, so they are
    // put in order first. toAlignedRect then rounds outward, so no strip at the edge stays
    // uncovered.
    const QRectF place(view()->pagePointToViewport(mask.page, mask.rect.topLeft()),
        view()->pagePointToViewport(mask.page, mask.rect.bottomRight()));
    painter->fillRect(place.normalized().toAlignedRect(), mask.color);
}

void DisplayMasks::paint(QPainter *painter)
{
    for (const stDispMask &mask : qAsConst(m_masks))
        paintMask(painter, mask);
    paintMask(painter, m_drawn);
}

// What was covered stays covered when its page goes elsewhere or is turned.
void DisplayMasks::documentShown()
{
    IKWDocument *document = this->document();
    connect(document, &IKWDocument::pagesRenumbered, this, &DisplayMasks::renumber);
    connect(document, &IKWDocument::pageTurned, this, &DisplayMasks::turn);
}

void DisplayMasks::renumber(const std::function<int(int)> &newNumber)
{
    // A rectangle still being drawn holds the old page number, so it is dropped.
    m_drawn = stDispMask();
    // Goes backwards, so that removing a mask does not shift those still to be visited.
    for (int i = m_masks.size(); i-- > 0;) {
        m_masks[i].page = newNumber(m_masks[i].page);
        if (m_masks[i].page < 1)
            m_masks.remove(i);
    }
    cover();
}

void DisplayMasks::turn(int page, int degrees)
{
    m_drawn = stDispMask();
    for (stDispMask &mask : m_masks) {
        if (mask.page == page)
            mask.rect = turnedPlace(mask.rect, degrees, document()->pageSize(page));
    }
    cover();
}

void DisplayMasks::documentEnds()
{
    m_masks.clear();
    m_drawn = stDispMask();
}
