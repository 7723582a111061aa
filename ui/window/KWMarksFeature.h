// Watermarks and tracking marks on the pages.
#ifndef UI_WINDOW_KWMARKSFEATURE_H
#define UI_WINDOW_KWMARKSFEATURE_H

#include "ui/window/KWFrameFeature.h"

class KW_EXPORT KWMarksFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;

    void addBarCode(const QString &text, int page, int x, int y, int unused1, int unused2, int opacity,
        bool barCode, int rotation);
    QString addTrackInfo(const QString &xml);
    void clearTrackInfo();
    void triggeredWatermarkMngDialog(); // removes all watermarks, when the user agrees
};

#endif
