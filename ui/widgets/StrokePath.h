// The outline of a pen stroke as a path, to be filled.
#ifndef UI_WIDGETS_STROKEPATH_H
#define UI_WIDGETS_STROKEPATH_H

#include <climits>

#include <QPainterPath>

#include "ui/widgets/CSmoothPen.h"

class StrokePath : public CSmoothPen {
public:
    QPainterPath path; // empty while there are fewer than three points
    int pieces = 0;    // that the outline consists of
    // Which of them the next flush() gives. Those before the last few stay as they are when points are added.
    int first = 0, end = INT_MAX;

protected:
    void onPassBegin() override
    {
        path = QPainterPath();
        path.setFillRule(Qt::WindingFill);
        pieces = 0;
    }
    void onMoveTo(float x, float y) override
    {
        ++pieces;
        if (isWanted())
            path.moveTo(double(x), double(y));
    }
    void onCubicTo(float c1x, float c1y, float c2x, float c2y, float x, float y) override
    {
        if (isWanted())
            path.cubicTo(double(c1x), double(c1y), double(c2x), double(c2y), double(x), double(y));
    }

private:
    bool isWanted() const { return pieces > first && pieces <= end; }
};

#endif
