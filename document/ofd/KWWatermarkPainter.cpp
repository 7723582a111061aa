/*
 * Draws one watermark, a picture or a text, on a page: it works out size and centre, then moves
 * the painter's origin there.
 */
#include "document/KWWatermarkPainter.h"

#include <QFontMetricsF>

void drawWatermark(QPainter *painter, const KWWatermarkParam &param, const QSizeF &page)
{
    const double scale = param.scale > 0 ? double(param.scale) : 1;
    QFont font(param.fontName.isEmpty() ? QStringLiteral("宋体") : param.fontName);
    // Points become pixels at 96 to the inch: 18 points, also taken for sizes below 2, give 24.
    font.setPixelSize(qMax(1, qRound((param.fontSize < 2 ? 18 : param.fontSize) * 96 / 72.0)));
    const QSizeF size = param.type == 1 ? QSizeF(param.image.size())
                                        : QFontMetricsF(font).size(0, param.text);

    // Which edge the watermark leans on: -1 left or top, 0 the middle, 1 right or bottom.
    static const int sides[9][2] = { { 0, 0 }, { -1, 0 }, { 0, -1 }, { 1, 0 }, { 0, 1 }, { -1, -1 },
        { -1, 1 }, { 1, -1 }, { 1, 1 } };
    // An alignment outside 0 to 8 falls back to the middle.
    const int *side = sides[param.alignment >= 0 && param.alignment < 9 ? param.alignment : 0];
    // On a page 600 wide, a watermark 200 wide has its centre at 100, 300 or 500 before the
    // offset, so it touches an edge or lies in the middle. Its size is taken without the rotation.
    const QPointF centre(
        page.width() / 2 + side[0] * (page.width() - size.width() * scale) / 2 + param.offsetX,
        page.height() / 2 + side[1] * (page.height() - size.height() * scale) / 2 + param.offsetY);

    painter->save();
    // Rotation and scaling act around the origin, hence the move to the centre first and a box
    // that lies around (0, 0).
    painter->translate(centre);
    painter->rotate(double(param.rotation));
    painter->scale(scale, scale);
    painter->setOpacity(double(param.opacity));
    const QRectF box(QPointF(-size.width() / 2, -size.height() / 2), size);
    if (param.type == 1) {
        painter->drawImage(box, param.image.toImage());
    } else {
        painter->setFont(font);
        painter->setPen(param.color);
        painter->drawText(box, Qt::AlignCenter | Qt::TextDontClip, param.text);
    }
    painter->restore();
}
