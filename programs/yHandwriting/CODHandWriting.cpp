#include "programs/yHandwriting/CODHandWriting.h"

#include <cmath>

#include <QDomElement>

#include "ui/widgets/CSmoothPen.h"

static const double firstWidth = 0.2;

// The distance becomes a width, which follows the one before and the mean of the last ones.
double StrokeWidth::next(QPoint from, QPoint to)
{
    const int remembered = 6;
    const auto square = [](int length) { return length == 0 ? 1. : double(length) * length; };
    const QPoint way = to - from;
    const double quick = std::pow(square(way.x()) + square(way.y()), 0.95) * 5;
    const double wanted = std::max(5., std::floor(1024 - quick + 0.5));
    m_last = std::floor((wanted - m_last) / 3 + m_last + 0.5);
    double width = std::max(0.45, m_last / 1000);
    if (width > 0.9)
        width *= 0.9;
    if (width > 0.9)
        width *= 0.96;
    m_history.prepend(width);
    m_history.resize(std::min(m_history.size(), remembered));

    const int count = m_history.size();
    double mean = count == 1 ? width : 0;
    for (int i = 0; count > 1 && i < count; ++i)
        mean += (i * 2 * (1 - 0.01 * count) / (count * (count - 1)) + 0.01) * m_history[i];
    return 0.4 * mean + 0.6 * width;
}

namespace {

class Outline : public CSmoothPen {
public:
    QPainterPath path;

protected:
    void onPassBegin() override
    {
        path = QPainterPath();
        path.setFillRule(Qt::WindingFill);
    }
    void onMoveTo(float x, float y) override { path.moveTo(double(x), double(y)); }
    void onCubicTo(float c1x, float c1y, float c2x, float c2y, float x, float y) override
    {
        path.cubicTo(double(c1x), double(c1y), double(c2x), double(c2y), double(x), double(y));
    }
    void onPieceEnd() override { path.closeSubpath(); }
};

} // namespace

void CODHandWriting::HandStroke::outline()
{
    Outline pen;
    pen.setWidth(float(penWidth));
    for (const HandPoint &point : qAsConst(points)) {
        const float x = float(point.at.x()), y = float(point.at.y());
        point.kind == 0 ? pen.beginStroke(x, y, point.width) : pen.addPoint(x, y, point.width);
    }
    pen.flush();
    path = pen.path;
    if (path.isEmpty() && !points.isEmpty()) {
        path.setFillRule(Qt::WindingFill);
        path.addEllipse(points.first().at, penWidth / 2., penWidth / 2.);
    }
}

// A quick pen leaves wide gaps between its places, which would show as corners.
void CODHandWriting::addPoint(int kind, QPoint at, double width)
{
    const double gap = 3;
    HandStroke &stroke = m_strokes.last();
    const QPoint before = stroke.points.isEmpty() ? at : stroke.points.last().at;
    const int steps = int(std::hypot(at.x() - before.x(), at.y() - before.y()) / gap);
    for (int i = 1; i < steps; ++i)
        stroke.points.append({ 1, before + (at - before) * i / steps, float(width) });
    stroke.points.append({ kind, at, float(width) });
    stroke.outline();
}

void CODHandWriting::BeginCapture(QPoint at, int penWidth)
{
    m_width = StrokeWidth();
    m_strokes.append({ penWidth, {}, {} });
    addPoint(0, at, firstWidth);
}

void CODHandWriting::CapturePoint(QPoint at)
{
    const QPoint before = m_strokes.last().points.last().at;
    if (at != before)
        addPoint(1, at, m_width.next(before, at));
}

void CODHandWriting::EndCapture(QPoint at)
{
    addPoint(2, at, m_width.next(m_strokes.last().points.last().at, at));
}

QRectF CODHandWriting::unscaledRect() const
{
    QRectF all;
    for (const HandStroke &stroke : m_strokes)
        all |= stroke.path.boundingRect();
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
    const QPointF centre = unscaledRect().center();
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->translate(centre);
    painter->scale(m_scale, m_scale);
    painter->translate(-centre);
    for (const HandStroke &stroke : m_strokes)
        painter->fillPath(stroke.path, m_color);
    painter->restore();
}

void CODHandWriting::MoveBy(QPointF offset)
{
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
        stroke.outline();
        if (!stroke.points.isEmpty())
            m_strokes.append(stroke);
    }
    return !m_strokes.isEmpty();
}
