/*
 * Owns the shapes of a drawing and keeps the selection as plain pointers to them. The order of
 * m_shapes is the stacking order: Draw() and SaveShapes() go from the oldest to the newest,
 * ShapeAt() the other way. Code that destroys a shape must also take it out of m_selection.
 * LoadShapes() turns the text of SaveShapes() back into shapes and puts them above those already
 * there.
 */
#include "programs/yHandwriting/CHandWritingModel.h"

#include <algorithm>

#include <QDomDocument>

#include "programs/yHandwriting/CODHandWriting.h"
#include "programs/yHandwriting/CODText.h"

void CHandWritingModel::RemoveShape(CODShape *shape)
{
    // erase() destroys the shape, so a pointer left in the selection would dangle.
    m_selection.removeAll(shape);
    const auto isIt = [shape](const auto &each) { return each.get() == shape; };
    m_shapes.erase(std::remove_if(m_shapes.begin(), m_shapes.end(), isIt), m_shapes.end());
}

void CHandWritingModel::RemoveSelected()
{
    // RemoveShape() shortens m_selection, so this takes the last entry each time instead of
    // iterating over it.
    while (!m_selection.isEmpty())
        RemoveShape(m_selection.last());
}

void CHandWritingModel::RemoveAll()
{
    m_selection.clear();
    m_shapes.clear();
}

void CHandWritingModel::SelectInRect(const QRectF &rect)
{
    m_selection.clear();
    for (const auto &shape : m_shapes) {
        // A shape that only reaches into the rectangle stays unselected.
        if (rect.contains(shape->GetRect()))
            m_selection.append(shape.get());
    }
}

void CHandWritingModel::SelectAll()
{
    m_selection.clear();
    for (const auto &shape : m_shapes)
        m_selection.append(shape.get());
}

CODShape *CHandWritingModel::ShapeAt(QPointF point) const
{
    const auto found = std::find_if(m_shapes.rbegin(), m_shapes.rend(),
        [point](const auto &shape) { return shape->GetRect().contains(point); });
    return found == m_shapes.rend() ? nullptr : found->get();
}

bool CHandWritingModel::HasSeal() const
{
    return std::any_of(
        m_shapes.begin(), m_shapes.end(), [](const auto &shape) { return shape->GetType() == DM_SEAL; });
}

QRectF CHandWritingModel::UnitedRectIn(const QRectF &area, bool seals) const
{
    QRectF all;
    for (const auto &shape : m_shapes) {
        // A shape that touches the area counts with its whole rectangle, so the result can go
        // beyond the area. It stays a null rectangle when no shape does.
        if ((seals || shape->GetType() != DM_SEAL) && shape->GetRect().intersects(area))
            all |= shape->GetRect();
    }
    return all;
}

void CHandWritingModel::Draw(QPainter *painter, bool seals) const
{
    for (const auto &shape : m_shapes) {
        if (seals || shape->GetType() != DM_SEAL)
            shape->Draw(painter);
    }
}

QImage CHandWritingModel::picture(const QRect &area, double density, bool seals) const
{
    QImage image((QSizeF(area.size()) * density).toSize(), QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    // With density 2 and an area of 100 x 50 at (10, 20), the image has 200 x 100 pixels and the
    // drawing's point (15, 20) lands on (10, 0).
    painter.scale(density, density);
    painter.translate(-area.topLeft());
    Draw(&painter, seals);
    return image;
}

QString CHandWritingModel::SaveShapes() const
{
    QString xml = QStringLiteral("<Shapes> \n");
    for (const auto &shape : m_shapes)
        xml += shape->ToXml() + QLatin1Char('\n');
    return xml + QStringLiteral("</Shapes>");
}

static std::unique_ptr<CODShape> newShape(const QString &name)
{
    if (name == QLatin1String("handwrite"))
        return std::make_unique<CODHandWriting>();
    if (name == QLatin1String("text"))
        return std::make_unique<CODText>();
    // Seals have no element name here, as CODSeal writes no XML.
    return nullptr;
}

bool CHandWritingModel::LoadShapes(const QString &xml)
{
    QDomDocument document;
    if (!document.setContent(xml) || document.documentElement().tagName() != QLatin1String("Shapes"))
        return false;
    // AddShape() selects its shape alone, so the loaded ones are gathered here and selected
    // together at the end.
    QVector<CODShape *> loaded;
    for (QDomElement element = document.documentElement().firstChildElement(); !element.isNull();
         element = element.nextSiblingElement()) {
        std::unique_ptr<CODShape> shape = newShape(element.tagName());
        // An unknown element, or one that FromXml() refuses, is left out without failing the rest.
        if (shape && shape->FromXml(element))
            loaded.append(AddShape(std::move(shape)));
    }
    m_selection = loaded;
    return true;
}
