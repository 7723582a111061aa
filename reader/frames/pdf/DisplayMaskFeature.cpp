#include "reader/frames/pdf/DisplayMaskFeature.h"

#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "document/IKWDocManager.h"
#include "reader/frames/pdf/MaskedCopy.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWLongWork.h"

KWCommandTable DisplayMaskFeature::commands()
{
    return { { "saveFileWithDispMask", command(this, &DisplayMaskFeature::saveFileWithDispMask) } };
}

KWControlTable DisplayMaskFeature::controls()
{
    // Masks change no document, so they need no right to change this one.
    const auto choose = [this] {
        if (document())
            frame()->feature<KWAnnotFeature>()->triggeredAnnotPanel(AnnotDisplayMask);
    };
    return { { "ribb_btn_annot_display_mask",
        control(choose).isTool(KWAnnotFeature::toolOf(AnnotDisplayMask)) } };
}

void DisplayMaskFeature::partsMade()
{
    m_masks = new DisplayMasks(view());
    view()->addLayer(m_masks);
}

void DisplayMaskFeature::documentEnds()
{
    if (m_progress)
        m_progress->stopped = true;
    const std::lock_guard<std::mutex> wait(m_saving);
}

bool DisplayMaskFeature::saveFileWithDispMask(const QString &path)
{
    KW_INFO(KWLogCommand, QStringLiteral("saveFileWithDispMask: %1").arg(path));
    IKWDocument *document = this->document();
    // A copy shows what the document's rights keep from leaving it, and no copy takes the place of a document
    // that is open.
    if (!document || !document->grants(KWRight::Exports) || kwGlobal()->docManager()->documentIn(path))
        return false;
    bool saved = false;
    const auto progress = std::make_shared<KWProgress>(); // outlives this window
    m_progress = progress;
    const auto save = [&, masks = m_masks->masks()] {
        const std::lock_guard<std::mutex> lock(m_saving);
        saved = !progress->stopped && saveMaskedCopy(document, masks, path, progress.get());
    };
    doLongWork(window(), QStringLiteral("正在保存..."), save, progress.get());
    return saved;
}
