// The annotations that are there: finds them under the pointer and tells who wrote them.
#ifndef UI_VIEW_KWDOCVIEWMODANNOT_H
#define UI_VIEW_KWDOCVIEWMODANNOT_H

#include "ui/view/ViewLayer.h"

class KW_EXPORT KWDocViewModAnnot : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    QVector<int> mouseModes() const override { return { HandTool, HandOverItem, HandOverLink, TextTool }; }
    bool mousePress(QMouseEvent *event) override;
    int under(int page, QPointF point) override;
    QString toolTip(int page, QPointF point) override;

private:
    void showPrintAreaMenu(int area, QPoint place);
};

#endif
