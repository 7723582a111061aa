// What lies on the writing area: ink, texts and seals. Coordinates are the area's pixels.
#ifndef PROGRAMS_YHANDWRITING_CODSHAPE_H
#define PROGRAMS_YHANDWRITING_CODSHAPE_H

#include <QColor>
#include <QFont>
#include <QPainter>

class QDomElement;

enum DrawMode { DM_SELECT = 0, DM_HANDWRITE = 2, DM_TEXT, DM_SEAL };

class CODShape {
public:
    // Corners and edges go clockwise from the upper left corner.
    enum Handle { NoHandle, TopLeft, Top, TopRight, Right, BottomRight, Bottom, BottomLeft, Left, Delete };

    explicit CODShape(DrawMode type)
        : m_type(type)
    {
    }
    virtual ~CODShape();
    CODShape(const CODShape &) = delete;
    CODShape &operator=(const CODShape &) = delete;

    DrawMode GetType() const { return m_type; } // the mode that makes it
    virtual QRectF GetRect() const = 0;
    virtual void Draw(QPainter *painter) const = 0;
    virtual void MoveBy(QPointF offset) = 0;
    virtual void MoveHandleTo(Handle, QPointF) { } // most keep their shape
    virtual QVector<Handle> handles() const { return { Delete }; }
    virtual void SetColor(const QColor &) { }
    virtual void SetFont(const QFont &) { }

    // An element of the stored drawing; empty for what is not stored.
    virtual QString ToXml() const { return QString(); }
    virtual bool FromXml(const QDomElement &) { return false; }

    QRectF GetHandleRect(Handle handle) const;
    Handle HitTest(QPointF point) const; // of the handles alone
    void DrawSelection(QPainter *painter) const;

private:
    const DrawMode m_type;
};

#endif
