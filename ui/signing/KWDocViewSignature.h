// Placing seals and stamps: the one that is about to be placed follows the pointer as it will stand on the
// page, and a click sets it down there.
#ifndef UI_SIGNING_KWDOCVIEWSIGNATURE_H
#define UI_SIGNING_KWDOCVIEWSIGNATURE_H

#include <QElapsedTimer>

#include "ui/view/ViewLayer.h"

struct AffixPlacement { // a name stamp or rubber stamp to be placed
    QPixmap picture;
    bool customSize = false; // false: the picture's own size
    double heightMM = 0, widthMM = 0;
    bool sign = false; // the click signs, with the stamp as picture
};

struct ChapterPlacement { // a date stamp
    QPixmap picture;
    bool sign = false;
};

class KW_EXPORT KWDocViewSignature : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    bool mayBeDoubtful(); // asks the user, as stSealData has it
    void setSealData(const stSealData &record);
    void setChapterStamp(const ChapterPlacement &stamp) { m_chapterStamp = stamp; }
    void setPreSeal(const PreSealPlacement &seal) { m_preSeal = seal; }
    void setStamp(const AffixPlacement &stamp) { m_stamp = stamp; }
    void rotate(int degrees) { m_rotation = (m_rotation + degrees) % 360; }
    void setUpright() { m_rotation = 0; }
    void signPlacedSeal(); // a record of kind 2 says itself where it goes

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override; // the release places
    // Nobody wants two seals on one spot.
    bool mouseDoubleClick(QMouseEvent *event) override { return m_hasPlaced || mousePress(event); }
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    bool paintsAtPointer() const override { return !m_picture.isNull(); }
    void activate(int mode) override;
    void leave() override;
    void viewChanged() override { m_scaled = QPixmap(); }

signals:
    void sealed();       // and the next click may wait already
    void placingEnded(); // done or given up, or another tool was chosen

private:
    struct StampSeal { // a stamp that is to be signed: with its annotation, or with its picture as the seal
        bool wanted = false;
        kwpw_annot *annotation = nullptr;
        stMakeSealData seal;
    };

    void clear();
    void userComes(Qt::ApplicationState state);
    bool signsAgain() const { return m_seal.placementMode == PlacedAgain && !m_seal.closedSeal; }
    QString hint() const; // what a click will do beyond setting down the picture
    QPixmap sealPicture();
    QSizeF fromMM(double width, double height) const;
    void place(int mode, int page, QPointF centre);
    bool sign(int mode, int page, QPointF centre, QPointF topLeft);
    bool mayStamp(int mode) const;
    bool stamp(int mode, int page, QPoint topLeft, QSize size, StampSeal *toSign);

    QPixmap m_picture, m_scaled; // of what will be placed; as it is, and for the present zoom
    QSizeF m_size;               // px
    stSealData m_seal;
    bool m_hasSeal = false;
    ChapterPlacement m_chapterStamp;
    PreSealPlacement m_preSeal;
    AffixPlacement m_stamp;
    int m_rotation = 0;
    bool m_isPressed = false, m_hasPlaced = false; // with the present tool
    bool m_isDeclined = false;                     // the place, by the user who was asked
    QElapsedTimer m_shown;
};

#endif
