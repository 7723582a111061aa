// Opaque rectangles that the user lays over the pages. They are of this window alone: the document knows
// nothing of them, only a masked copy has them.
#ifndef READER_FRAMES_PDF_DISPLAYMASKS_H
#define READER_FRAMES_PDF_DISPLAYMASKS_H

#include <functional>

#include "document/DocumentRecords.h"
#include "ui/view/ViewLayer.h"

class DisplayMasks : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    const QVector<stDispMask> &masks() const { return m_masks; } // in the order they were drawn

    QVector<int> mouseModes() const override { return { HandTool, HandOverItem, HandOverLink, AnnotTool }; }
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool mouseDoubleClick(QMouseEvent *event) override { return mousePress(event); }
    bool wheel(QWheelEvent *) override { return style(); }
    bool keyPress(QKeyEvent *event) override;
    int under(int page, QPointF point) override { return maskAt(page, point) < 0 ? HandTool : HandOverItem; }
    void paint(QPainter *painter) override;
    void leave() override { m_drawn = stDispMask(); }
    void documentShown() override;
    void documentEnds() override;

signals:
    void added();
    void removed(); // by the user

private:
    const stAnnotParam *style() const; // null: another tool is in use
    int maskAt(int page, QPointF point) const;
    void cover();                                            // what is read of the document, too
    void renumber(const std::function<int(int)> &newNumber); // 0: the page is gone
    void turn(int page, int degrees);
    void paintMask(QPainter *painter, const stDispMask &mask) const;

    QVector<stDispMask> m_masks;
    stDispMask m_drawn; // page 0: nothing is
    QPointF m_start;    // px
};

#endif
