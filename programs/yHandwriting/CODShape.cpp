/*
 * Gives all shapes the same handles and selection frame, worked out from their GetRect() and
 * handles(). GetHandleRect() is the one source of handle positions, so DrawSelection() paints them
 * where HitTest() looks for them.
 */
#include "programs/yHandwriting/CODShape.h"

#include "ui/widgets/KWTools.h"

CODShape::~CODShape() = default;

QRectF CODShape::GetHandleRect(Handle handle) const
{
    const QRectF rect = GetRect();
    const double size = dpiScaled(handle == Delete ? 16 : 8);
    // Indexed by Handle, so the order must follow that enum. Delete sits outside the upper right
    // corner: with a size of 16 its middle is 16 to the right and 16 above.
    const QPointF places[] = { {}, rect.topLeft(), { rect.center().x(), rect.top() }, rect.topRight(),
        { rect.right(), rect.center().y() }, rect.bottomRight(), { rect.center().x(), rect.bottom() },
        rect.bottomLeft(), { rect.left(), rect.center().y() }, rect.topRight() + QPointF(size, -size) };
    return QRectF(places[handle] - QPointF(size, size) / 2, QSizeF(size, size));
}

CODShape::Handle CODShape::HitTest(QPointF point) const
{
    // The first match wins where handles overlap, so the order of handles() matters.
    for (Handle handle : handles()) {
        if (GetHandleRect(handle).adjusted(-2, -2, 2, 2).contains(point))
            return handle;
    }
    return NoHandle;
}

void CODShape::DrawSelection(QPainter *painter) const
{
    const QColor blue(0x3B, 0x86, 0xF5);
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(QPen(blue, 1, Qt::DashLine));
    painter->drawRect(GetRect());
    painter->setPen(Qt::NoPen);
    painter->setBrush(blue);
    for (Handle handle : handles()) {
        const QRectF place = GetHandleRect(handle);
        painter->drawEllipse(place);
        if (handle != Delete)
            continue;
        const QRectF cross = place.adjusted(5, 5, -5, -5);
        painter->setPen(QPen(Qt::white, 1.5));
        painter->drawLine(cross.topLeft(), cross.bottomRight());
        painter->drawLine(cross.topRight(), cross.bottomLeft());
        // The handles that follow are drawn without an outline again.
        painter->setPen(Qt::NoPen);
    }
    painter->restore();
}
