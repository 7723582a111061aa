// The outline of a pen stroke as a path, to be filled.
#ifndef UI_WIDGETS_STROKEPATH_H
#define UI_WIDGETS_STROKEPATH_H

#include <climits>
#include <cmath>
#include <utility>

#include <QPainterPath>

#include "ui/widgets/CSmoothPen.h"

class StrokePath : public CSmoothPen {
public:
    QPainterPath path; // empty while there are fewer than three points

    void begin(QPointF at, double pressure)
    {
        m_first = 0;
        m_last = at;
        m_pressure = pressure;
        beginStroke(float(at.x()), float(at.y()), float(pressure));
    }
    // Quick hands leave wide gaps between their places, which smoothing would cut like corners.
    void follow(QPointF to, double pressure, double gap = 3)
    {
        const QPointF way = to - m_last;
        const int steps = qBound(1, int(std::hypot(way.x(), way.y()) / gap), 1000);
        for (int i = 1; i <= steps; ++i) {
            const double part = double(i) / steps;
            const QPointF at = m_last + way * part;
            addPoint(float(at.x()), float(at.y()), float(m_pressure + (pressure - m_pressure) * part));
        }
        m_last = to;
        m_pressure = pressure;
    }
    // A long outline takes long to fill. Once there is much of it, this answers what no further point
    // changes, to be filled once; `path` has the rest.
    QPainterPath takeSettled()
    {
        flush();
        if (m_pieces - m_first <= 40)
            return {};
        m_end = m_pieces - 8;
        flush();
        const QPainterPath settled = path;
        m_first = std::exchange(m_end, INT_MAX);
        flush();
        return settled;
    }
    void takeWhole() // into `path`
    {
        m_first = 0;
        flush();
    }

protected:
    void onPassBegin() override
    {
        path = QPainterPath();
        path.setFillRule(Qt::WindingFill);
        m_pieces = 0;
    }
    void onMoveTo(float x, float y) override
    {
        ++m_pieces;
        if (isWanted())
            path.moveTo(double(x), double(y));
    }
    void onCubicTo(float c1x, float c1y, float c2x, float c2y, float x, float y) override
    {
        if (isWanted())
            path.cubicTo(double(c1x), double(c1y), double(c2x), double(c2y), double(x), double(y));
    }

private:
    bool isWanted() const { return m_pieces > m_first && m_pieces <= m_end; }

    QPointF m_last;
    double m_pressure = 0;
    int m_pieces = 0, m_first = 0, m_end = INT_MAX; // of the outline; which of them flush() gives
};

#endif
