// A signature written by hand: any number of strokes, thinner where the pen was quick.
#ifndef PROGRAMS_YHANDWRITING_CODHANDWRITING_H
#define PROGRAMS_YHANDWRITING_CODHANDWRITING_H

#include <QPainterPath>
#include <QVector>

#include "programs/yHandwriting/CODShape.h"
#include "ui/widgets/StrokePath.h"

// How wide a stroke is between two places of the pointer, as a share of the pen's width.
class StrokeWidth {
public:
    double next(QPoint from, QPoint to);

private:
    double m_last = 0;
    QVector<double> m_history; // the latest first
};

class CODHandWriting : public CODShape {
public:
    CODHandWriting()
        : CODShape(DM_HANDWRITE)
    {
    }

    void BeginCapture(QPoint at, int penWidth);
    // What no longer changes of the stroke comes onto `written`, which shows all that was there before.
    // Answers where it looks different now.
    QRectF CapturePoint(QPoint at, QPainter *written);
    void DrawTip(QPainter *painter) const { fill(painter, { m_pen.path }); } // the rest of it
    // The stroke is drawn with the others from now on. One too short to be seen becomes a dot.
    void EndCapture(QPoint at);
    bool isEmpty() const { return m_strokes.isEmpty(); }

    QRectF GetRect() const override;
    void Draw(QPainter *painter) const override;
    void MoveBy(QPointF offset) override;
    void MoveHandleTo(Handle handle, QPointF point) override; // keeps its proportions
    QVector<Handle> handles() const override
    {
        return { Delete, TopLeft, TopRight, BottomRight, BottomLeft };
    }
    void SetColor(const QColor &color) override { m_color = color; }
    QString ToXml() const override;
    bool FromXml(const QDomElement &element) override;

private:
    struct HandPoint {
        int kind; // 0 first, 1 on the way, 2 last
        QPoint at;
        float width;
    };
    struct HandStroke {
        int penWidth;
        QVector<HandPoint> points;
        QPainterPath path;
        void outline();
    };

    QRectF unscaledRect() const;
    void fill(QPainter *painter, const QVector<QPainterPath> &paths) const;

    QVector<HandStroke> m_strokes;
    StrokeWidth m_width;
    StrokePath m_pen; // of the stroke that is being written
    QColor m_color;
    double m_scale = 1; // about the middle
};

#endif
