/*
 * Runs the masks of a PDF window and writes the copy that contains them. partsMade puts a
 * DisplayMasks layer on the view; its signals refresh the saving controls, and the other methods
 * ask it which masks there are. The save controls are wrapped, so that a document with masks but
 * no changes takes the way for masks instead of the usual save. saveFileWithDispMask runs the
 * export as long work and shares a progress object and a mutex with documentEnds, which stops that
 * work and waits for it.
 */
#include "reader/frames/pdf/DisplayMaskFeature.h"

#include <utility>

#include <QFileInfo>

#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/pdf/DisplayMasks.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWTools.h"

KWCommandTable DisplayMaskFeature::commands()
{
    // The table asks for no right, because the method tests KWRight::Exports itself, also when it
    // is reached through writeMaskedCopy.
    return { { "saveFileWithDispMask",
        command(KWRight::None, this, &DisplayMaskFeature::saveFileWithDispMask) } };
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

QVector<KWMaskFeature::Road> DisplayMaskFeature::roads() const
{
    return KWMaskFeature::roads()
        + QVector<Road>{ { "ribb_menu_export", "导出" }, { "ribb_menu_exportImg", "导出" },
              { "ribb_btn_modify_PDF2OFD", "转换" }, { "ribb_btn_modify_PDF2PNG", "转换" },
              { "ribb_btn_modify_PDF2JPG", "转换" } };
}

// Who has drawn nothing but masks wants to save these.
static const char *const saveControls[] = { "ribb_menu_save", "quick_access_save" };

void DisplayMaskFeature::changeControls(KWControlTable *all)
{
    KWMaskFeature::changeControls(all);
    for (const char *id : saveControls) {
        KWControl &row = (*all)[QLatin1String(id)];
        // The former action is copied into the lambda before it is replaced, so the wrapper calls
        // that one and not itself. A document that has both masks and changes is saved the usual
        // way.
        row.run = [this, run = row.run](const QString &text) {
            const bool masksAlone = document() && !document()->isModified() && hasMasks();
            return masksAlone ? mayLeaveMasks(QString()) : run(text);
        };
    }
}

void DisplayMaskFeature::updateControls(int parts)
{
    // Without masks the property is left as it was set elsewhere.
    if (!(parts & (Controls::Rights | Controls::Saving)) || !hasMasks())
        return;
    for (const char *id : saveControls)
        frame()->updateControlProp(
            QLatin1String(id), QStringLiteral("enabled_modified"), true, QStringLiteral("enabled"));
}

// The layer is null until partsMade has run, which counts as having no masks.
bool DisplayMaskFeature::hasMasks() { return m_masks && !m_masks->masks().isEmpty(); }

void DisplayMaskFeature::partsMade()
{
    m_masks = new DisplayMasks(view());
    view()->addLayer(m_masks);
    connect(m_masks, &DisplayMasks::added, this, &DisplayMaskFeature::tellOnce);
    connect(m_masks, &DisplayMasks::removed, this, [this] { frame()->updateRibbons(Controls::Saving); });
}

QString DisplayMaskFeature::whatMasksAre() const
{
    return QStringLiteral(
        "显示遮罩只在本窗口中遮住内容，不会写入文档：\n保存、导出、打印后仍能看到被遮住的内容。");
}

void DisplayMaskFeature::tellOnce()
{
    maskAdded();
    frame()->updateRibbons(Controls::Saving);
    // The exchange comes first, so the flag is set by the first mask even if no document is there,
    // and the tip is shown at most once for this window.
    if (!std::exchange(m_told, true) && document())
        showStatusTip(whatMasksAre(), frame());
}

void DisplayMaskFeature::documentEnds()
{
    // The order matters: the flag is raised first so that a copy being written can give up, and
    // then the lock waits until the job is done with the document. A job that takes the lock later
    // finds the flag set and exports nothing.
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
    const QString suffix = QFileInfo(path).suffix().toLower();
    if (!document || !document->grants(KWRight::Exports) || kwGlobal()->docManager()->documentIn(path)
        || (suffix != QLatin1String("pdf") && suffix != QLatin1String("ofd")))
        return false;
    bool saved = false;
    QString reason;
    const auto progress = std::make_shared<KWProgress>(); // outlives this window
    m_progress = progress;
    // The masks are copied into the job, so drawing or deleting some while it runs does not alter
    // what is being written.
    const auto save = [&, masks = m_masks->masks()] {
        const std::lock_guard<std::mutex> lock(m_saving);
        watchProgress(progress.get());
        saved = !progress->stopped && document->exportToFile(path, QStringLiteral("all"), &reason, masks);
        watchProgress(nullptr);
    };
    // The window may be gone when the work returns, so it is tested before the host is told the
    // reason.
    const QPointer<QWidget> frame(this->frame());
    doLongWork(window(), QStringLiteral("正在保存..."), save, progress.get());
    if (frame && !reason.isEmpty())
        tellHost(frame, reason);
    return saved;
}
