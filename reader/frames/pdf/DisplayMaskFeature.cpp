#include "reader/frames/pdf/DisplayMaskFeature.h"

#include <utility>

#include <QPointer>

#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/pdf/MaskedCopy.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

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

void DisplayMaskFeature::changeControls(KWControlTable *all)
{
    for (const char *id : { "quick_access_print", "ribb_menu_print", "ribb_btn_print" }) {
        KWControl &row = (*all)[QLatin1String(id)];
        row.run = [this, run = row.run](
                      const QString &text) { return mayLeaveMasks(QStringLiteral("打印")) && run(text); };
    }
}

bool DisplayMaskFeature::maySave() { return mayLeaveMasks(QStringLiteral("保存")); }

void DisplayMaskFeature::partsMade()
{
    m_masks = new DisplayMasks(view());
    view()->addLayer(m_masks);
    connect(m_masks, &DisplayMasks::added, this, &DisplayMaskFeature::tellOnce);
}

static const QString whatMasksAre = QStringLiteral(
    "显示遮罩只在本窗口中遮住内容，不会写入文档：\n保存、打印后仍能看到被遮住的内容。");

void DisplayMaskFeature::tellOnce()
{
    m_accepted.clear();
    if (!std::exchange(m_told, true) && document())
        showStatusTip(whatMasksAre, frame());
}

bool DisplayMaskFeature::mayLeaveMasks(const QString &verb)
{
    if (!document() || !m_masks || m_masks->masks().isEmpty() || m_accepted.contains(verb))
        return true;
    const QPointer<DisplayMaskFeature> alive(this);
    KWMessageBox question(frame(), QStringLiteral("提示"), whatMasksAre,
        KWMessageBox::Yes | KWMessageBox::No | KWMessageBox::Cancel, KWMessageBox::Warning);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("另存带遮罩的副本"));
    question.setButtonText(KWMessageBox::No, QStringLiteral("仍要%1").arg(verb));
    const int answer = question.exec();
    if (alive && document() && answer == KWMessageBox::Yes)
        saveMasked();
    if (!alive || !document() || answer != KWMessageBox::No)
        return false;
    m_accepted.append(verb);
    return true;
}

// The copy is shown: what can be seen in it is all that is there.
void DisplayMaskFeature::saveMasked()
{
    const QPointer<DisplayMaskFeature> alive(this);
    const QPointer<IKWMainWindow> reader(window());
    const QString path = askForCopy(
        frame(), document(), QStringLiteral("另存带遮罩的副本"), QStringLiteral("遮罩"));
    if (path.isEmpty() || !alive || !document())
        return;
    const bool saved = saveFileWithDispMask(path);
    if (saved && reader)
        reader->openFile(path);
    else if (alive && document())
        frame()->tell(QStringLiteral("提示"), QStringLiteral("带遮罩的副本没有保存。\n%1").arg(path));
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
