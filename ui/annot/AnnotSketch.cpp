/*
 * Turns the points of a shape being drawn into a list of page points, a painter path and a picture
 * on the view. points() and path() take arrow heads and note leaders from the same helpers, so
 * both describe the same shape. paint() maps the path to the view, except for a growing pen
 * stroke, which paintInk() adds piece by piece to a kept pixmap. points() and path() need at least
 * one drawn point.
 */
#include "ui/annot/AnnotSketch.h"

#include <cmath>

#include <QPainterPath>

#include "document/IKWDocument.h"
#include "ui/view/PageTransform.h"

namespace {

// The ends of the two barbs of an arrow head.
QVector<QPointF> barbs(QPointF tip, QPointF tail, double length)
{
    // Turns the direction from tip to tail by 30 degrees each way and scales it to the length. Tip
    // (0,0), tail (10,0) and length 12 give about (10.4,6) and (10.4,-6). If tip and tail
    // coincide, both ends are the tip, which avoids dividing by zero.
    QVector<QPointF> ends;
    const QPointF back = tail - tip;
    const double distance = std::hypot(back.x(), back.y());
    for (double side : { 0.5, -0.5 }) { // the sine of 30 degrees
        const QPointF turned(back.x() * 0.8660254 - back.y() * side, back.x() * side + back.y() * 0.8660254);
        ends.append(distance > 0 ? tip + turned / distance * length : tip);
    }
    return ends;
}

// Widths below 2 count as 2, so a barb is at least 12 long; a width of 3 gives 18.
double barbLength(const stAnnotParam &style) { return 6.0 * qMax(2, style.linewidth); }

// From a note's frame to the spot that it is about: where it leaves the frame, and its bend.
struct Leader {
    QPointF edge, elbow;
};

Leader leaderOf(QPointF spot, const QRectF &frame)
{
    // The order left, top, right, bottom matters: odd indexes are the horizontal sides, which the
    // leader leaves vertically, and even ones are left horizontally. For a frame from (100,100) to
    // (180,140) and a spot at (20,40), the left side is nearest, so the edge is (100,120) and the
    // elbow (60,120). On a tie the later side wins.
    const QPointF c = frame.center();
    const QPointF edges[] = { { frame.left(), c.y() }, { c.x(), frame.top() }, { frame.right(), c.y() },
        { c.x(), frame.bottom() } };
    int nearest = 0;
    const auto distance = [&](int i) { return std::hypot(edges[i].x() - spot.x(), edges[i].y() - spot.y()); };
    for (int i = 1; i < 4; ++i)
        if (distance(i) <= distance(nearest))
            nearest = i;
    const QPointF edge = edges[nearest], middle = (edge + spot) / 2;
    return { edge, nearest % 2 ? QPointF(edge.x(), middle.y()) : QPointF(middle.x(), edge.y()) };
}

} // namespace

QVector<QPointF> AnnotSketch::points() const
{
    // An arrow gets its two barb ends appended; a note gets the frame's bottom right corner, the
    // edge, the elbow and two barb ends, in that order.
    QPolygonF all = drawn;
    const QPointF last = drawn.last();
    if (style.type == AnnotArrow) {
        all += barbs(last, drawn.first(), barbLength(style));
    } else if (style.type == AnnotNoteBox) {
        const QRectF frame(last, note);
        const Leader leader = leaderOf(drawn.first(), frame);
        all << frame.bottomRight() << leader.edge << leader.elbow;
        all += barbs(drawn.first(), leader.elbow, 12);
    }
    QVector<QPointF> points;
    for (QPointF point : all) {
        const QPointF onPage(qMax(0., point.x()), qMax(0., point.y()));
        // Repeats are dropped only from shapes without appended points that were not drawn with
        // exactly two, so the others keep their count and order. Clamping comes first: (-3,4) and
        // (-1,4) both become (0,4) and count as a repeat.
        const bool keepsAll = all.size() > drawn.size() || drawn.size() == 2;
        if (keepsAll || points.isEmpty() || points.last() != onPage)
            points.append(onPage);
    }
    return points;
}

QPainterPath AnnotSketch::path() const
{
    QPainterPath path(drawn.first());
    const QPointF first = drawn.first(), last = drawn.last();
    switch (style.type) {
    case AnnotArrow:
    case AnnotNoteBox: {
        const QRectF frame(last, note);
        const bool isNote = style.type == AnnotNoteBox;
        const Leader leader = leaderOf(first, frame);
        const QPointF tip = isNote ? first : last;
        if (isNote) {
            path.addRect(frame);
            path.moveTo(leader.edge);
            path.lineTo(leader.elbow);
        }
        // Continues from the elbow for a note, and from the first point for an arrow.
        path.lineTo(tip);
        for (QPointF end : barbs(tip, isNote ? leader.elbow : first, isNote ? 12 : barbLength(style))) {
            path.moveTo(tip);
            path.lineTo(end);
        }
        break;
    }
    case AnnotLine:
    case AnnotPolyline:
    case AnnotPolygon:
    case AnnotCloud:
        path = QPainterPath();
        path.addPolygon(drawn);
        if (style.type != AnnotLine && style.type != AnnotPolyline)
            path.closeSubpath();
        break;
    case AnnotPen: // through the middle of each piece: the points themselves would show the steps of the
                   // mouse
        for (int i = 1; i + 1 < drawn.size(); ++i)
            path.quadTo(drawn[i], (drawn[i] + drawn[i + 1]) / 2);
        // The last curve ends halfway to the final point, so this adds the rest; with two points
        // it is the whole stroke.
        path.lineTo(last);
        break;
    case AnnotEllipse:
        path.addEllipse(QRectF(first, last).normalized());
        break;
    default:
        path.addRect(QRectF(first, last).normalized());
    }
    return path;
}

void AnnotSketch::paintInk(QPainter *painter, QSize viewport, const QTransform &toView) const
{
    const double ratio = painter->device()->devicePixelRatioF();
    // A new size or transform makes the kept ink useless, so the stroke is redrawn from its start.
    // Otherwise earlier points must stay as they were, as only appended ones are looked at.
    if (m_ink.size() != viewport * ratio || m_inkPlace != toView) {
        m_ink = QPixmap(viewport * ratio);
        m_ink.setDevicePixelRatio(ratio);
        m_ink.fill(Qt::transparent);
        m_inkPlace = toView;
        m_inked = 1;
    }
    // Where the ink stops. With five points the loop leaves m_inked at 4, so the ink ends midway
    // between drawn[3] and drawn[4], and the next call goes on from there.
    const auto end = [this] { return m_inked > 1 ? (drawn[m_inked - 1] + drawn[m_inked]) / 2 : drawn[0]; };
    QPen pen = painter->pen();
    // The pieces are inked opaque and the alpha is applied once to the whole pixmap, so overlaps
    // within it do not darken.
    pen.setColor(QColor(style.color.rgb()));
    QPainterPath added(end());
    for (; m_inked + 1 < drawn.size(); ++m_inked)
        added.quadTo(drawn[m_inked], (drawn[m_inked] + drawn[m_inked + 1]) / 2);
    if (added.elementCount() > 1) {
        QPainter ink(&m_ink);
        ink.setRenderHint(QPainter::Antialiasing);
        ink.setPen(pen);
        ink.drawPath(toView.map(added));
    }
    painter->setOpacity(style.color.alphaF());
    painter->drawPixmap(0, 0, m_ink);
    painter->setPen(pen);
    // This last stretch stays out of the pixmap, because the next point will replace it with a
    // curve.
    painter->drawLine(toView.map(QLineF(end(), drawn.last())));
}

QString AnnotSketch::label(int annotType)
{
    static const QMap<int, QString> labels = { { AnnotPrintMask, "Print" }, { AnnotDisplayMask, "Display" },
        { AnnotPrintArea, "PrintArea" } };
    return labels.value(annotType);
}

void AnnotSketch::paint(QPainter *painter, IKWDocViewScene *view, bool grows) const
{
    // Two points are the least that the code below can index.
    if (!page || drawn.size() < 2)
        return;
    const QTransform toView = pageTransform(view, page);
    const bool outline = style.type == AnnotTextBox || style.type == AnnotLink;
    const bool isNote = style.type == AnnotNoteBox, isInk = style.type == AnnotPen;
    // The path is mapped before it is drawn, so the pen does not scale with it and the width is
    // multiplied here.
    const double width = outline || isNote ? 1 : style.linewidth * double(view->document()->scale());
    painter->save();
    painter->setClipRect(pageOnViewport(view, page));
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(
        QPen(isNote ? QColor(Qt::red) : style.color, width, outline ? Qt::DashLine : Qt::SolidLine,
            isInk ? Qt::RoundCap : Qt::FlatCap, isInk ? Qt::RoundJoin : Qt::MiterJoin));
    if (isInk && grows)
        paintInk(painter, view->viewport()->size(), toView);
    else
        painter->drawPath(toView.map(path()));
    const QRectF seen = toView.mapRect(QRectF(drawn.first(), drawn.last()).normalized());
    // The label is empty for types other than the two masks and the print area, so nothing is
    // written for them.
    painter->drawText(seen.topLeft() + QPointF(2, 12), label(style.type));
    painter->restore();
}
