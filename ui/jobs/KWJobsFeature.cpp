#include "ui/jobs/KWJobsFeature.h"

#include <QPointer>
#include <QTemporaryDir>

#include "document/IKWDocument.h"
#include "ui/jobs/Export.h"
#include "ui/jobs/KWConvertDlg.h"
#include "ui/jobs/KWMergeDlg.h"
#include "ui/jobs/KWSplitDlg.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/window/KWFixedChildFrame.h"
#include "ui/jobs/NewDocument.h"

KWControlTable KWJobsFeature::controls()
{
    const auto exports = [this](auto operation) {
        return control([this, operation] {
            view()->finishAnnotDrawing(); // what is being typed goes along
            return operation();
        }).needs(KWRight::Exports);
    };
    KWControlTable table = {
        { "ribb_menu_export", exports([this] { Export(frame()).exec(); }) },
        { "ribb_menu_exportImg", exports([this] { ExportImg(frame()).exec(); }) },
        { "ribb_btn_modify_docsplit",
            exports([this] { return KWSplitDlg(window(), OfdDocument).exec() == QDialog::Accepted; }) },
        { "ribb_btn_modify_docmerge", exports([this] {
             return KWMergeDlg(window(), OfdDocument, QString()).exec() == QDialog::Accepted;
         }) },
        { "ribb_menu_popup_new_fromfiles", control([this] { createFromFiles(); }) },
    };
    const struct {
        const char *id;
        int from, to;
    } conversions[] = { { "OFD2PDF", OfdDocument, PdfDocument }, { "PDF2OFD", PdfDocument, OfdDocument },
        { "OFD2PNG", OfdDocument, PngPicture }, { "OFD2JPG", OfdDocument, JpegPicture },
        { "PDF2PNG", PdfDocument, PngPicture }, { "PDF2JPG", PdfDocument, JpegPicture },
        { "PNG2OFD", PngPicture, OfdDocument }, { "PNG2PDF", PngPicture, PdfDocument },
        { "JPG2OFD", JpegPicture, OfdDocument }, { "JPG2PDF", JpegPicture, PdfDocument } };
    for (const auto &one : conversions)
        table.insert(QStringLiteral("ribb_btn_modify_") + QLatin1String(one.id),
            exports([this, from = one.from, to = one.to] { onConvertDlg(from, to); }));
    return table;
}

void KWJobsFeature::onConvertDlg(int from, int to) { KWConvertDlg(window(), from, to).exec(); }

// The new document lives in a folder of its own until it is saved.
bool KWJobsFeature::createFromFiles()
{
    if (!document())
        return false;
    const QString suffix = document()->docType() == PdfDocument ? QStringLiteral("pdf")
                                                                : QStringLiteral("ofd");
    QTemporaryDir folder(draftFolder() + QStringLiteral("XXXXXX"));
    const QPointer<KWFixedChildFrame> opener(frame());
    QString made;
    KWMergeDlg dialog(window(), document()->docType(), folder.filePath(untitledName(window(), suffix)));
    connect(&dialog, &KWMergeDlg::mergeSuccess, &dialog, [&made](const QString &path) { made = path; });
    dialog.exec();
    if (made.isEmpty() || !opener)
        return false;
    folder.setAutoRemove(false); // the window that shows it removes it
    opener->onMergeSuccess(made);
    return true;
}
