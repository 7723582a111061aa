/*
 * Exports the open document to a document file, a text file or pictures, and tells hosts how the
 * job went. Each export holds a Job while it works, clears the status and the failure text, and
 * leaves through endExport(), which settles both. Jobs may run on other threads: m_progress
 * carries the wish to stop, m_status the outcome, and m_jobs lets documentEnds() wait until no job
 * uses the document any more.
 */
#include "ui/jobs/KWExportFeature.h"

#include <QFileInfo>
#include <QImage>
#include <QImageWriter>
#include <QThread>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocTextManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/KWDocViewText.h"

namespace {

class Job { // the window waits for it before it lets go of the document
public:
    Job(std::atomic<int> &count, KWProgress *progress)
        : m_count(count)
    {
        ++m_count;
        progress->stopped = false;
        watchProgress(progress);
    }
    ~Job()
    {
        // The count goes down last, since documentEnds() moves on as soon as it reads zero.
        watchProgress(nullptr);
        --m_count;
    }

private:
    std::atomic<int> &m_count;
};

} // namespace

KWCommandTable KWExportFeature::commands()
{
    return {
        { "exportFile",
            command(KWRight::None,
                [this](const QString &path, int, int dpi, const QString &pages, int) {
                    return exportFile(path, dpi, pages);
                }) },
        { "exportImgResource", command(KWRight::None, this, &KWExportFeature::exportImgResource) },
        { "getExportStatus", command(KWRight::None, this, &KWExportFeature::getExportStatus) },
    };
}

void KWExportFeature::partsMade() { m_text = document()->textManager(); }

// The stop flag comes first, so that page loops give up early instead of being waited for to their
// end. m_text is cleared only after the last job, which may still be reading it.
void KWExportFeature::documentEnds()
{
    m_progress.stopped = true;
    while (m_jobs > 0)
        QThread::msleep(5);
    m_text = nullptr;
}

void KWExportFeature::onCancelExport()
{
    m_progress.stopped = true;
    m_status = ExportCancelled;
}

// A file that a damaged document gave is no success for hosts, though it stays. Who has read it page by page
// has to ask what these pages lack.
bool KWExportFeature::endExport(bool success, const QVector<int> &read)
{
    // Damage of the whole document matters here only where it touches the pages that were read.
    // Callers that pass no pages have set m_failure themselves.
    if (success && !read.isEmpty() && !document()->damage().isEmpty())
        m_failure = document()->damageOn(read);
    if (success && !m_failure.isEmpty()) {
        m_failure.prepend(QStringLiteral("已导出，但"));
        success = false;
    }
    int running = ExportRuns; // a cancelled job stays cancelled
    // Writes only if the status is still ExportRuns. After a cancel it holds 2, the comparison
    // with 0 fails, and 2 stays, whatever `success` says.
    m_status.compare_exchange_strong(running, success ? ExportDone : ExportFailed);
    return success;
}

// No message: callers may be on threads of their own.
bool KWExportFeature::mayExport() const { return document() && document()->grants(KWRight::Exports); }

bool KWExportFeature::exportFile(const QString &path, int dpi, const QString &pages)
{
    // Taken before the document is touched, so that documentEnds() waits for this call as well.
    const Job job(m_jobs, &m_progress);
    const QString suffix = QFileInfo(path).suffix();
    IKWDocument *document = this->document();
    m_status = ExportRuns;
    m_failure.clear();
    if (!mayExport() || suffix.isEmpty())
        return endExport(false);
    // The view belongs to the thread of this object, so a job on another thread leaves it alone.
    if (QThread::currentThread() == thread())
        view()->finishAnnotDrawing();
    static const QStringList pictures = { "png", "jpg", "bmp", "tif", "tiff" };
    // These formats are written by the document itself, which gets the pages as text: "all"
    // becomes "1-12" for 12 pages. The formats below go page by page over parsed numbers.
    if (suffix == QLatin1String("pdf") || suffix == QLatin1String("ofd"))
        return endExport(document->exportToFile(path,
            pages == QLatin1String("all") ? QStringLiteral("1-%1").arg(document->pageCount()) : pages,
            &m_failure));
    const QVector<int> numbers = document->parsePageDesc(pages);
    if (suffix == QLatin1String("txt"))
        return endExport(exportText(path, numbers), numbers);
    // A resolution below 72, zero included, is raised to 72.
    if (pictures.contains(suffix))
        return endExport(exportPictures(path, numbers, qMax(dpi, 72)), numbers);
    return endExport(false);
}

// Of a page that gave no text or no picture.
bool KWExportFeature::isReadable(int page)
{
    // Asked after a page gave nothing, to tell a blank page from a broken one: a blank page still
    // has a thumbnail, and the export goes on.
    const bool readable = document()->pageFlag(page) != 1 && !document()->getThumbnail(page, 0.1f).isNull();
    if (!readable)
        m_failure = QStringLiteral("文档导出失败：第%1页无法读取").arg(page);
    return readable;
}

bool KWExportFeature::exportText(const QString &path, const QVector<int> &pages)
{
    QString text;
    for (int page : pages) {
        if (m_progress.stopped)
            return false;
        const QString onPage = textOf(m_text->getText(page));
        if (onPage.isEmpty() && !isReadable(page))
            return false;
        // A line break goes only between pages that have text: "a", "" and "b" give "a\nb".
        text += text.isEmpty() || onPage.isEmpty() ? onPage : QLatin1Char('\n') + onPage;
    }
    if (text.isEmpty())
        m_failure = QStringLiteral("所选页面中没有文字");
    // The file is written once, after the last page, so a stopped or failed run does not touch
    // `path`.
    return !text.isEmpty() && replaceFile(path, text.toUtf8());
}

QString KWExportFeature::pictureName(const QString &folder, int number, const QString &suffix)
{
    // Six digits with leading zeros keep names in page order when sorted: 7 with png gives
    // 000007.png.
    return QStringLiteral("%1/%2.%3").arg(folder).arg(number, 6, 10, QLatin1Char('0')).arg(suffix);
}

// Pictures are numbered in the order of the pages asked for, beside `path`.
bool KWExportFeature::exportPictures(const QString &path, const QVector<int> &pages, int dpi)
{
    KWPrintPageParams params;
    params.flags = PrintBody | PrintAnnotations | PrintSeals | PrintFormFields | PrintTemplates
        | PrintUnrotated | PrintHiddenBlank;
    params.forScreen = true;
    // A scale of 1 means 96 DPI, so 300 DPI gives 3.125.
    params.scale = float(dpi) / 96;
    params.dpiX = params.dpiY = float(dpi);
    const QFileInfo file(path);
    int number = 0;
    bool complete = !pages.isEmpty();
    for (int page : pages) {
        if (m_progress.stopped)
            return false;
        // The number counts pictures, not pages: pages 5 and 9 become 000001 and 000002.
        const QString name = pictureName(file.path(), ++number, file.suffix());
        QImage picture = document()->printPage(page, params);
        if (picture.isNull() && !isReadable(page))
            return false;
        // The page can be read at thumbnail size but not at this one. The loop goes on with the
        // other pages; writing the null picture fails, which makes the whole job incomplete, and
        // the first such page keeps the message.
        if (picture.isNull() && m_failure.isEmpty())
            m_failure = QStringLiteral("文档导出失败：第%1页太大，请减小DPI").arg(page);
        // Qt stores dots per metre, and an inch is 0.0254 m: 300 DPI becomes 11811.
        picture.setDotsPerMeterX(qRound(dpi / 0.0254));
        picture.setDotsPerMeterY(qRound(dpi / 0.0254));
        QImageWriter writer(name);
        if (file.suffix().startsWith(QLatin1String("tif"), Qt::CaseInsensitive))
            writer.setCompression(1); // else a scan that took 30 KB takes 12 MB
        // write() stands on the left so that it still runs after an earlier page has failed.
        complete = writer.write(picture) && complete;
    }
    return complete;
}

bool KWExportFeature::exportImgResource(const QString &folder, const QString &pages)
{
    const Job job(m_jobs, &m_progress);
    IKWDocManager *documents = window()->globalManager()->docManager();
    m_status = ExportRuns;
    m_failure.clear();
    if (!mayExport() || pages.isEmpty() || !documents)
        return endExport(false);
    const QString all = QStringLiteral("1-%1").arg(document()->pageCount());
    const QString wanted = pages == QLatin1String("all") ? all : pages;
    // The file on disk may stand in for the open document only while both hold the same: no hidden
    // pages, no changes, not a temporary file. If this way fails, the open document is tried
    // below.
    if (document()->hiddenPages().isEmpty() && !document()->isModified() && !document()->isTemporary()
        && documents->exportImageResources(document()->localFilePath(), folder, wanted)) {
        // Any damage text makes endExport() report a failure, though the pictures stay.
        m_failure = lastFileDamage();
        return endExport(true);
    }
    // What is open has been changed, or has no file that can be read without its password.
    return endExport(!m_progress.stopped && document()->exportPictures(folder, wanted, &m_failure));
}
