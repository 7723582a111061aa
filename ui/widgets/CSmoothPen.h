// Smooths the raw points of one pen stroke and hands out its outline.
#ifndef UI_WIDGETS_CSMOOTHPEN_H
#define UI_WIDGETS_CSMOOTHPEN_H

#include <vector>

#include "base/KWExport.h"

// The outline comes as closed pieces through the virtual operations; filled with the winding rule they form
// the stroke. Coordinates are in whatever unit the caller uses. The points stay raw, so flush() can be
// repeated as more arrive.
class KW_EXPORT CSmoothPen {
public:
    virtual ~CSmoothPen();

    void setWidth(float width) { m_width = width; } // at pressure 1
    void beginStroke(float x, float y, float pressure);
    void addPoint(float x, float y, float pressure, bool smoothNow = false);
    void endStroke(float x, float y, float pressure, bool smoothNow = false);
    void flush();

protected:
    virtual void onPassBegin() { }
    virtual void onNewStroke() { }
    virtual void onMoveTo(float x, float y);
    virtual void onCubicTo(float c1x, float c1y, float c2x, float c2y, float x, float y);
    virtual void onPieceEnd() { }
    virtual void onStrokeEnd() { }
    virtual void onPassEnd() { }

private:
    void emitOutline();

    std::vector<float> m_x, m_y, m_pressure;
    float m_width = 4.2f;
};

#endif
