// What the last check found, shown at each seal: a small sign, and in words what is wrong with it.
#ifndef UI_SIGNING_SEALMARKS_H
#define UI_SIGNING_SEALMARKS_H

#include "ui/view/ViewLayer.h"

class KW_EXPORT SealMarks : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    void select(int index); // of the manager's records; -1: none

    QVector<int> mouseModes() const override { return { HandTool, HandOverItem, HandOverLink, TextTool }; }
    bool mousePress(QMouseEvent *event) override;
    int under(int page, QPointF point) override;
    QString toolTip(int page, QPointF point) override;
    void paint(QPainter *painter) override;
    void documentEnds() override { m_selected = -1; }

private:
    QVector<stSignInfo> records() const;
    const stSignInfo *recordAt(const QVector<stSignInfo> &records, int page, QPointF point) const;
    void paintAt(
        QPainter *painter, int page, const QRectF &place, const stSignInfo &record, bool selected) const;
    void paintMark(QPainter *painter, const QRect &seal, const stSignInfo &record) const;

    int m_selected = -1;
};

#endif
