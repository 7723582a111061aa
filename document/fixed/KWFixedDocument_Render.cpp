// Page geometry, and pages as pictures.
#include <cmath>
#include <cstring>

#include <QPainter>
#include <QThread>

#include "base/KWLog.h"
#include "base/PictureFile.h"
#include "document/KWSheetFile.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/IKWDocWatermarkManager.h"
#include "document/KWWatermarkPainter.h"

// The pixmap's pixels; the pixmap is dropped.
static QImage takeImage(kwpw_document *document, kwpw_pixmap *pixmap)
{
    const kwpw_ops *engine = kwEngine();
    const int width = engine->pixmap_get_width(pixmap), height = engine->pixmap_get_height(pixmap);
    const int components = engine->pixmap_get_components(pixmap);
    const unsigned char *samples = engine->pixmap_get_samples(pixmap);
    QImage image;
    // Other component counts leave the image null. Its height is then 0, so the loop never touches
    // the samples, and the pixmap is still dropped.
    if (samples && (components == 4 || components == 2))
        image = QImage(width, height, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y) {
        const unsigned char *from = samples + size_t(y) * size_t(width) * size_t(components);
        if (components == 4) {
            memcpy(image.scanLine(y), from, size_t(width) * 4);
            continue;
        }
        // Two bytes a pixel: the first becomes red, green and blue alike, the second is skipped.
        // Pixel 3 reads byte 6.
        QRgb *to = reinterpret_cast<QRgb *>(image.scanLine(y));
        for (int x = 0; x < width; ++x)
            to[x] = qRgb(from[2 * x], from[2 * x], from[2 * x]);
    }
    engine->drop_pixmap(document, pixmap);
    return image;
}

// Where a point of the page lies in a picture of that area at that zoom and rotation.
static QTransform pageToImage(const QRectF &area, double zoom, double rotation)
{
    // Turning moves the area off the origin, so its new top left corner is shifted back to (0, 0).
    // An area of 100 x 200 at zoom 2 and rotation 90 spans x from -400 to 0; the shift adds 400,
    // and the page's origin lands at the picture's top right.
    QTransform turned;
    turned.scale(zoom, zoom);
    turned.rotate(rotation);
    const QPointF corner = turned.mapRect(area).topLeft();
    return turned * QTransform::fromTranslate(-corner.x(), -corner.y());
}

QSize KWFixedDocument::pageSize(int page) { return getPageBox(page, 0).size(); }

QSizeF KWFixedDocument::pagePhysicalSize(int page)
{
    float width = 0, height = 0;
    if (kwEngine()->get_page_crop(d->handle(), page, &width, &height, nullptr) != KWPW_OK)
        return QSizeF();
    return QSizeF(double(width), double(height));
}

// Pages count from 1; others give an empty box. Boxes are remembered per page and kind.
QRect KWFixedDocument::getPageBox(int page, int kind)
{
    if (page < 1 || page > pageCount())
        return QRect();
    KWDocumentUse use(d);
    int box[4] = {};
    const bool isThere = use && kwEngine()->get_page_box(d->handle(), page, kind, box) == KWPW_OK;
    const std::lock_guard<std::mutex> lock(m_boxLock);
    QRect &known = m_knownBoxes[{ page, kind }];
    // The engine gives corners: 10, 20, 110, 220 becomes 100 x 200 at (10, 20). When it gives none
    // while the document stays out, the last known box stands; otherwise the zeros replace it.
    if (isThere || !d->staysOut())
        known = QRect(box[0], box[1], box[2] - box[0], box[3] - box[1]);
    return known;
}

// The rectangle only carries four numbers: x, y, width and height hold sides 0 to 3, converted
// from millimetres to pixels. It is no area on the page.
QRectF KWFixedDocument::pageMargins(int page)
{
    float sides[4] = {};
    if (kwEngine()->get_page_crop(d->handle(), page, nullptr, nullptr, sides) != KWPW_OK)
        return QRectF();
    const auto px = [&](int side) { return mmConvertToPx(double(sides[side])); };
    return QRectF(px(0), px(1), px(2), px(3));
}

QSize KWFixedDocument::getDocPhysicalSize()
{
    int x = 0, y = 0, width = 0, height = 0;
    if (kwEngine()->get_doc_physical_size(d->handle(), &x, &y, &width, &height) != KWPW_OK)
        return QSize();
    return QSize(width, height);
}

QImage KWFixedDocument::getPageImage(int page, const QRectF &area)
{
    return draw(page, area, double(scale()));
}

QImage KWFixedDocument::getPageImage(int page, const QRectF &area, float zoom)
{
    return draw(page, area, double(zoom));
}

QImage KWFixedDocument::getThumbnail(int page, float zoom) { return draw(page, QRectF(), double(zoom)); }

QImage KWFixedDocument::draw(int page, QRectF area, double zoom)
{
    // Written as a negation so that a zoom that is not a number is refused as well.
    if (page < 1 || page > pageCount() || !(zoom > 0))
        return QImage();
    // This is how getThumbnail() gets the whole page: it passes an empty area.
    if (area.isEmpty())
        area = QRectF(QPointF(), QSizeF(pageSize(page)));
    const int rotation = this->rotation();
    QImage image;
    // The notice comes upright, so it is turned here, and it returns before any watermark is
    // drawn.
    if (hiddenPageImage(page, area, zoom, &image))
        return image.transformed(QTransform().rotate(rotation));

    d->getPageData(page); // announces the page when it loads now; listeners may do as they please
    // Repeats until endDrawing() returns true. Each round takes a new use of the document and
    // fetches the page again, since the previous use ended with its round and the old pointer may
    // no longer hold.
    for (bool ended = false; !ended;) {
        KWDocumentUse use(d);
        kwpw_page *data = use ? d->getPageData(page) : nullptr;
        // Only a page that is missing while the document can be used counts as damage; without the
        // use nothing is known about it.
        if (use && !data)
            learnDamage();
        if (!data)
            return QImage();
        kwpw_pixmap *pixmap = nullptr;
        use.setDrawing(data);
        kwEngine()->page_get_custom_pixmap(data, float(area.x()), float(area.y()), float(area.width()),
            float(area.height()), float(zoom), float(rotation), &pixmap);
        ended = use.endDrawing(pixmap);
        if (ended)
            learnDamage();
        if (pixmap)
            image = takeImage(d->handle(), pixmap);
    }
    if (image.isNull())
        return QImage();
    // The use has ended with the loop, so watermarks are painted without holding the document.
    drawWatermarks(&image, page, pageToImage(area, zoom, rotation), false);
    return image;
}

// Paints in page coordinates, with fromPage mapping them to pixels. The print flag picks the list
// for paper or the one for the screen, and each watermark names the pages it belongs to.
void KWFixedDocument::drawWatermarks(QImage *image, int page, const QTransform &fromPage, bool print)
{
    // Read once, so that the check and the loop work with the same manager.
    IKWDocWatermarkManager *manager = m_watermarkManager;
    if (!manager || image->isNull()
        || !(print ? manager->hasPrintWatermarks() : manager->hasRuntimeWatermarks()))
        return;
    QPainter painter(image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.setTransform(fromPage);
    for (const KWWatermarkParam &param : print ? manager->printWatermarks() : manager->runtimeWatermarks())
        if (parsePageDesc(param.pages).contains(page))
            drawWatermark(&painter, param, pageSize(page));
}

// Tells the engine whether the content changed since the last judgement. With m_changes at 5 and 4
// judged, it passes true and notes 5; the next call passes false. The count is copied first, so a
// change that comes in during the judging still counts as new.
void KWFixedDocument::judgeSeals()
{
    const int changes = m_changes;
    const bool isChanged = m_judgedChanges.exchange(changes) != changes;
    if (kwEngine()->judge_seals(d->handle(), isChanged) == KWPW_TRY_LATER)
        m_judgedChanges = -1; // nothing was judged
}

void KWFixedDocument::masksAdded()
{
    // Must be read before contentChanged(), while the judged count can still match. If that call
    // moves the count from 7 to 8, 8 is then noted as judged, so masks alone do not have the seals
    // judged anew.
    const bool isJudged = m_judgedChanges == m_changes;
    contentChanged();
    if (isJudged)
        m_judgedChanges = m_maskedChanges = m_changes.load();
}

QImage KWFixedDocument::printPage(int page, const KWPrintPageParams &params)
{
    KW_DEBUG(KWLogPrint, QStringLiteral("printPage(%1)").arg(page));
    if (page < 1 || page > pageCount())
        return QImage();
    const QRectF area = params.clip.isEmpty() ? QRectF(QPointF(), QSizeF(pageSize(page))) : params.clip;
    QImage image;
    if (hiddenPageImage(page, area, double(params.scale), &image))
        return image;

    // Four edges for each blank in one flat array, which is why the engine is told size() / 4.
    // Empty blanks are left out.
    QVector<float> blanks;
    for (const QRectF &blank : params.blanks)
        if (!blank.isEmpty())
            blanks << float(blank.left()) << float(blank.top()) << float(blank.right())
                   << float(blank.bottom());
    // Edges, not a size: draw() hands its engine call width and height instead.
    const float rect[4] = { float(area.left()), float(area.top()), float(area.right()),
        float(area.bottom()) };
    KWDocumentUse use(d);
    if (!use)
        return QImage();
    // Comes before the drawing and under the same use, so the page is printed with seals judged
    // for the present content.
    judgeSeals();
    kwpw_pixmap *pixmap = kwEngine()->get_page_print_pixmap(d->handle(), page, int(params.rotation), rect,
        params.flags, params.dpiX, params.dpiY, params.scale * 100, blanks.constData(), blanks.size() / 4);
    learnDamage();
    if (!pixmap)
        return QImage();
    image = takeImage(d->handle(), pixmap);
    const bool upright = params.flags & PrintUnrotated;
    const double rotation = upright ? 0 : double(params.rotation);
    // The side of the area that runs along the picture's width. The zoom is then taken from the
    // real picture: an area of 600 x 800 turned by 90 that comes out 1600 pixels wide gives 1600 /
    // 800 = 2.
    const double across = std::fmod(rotation, 180) == 0 ? area.width() : area.height();
    drawWatermarks(&image, page, pageToImage(area, image.width() / across, rotation), !params.forScreen);
    return image;
}

// Judges the seals once for the whole job; addToSheet() does not do it again. Null when the
// document cannot be used.
kwpw_sheets *KWFixedDocument::newSheets(const QByteArray &path)
{
    KWDocumentUse use(d);
    if (!use)
        return nullptr;
    judgeSeals();
    return kwEngine()->new_sheets(d->handle(), path.constData());
}

// Hidden pages show their notice, and watermarks for paper lie over the page: the engine knows of neither.
bool KWFixedDocument::addToSheet(
    kwpw_sheets *sheets, int page, const KWPrintPageParams &params, const QRectF &place)
{
    const QRectF clip = params.clip;
    const double across = int(params.rotation) % 180 ? clip.height() : clip.width();
    // Pixels for each unit of the page: at 144 dpi, a place 300 wide and 600 across the clip give
    // 144 / 72 * 300 / 600 = 1. The lower bound of 1 keeps an empty clip from dividing by zero.
    const double zoom = double(params.dpiX) / 72 * place.width() / qMax(1.0, across);
    // Takes upright pictures, for the notice and the watermarks alike, and is the one place that
    // turns them.
    const auto addPicture = [&](const QImage &upright) {
        return addPictureToSheet(
            sheets, upright.transformed(QTransform().rotate(double(-params.rotation))), "PNG", place);
    };
    IKWDocWatermarkManager *marks = m_watermarkManager;
    QImage picture;
    // A hidden page never reaches the engine. Having no notice to show counts as success and adds
    // nothing.
    if (hiddenPageImage(page, clip, zoom, &picture))
        return picture.isNull() || addPicture(picture);

    const float rect[4] = { float(clip.left()), float(clip.top()), float(clip.right()),
        float(clip.bottom()) };
    const float box[4] = { float(place.left()), float(place.top()), float(place.right()),
        float(place.bottom()) };
    {
        // The block gives the document back before the watermarks are painted.
        KWDocumentUse use(d);
        if (!use
            || kwEngine()->sheets_add_page(
                   sheets, page, int(params.rotation), rect, box, params.flags, params.dpiX)
                != KWPW_OK)
            return false;
    }
    if (!marks || !marks->hasPrintWatermarks())
        return true;
    // Transparent, so the page added before it shows through. It is drawn with rotation 0 because
    // addPicture() turns it afterwards.
    picture = QImage((clip.size() * zoom).toSize(), QImage::Format_ARGB32);
    picture.fill(Qt::transparent);
    drawWatermarks(&picture, page, pageToImage(clip, zoom, 0), true);
    return addPicture(picture);
}

// Without a target this only asks whether there is a cover. That answer is remembered on the
// document's own thread alone; a negative m_knownCover means not yet known.
bool KWFixedDocument::coverImage(QImage *target)
{
    const bool window = QThread::currentThread() == thread();
    if (hiddenPages().contains(1)) // the cover is a picture of it
        return false;
    if (!target && window && m_knownCover >= 0)
        return m_knownCover;
    void *data = nullptr;
    const int length = kwEngine()->get_cover(d->handle(), &data);
    QByteArray bytes = takeBytes(data, length);
    // The cover would show what an encrypted first page keeps back, so it then counts as having
    // none.
    if (!bytes.isEmpty() && kwEngine()->page_is_encrypted(d->getPageData(1)) == 1)
        bytes.clear();
    // An answer obtained while the document stays out is not kept, so a later call asks again.
    if (window && !d->staysOut())
        m_knownCover = !bytes.isEmpty();
    if (target && !bytes.isEmpty())
        *target = pictureOf(bytes);
    return !bytes.isEmpty();
}

bool KWFixedDocument::getBodyVisible(int page)
{
    kwpw_page *data = d->getPageData(page);
    return data && kwEngine()->page_get_body_hidden(data) == 0;
}

// The engine stores the opposite, a hidden flag, hence the negation. False when the page cannot be
// loaded.
bool KWFixedDocument::setBodyVisible(int page, bool visible)
{
    kwpw_page *data = d->getPageData(page);
    return data && kwEngine()->page_set_body_hidden(data, !visible) == KWPW_OK;
}

// Counting also refreshes the list of ids that setTemplateVisible() looks its index up in, so call
// this first and again when the templates may have changed.
int KWFixedDocument::getBackgroundTemplateCount()
{
    int *ids = nullptr;
    const int count = kwEngine()->document_get_background_templates(d->handle(), &ids);
    return (m_backgroundTemplates = takeNumbers(ids, count)).size();
}

// Fills the foreground list in the same way; the two lists are separate, so each needs its own
// count.
int KWFixedDocument::getForegroundTemplateCount()
{
    int *ids = nullptr;
    const int count = kwEngine()->document_get_foreground_templates(d->handle(), &ids);
    return (m_foregroundTemplates = takeNumbers(ids, count)).size();
}

bool KWFixedDocument::setTemplateVisible(int index, bool visible, bool background)
{
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("setTemplateVisible(%1,%2,%3)").arg(index).arg(visible).arg(background));
    const QVector<int> &ids = background ? m_backgroundTemplates : m_foregroundTemplates;
    // The index is a position from 0 in the last counted list, not an engine id. Out of range
    // gives false without asking the engine.
    return index >= 0 && index < ids.size()
        && kwEngine()->document_set_template_hidden(d->handle(), ids[index], !visible) == KWPW_OK;
}
