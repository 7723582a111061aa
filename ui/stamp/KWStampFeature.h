// Stamps and watermarks: a dialog asks for one, and stamps follow the pointer until a click sets them down.
#ifndef UI_STAMP_KWSTAMPFEATURE_H
#define UI_STAMP_KWSTAMPFEATURE_H

#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWStampFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWControlTable controls() override;

    void triggeredAffix();
    void triggeredChapter();
    void triggeredPreSeal();
    void triggeredStamp();
    bool triggeredWatermarkDialog();

private:
    template <class Dialog, class Place>
    void placeByDialog(const QString &name, int mouseMode, int tool, const Place &place);
};

#endif
