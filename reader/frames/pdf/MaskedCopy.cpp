/*
 * Writes a copy of a document in which pages with masks are pictures and the others are added as
 * they are. saveMaskedCopy checks the suffix and has writePages build the whole copy under a
 * temporary name; only then is it converted to OFD or put in the place of the target. A page that
 * fails, or a stop through the progress object, ends the work with false.
 */
#include "reader/frames/pdf/MaskedCopy.h"

#include <algorithm>
#include <cmath>

#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/KWSheetFile.h"

static const double pixelsPerPx = 200 / 96.0; // small print is read and printed well
static const double mostPixels = 64e6;        // of a page

static QImage maskedPage(IKWDocument *document, int page, const QVector<stDispMask> &masks)
{
    const QSizeF size = document->pageSize(page);
    // A page of 794 by 1123 px could be enlarged 8.47 times before reaching mostPixels, so it gets
    // 200 / 96, about 2.08. One of 10000 by 10000 px gets 0.8, which makes 64 million pixels. qMax
    // keeps an empty size from dividing by zero.
    const double zoom = qMin(pixelsPerPx, std::sqrt(mostPixels / qMax(1.0, size.width() * size.height())));
    QImage picture;
    int turned = 0;
    do { // the picture is turned as the view is, and a host may turn that any time
        turned = document->rotation();
        picture = document->getThumbnail(page, float(zoom));
    } while (turned != document->rotation());
    if (picture.isNull())
        return picture;
    // Turned back, as the masks are in coordinates of the page and not of the turned view.
    picture = picture.transformed(QTransform().rotate(-turned));
    QPainter painter(&picture);
    // Scaled by the picture's real size instead of zoom, because its sides are whole pixels and
    // may differ a little from the exact product.
    const QTransform toPicture = QTransform::fromScale(
        picture.width() / size.width(), picture.height() / size.height());
    for (const stDispMask &mask : masks)
        if (mask.page == page)
            painter.fillRect(toPicture.mapRect(mask.rect).toAlignedRect(), mask.color);
    return picture;
}

// A page without masks stays what it is, with its text: of thousands, few have some.
static bool addPlainPage(
    KWSheetFile *file, IKWDocument *document, int page, const QVector<stDispMask> &masks, const QRectF &sheet)
{
    const auto isOnPage = [page](const stDispMask &mask) { return mask.page == page; };
    // False means that the page has masks or, further down, that it could not be added; either way
    // writePages goes on to add it as a picture.
    if (std::any_of(masks.begin(), masks.end(), isOnPage))
        return false;
    KWPrintPageParams params;
    params.flags = PrintBody | PrintPlainOnly;
    params.clip = QRectF(QPointF(), QSizeF(document->pageSize(page)));
    return file->addPage(page, params, sheet);
}

static bool writePages(
    IKWDocument *document, const QVector<stDispMask> &masks, const QString &path, KWProgress *progress)
{
    KWSheetFile file(document, path);
    const int count = document->pageCount();
    progress->total = count;
    for (int page = 1; page <= count; ++page) {
        // Page sizes count 96 to the inch and sheets 72, so 794 by 1123 px become 595.5 by 842.25.
        const QRectF sheet(QPointF(), QSizeF(document->pageSize(page)) * 72 / 96);
        progress->done = page - 1;
        if (progress->stopped || !file.beginSheet(sheet.size())
            || !(addPlainPage(&file, document, page, masks, sheet)
                || file.addPicture(maskedPage(document, page, masks), sheet)))
            return false;
    }
    // A document without pages gives no copy, so it counts as a failure.
    return count > 0 && file.finish();
}

bool saveMaskedCopy(
    IKWDocument *document, const QVector<stDispMask> &masks, const QString &path, KWProgress *progress)
{
    const QString suffix = QFileInfo(path).suffix().toLower();
    const bool package = suffix == QLatin1String("ofd");
    if (!package && suffix != QLatin1String("pdf"))
        return false;
    // Beside the old file, which stays until the new one is whole. A link goes on leading there.
    const QFileInfo old(path);
    const QString place = old.exists() ? old.canonicalFilePath() : path;
    // The random part keeps two copies to the same target from writing into one temporary file.
    const QString pages = place + QLatin1Char('.') + QUuid::createUuid().toString(QUuid::Id128);
    const bool saved = writePages(document, masks, pages, progress)
        && (package ? kwGlobal()->docManager()->convertToOfd(pages, path, QString())
                    : replaceFileBy(place, pages));
    // Runs after success and failure alike; if nothing is left under that name, remove just
    // returns false.
    QFile::remove(pages);
    return saved;
}
