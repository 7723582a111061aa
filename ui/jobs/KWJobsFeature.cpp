/*
 * Ties the command names of a document window to jobs: export dialogs, splitting, merging,
 * converting and making new documents. controls() builds the table of handlers; most of them open
 * a modal dialog and pass on whether it has written something. A new document made from files is
 * first written into a temporary folder, then openUntitled() shows it as an unsaved one, and the
 * folder is kept from then on. Dialogs and long work run event loops in which this object may be
 * deleted, so the creating methods test a QPointer before they go on.
 */
#include "ui/jobs/KWJobsFeature.h"

#include <QFileInfo>
#include <QPointer>
#include <QTemporaryDir>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/Export.h"
#include "ui/jobs/KWConvertDlg.h"
#include "ui/jobs/KWMergeDlg.h"
#include "ui/jobs/KWSplitDlg.h"
#include "ui/jobs/NewDocument.h"
#include "ui/jobs/SourceFiles.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWLongWork.h"

// controls() keeps references to these rows in handlers that run long after it has returned, so
// the array must keep its static storage.
static const struct Conversion {
    const char *id;
    int from, to;
} conversions[] = {
    { "ribb_btn_modify_OFD2PDF", OfdDocument, PdfDocument },
    { "ribb_btn_modify_PDF2OFD", PdfDocument, OfdDocument },
    { "ribb_btn_modify_OFD2PNG", OfdDocument, PngPicture },
    { "ribb_btn_modify_OFD2JPG", OfdDocument, JpegPicture },
    { "ribb_btn_modify_PDF2PNG", PdfDocument, PngPicture },
    { "ribb_btn_modify_PDF2JPG", PdfDocument, JpegPicture },
    { "ribb_btn_modify_PNG2OFD", PngPicture, OfdDocument },
    { "ribb_btn_modify_PNG2PDF", PngPicture, PdfDocument },
    { "ribb_btn_modify_JPG2OFD", JpegPicture, OfdDocument },
    { "ribb_btn_modify_JPG2PDF", JpegPicture, PdfDocument },
};

// Taking an rvalue lets the caller build the dialog within the call; it lives until the whole
// expression ends, so hasWritten() can still be read after exec(). How the dialog was closed plays
// no part in the answer.
static bool writes(KWBatchDlg &&dialog)
{
    dialog.exec();
    return dialog.hasWritten();
}

KWControlTable KWJobsFeature::controls()
{
    // `operation` is copied into the handler, as the argument itself is gone when the control is
    // used.
    const auto works = [this](auto operation) {
        return control([this, operation] {
            view()->finishAnnotDrawing(); // what is being typed goes along
            return operation();
        });
    };
    // These take files, which have rights of their own, whatever this document permits.
    const auto takesFiles = [&](auto operation) { return works(operation).switchedBy("ExportEnable"); };
    KWControlTable table = {
        { "ribb_menu_export", works([this] { Export(frame()).exec(); }).needs(KWRight::Exports) },
        { "ribb_menu_exportImg", works([this] { ExportImg(frame()).exec(); }).needs(KWRight::Exports) },
        { "ribb_btn_modify_docsplit",
            takesFiles([this] { return writes(KWSplitDlg(window(), OfdDocument)); }) },
        { "ribb_btn_modify_docmerge",
            takesFiles([this] { return writes(KWMergeDlg(window(), OfdDocument, QString())); }) },
        { "ribb_menu_popup_new_blankfile", control([this] {
             // Without a document there is no kind to offer first, so nothing happens.
             if (document())
                 newBlankDocument(window(), document()->docType());
         }) },
        { "ribb_menu_popup_new_fromfile", control([this] { createFromFile(); }) },
        { "ribb_menu_popup_new_fromfiles", control([this] { createFromFiles(); }) },
    };
    // The row for OFD2PDF, for instance, opens KWConvertDlg with OfdDocument as source and
    // PdfDocument as target.
    for (const Conversion &one : conversions)
        table.insert(QLatin1String(one.id),
            takesFiles([this, &one] { return writes(KWConvertDlg(window(), one.from, one.to)); }));
    return table;
}

// Callers must have made sure that document() is not null.
QString KWJobsFeature::suffix() const { return QLatin1String(document()->format().suffix); }

// The new document lives in a folder of its own until it is saved.
bool KWJobsFeature::createFromFile()
{
    IKWGlobalManager *global = window()->globalManager();
    if (!document() || !global->docManager())
        return false;
    // The window may close while the file dialog or the long work runs; then `alive` turns null
    // and no member may be touched. The document is asked for again for the same reason.
    const QPointer<KWJobsFeature> alive(this);
    const QString source = askForSource(window(), frame(), QStringLiteral("版式文档(*.pdf *.ofd)"));
    if (source.isEmpty() || !alive || !document())
        return false;
    // QTemporaryDir replaces the XXXXXX by random letters and deletes the folder when it goes out
    // of scope, so each early return below also removes a half-made file.
    QTemporaryDir folder(draftFolder() + QStringLiteral("XXXXXX"));
    const QString suffix = this->suffix(), target = folder.filePath(untitledName(window(), suffix));
    // Only 0 counts as success, so work that never sets the code counts as failed.
    int code = -1;
    QString reason, damage;
    doLongWork(window(), QStringLiteral("正在创建文档，请稍候"), [&] {
        code = global->docManager()->documentConvert(
            source, target, QFileInfo(source).suffix().toLower(), suffix, 1, QStringLiteral("*"), 0);
        damage = lastFileDamage();
        reason = code == 2 ? QStringLiteral("文档已加密") : lastFileFailure();
    });
    if (!alive)
        return false;
    // When there is no reason the text would end in a line break, which trimmed() takes off.
    if (code != 0) {
        frame()->tell(QStringLiteral("错误"),
            (QStringLiteral("创建文件失败!\n") + source + QLatin1Char('\n') + reason).trimmed());
        return false;
    }
    if (!openUntitled(target))
        return false;
    folder.setAutoRemove(false); // the window that shows it removes it
    // Damage does not undo the creation: the document is open, and the user only learns that the
    // source was not whole.
    if (!damage.isEmpty() && alive)
        frame()->tell(QStringLiteral("提示"), QStringLiteral("已创建文件，但") + damage);
    return true;
}

// Opens the file like any other, then takes away what would show it as a saved one: its entry
// among the recent files, its real name and its unchanged state. After openFile() only the local
// `reader` is used, no member of this object.
bool KWJobsFeature::openUntitled(const QString &path)
{
    IKWMainWindow *reader = window();
    if (!reader->openFile(path))
        return false;
    reader->globalManager()->recentFileManager()->removeRecentFile(path);
    auto *opened = qobject_cast<IKWFixedChildFrame *>(reader->currentChildFrame());
    // If the current window is of another type or has no document, the file stays open under its
    // own name and the call still succeeds.
    if (IKWDocument *document = opened ? opened->getDoc() : nullptr) {
        document->setTemporaryName(QFileInfo(path).fileName(), path);
        document->changeDocStatus(true);
    }
    return true;
}

bool KWJobsFeature::createFromFiles()
{
    if (!document())
        return false;
    QTemporaryDir folder(draftFolder() + QStringLiteral("XXXXXX"));
    const QPointer<KWJobsFeature> alive(this);
    QString made;
    // Given a target, the dialog closes by itself after success and reports the path through
    // mergeSuccess. `made` stays empty when the user cancels, and the folder is then deleted on
    // return.
    KWMergeDlg dialog(window(), document()->docType(), folder.filePath(untitledName(window(), suffix())));
    connect(&dialog, &KWMergeDlg::mergeSuccess, &dialog, [&made](const QString &path) { made = path; });
    dialog.exec();
    if (made.isEmpty() || !alive)
        return false;
    folder.setAutoRemove(false); // the window that shows it removes it
    openUntitled(made);
    return true;
}
