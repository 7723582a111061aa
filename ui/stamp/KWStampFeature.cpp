#include "ui/stamp/KWStampFeature.h"

#include <QPointer>

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/signing/KWSealingFeature.h"
#include "ui/stamp/KWAffixDialog.h"
#include "ui/stamp/KWChapterDialog.h"
#include "ui/stamp/KWPreSealDialog.h"
#include "ui/stamp/KWStampDialog.h"
#include "ui/stamp/KWWaterMarkDialog.h"
#include "ui/view/KWDocViewScene.h"

using Feature = KWStampFeature;

enum StampTools { DayStamp = 24, PreSeal, RubberStamp, NameStamp }; // as the ribbon counts them

KWControlTable KWStampFeature::controls()
{
    const auto stamps = [this](void (Feature::*slot)(), int tool) {
        return control(this, slot).isTool(tool).needs(KWRight::Signs).switchedBy("VerifySignEnable");
    };
    return {
        { "ribb_btn_stamp_affix", stamps(&Feature::triggeredAffix, NameStamp) },
        { "ribb_btn_stamp_chapter", stamps(&Feature::triggeredChapter, DayStamp) },
        { "ribb_btn_stamp_preseal", stamps(&Feature::triggeredPreSeal, PreSeal) },
        { "ribb_btn_stamp_stamp", stamps(&Feature::triggeredStamp, RubberStamp) },
        { "ribb_btn_page_watermark",
            control(this, &Feature::triggeredWatermarkDialog).needs(KWRight::Marks) },
    };
}

// place: hands the chosen stamp to the view, and answers whether it is to be signed.
template <class Dialog, class Place>
void KWStampFeature::placeByDialog(const QString &name, int mouseMode, int tool, const Place &place)
{
    KW_INFO(KWLogCommand, name);
    const QPointer<Feature> alive(this);
    frame()->onMoveaction();
    if (!document())
        return;
    Dialog dialog(window());
    if (dialog.exec() == QDialog::Accepted && alive && document()
        && (!place(dialog) || frame()->feature<KWSealingFeature>()->mayBegin()) && alive)
        frame()->setTool(mouseMode, tool);
}

void KWStampFeature::triggeredAffix()
{
    placeByDialog<KWAffixDialog>(
        QStringLiteral("署名章"), NameStampTool, NameStamp, [this](const KWAffixDialog &dialog) {
            const AffixPlacement stamp = dialog.affixData();
            view()->layer<KWDocViewSignature>()->setStamp(stamp);
            return stamp.sign;
        });
}

void KWStampFeature::triggeredChapter()
{
    placeByDialog<KWChapterDialog>(
        QStringLiteral("戳记"), DateStampTool, DayStamp, [this](const KWChapterDialog &dialog) {
            ChapterPlacement stamp;
            stamp.picture = dialog.stampPixmap(&stamp.sign);
            view()->layer<KWDocViewSignature>()->setChapterStamp(stamp);
            return stamp.sign;
        });
}

void KWStampFeature::triggeredPreSeal()
{
    placeByDialog<KWPreSealDialog>(
        QStringLiteral("预盖章"), PreSealTool, PreSeal, [this](const KWPreSealDialog &dialog) {
            view()->layer<KWDocViewSignature>()->setPreSeal(dialog.selectedSeal());
            return false;
        });
}

void KWStampFeature::triggeredStamp()
{
    placeByDialog<KWStampDialog>(
        QStringLiteral("橡皮图章"), RubberStampTool, RubberStamp, [this](const KWStampDialog &dialog) {
            const AffixPlacement stamp = dialog.stampData();
            view()->layer<KWDocViewSignature>()->setStamp(stamp);
            return stamp.sign;
        });
}

bool KWStampFeature::triggeredWatermarkDialog()
{
    if (!document())
        return false;
    const QPointer<Feature> alive(this);
    KWWaterMarkDialog dialog(view());
    const bool added = dialog.exec() == QDialog::Accepted;
    if (added && alive && panel())
        panel()->refreshThumbnails();
    return added;
}
