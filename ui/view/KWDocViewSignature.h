// Seals and stamps: the one that is about to be placed follows the pointer as it will stand on the page.
#ifndef UI_VIEW_KWDOCVIEWSIGNATURE_H
#define UI_VIEW_KWDOCVIEWSIGNATURE_H

#include "ui/view/ViewLayer.h"

class KW_EXPORT KWDocViewSignature : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    void setSealData(const stSealData &record);
    const stSealData *sealData() const { return m_hasSeal ? &m_seal : nullptr; }
    void setChapterStamp(const ChapterPlacement &stamp) { m_chapterStamp = stamp; }
    void setPreSeal(const PreSealPlacement &seal) { m_preSeal = seal; }
    void setStamp(const AffixPlacement &stamp) { m_stamp = stamp; }
    void rotate(int degrees) { m_rotation = (m_rotation + degrees) % 360; }
    void setUpright() { m_rotation = 0; }

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool cursor(QCursor *cursor) const override;
    int under(int page, QPointF point) override;
    void paint(QPainter *painter) override;
    void activate(int mode) override;
    void leave() override;

private:
    QPixmap sealPicture();
    QSizeF fromMM(double width, double height) const;

    QPixmap m_picture, m_scaled; // of what will be placed; as it is, and for the present zoom
    QSizeF m_size;               // px
    stSealData m_seal;
    bool m_hasSeal = false;
    ChapterPlacement m_chapterStamp;
    PreSealPlacement m_preSeal;
    AffixPlacement m_stamp;
    int m_rotation = 0;
};

#endif
