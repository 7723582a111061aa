// Words that were typed. The view edits them in a field of the same size.
#ifndef PROGRAMS_YHANDWRITING_CODTEXT_H
#define PROGRAMS_YHANDWRITING_CODTEXT_H

#include "programs/yHandwriting/CODShape.h"

class CODText : public CODShape {
public:
    explicit CODText(const QRectF &rect = QRectF())
        : CODShape(DM_TEXT)
        , m_rect(rect)
    {
    }

    QString text() const { return m_text; }
    void setText(const QString &text); // the box grows with it
    QFont font() const { return m_font; }
    QColor color() const { return m_color; }
    void hide(bool hidden) { m_hidden = hidden; } // while it is edited

    QRectF GetRect() const override { return m_rect; }
    void Draw(QPainter *painter) const override;
    void MoveBy(QPointF offset) override { m_rect.translate(offset); }
    void MoveHandleTo(Handle handle, QPointF point) override;
    QVector<Handle> handles() const override
    {
        return { Delete, TopLeft, Top, TopRight, Right, BottomRight, Bottom, BottomLeft, Left };
    }
    void SetColor(const QColor &color) override { m_color = color; }
    void SetFont(const QFont &font) override;
    QString ToXml() const override;
    bool FromXml(const QDomElement &element) override;

private:
    void fit();

    QRectF m_rect;
    QString m_text;
    QFont m_font;
    QColor m_color;
    bool m_hidden = false;
};

#endif
