// Watermarks and tracking marks on the pages.
#ifndef UI_STAMP_KWMARKSFEATURE_H
#define UI_STAMP_KWMARKSFEATURE_H

#include "document/DocumentRecords.h"
#include "ui/frame/KWFrameFeature.h"

class KW_EXPORT KWMarksFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;

    // For hosts. `opacity` in percent. barCode false: text is a picture file.
    void addBarCode(
        const QString &text, int page, int x, int y, int, int, int opacity, bool barCode, int rotation);
    void addTrackInfo(const QString &xml); // a watermark while viewing
    void clearTrackInfo();                 // runtime and print watermarks
    bool AddWaterMark(int startPage, int endPage, const QString &text, int opacity, int fontSize,
        int rotation, bool behind, int x, int y, const QString &name, const QString &colour, int alignment,
        double scale);
    bool PrintWaterMark(const QString &text, const QString &fontName, int fontSize, int red, int green,
        int blue, int rotation);
    // A picture file as watermark; width or height 0: the picture's own.
    bool InsertImageExt(int page, int x, int y, int width, int height, const QString &path, bool above,
        double opacity, int rotation);
    bool antiFake(
        const QString &text, const QString &fontName, int fontSize, int code, int rotation, int onPaperOnly);
    bool triggeredAntiFakeDialog();
    bool triggeredWatermarkMngDialog(); // removes all watermarks, when the user agrees

private:
    KWWatermarkParam textMark(const QString &text, const QString &fontName, int fontSize) const;
    bool addMark(const KWWatermarkParam &mark, int kind); // a kind of the watermark manager
};

#endif
