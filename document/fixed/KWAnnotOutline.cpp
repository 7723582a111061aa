/*
 * Writes figures as path text for the engine, with the same points kept as numbers beside it. The
 * text is made of words split by single spaces: M, L, B or C, then the x and y of each point. The
 * kw... makers choose a figure by its kind, local helpers build it, and these write through
 * move(), line(), curve() and close() into draw(). Points that make no figure give an empty path,
 * which callers take as a refusal.
 */
#include "document/fixed/KWAnnotOutline.h"

#include <algorithm>
#include <cmath>

#include "document/AnnotRecords.h"

void KWAnnotOutline::draw(const char *command, std::initializer_list<QPointF> to)
{
    path += path.isEmpty() ? "" : " ";
    path += command;
    for (QPointF point : to) {
        path += ' ' + QByteArray::number(point.x(), 'f', 3) + ' ' + QByteArray::number(point.y(), 'f', 3);
        points.append(point);
    }
}

void KWAnnotOutline::move(QPointF to) { draw("M", { to }); }
void KWAnnotOutline::line(QPointF to) { draw("L", { to }); }
void KWAnnotOutline::close() { draw("C", {}); }

void KWAnnotOutline::curve(QPointF control1, QPointF control2, QPointF to)
{
    draw("B", { control1, control2, to });
}

// Rebuilds the outline from the command words and takes the places from points, so the rounding of
// the text isn't carried on. The numbers in the path match no case and are passed over. Path and
// points must agree as draw() leaves them, or the index goes astray.
KWAnnotOutline KWAnnotOutline::mapped(const QTransform &by) const
{
    KWAnnotOutline outline;
    int point = 0;
    for (const QByteArray &word : path.split(' ')) {
        if (word == "C")
            outline.close();
        else if (word == "B") {
            outline.curve(by.map(points[point]), by.map(points[point + 1]), by.map(points[point + 2]));
            point += 3;
        } else if (word == "M" || word == "L")
            outline.draw(word.constData(), { by.map(points[point++]) });
    }
    return outline;
}

// A Bezier curve stays within the hull of its control points, so these bounds cover curves too. A
// line from (20, 20) to (50, 20) gets a box from (9, 9) to (61, 31).
QRectF KWAnnotOutline::box() const { return points.boundingRect().adjusted(-11, -11, 11, 11); }

namespace {

KWAnnotOutline polyline(const QVector<QPointF> &points, bool closed = false)
{
    KWAnnotOutline outline;
    for (QPointF point : points)
        outline.path.isEmpty() ? outline.move(point) : outline.line(point);
    if (closed)
        outline.close();
    return outline;
}

// Through the middle of each piece: the points themselves would show the steps of the mouse.
KWAnnotOutline smooth(const QVector<QPointF> &points)
{
    KWAnnotOutline outline;
    outline.move(points.first());
    QPointF from = points.first();
    for (int i = 1; i + 1 < points.size(); ++i) {
        const QPointF bend = points[i], to = (bend + points[i + 1]) / 2;
        // Controls two thirds of the way to the bend make this cubic curve equal a quadratic one.
        // For (0, 0), (6, 0), (6, 6) it ends at (6, 3) with controls (4, 0) and (6, 1), and the
        // last line goes on to (6, 6).
        outline.curve(from + (bend - from) * 2 / 3, to + (bend - to) * 2 / 3, to);
        from = to;
    }
    outline.line(points.last());
    return outline;
}

KWAnnotOutline rectangle(QPointF from, QPointF to)
{
    return polyline({ from, { to.x(), from.y() }, to, { from.x(), to.y() } }, true);
}

KWAnnotOutline ellipse(QPointF from, QPointF to)
{
    const QRectF box = QRectF(from, to).normalized();
    const QPointF c = box.center(), x(box.width() / 2, 0), y(0, box.height() / 2);
    const double k = 0.5522848; // a Bezier curve's quarter of a circle
    KWAnnotOutline outline;
    // From the leftmost point over the top, the right and the bottom; the path ends where it began
    // without a close.
    outline.move(c - x);
    outline.curve(c - x - k * y, c - k * x - y, c - y);
    outline.curve(c + k * x - y, c + x - k * y, c + x);
    outline.curve(c + x + k * y, c + k * x + y, c + y);
    outline.curve(c - k * x + y, c - x + k * y, c - x);
    return outline;
}

// Points: start, tip and the ends of its two barbs.
KWAnnotOutline arrow(const QVector<QPointF> &p)
{
    KWAnnotOutline outline;
    if (p.size() != 4 || p[0] == p[1] || std::min({ p[2].x(), p[2].y(), p[3].x(), p[3].y() }) < 0)
        return outline;
    outline.move(p[0]);
    outline.line(p[1]);
    outline.move(p[2]);
    outline.line(p[1]);
    outline.line(p[3]);
    return outline;
}

// Each edge as a row of five arcs that bulge outwards.
KWAnnotOutline cloud(const QPolygonF &corners)
{
    const int arcs = 5;
    const double bulge = 0.3639702342662 / 2;
    KWAnnotOutline outline;
    for (int i = 0; i < corners.size(); ++i) {
        const QPointF from = corners[i], to = corners[(i + 1) % corners.size()], step = (to - from) / arcs;
        const double length = std::hypot(step.x(), step.y());
        // Two equal corners in a row have no direction, and the length is a divisor below.
        if (length <= 0)
            continue;
        // The step turned by a quarter. A point 1 px to that side of the edge's middle tells
        // whether it is the inside, whichever way round the corners run. In a square from (0, 0)
        // to (50, 50) the top edge has out (0, -10); (25, -1) lies outside, so out stays.
        QPointF out(step.y(), -step.x());
        if (corners.containsPoint((from + to) / 2 + out / length, Qt::WindingFill))
            out = -out;
        if (outline.path.isEmpty())
            outline.move(from);
        for (int k = 0; k < arcs; ++k) {
            const QPointF start = from + k * step, end = start + step;
            outline.curve(start + bulge * (out + step), end + bulge * (out - step), end);
        }
    }
    return outline;
}

} // namespace

KWAnnotOutline kwShapeOutline(int annotType, QVector<QPointF> points)
{
    if (points.size() < 2)
        return {};
    if (std::all_of(points.begin(), points.end(), [&](QPointF point) { return point == points[0]; }))
        return {};
    // This changes a copy, not the caller's points. It can bring the ends together: (-5, -3) and
    // (0, 0) both become (0, 0), and the outline is then empty.
    if (annotType == AnnotLine || annotType == AnnotEllipse)
        for (QPointF &point : points)
            point = { std::max(0.0, point.x()), std::max(0.0, point.y()) };
    const QPointF from = points.first(), to = points.last();
    switch (annotType) {
    case AnnotPen:
        return smooth(points);
    case AnnotPolyline:
        return polyline(points);
    case AnnotPolygon:
        return polyline(points, true);
    case AnnotCloud:
        return cloud(points);
    case AnnotArrow:
        return arrow(points);
    case AnnotLine:
        // Only the ends count here, and a drag that returned to its start passes the checks above
        // with both ends equal.
        return from == to ? KWAnnotOutline() : polyline({ from, to });
    case AnnotRectangle:
        return from == to ? KWAnnotOutline() : rectangle(from, to);
    case AnnotEllipse:
        return from == to ? KWAnnotOutline() : ellipse(from, to);
    default:
        return {};
    }
}

KWAnnotOutline kwFrameOutline(const QRectF &rect) { return rectangle(rect.topLeft(), rect.bottomRight()); }

KWAnnotOutline kwRevisionOutline(int annotType, const QRectF &character)
{
    // y grows downwards. The arms have fixed lengths whatever the size of the character: at (100,
    // 200) AnnotIncreaseSpace has its tip there and its ends at (85, 185) and (115, 185).
    const double x = character.left(), y = character.top(), r = character.right(), b = character.bottom();
    KWAnnotOutline outline;
    switch (annotType) {
    case AnnotIncreaseSpace:
        return polyline({ { x - 15, y - 15 }, { x, y }, { x + 15, y - 15 } });
    case AnnotReduceSpace:
        return polyline({ { x - 15, y + 11 }, { x, y - 15 }, { x + 15, y + 11 } });
    case AnnotMoveBack: // a bracket, open to the right
        return polyline({ { r, y - 17 }, { r, y }, { x, y }, { x, b }, { r, b }, { r, b + 17 } });
    case AnnotMoveForward:
        return polyline({ { x, y - 17 }, { x, y }, { r, y }, { r, b }, { x, b }, { x, b + 17 } });
    case AnnotInsertion:
        outline = polyline({ { x, y }, { x, b } });
        outline.move({ x - 15, b + 15 });
        outline.line({ x, b });
        outline.line({ x + 15, b + 15 });
        return outline;
    case AnnotMovedIn:
        outline = polyline({ { x - 15, y - 15 }, { x, y }, { x, b + 11 } });
        outline.move({ x, y });
        outline.line({ x + 15, y - 15 });
        return outline;
    default:
        return outline;
    }
}

KWAnnotOutline kwMarkupOutline(int annotType, const QRect &line, int lineWidth, bool lastLine)
{
    // QRect::right() is one less than left plus width, so the far edges are added up: left 10 and
    // width 20 give 30.
    const double x0 = line.left(), y0 = line.top(), x1 = x0 + line.width(), y1 = y0 + line.height();
    const double middle = (y0 + y1) / 2;
    switch (annotType) {
    case AnnotUnderline: {
        const double under = y1 + 1 + lineWidth / 2;
        return polyline({ { x0, under }, { x1, under } });
    }
    case AnnotSquiggly:
    case AnnotMovedOut: { // a wave under the text
        QVector<QPointF> points = { { x0 + 2, y1 + 2 } };
        // Each step of 5 px changes the height between y1 and y1 + 5; a width of 20 gives four
        // steps.
        for (int k = 1; k <= line.width() / 5; ++k)
            points.append({ x0 + 5 * k + 2, k % 2 ? y1 : y1 + 5 });
        return polyline(points);
    }
    case AnnotStrikeout:
    case AnnotDeletion:
    case AnnotReplacement: {
        KWAnnotOutline outline = polyline({ { x0, middle }, { x1, middle } });
        // A small Y at the right end; earlier lines of the same text get the strike alone.
        if (annotType == AnnotReplacement && lastLine) { // where the new text goes
            outline.move({ x1 - 10, y0 });
            outline.line({ x1 - 5, middle });
            outline.line({ x1 - 5, y1 });
            outline.move({ x1 - 5, middle });
            outline.line({ x1, y0 });
        }
        return outline;
    }
    default:
        return rectangle({ x0, y0 }, { x1, y1 });
    }
}
