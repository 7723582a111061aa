// The shapes of a drawing, the oldest first, and which of them are selected.
#ifndef PROGRAMS_YHANDWRITING_CHANDWRITINGMODEL_H
#define PROGRAMS_YHANDWRITING_CHANDWRITINGMODEL_H

#include <memory>
#include <vector>

#include <QImage>

#include "programs/yHandwriting/CODShape.h"

class CHandWritingModel {
public:
    const std::vector<std::unique_ptr<CODShape>> &GetShapes() const { return m_shapes; }
    const QVector<CODShape *> &GetSelection() const { return m_selection; }

    template <class Shape> Shape *AddShape(std::unique_ptr<Shape> shape) // alone selected
    {
        Shape *added = shape.get();
        m_shapes.push_back(std::move(shape));
        m_selection = { added };
        return added;
    }
    void RemoveShape(CODShape *shape);
    void RemoveSelected();
    void RemoveAll();
    void SelectShape(CODShape *shape) { m_selection = { shape }; }
    void SelectInRect(const QRectF &rect);
    void SelectAll();
    void ClearSelection() { m_selection.clear(); }

    CODShape *ShapeAt(QPointF point) const; // the uppermost
    bool HasSeal() const;
    QRectF UnitedRectIn(const QRectF &area, bool seals) const; // of all that reach into it

    void Draw(QPainter *painter, bool seals = true) const;
    QImage picture(const QRect &area, double density, bool seals = true) const; // on white

    QString SaveShapes() const;
    bool LoadShapes(const QString &xml); // adds them, selected

private:
    std::vector<std::unique_ptr<CODShape>> m_shapes;
    QVector<CODShape *> m_selection;
};

#endif
