// Ink: what is written on a page with the pen of a tablet, or the mouse.
#ifndef UI_ANNOT_HWWACOM_H
#define UI_ANNOT_HWWACOM_H

#include <QTimer>

#include "ui/annot/DryInk.h"
#include "ui/view/ViewLayer.h"
#include "ui/widgets/StrokePath.h"

class IKWDocAnnotManager;

// Strokes become one annotation when the pen rests for a second, comes down on another page, or the tool or
// the document ends. They are kept in px of the page, so that they stay where they are however it is shown.
class KW_EXPORT HWWacom : public ViewLayer {
    Q_OBJECT
public:
    explicit HWWacom(IKWDocViewScene *view);

    // One stroke, for hosts: "x,y,pressure in percent;..." in px from (x, y), stretched by width/sourceWidth
    // and height/sourceHeight. A 0 stretches nothing; a penWidth of 0 is the present one. False when there is
    // nothing to draw.
    bool insertHandWriting(int page, int x, int y, int width, int height, int sourceWidth, int sourceHeight,
        int penWidth, const QString &points);

    QVector<int> mouseModes() const override { return { AnnotTool }; }
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override { return mousePress(event); }
    bool tablet(QTabletEvent *event) override;
    bool wheel(QWheelEvent *) override { return m_writing; }
    bool keyPress(QKeyEvent *event) override;
    bool isDragging() const override { return m_writing; }
    bool draws() const override { return isChosen(); }
    void paint(QPainter *painter) override;
    void pictureCame(int page) override;
    void activate(int mode) override;
    void leave() override { keep(); }
    std::function<void()> finish() override
    {
        keep();
        return {};
    }
    void viewChanged() override
    {
        m_ink.picture = QImage();
        m_dry.viewChanged();
    }
    void documentEnds() override;

private:
    struct Ink {
        int page = 0; // 0: none
        QPainterPath path;
        stAnnotParam style;
        QImage picture; // of the path, over the viewport; null: to be drawn anew
    };

    IKWDocAnnotManager *annots() const;
    bool isChosen() const;
    void penDown(QPointF place, double pressure); // of the viewport, as the next two
    void penMove(QPointF place, double pressure);
    void penUp(QPointF place, double pressure);
    void endStroke();
    void fill(QPainter *painter, const Ink &ink, const QPainterPath &path, const QColor &color) const;
    void fill(QImage *picture, const Ink &ink, const QPainterPath &path) const;
    void drawAnew();
    void keep();                          // makes the annotation
    QRectF placeOf(const Ink &ink) const; // px, on its page; empty when nothing is seen of it
    bool add(const Ink &ink);

    StrokePath m_pen;
    Ink m_ink; // strokes that wait for more
    DryInk m_dry;
    QTimer m_rest;
    bool m_writing = false;
    bool m_isTablet = false; // the mouse has nothing to say until the tool is chosen again
};

#endif
