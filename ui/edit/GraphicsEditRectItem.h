// The frame over one object of a page: shows where it lies, and moves,
// stretches, turns and crops it with the mouse.
#ifndef UI_EDIT_GRAPHICSEDITRECTITEM_H
#define UI_EDIT_GRAPHICSEDITRECTITEM_H

#include <QCursor>
#include <QImage>
#include <QMouseEvent>
#include <QPainter>

#include "document/IKWDocObjectManager.h"

class KWFixedDocEditScene;

// Belongs to the scene, which makes new ones after each change of the page and
// lets the old ones go later, so a frame may change the document while it
// handles an event.
class KW_EXPORT GraphicsEditRectItem : public QObject {
    Q_OBJECT
public:
    static constexpr int reach = 12; // viewport pixels beside the object that still belong to it

    GraphicsEditRectItem(KWFixedDocEditScene *scene, int page, const stPageObject &object);

    int page() const { return m_page; }
    int objectIndex() const { return m_object.index; }
    int objectType() const { return m_object.type; }
    QRectF objectRect() const { return m_object.rect; } // px
    QRectF rect() const;                                // viewport, as dragged at the moment
    bool isEdited() const;
    bool contains(QPointF viewport) const;
    bool comesFirst(QPointF viewport) const; // whatever other objects lie there

    // With the left button; the scene sends what follows a press here, wherever
    // the pointer is.
    void mousePress(QMouseEvent *event);
    void mouseMove(QMouseEvent *event);
    void mouseRelease(QMouseEvent *event);
    void giveUp(); // Escape

    QCursor cursor(QPointF viewport) const;
    void paint(QPainter *painter, bool hovered) const;

private:
    enum Handle { TopRight, BottomRight, BottomLeft, TopLeft, Left, Right, Turn, Bottom, Move, Crop };

    KWFixedDocEditScene *scene() const;
    QRectF restingRect() const; // viewport
    bool hasHandle(int handle) const;
    Handle handleAt(QPointF viewport) const;
    void drag(QPointF to);
    void stretch(QPointF by);
    bool change(IKWDocObjectManager *objects, const QRectF &place) const; // place: px
    QRectF stretched(const QRectF &bounds, const QRectF &place) const;
    void paintHandles(QPainter *painter) const;

    int m_page;
    stPageObject m_object;
    Handle m_handle = Move; // being dragged
    bool m_dragged = false;
    QPointF m_press;
    QRectF m_place; // viewport; of the object, or what a crop leaves of it
    int m_angle = 0;
    QImage m_ghost; // the object, under the pointer while it is dragged
};

#endif
