// The frame over one object of a page: shows where it lies, and moves it with the mouse.
#ifndef UI_EDIT_GRAPHICSEDITRECTITEM_H
#define UI_EDIT_GRAPHICSEDITRECTITEM_H

#include <QCursor>
#include <QMouseEvent>
#include <QPainter>

#include "document/IKWDocObjectManager.h"

class KWFixedDocEditScene;

// Belongs to the scene, which makes new ones after each change of the page and lets the old ones go later, so
// a frame may change the document while it handles an event.
class KW_EXPORT GraphicsEditRectItem : public QObject {
    Q_OBJECT
public:
    GraphicsEditRectItem(KWFixedDocEditScene *scene, int page, const stPageObject &object);

    int page() const { return m_page; }
    int objectIndex() const { return m_object.index; }
    int objectType() const { return m_object.type; }
    QRectF objectRect() const { return m_object.rect; } // px
    QRectF rect() const;                                // viewport, as dragged at the moment
    bool contains(QPointF viewport) const;

    // With the left button; the scene sends what follows a press here, wherever the pointer is.
    void mousePress(QMouseEvent *event);
    void mouseMove(QMouseEvent *event);
    void mouseRelease(QMouseEvent *event);
    void giveUp(); // Escape
    bool isDragged() const { return m_dragged; }

    QCursor cursor(QPointF viewport) const;
    void paint(QPainter *painter, bool hovered) const;

private:
    KWFixedDocEditScene *scene() const;

    int m_page;
    stPageObject m_object;
    QPointF m_press, m_shift; // viewport
    bool m_dragged = false;
};

#endif
