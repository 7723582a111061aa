/*
 * Shows a picture file as a document with one page for each picture in it. Opening, from a path or
 * from the bytes that urlAppendData gathers, checks the format, opens m_picture and has readSizes
 * fill m_looks and the page count. All page images come from draw, which gets the decoded frame
 * through frame, from the shared cache or from the file. m_reading guards m_picture; where both
 * locks are needed, it is taken before m_lock, which guards m_looks and m_damage.
 */
#include "document/image/KWDocument_Img.h"

#include <utility>

#include <QBuffer>
#include <QCache>
#include <QFile>
#include <QPainter>

#include "base/KWFile.h"
#include "base/PictureFile.h"
#include "document/KWDocKinds.h"
#include "document/model/KWDocName.h"

namespace {

// The decoded frames of all documents share one budget: what was not drawn for the longest time goes first.
class FrameCache {
public:
    // The copy is made under the lock, since another thread may push the entry out right after. It
    // shares its pixels with the cached one.
    QImage find(const KWDocument_Img *document, int page)
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        const QImage *kept = m_frames.object({ document, page });
        return kept ? *kept : QImage();
    }
    void keep(const KWDocument_Img *document, int page, const QImage &image)
    {
        // The budget is 256 MB. A frame of 4000 by 3000 at 4 bytes a pixel costs 46876, so five
        // fit and a sixth pushes out the eldest. The 1 added gives tiny frames a cost, too.
        const int usual = 256 << 10, size = int(image.sizeInBytes() >> 10) + 1; // kilobytes
        const std::lock_guard<std::mutex> lock(m_lock);
        // A larger frame raises the limit only until the next one is kept, which sets it anew.
        m_frames.setMaxCost(qMax(usual, size)); // the one that is shown has room, however large it is
        m_frames.insert({ document, page }, new QImage(image), size);
    }
    void drop(const KWDocument_Img *document, int pages)
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        for (int page = 1; page <= pages; ++page)
            m_frames.remove({ document, page });
    }

private:
    std::mutex m_lock;
    QCache<QPair<const KWDocument_Img *, int>, QImage> m_frames;
};

FrameCache s_frames;

} // namespace

// The cache knows documents by address. Frames left behind could turn up in a later document at
// the same place.
KWDocument_Img::~KWDocument_Img() { s_frames.drop(this, pageCount()); }

int KWDocument_Img::docType()
{
    const int kind = docKindOfName(isCloudFile() ? cloudFileName() : plainDocName(localFilePath()));
    return isPictureKind(kind) ? kind : PngPicture;
}

bool KWDocument_Img::openLocalFile(const QString &path)
{
    KWDocument::openLocalFile(path);
    const QString name = plainDocName(path);
    QFile file(name);
    if (!openPictureFile(&file) || pictureFormat(&file).isEmpty())
        return false;
    // Comes before the lock: release takes m_reading itself, and a std::mutex cannot be taken
    // twice by one thread.
    close();
    const std::lock_guard<std::mutex> reading(m_reading);
    return m_picture.openFile(name) && readSizes();
}

bool KWDocument_Img::urlAppendData(const QByteArray &data)
{
    // Nothing is decoded on the way; urlDownloadFinished opens the whole.
    m_data += data;
    return true;
}

bool KWDocument_Img::urlDownloadFinished()
{
    QBuffer buffer(&m_data);
    buffer.open(QIODevice::ReadOnly);
    bool complete = false;
    close();
    if (!pictureFormat(&buffer).isEmpty()) {
        const std::lock_guard<std::mutex> reading(m_reading);
        complete = m_picture.openBytes(m_data) && readSizes();
    }
    m_downloadFinished = true;
    if (!complete) {
        emit openURLError();
        return false;
    }
    emit openCloudFileFinished();
    emit downloadCloudFileFinished();
    return true;
}

bool KWDocument_Img::readSizes()
{
    QVector<PictureLook> looks;
    for (int page = 1; page <= m_picture.count(); ++page) {
        const PictureLook look = m_picture.look(page);
        // The first page must be readable, because it lends its size to later ones that are not.
        // If the second of three is broken, it gets the size of page 1, and the third keeps its
        // number.
        if (page == 1 && !isPictureSize(look.pixels))
            return false;
        looks.append(isPictureSize(look.pixels) ? look : looks.first()); // its place stays, and says so
    }
    // Taken only now, so that pageSize need not wait while the engine reads the file.
    const std::lock_guard<std::mutex> lock(m_lock);
    m_looks = looks;
    setPageCount(looks.size());
    return !looks.isEmpty();
}

void KWDocument_Img::release()
{
    const std::lock_guard<std::mutex> reading(m_reading);
    m_picture.close();
    // Has to come before the count is set to 0, as it tells drop how many pages to go through.
    s_frames.drop(this, pageCount());
    const std::lock_guard<std::mutex> lock(m_lock);
    m_looks.clear();
    setPageCount(0);
}

QByteArray KWDocument_Img::urlContent()
{
    return m_data.isEmpty() ? fileContent(plainDocName(localFilePath())) : m_data;
}

QSize KWDocument_Img::pageSize(int page)
{
    const std::lock_guard<std::mutex> lock(m_lock);
    // A page out of range, 0 included, gives an empty size.
    return m_looks.value(page - 1).pixels;
}

double KWDocument_Img::pixelsPerInch(int page)
{
    const std::lock_guard<std::mutex> lock(m_lock);
    const PictureLook look = m_looks.value(page - 1);
    // Sizes count 96 units to the inch: 3000 pixels over a width of 960 make 300. Without a size,
    // 96 is assumed.
    return look.size.isEmpty() ? 96 : 96 * look.pixels.width() / look.size.width();
}

QImage KWDocument_Img::frame(int page)
{
    // Held through the decoding, so that release cannot close the picture meanwhile, and a second
    // thread that wants the same page finds it in the cache.
    const std::lock_guard<std::mutex> reading(m_reading);
    QImage image = s_frames.find(this, page);
    if (!image.isNull())
        return image;
    image = m_picture.read(page);
    // A failed page is not kept, so the next call tries to read it again.
    if (!image.isNull())
        s_frames.keep(this, page, image);
    learnDamage();
    return image;
}

void KWDocument_Img::learnDamage()
{
    // Asks m_picture, so the caller must hold m_reading, as frame does.
    const QString text = m_picture.damage();
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        if (text == std::exchange(m_damage, text))
            return;
    }
    // Queued, so that damageFound runs in the document's own thread and not inside this call,
    // which still holds m_reading.
    QMetaObject::invokeMethod(this, &KWDocument_Img::damageFound, Qt::QueuedConnection);
}

QString KWDocument_Img::damage()
{
    const std::lock_guard<std::mutex> lock(m_lock);
    return m_damage;
}

// A part of the picture at one `factor`th of its size. A pixel that reaches over the picture's end is partly
// transparent. In strips: what is scaled is unpacked first, and a scanned plan is small only while it is
// packed.
static QImage reduced(const QImage &frame, const QRect &part, int factor)
{
    // About a million pixels of the frame are unpacked at a time. For a part 10000 wide and a
    // factor of 8, a row of the result takes 80000 of them, which makes 13 rows, or 104 of the
    // frame.
    const int rows = qMax(1, (1 << 20) / (part.width() * factor)); // of the result, in a strip
    // Rounded up, so that a remainder gets a pixel of its own: 10001 at a factor of 8 gives 1251.
    const QSize size((part.width() + factor - 1) / factor, (part.height() + factor - 1) / factor);
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    for (int row = 0; row < size.height(); row += rows) {
        const QRect strip(part.x(), part.y() + row * factor, size.width() * factor, rows * factor);
        QImage pixels = frame.copy(strip & part).convertToFormat(QImage::Format_ARGB32_Premultiplied);
        // At the right and lower end the strip reaches past the part. The copy fills the rest with
        // transparent pixels; without it, scaling would stretch the remainder over the whole
        // strip.
        if (pixels.size() != strip.size())
            pixels = pixels.copy(QRect(QPoint(), strip.size()));
        painter.drawImage(
            0, row, pixels.scaled(size.width(), rows, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }
    return image;
}

// All pixels that the area touches, as the engine draws its pages. What is made is as large as what is shown,
// whatever the zoom.
QImage KWDocument_Img::draw(int page, QRectF area, double zoom, double degrees)
{
    const QImage frame = this->frame(page);
    if (frame.isNull())
        return frame;
    if (area.isEmpty())
        area = frame.rect();
    QTransform turned;
    turned.rotate(degrees);
    turned.scale(zoom, zoom);
    // Turning moves the picture off the origin: 100 by 50 after a quarter turn begins at x = -50.
    // The shift brings its top left corner back to 0, 0.
    const QPointF corner = turned.mapRect(QRectF(frame.rect())).topLeft();
    turned *= QTransform::fromTranslate(-corner.x(), -corner.y());
    // Rounds outwards to whole pixels. The hundredth taken off first keeps a tiny calculation
    // error, such as 200.0000001, from adding an empty row or column.
    const QRect box = turned.mapRect(area).adjusted(0.01, 0.01, -0.01, -0.01).toAlignedRect();
    QImage image(
        box.size(), frame.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    if (image.isNull())
        return image;
    image.fill(frame.hasAlphaChannel() ? Qt::transparent : Qt::white);

    // The frame is first reduced by a whole factor, and the painter does the rest: a zoom of 0.3
    // gives 3, which leaves 0.9. Above 0.5 the factor is 1.
    const int factor = qMax(1, int(1 / zoom)); // smoothing alone would leave out pixels
    // Widens a part to whole blocks counted from the picture's corner, so that neighbouring areas
    // are reduced from the same blocks. With a factor of 3, 10 to 20 becomes 9 to 21.
    const auto outwards = [factor](const QRectF &part) {
        const QRect grid = QRectF(part.topLeft() / factor, part.size() / factor).toAlignedRect();
        return QRect(grid.topLeft() * factor, grid.size() * factor);
    };
    const int margin = 2 * factor; // what smoothing mixes into the edge
    const QRect part = outwards(area.adjusted(-margin, -margin, margin, margin)) & frame.rect();
    QPainter painter(&image);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setTransform(turned * QTransform::fromTranslate(-box.x(), -box.y()));
    if (factor == 1) {
        painter.drawImage(part.topLeft(), frame, part);
    } else {
        painter.translate(part.topLeft());
        // Stretches the reduced part back to the frame's units, so that the same transform serves
        // both branches.
        painter.scale(factor, factor);
        painter.drawImage(0, 0, reduced(frame, part, factor));
    }
    return image;
}

QImage KWDocument_Img::getPageImage(int page, const QRectF &area)
{
    return draw(page, area, double(scale()), rotation());
}

QImage KWDocument_Img::getPageImage(int page, const QRectF &area, float zoom)
{
    return draw(page, area, double(zoom), rotation());
}

QImage KWDocument_Img::getThumbnail(int page, float zoom)
{
    // The empty area stands for the whole page.
    return draw(page, QRectF(), double(zoom), rotation());
}

QImage KWDocument_Img::printPage(int page, const KWPrintPageParams &params)
{
    // Scale and rotation come from the print parameters, not from the document's view.
    const QImage image = draw(page, params.clip, double(params.scale), double(params.rotation));
    if (!(params.flags & PrintGrey))
        return image;
    return image.convertToFormat(QImage::Format_Grayscale8).convertToFormat(QImage::Format_RGB32);
}
