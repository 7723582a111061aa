// One of the user's seals beside his signature. It keeps its size, and templates do without it.
#ifndef PROGRAMS_YHANDWRITING_CODSEAL_H
#define PROGRAMS_YHANDWRITING_CODSEAL_H

#include <QImage>

#include "programs/yHandwriting/CODShape.h"

class CODSeal : public CODShape {
public:
    CODSeal(const QRectF &rect, const QImage &picture)
        : CODShape(DM_SEAL)
        , m_rect(rect)
        , m_picture(picture)
    {
    }

    QRectF GetRect() const override { return m_rect; }
    void Draw(QPainter *painter) const override
    {
        painter->save();
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->setCompositionMode(QPainter::CompositionMode_Multiply); // its white hides nothing
        painter->drawImage(m_rect, m_picture);
        painter->restore();
    }
    void MoveBy(QPointF offset) override { m_rect.translate(offset); }

private:
    QRectF m_rect;
    QImage m_picture;
};

#endif
