// The hand: drags the pages, follows links and opens protected pages. It shows what lies under the pointer by
// choosing among its own mouse modes.
#ifndef UI_VIEW_KWDOCVIEWHAND_H
#define UI_VIEW_KWDOCVIEWHAND_H

#include <QTimer>

#include "ui/view/ViewLayer.h"

class KWDocViewScene;

class KWDocViewHand : public ViewLayer {
    Q_OBJECT
public:
    explicit KWDocViewHand(KWDocViewScene *view);

    QVector<int> mouseModes() const override { return { HandTool, HandOverItem, HandOverLink }; }
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool wheel(QWheelEvent *) override { return m_dragging; }
    bool cursor(QCursor *cursor) const override;
    int under(int page, QPointF point) override;
    void leave() override;
    void viewChanged() override;

    void rest() { m_hovering.stop(); } // the pointer is elsewhere

private:
    void hover();
    void lookUnder(QPoint place);
    void setDragging(bool on);

    KWDocViewScene *m_scene;
    bool m_dragging = false;
    QPoint m_anchor;
    QTimer m_hovering;
};

#endif
