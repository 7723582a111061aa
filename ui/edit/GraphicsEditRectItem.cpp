/*
 * Follows a drag on an object's frame and turns it into one change of the document. The press
 * fixes the handle and the starting point; each move computes a preview in viewport coordinates
 * from the resting frame; the release converts that to page coordinates and hands the change to
 * the scene. Until then the document is untouched, so giving up only has to drop the preview. Hit
 * testing, cursor and painting share one table of handle positions.
 */
#include "ui/edit/GraphicsEditRectItem.h"

#include <algorithm>
#include <cmath>

#include <QPainterPath>
#include <QToolTip>

#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/KWPictureEditor.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"

static const double grip = 4; // half a handle; so far beside the frame it is still meant
static const double turnGrip = GraphicsEditRectItem::reach;
static const int leastDrag = 5; // less is a click
static const double leastSize = 8;
static const double leftOnPage = 5; // of an object that is moved away

using namespace ObjectProperty;

GraphicsEditRectItem::GraphicsEditRectItem(KWFixedDocEditScene *scene, int page, const stPageObject &object)
    : QObject(scene)
    , m_page(page)
    , m_object(object)
{
}

KWFixedDocEditScene *GraphicsEditRectItem::scene() const
{
    // Holds because the constructor makes the scene the parent; a frame must not be given another
    // one.
    return static_cast<KWFixedDocEditScene *>(parent());
}

QRectF GraphicsEditRectItem::restingRect() const { return scene()->toViewport(m_page, m_object.rect); }

// While cropping, m_place is the part to keep, so the frame itself stays at rest.
QRectF GraphicsEditRectItem::rect() const { return m_dragged && m_handle != Crop ? m_place : restingRect(); }

bool GraphicsEditRectItem::contains(QPointF viewport) const
{
    // The turning handle reaches 12 px beyond the top edge, farther than the 4 px margin, so it is
    // asked for separately.
    if (!restingRect().adjusted(-grip, -grip, grip, grip).contains(viewport) && handleAt(viewport) != Turn)
        return false;
    // Who takes hold of a picture doesn't mean the text that it covers.
    const auto covers = [&](const QRectF &px) { return scene()->toViewport(m_page, px).contains(viewport); };
    return isEdited() || std::none_of(m_object.hidden.begin(), m_object.hidden.end(), covers);
}

bool GraphicsEditRectItem::isEdited() const
{
    return scene()->openEditor() && scene()->editPage() == m_page && scene()->editIndex() == m_object.index;
}

bool GraphicsEditRectItem::comesFirst(QPointF viewport) const
{
    // Inside the edited object, where a press would only move it, other objects still get their
    // chance.
    return isEdited() && contains(viewport) && handleAt(viewport) != Move;
}

// ---- handles ----

// Where they are on the frame, as parts of its width and height, and what the
// pointer says there.
static const struct {
    // In the order of the Handle enum, which is the index here. Move and Crop have no entry, so
    // they must be sorted out before a lookup.
    double x, y;
    Qt::CursorShape cursor;
} handles[] = { { 1, 0, Qt::SizeBDiagCursor }, { 1, 1, Qt::SizeFDiagCursor }, { 0, 1, Qt::SizeBDiagCursor },
    { 0, 0, Qt::SizeFDiagCursor }, { 0, 0.5, Qt::SizeHorCursor }, { 1, 0.5, Qt::SizeHorCursor },
    { 0.5, 0, Qt::ArrowCursor }, { 0.5, 1, Qt::SizeVerCursor } };

static QPointF placeOf(int handle, const QRectF &rect)
{
    return rect.topLeft() + QPointF(rect.width() * handles[handle].x, rect.height() * handles[handle].y);
}

// A slanted picture would be skewed by its edges; the corners keep its shape.
bool GraphicsEditRectItem::hasHandle(int handle) const
{
    return !m_object.slanted || (handle != Left && handle != Right && handle != Bottom);
}

GraphicsEditRectItem::Handle GraphicsEditRectItem::handleAt(QPointF viewport) const
{
    const int text = 0;
    // Has to come before the cast below, which takes the open editor for a picture's.
    if (m_object.type == text)
        return Move;
    if (isEdited() && static_cast<KWPictureEditor *>(scene()->openEditor())->isCropping())
        return Crop;
    // Corners come first, since on a small frame the reaches overlap: at 20 px wide, the turning
    // handle alone covers the whole top edge.
    for (int handle : { TopLeft, BottomLeft, TopRight, BottomRight, Left, Right, Turn, Bottom }) {
        const QPointF way = placeOf(handle, restingRect()) - viewport;
        if (hasHandle(handle) && qMax(qAbs(way.x()), qAbs(way.y())) <= (handle == Turn ? turnGrip : grip))
            return Handle(handle);
    }
    return Move;
}

QCursor GraphicsEditRectItem::cursor(QPointF viewport) const
{
    const Handle handle = m_dragged ? m_handle : handleAt(viewport);
    if (handle == Turn)
        return QCursor(QPixmap(themeFile(QStringLiteral("rotate.png"))));
    return handle == Move ? Qt::SizeAllCursor : handle == Crop ? Qt::CrossCursor : handles[handle].cursor;
}

// ---- the mouse ----

void GraphicsEditRectItem::mousePress(QMouseEvent *event)
{
    m_press = event->localPos();
    m_handle = handleAt(m_press);
}

void GraphicsEditRectItem::mouseMove(QMouseEvent *event)
{
    if (!m_dragged && (event->localPos() - m_press).manhattanLength() < leastDrag)
        return;
    // Fetched once, before m_dragged is set, and reused for the rest of the drag.
    if (!m_dragged && m_handle != Crop)
        m_ghost = scene()->docView()->document()->getPageImage(m_page, m_object.rect);
    m_dragged = true;
    drag(event->localPos());
    if (m_handle == Turn)
        QToolTip::showText(event->globalPos(), QStringLiteral("%1°").arg(m_angle));
}

void GraphicsEditRectItem::drag(QPointF to)
{
    const QPointF by = to - m_press;
    // Each event starts again from the resting frame with the whole way since the press, so limits
    // and rounding don't add up.
    m_place = restingRect();
    if (m_handle == Move) {
        const QRectF page = pageOnViewport(scene()->docView(), m_page);
        m_place.translate(by);
        // At least 5 px stay on the page: for a page from 0 to 600 and an object 100 wide, left
        // runs from -95 to 595.
        m_place.moveLeft(
            qBound(page.left() - m_place.width() + leftOnPage, m_place.left(), page.right() - leftOnPage));
        m_place.moveTop(
            qBound(page.top() - m_place.height() + leftOnPage, m_place.top(), page.bottom() - leftOnPage));
    } else if (m_handle == Turn) {
        const QPointF centre = m_place.center();
        const auto angle = [&](QPointF p) { return std::atan2(p.y() - centre.y(), p.x() - centre.x()); };
        // Clockwise, as y grows downward. The difference may be negative, so 360 is added before
        // the remainder: from 0° to -90° gives 270.
        m_angle = (qRound((angle(to) - angle(m_press)) * 180 / M_PI) + 360) % 360;
    } else if (m_handle == Crop) {
        // Cut to the frame; a selection wholly outside comes out empty and is dropped on release.
        m_place &= QRectF(m_press, to).normalized();
    } else {
        stretch(by);
    }
}

// A corner keeps the shape; the opposite corner or edge stays where it is.
void GraphicsEditRectItem::stretch(QPointF by)
{
    const QSizeF size = m_place.size();
    const double x = handles[m_handle].x * 2 - 1,
                 y = handles[m_handle].y * 2 - 1; // -1, 0 or 1
    double wider = (size.width() + x * by.x()) / size.width();
    double higher = (size.height() + y * by.y()) / size.height();
    // The larger factor wins. A frame of 100 x 50 pulled at its lower right by (20, 5) has 1.2 and
    // 1.1, so it becomes 120 x 60.
    if (x != 0 && y != 0)
        wider = higher = qMax(wider, higher);
    // Keeps the factors above zero too, so pulling past the opposite side can't flip the frame.
    wider = qMax(wider, leastSize / size.width());
    higher = qMax(higher, leastSize / size.height());
    const QPointF grown(size.width() * (wider - 1), size.height() * (higher - 1));
    m_place.adjust(
        x < 0 ? -grown.x() : 0, y < 0 ? -grown.y() : 0, x > 0 ? grown.x() : 0, y > 0 ? grown.y() : 0);
}

void GraphicsEditRectItem::mouseRelease(QMouseEvent *)
{
    const QRectF place = QRectF(
        scene()->toPage(m_page, m_place.topLeft()), scene()->toPage(m_page, m_place.bottomRight()))
                             .normalized();
    // Decided before giveUp() clears m_dragged. The handle and the angle outlive giveUp(), because
    // change() reads them from this frame when the scene calls it.
    const bool changes = m_dragged && !m_place.isEmpty() && (m_handle != Turn || m_angle != 0);
    if (m_dragged && m_handle == Crop)
        static_cast<KWPictureEditor *>(scene()->openEditor())->setCropping(false);
    giveUp();
    if (changes)
        scene()->change(m_page, [=](IKWDocObjectManager *objects) { return change(objects, place); });
}

// The bounds of an object may be wider than what is seen of it.
QRectF GraphicsEditRectItem::stretched(const QRectF &bounds, const QRectF &place) const
{
    // Scales the bounds about the seen part: seen 100 to 200, bounds 90 to 220 and place 100 to
    // 300 double everything, giving bounds from 80 to 340.
    const QRectF &seen = m_object.rect;
    const double wider = place.width() / seen.width(), higher = place.height() / seen.height();
    return { place.left() + (bounds.left() - seen.left()) * wider,
        place.top() + (bounds.top() - seen.top()) * higher, bounds.width() * wider,
        bounds.height() * higher };
}

bool GraphicsEditRectItem::change(IKWDocObjectManager *objects, const QRectF &place) const
{
    kwpw_object *object = objects->firstChild(m_page, m_object.index);
    const QRect whole = place.toAlignedRect();
    if (m_handle == Move)
        return objects->moveObject(
                   m_page, m_object.index, QRectF(place.topLeft() - m_object.rect.topLeft(), QSizeF()))
            == 0;
    if (m_handle == Turn)
        return objects->setObjectProperty(object, Rotation, m_angle);
    // Left plus width, because QRect::right() is one less than the true edge.
    if (m_handle == Crop)
        return objects->addCoverRect(
            object, whole.left(), whole.top(), whole.left() + whole.width(), whole.top() + whole.height());
    return objects->setObjectProperty(
        object, Bounds, stretched(objects->objectProperty(object, Bounds).toRectF(), place));
}

void GraphicsEditRectItem::giveUp()
{
    m_dragged = false;
    m_ghost = QImage();
}

// ---- painting ----

void GraphicsEditRectItem::paint(QPainter *painter, bool hovered) const
{
    const QRectF frame = rect();
    painter->save();
    // At rest, the frame is not drawn across whatever covers the object; once dragged or edited it
    // shows whole.
    if (!m_dragged && !isEdited() && !m_object.hidden.isEmpty()) {
        QRegion seen(scene()->docView()->viewport()->rect());
        for (const QRectF &px : m_object.hidden)
            seen -= scene()->toViewport(m_page, px).toAlignedRect();
        painter->setClipRegion(seen);
    }
    if (m_dragged && m_handle == Turn) {
        painter->translate(frame.center());
        painter->rotate(m_angle);
        painter->translate(-frame.center());
    }
    if (!m_ghost.isNull()) {
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->setOpacity(0.7);
        painter->drawImage(frame, m_ghost);
        painter->setOpacity(1);
    }
    const bool active = hovered || m_dragged || isEdited();
    painter->setPen(QPen(active ? QColor(0x3b, 0x86, 0xf5) : QColor(Qt::gray), 1));
    painter->setBrush(Qt::NoBrush);
    painter->drawRect(frame.toAlignedRect());
    if (m_dragged && m_handle == Crop) { // what goes is dark
        // A path fills by the odd-even rule, so the inner rectangle stays a hole and only what is
        // cut off darkens.
        QPainterPath rest;
        rest.addRect(frame);
        rest.addRect(m_place);
        painter->fillPath(rest, QColor(0, 0, 0, 110));
    } else if (active) {
        paintHandles(painter);
    }
    painter->restore();
}

void GraphicsEditRectItem::paintHandles(QPainter *painter) const
{
    const int text = 0;
    if (m_object.type == text)
        return;
    const QRectF frame = rect();
    painter->setBrush(Qt::white);
    // Relies on Move and Crop standing after Bottom in the enum.
    for (int handle = TopRight; handle <= Bottom; ++handle) {
        const QPointF place = placeOf(handle, frame);
        if (!hasHandle(handle))
            continue;
        if (handle != Turn) {
            painter->drawRect(QRectF(place - QPointF(3, 3), QSizeF(6, 6)));
            continue;
        }
        painter->setRenderHint(QPainter::Antialiasing);
        painter->drawEllipse(place, 9, 9);
        painter->setRenderHint(QPainter::Antialiasing, false);
        painter->drawPixmap(QRectF(place - QPointF(6, 6), QSizeF(12, 12)),
            QPixmap(themeFile(QStringLiteral("rotate.png"))), {});
    }
}
