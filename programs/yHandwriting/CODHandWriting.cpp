/*
 * Records handwriting as strokes of points with widths and turns each stroke into a filled
 * outline. BeginCapture(), CapturePoint() and EndCapture() must come in this order: m_pen shapes
 * the stroke while it is written, then EndCapture() builds its lasting path from the recorded
 * points. FromXml() builds paths through the same outline(), so only points are stored. Points and
 * paths keep unscaled coordinates; m_scale is applied about the middle of unscaledRect() for
 * drawing and for GetRect().
 */
#include "programs/yHandwriting/CODHandWriting.h"

#include <cmath>

#include <QDomElement>

// The first point has no distance behind it, so its width is fixed.
static const double firstWidth = 0.2;

// The distance becomes a width, which follows the one before and the mean of the last ones.
double StrokeWidth::next(QPoint from, QPoint to)
{
    const int remembered = 6;
    // A difference of 0 counts as 1. Standing still thus gives 5 * 2^0.95, about 9.7, and a wanted
    // value of 1014; a step of 20 pixels to the side already falls to the least, 5.
    const auto square = [](int length) { return length == 0 ? 1. : double(length) * length; };
    const QPoint way = to - from;
    const double quick = std::pow(square(way.x()) + square(way.y()), 0.95) * 5;
    const double wanted = std::max(5., std::floor(1024 - quick + 0.5));
    // Goes a third of the way to the wanted value, so one quick step cannot make the line jump.
    // From 0 towards 1014 it reaches 338, and the width is then held at 0.45.
    m_last = std::floor((wanted - m_last) / 3 + m_last + 0.5);
    double width = std::max(0.45, m_last / 1000);
    if (width > 0.9)
        width *= 0.9;
    // Tests the width already reduced above: 1.01 becomes 0.909 and then about 0.873, while 0.95
    // becomes 0.855 and stays.
    if (width > 0.9)
        width *= 0.96;
    m_history.prepend(width);
    m_history.resize(std::min(m_history.size(), remembered));

    const int count = m_history.size();
    // A single width is its own mean; the formula below would divide by zero for it.
    double mean = count == 1 ? width : 0;
    for (int i = 0; count > 1 && i < count; ++i)
        mean += (i * 2 * (1 - 0.01 * count) / (count * (count - 1)) + 0.01) * m_history[i];
    return 0.4 * mean + 0.6 * width;
}

void CODHandWriting::HandStroke::outline()
{
    StrokePath pen;
    pen.setWidth(float(penWidth));
    for (const HandPoint &point : qAsConst(points)) {
        const double width = double(point.width);
        point.kind == 0 ? pen.begin(point.at, width) : pen.follow(point.at, width);
    }
    pen.flush();
    path = pen.path;
    // Points that yield no path still leave a mark: a dot as wide as the pen.
    if (path.isEmpty() && !points.isEmpty()) {
        path.setFillRule(Qt::WindingFill);
        path.addEllipse(points.first().at, penWidth / 2., penWidth / 2.);
    }
}

void CODHandWriting::BeginCapture(QPoint at, int penWidth)
{
    // A fresh StrokeWidth keeps the speed of the stroke before out of this one.
    m_width = StrokeWidth();
    // The path stays empty until EndCapture(), so Draw() shows nothing of this stroke and
    // unscaledRect() keeps its middle while it is written.
    m_strokes.append({ penWidth, { { 0, at, float(firstWidth) } }, {} });
    m_pen.setWidth(float(penWidth));
    m_pen.begin(at, firstWidth);
}

QRectF CODHandWriting::CapturePoint(QPoint at, QPainter *written)
{
    QVector<HandPoint> &points = m_strokes.last().points;
    const QPoint before = points.last().at;
    if (at == before)
        return {};
    const double width = m_width.next(before, at);
    points.append({ 1, at, float(width) });
    // The tip's old bounds are taken before follow() changes the path, so that the place it leaves
    // is redrawn too.
    QRectF changed = m_pen.path.boundingRect();
    m_pen.follow(at, width);
    const QPainterPath settled = m_pen.takeSettled();
    fill(written, { settled });
    changed |= settled.boundingRect() | m_pen.path.boundingRect();
    const QPointF centre = unscaledRect().center(); // see fill()
    // Maps the area as fill() maps the ink. With scale 2 and the middle at (100, 100), a corner at
    // (110, 105) moves to (120, 110) and the size doubles.
    return QRectF(centre + (changed.topLeft() - centre) * m_scale, changed.size() * m_scale);
}

void CODHandWriting::EndCapture(QPoint at)
{
    HandStroke &stroke = m_strokes.last();
    stroke.points.append({ 2, at, float(m_width.next(stroke.points.last().at, at)) });
    stroke.outline();
    // The stroke now has its own path, so DrawTip() must not paint it a second time.
    m_pen.path = QPainterPath();
}

QRectF CODHandWriting::unscaledRect() const
{
    QRectF all;
    for (const HandStroke &stroke : m_strokes)
        all |= stroke.path.boundingRect();
    // The margin also keeps both sides at 4 or more, so MoveHandleTo() can divide by them.
    return all.adjusted(-2, -2, 2, 2);
}

QRectF CODHandWriting::GetRect() const
{
    const QRectF rect = unscaledRect();
    QRectF scaled(QPointF(), rect.size() * m_scale);
    scaled.moveCenter(rect.center());
    return scaled;
}

void CODHandWriting::Draw(QPainter *painter) const
{
    QVector<QPainterPath> paths;
    for (const HandStroke &stroke : m_strokes)
        paths.append(stroke.path);
    fill(painter, paths);
}

void CODHandWriting::fill(QPainter *painter, const QVector<QPainterPath> &paths) const
{
    const QPointF centre = unscaledRect().center();
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->translate(centre);
    painter->scale(m_scale, m_scale);
    painter->translate(-centre);
    for (const QPainterPath &path : paths)
        painter->fillPath(path, m_color);
    painter->restore();
}

void CODHandWriting::MoveBy(QPointF offset)
{
    // Points have whole coordinates, so the path moves by the same rounded offset; otherwise a
    // stored and reloaded stroke would lie elsewhere.
    const QPoint whole = offset.toPoint();
    for (HandStroke &stroke : m_strokes) {
        for (HandPoint &point : stroke.points)
            point.at += whole;
        stroke.path.translate(whole);
    }
}

// The corner comes under the pointer, as far as the proportions let it.
void CODHandWriting::MoveHandleTo(Handle, QPointF point)
{
    const double least = 0.2;
    const QRectF rect = unscaledRect();
    const QPointF arm = point - rect.center();
    // The side that asks for more decides. For a box of 100 x 50 and a pointer 100 right of and 25
    // below the middle, the factors are 2 and 1, so the scale becomes 2.
    m_scale = std::max(
        { least, 2 * std::abs(arm.x()) / rect.width(), 2 * std::abs(arm.y()) / rect.height() });
}

QString CODHandWriting::ToXml() const
{
    QString text;
    for (const HandStroke &stroke : m_strokes) {
        QStringList points;
        for (const HandPoint &point : stroke.points)
            points.append(QStringLiteral("%1 %2 %3 %4")
                              .arg(point.kind)
                              .arg(point.at.x())
                              .arg(point.at.y())
                              .arg(double(point.width), 0, 'f', 6));
        // A stroke reads like "att 3 @0 10 20 0.200000,2 11 20 0.450000;": the pen's width, then
        // kind, x, y and width of each point.
        text += QStringLiteral("att %1 @%2;").arg(stroke.penWidth).arg(points.join(QLatin1Char(',')));
    }
    return QStringLiteral("<handwrite color='%1' scaleX='%2' scaleY='%2' >%3 </handwrite>")
        .arg(m_color.rgba())
        .arg(m_scale, 0, 'f', 6)
        .arg(text);
}

bool CODHandWriting::FromXml(const QDomElement &element)
{
    const int farthest = 1 << 16;
    m_color = QColor::fromRgba(element.attribute(QStringLiteral("color")).toUInt());
    // Both scales are written from m_scale, so reading one is enough. A missing one reads as 0 and
    // becomes 0.2.
    m_scale = qBound(0.2, element.attribute(QStringLiteral("scaleX")).toDouble(), 100.);
    QStringList strokes = element.text().split(QLatin1Char(';'));
    strokes.removeLast(); // what follows the last one
    for (const QString &text : qAsConst(strokes)) {
        const int width = text.section(QLatin1Char('@'), 0, 0).section(QLatin1Char(' '), 1, 1).toInt();
        HandStroke stroke = { qBound(1, width, 100), {}, {} };
        for (const QString &item : text.section(QLatin1Char('@'), 1).split(QLatin1Char(','))) {
            const QStringList values = item.split(QLatin1Char(' '), Qt::SkipEmptyParts);
            if (values.size() < 4)
                continue;
            const QPoint at(qBound(-farthest, values[1].toInt(), farthest),
                qBound(-farthest, values[2].toInt(), farthest));
            stroke.points.append({ values[0].toInt(), at, qBound(0.f, values[3].toFloat(), 10.f) });
        }
        // The path is not stored and has to be rebuilt before the stroke is copied into the list.
        stroke.outline();
        if (!stroke.points.isEmpty())
            m_strokes.append(stroke);
    }
    return !m_strokes.isEmpty();
}
