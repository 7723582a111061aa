/*
 * Turns the points of a pen stroke into outlines made of cubic curves, as wide as the pressure at
 * each place asks for. beginStroke() starts three parallel lists, addPoint() and endStroke()
 * extend them, and emitOutline() smooths the lists and sends the whole stroke to the on...
 * methods. It starts from the first point each time, so every outline replaces the one before
 * rather than adding to it. flush() does the same in a pass of its own, without a new point.
 */
#include "ui/widgets/CSmoothPen.h"

#include <algorithm>
#include <cmath>

namespace {

struct Point {
    float x, y;
};

Point operator+(Point a, Point b) { return { a.x + b.x, a.y + b.y }; }
Point operator-(Point a, Point b) { return { a.x - b.x, a.y - b.y }; }
// Turned by a right angle at the same length: (3, 4) becomes (4, -3).
Point normal(Point offset) { return { offset.y, -offset.x }; }

// A vector along the line from a to b, as long as the stroke's radius there.
Point offsetAlong(Point a, Point b, float radius)
{
    const Point d = b - a;
    // The small addend keeps the length above zero: two equal points give 0.01 and thus a zero
    // vector, not a division by zero.
    const float length = std::sqrt(d.x * d.x + d.y * d.y + 0.0001f);
    return { d.x / length * radius, d.y / length * radius };
}

// A bell-shaped mean over eleven neighbours. Towards both ends the window shrinks, so that the first and the
// last value keep their place: the outline begins and ends where the pen did.
std::vector<float> smoothed(const std::vector<float> &raw)
{
    static const float weights[] = { 0.199951902f, 0.175064102f, 0.119334981f, 0.065156363f, 0.029321121f,
        0.01114744f };
    const int n = int(raw.size());
    std::vector<float> result = raw;
    for (int i = 0; i < n; ++i) {
        float sum = weights[0] * raw[i], total = weights[0];
        // At index 2 of 11 values, k ends at 2 and total is about 0.789. Dividing by that sum
        // keeps an even run of values unchanged although the window is cut.
        for (int k = 1; k <= std::min({ 5, i, n - 1 - i }); ++k) {
            sum += weights[k] * (raw[i - k] + raw[i + k]);
            total += 2 * weights[k];
        }
        result[i] = sum / total;
    }
    return result;
}

} // namespace

CSmoothPen::~CSmoothPen() = default;

void CSmoothPen::onMoveTo(float, float) { }

void CSmoothPen::onCubicTo(float, float, float, float, float, float) { }

void CSmoothPen::beginStroke(float x, float y, float pressure)
{
    onPassBegin();
    m_x = { x };
    m_y = { y };
    m_pressure = { pressure };
}

void CSmoothPen::addPoint(float x, float y, float pressure, bool smoothNow)
{
    m_x.push_back(x);
    m_y.push_back(y);
    m_pressure.push_back(pressure);
    if (smoothNow)
        emitOutline();
}

void CSmoothPen::endStroke(float x, float y, float pressure, bool smoothNow)
{
    addPoint(x, y, pressure, smoothNow);
    onPassEnd();
}

void CSmoothPen::flush()
{
    onPassBegin();
    emitOutline();
    onPassEnd();
}

void CSmoothPen::emitOutline()
{
    const int n = int(m_x.size());
    if (n < 3)
        return;
    const std::vector<float> xs = smoothed(m_x), ys = smoothed(m_y), pressure = smoothed(m_pressure);
    const auto at = [&](int i) { return Point{ xs[i] + (i < 2 ? 0.1f : 0.f), ys[i] }; };
    const auto cubic = [this](Point c1, Point c2, Point end) {
        onCubicTo(c1.x, c1.y, c2.x, c2.y, end.x, end.y);
    };

    onNewStroke();
    // Each piece runs from one middle to the next and bends at the point between. With four
    // points, the loop runs once, from p0 to the middle of p1 and p2; the last piece goes on past
    // p2 to p3. With three, there is only the last piece.
    Point anchor = at(0), turn = at(1);
    float before = pressure[1];
    Point offset = offsetAlong(anchor, turn, pressure[0] * m_width / 2);
    // Closes a piece with a round end behind its anchor. It reads `offset` by reference, so it
    // must run before the loop moves on to the next one.
    const auto startCap = [&](Point side) {
        cubic(anchor - side - offset, anchor + side - offset, anchor + side);
        onPieceEnd();
    };
    for (int i = 2; i <= n - 2; ++i) {
        const Point middle = { (turn.x + at(i).x) / 2, (turn.y + at(i).y) / 2 };
        // The radius follows the mean pressure of both points: 0.4 and 0.6 at width 10 give 2.5.
        const Point next = offsetAlong(turn, middle, (before + pressure[i]) / 2 * m_width / 2);
        const Point side = normal(offset), nextSide = normal(next);
        // Out along one side, round the middle, back along the other. Neighbouring pieces overlap
        // there with their round ends, which leaves no gap at the joint.
        onMoveTo(anchor.x + side.x, anchor.y + side.y);
        cubic(turn + side, turn + nextSide, middle + nextSide);
        cubic(middle + nextSide + next, middle - nextSide + next, middle - nextSide);
        cubic(turn - nextSide, turn - side, anchor - side);
        startCap(side);
        anchor = middle;
        turn = at(i);
        offset = next;
        before = pressure[i];
    }
    const Point side = normal(offset); // the last piece ends in a point
    onMoveTo(anchor.x + side.x, anchor.y + side.y);
    cubic(turn + side, turn + side, at(n - 1));
    cubic(turn - side, turn - side, anchor - side);
    startCap(side);
    onStrokeEnd();
}
