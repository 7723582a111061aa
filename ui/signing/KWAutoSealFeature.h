// Sealing, revoking and cancelling by hosts: they name key, seal and place, and no dialog asks.
#ifndef UI_SIGNING_KWAUTOSEALFEATURE_H
#define UI_SIGNING_KWAUTOSEALFEATURE_H

#include <functional>

#include "document/SealRecords.h"
#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWAutoSealFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;

private:
    struct Place {
        int page;
        QPointF point;
    };

    int createSignature(const QString &keySN, const QString &sealIndex, const QString &pin, int mode,
        int page, const QString &pos, const QString &param);
    bool seriesSignature(const QString &keySN, const QString &sealIndex, const QString &pin, int mode,
        int startPage, int endPage, const QString &pos, const QString &param, int align);
    int createStraddleSignature(int sealIndex, const QString &pin, const QString &pos, int ratioMode,
        int pages, const QString &ratios, const QString &area);
    int createSignatureByImage(const QString &keySN, const QString &pin, const QString &image, int width,
        int height, int mode, int startPage, int endPage, const QString &pos, const QString &param);
    bool deleteSignature(const QString &keySN, const QString &pin);
    bool destroySignature();
    bool authSignature(qlonglong handle, const QString &text);

    std::function<bool()> whileThere() const; // see the cpp file
    bool isPermitted() const;                 // by the document
    bool mayBegin();
    QVector<Place> places(int mode, int page, const QString &pos);
    bool shares(int ratioMode, const QString &ratios, stSealData *seal);
    bool sign(int page, QPointF corner, const stSealData &seal, int mode = 0);
    bool signAll(const QVector<Place> &places, const stSealData &seal);
    bool signOnPages(stSealData seal, int mode, int startPage, int endPage, const QString &pos, bool centred);
    QPointF topLeft(const stSealData &seal, QPointF centre) const;
    bool finish(const stSealData &seal, int seals = 1); // saves, or takes them back
    void takeBack(int seals, const stSealData &seal);
};

#endif
