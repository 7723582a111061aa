#include "document/image/KWDocument_Img.h"

#include <QBuffer>
#include <QCache>
#include <QFile>
#include <QPainter>

#include "base/KWFile.h"
#include "base/PictureFile.h"
#include "document/KWDocKinds.h"
#include "document/image/TiffPixels.h"
#include "document/model/KWDocName.h"

namespace {

// The decoded frames of all documents share one budget: what was not drawn for the longest time goes first.
class FrameCache {
public:
    QImage find(const KWDocument_Img *document, int page)
    {
        const std::lock_guard<std::mutex> lock(m_lock);
        const QImage *kept = m_frames.object({ document, page });
        return kept ? *kept : QImage();
    }
    void keep(const KWDocument_Img *document, int page, const QImage &image)
    {
        const int usual = 256 << 10, size = int(image.sizeInBytes() >> 10) + 1; // kilobytes
        const std::lock_guard<std::mutex> lock(m_lock);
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

KWDocument_Img::~KWDocument_Img() { s_frames.drop(this, pageCount()); }

int KWDocument_Img::docType()
{
    const int kind = docKindOfName(isCloudFile() ? cloudFileName() : plainDocName(localFilePath()));
    return isPictureKind(kind) ? kind : PngPicture;
}

bool KWDocument_Img::openLocalFile(const QString &path)
{
    KWDocument::openLocalFile(path);
    auto *file = new QFile(plainDocName(path));
    openPictureFile(file);
    return readSizes(file);
}

bool KWDocument_Img::urlAppendData(const QByteArray &data)
{
    m_data += data;
    return true;
}

bool KWDocument_Img::urlDownloadFinished()
{
    QBuffer *buffer = new QBuffer;
    buffer->setData(m_data);
    buffer->open(QIODevice::ReadOnly);
    const bool complete = readSizes(buffer);
    m_downloadFinished = true;
    if (!complete) {
        emit openURLError();
        return false;
    }
    emit openCloudFileFinished();
    emit downloadCloudFileFinished();
    return true;
}

bool KWDocument_Img::readSizes(QIODevice *device)
{
    close();
    const std::lock_guard<std::mutex> reading(m_reading);
    m_device.reset(device);
    if (!device->isOpen() || !openPicture(&m_reader, device))
        return false;
    const QVector<double> heights = tiffPixelHeights(device);
    device->seek(0);
    m_reader.setDevice(device);      // that of a TIFF counts no pages any more once it told the size of one
    m_reader.setAutoTransform(true); // photos stand upright
    const int count = m_reader.supportsAnimation() ? 1 : qMax(1, m_reader.imageCount());
    QVector<QSize> sizes;
    for (int i = 0; i < count && (i == 0 || m_reader.jumpToImage(i)); ++i) {
        QSize size = m_reader.size();
        if (size.isValid())
            size.setHeight(qMax(1, qRound(size.height() * heights.value(i, 1))));
        if (m_reader.transformation() & QImageIOHandler::TransformationRotate90)
            size.transpose();
        if (i == 0 && !isPictureSize(size))
            return false;
        sizes.append(isPictureSize(size) ? size : sizes.first()); // its place stays, and says so
    }
    const std::lock_guard<std::mutex> lock(m_lock);
    m_sizes = sizes;
    setPageCount(sizes.size());
    return true;
}

void KWDocument_Img::release()
{
    const std::lock_guard<std::mutex> reading(m_reading);
    m_reader.setDevice(nullptr);
    m_device.reset();
    s_frames.drop(this, pageCount());
    const std::lock_guard<std::mutex> lock(m_lock);
    m_sizes.clear();
    setPageCount(0);
}

QByteArray KWDocument_Img::urlContent()
{
    return m_data.isEmpty() ? fileContent(plainDocName(localFilePath())) : m_data;
}

QSize KWDocument_Img::pageSize(int page)
{
    const std::lock_guard<std::mutex> lock(m_lock);
    return m_sizes.value(page - 1);
}

QImage KWDocument_Img::frame(int page)
{
    const std::lock_guard<std::mutex> reading(m_reading);
    QImage image = s_frames.find(this, page);
    if (!image.isNull())
        return image;
    if (!m_device || page < 1 || page > pageCount())
        return QImage();
    // A reader hands out each frame once: it starts afresh.
    m_device->seek(0);
    m_reader.setDevice(m_device.get());
    if ((page > 1 && !m_reader.jumpToImage(page - 1)) || !isPictureSize(m_reader.size()))
        return QImage();
    image = withScreenColors(m_reader.read());
    const QSize size = pageSize(page);
    if (!image.isNull() && image.size() != size && isPictureSize(size))
        image = image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    if (!image.isNull())
        s_frames.keep(this, page, image);
    return image;
}

// A part of the picture at one `factor`th of its size. A pixel that reaches over the picture's end is partly
// transparent. In strips: what is scaled is unpacked first, and a scanned plan is small only while it is
// packed.
static QImage reduced(const QImage &frame, const QRect &part, int factor)
{
    const int rows = qMax(1, (1 << 20) / (part.width() * factor)); // of the result, in a strip
    const QSize size((part.width() + factor - 1) / factor, (part.height() + factor - 1) / factor);
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    for (int row = 0; row < size.height(); row += rows) {
        const QRect strip(part.x(), part.y() + row * factor, size.width() * factor, rows * factor);
        QImage pixels = frame.copy(strip & part).convertToFormat(QImage::Format_ARGB32_Premultiplied);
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
    const QPointF corner = turned.mapRect(QRectF(frame.rect())).topLeft();
    turned *= QTransform::fromTranslate(-corner.x(), -corner.y());
    const QRect box = turned.mapRect(area).adjusted(0.01, 0.01, -0.01, -0.01).toAlignedRect();
    QImage image(
        box.size(), frame.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    if (image.isNull())
        return image;
    image.fill(frame.hasAlphaChannel() ? Qt::transparent : Qt::white);

    const int factor = qMax(1, int(1 / zoom)); // smoothing alone would leave out pixels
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
    return draw(page, QRectF(), double(zoom), rotation());
}

QImage KWDocument_Img::printPage(int page, const KWPrintPageParams &params)
{
    const QImage image = draw(page, params.clip, double(params.scale), double(params.rotation));
    if (!(params.flags & PrintGrey))
        return image;
    return image.convertToFormat(QImage::Format_Grayscale8).convertToFormat(QImage::Format_RGB32);
}
