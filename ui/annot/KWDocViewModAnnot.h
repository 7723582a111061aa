// The annotations that are there: finds, selects, moves and deletes them, and tells who wrote them.
#ifndef UI_ANNOT_KWDOCVIEWMODANNOT_H
#define UI_ANNOT_KWDOCVIEWMODANNOT_H

#include "ui/view/ViewLayer.h"

class IKWDocAnnotManager;

class KW_EXPORT KWDocViewModAnnot : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    QVector<int> mouseModes() const override { return { HandTool, HandOverItem, HandOverLink, TextTool }; }
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    int under(int page, QPointF point) override;
    QString toolTip(int page, QPointF point) override;
    void paint(QPainter *painter) override;
    void documentShown() override;
    void documentEnds() override;

    void selectAnnot(kwpw_annot *handle);
    void selectAnnotsByType(int annotType, bool select);
    void clearSelection();

signals:
    void selected(kwpw_annot *handle);
    void textWanted(kwpw_annot *textBox); // to be typed in

private:
    IKWDocAnnotManager *annots() const;
    bool find(int page, QPointF point, stAnnotProp *annot) const;
    void selectFound(const stAnnotProp &annot);
    bool isMovable(const stAnnotProp &annot) const;
    int gripAt(QPoint place) const; // a corner of the selection; Whole for none
    void move();
    void paintFrame(QPainter *painter, int page, const QRectF &rect, int annotType, bool isSelection) const;
    void showPrintAreaMenu(int area, QPoint place);

    stAnnotProp m_selected; // without a handle: nothing
    QList<stAnnotProp> m_outlined;
    enum { Whole = -1 };
    bool m_dragging = false;
    int m_grip = Whole; // what is dragged: that corner, or all of it
    QPointF m_anchor;   // px
    QRectF m_place;     // px; of the selection while it is dragged
};

#endif
