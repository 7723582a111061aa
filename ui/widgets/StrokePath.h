// The outline of a pen stroke as a path, to be filled.
#ifndef UI_WIDGETS_STROKEPATH_H
#define UI_WIDGETS_STROKEPATH_H

#include <QPainterPath>

#include "ui/widgets/CSmoothPen.h"

class StrokePath : public CSmoothPen {
public:
    QPainterPath path; // empty while there are fewer than three points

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
};

#endif
