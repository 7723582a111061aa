/*
 * Draws a text or picture watermark on a page, either once at one of nine places or repeated over
 * the whole page. drawWatermark builds a Mark, which measures itself in its constructor, and then
 * sets up the painter so that the mark can be drawn in its own units. Scale, rotation and opacity
 * are held by the painter alone, whose state is saved before and restored after.
 */
#include "document/KWWatermarkPainter.h"

#include <cmath>

#include <QFontMetricsF>

#include "document/KWShownFont.h"

namespace {

class Mark { // what is shown, from the top left corner on
public:
    explicit Mark(const KWWatermarkParam &param);

    QSizeF size() const { return m_size; }
    QSizeF step() const { return m_size + QSizeF(m_blank, 0); } // to the next one, where they fill the page
    void draw(QPainter *painter, QPointF topLeft) const;

private:
    // A reference, not a copy: the parameters have to outlive the mark.
    const KWWatermarkParam &m_param;
    QFont m_font;
    QSizeF m_size;
    double m_blank = 0;
};

Mark::Mark(const KWWatermarkParam &param)
    : m_param(param)
    , m_font(shownFont(param.fontName.isEmpty() ? QStringLiteral("宋体") : param.fontName))
    , m_size(param.image.size())
{
    if (param.type == PictureMark)
        return;
    // Points become pixels at 96 to the inch: 18 points, which also stand in for sizes below 2,
    // make 24 pixels.
    const double height = (param.fontSize < 2 ? 18 : param.fontSize) * 96 / 72.0;
    m_font.setPixelSize(qMax(1, qRound(height)));
    m_size = QFontMetricsF(m_font).size(0, param.text);
    if (!param.tiled)
        return;
    // Only the measured width stays. At 24 pixels a row is 28.8 high and the gap to the next mark
    // is 9.6.
    m_size.setHeight(1.2 * height); // lines and blanks as the engine writes them
    m_blank = 0.4 * height;
}

void Mark::draw(QPainter *painter, QPointF topLeft) const
{
    const QRectF box(topLeft, m_size);
    if (m_param.type == PictureMark) {
        painter->drawImage(box, m_param.image.toImage());
        return;
    }
    painter->setFont(m_font);
    painter->setPen(m_param.color);
    painter->drawText(box, Qt::AlignCenter | Qt::TextDontClip, m_param.text);
}

// The rows begin at the page's top left corner and are turned about it.
void drawAllOver(QPainter *painter, const Mark &mark, const QTransform &turned, const QSizeF &page)
{
    const QSizeF step = mark.step();
    // The page seen in the mark's own units. When turned, this box is larger than the page, so the
    // corners are filled too.
    const QRectF covered = turned.inverted().mapRect(QRectF(QPointF(), page));
    const double most = 100000; // smaller ones could not be told apart
    // A step without width or height, as a null picture gives, would never move the loops on.
    if (step.isEmpty() || covered.width() / step.width() * covered.height() / step.height() > most)
        return;
    painter->setTransform(turned, true);
    // Rounded down, so that a mark cut by the edge is drawn as well: for a top of -50 and steps of
    // 28.8 the first row is -2, at -57.6.
    for (double y = std::floor(covered.top() / step.height()); y * step.height() < covered.bottom(); ++y) {
        for (double x = std::floor(covered.left() / step.width()); x * step.width() < covered.right(); ++x)
            mark.draw(painter, QPointF(x * step.width(), y * step.height()));
    }
}

} // namespace

void drawWatermark(QPainter *painter, const KWWatermarkParam &param, const QSizeF &page)
{
    const double scale = param.scale > 0 ? double(param.scale) : 1;
    const Mark mark(param);
    const QSizeF size = mark.size();
    painter->save();
    painter->setOpacity(double(param.opacity));
    if (param.tiled) {
        drawAllOver(painter, mark, QTransform().rotate(double(param.rotation)).scale(scale, scale), page);
        painter->restore();
        return;
    }

    // Which edge the watermark leans on: -1 left or top, 0 the middle, 1 right or bottom.
    static const int sides[9][2] = { { 0, 0 }, { -1, 0 }, { 0, -1 }, { 1, 0 }, { 0, 1 }, { -1, -1 },
        { -1, 1 }, { 1, -1 }, { 1, 1 } };
    const int *side = sides[param.alignment >= 0 && param.alignment < 9 ? param.alignment : 0];
    // Finds the middle of the mark: one 200 wide, on the right of a page 600 wide, gets 300 + 400
    // / 2 = 500 and ends at 600. The size counts as it is before turning.
    painter->translate(page.width() / 2 + side[0] * (page.width() - size.width() * scale) / 2 + param.offsetX,
        page.height() / 2 + side[1] * (page.height() - size.height() * scale) / 2 + param.offsetY);
    // The mark is scaled first, then turned about its middle, then moved, so the offsets stay in
    // page units.
    painter->rotate(double(param.rotation));
    painter->scale(scale, scale);
    mark.draw(painter, QPointF(-size.width() / 2, -size.height() / 2));
    painter->restore();
}
