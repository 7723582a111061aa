#include "ui/edit/GraphicsEditRectItem.h"

#include "ui/edit/KWFixedDocEditScene.h"

static const double grip = 4;   // so far beside the frame it is still meant
static const int leastDrag = 5; // less is a click

GraphicsEditRectItem::GraphicsEditRectItem(KWFixedDocEditScene *scene, int page, const stPageObject &object)
    : QObject(scene)
    , m_page(page)
    , m_object(object)
{
}

KWFixedDocEditScene *GraphicsEditRectItem::scene() const
{
    return static_cast<KWFixedDocEditScene *>(parent());
}

QRectF GraphicsEditRectItem::rect() const
{
    return scene()->toViewport(m_page, m_object.rect).translated(m_shift);
}

bool GraphicsEditRectItem::contains(QPointF viewport) const
{
    return rect().adjusted(-grip, -grip, grip, grip).contains(viewport);
}

void GraphicsEditRectItem::mousePress(QMouseEvent *event) { m_press = event->localPos(); }

void GraphicsEditRectItem::mouseMove(QMouseEvent *event)
{
    const QPointF way = event->localPos() - m_press;
    if (!m_dragged && way.manhattanLength() < leastDrag)
        return;
    m_dragged = true;
    m_shift = way;
}

void GraphicsEditRectItem::mouseRelease(QMouseEvent *)
{
    if (!m_dragged)
        return;
    const QPointF from = scene()->toPage(m_page, m_press), to = scene()->toPage(m_page, m_press + m_shift);
    m_dragged = false;
    scene()->change(m_page, [=](IKWDocObjectManager *objects) {
        objects->moveObject(m_page, m_object.index, QRectF(to - from, QSizeF()));
    });
    m_shift = QPointF();
}

void GraphicsEditRectItem::giveUp()
{
    m_dragged = false;
    m_shift = QPointF();
}

QCursor GraphicsEditRectItem::cursor(QPointF) const { return Qt::SizeAllCursor; }

void GraphicsEditRectItem::paint(QPainter *painter, bool hovered) const
{
    painter->setPen(QPen(hovered || m_dragged ? QColor(0x3b, 0x86, 0xf5) : QColor(Qt::gray), 1));
    painter->setBrush(Qt::NoBrush);
    painter->drawRect(rect().toAlignedRect());
}
