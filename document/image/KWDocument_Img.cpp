#include "document/image/KWDocument_Img.h"

#include <QBuffer>
#include <QFile>

#include "document/model/KWDocName.h"

// A few bytes can announce a picture that fills the memory; this is a sheet of A0 at 400 dpi.
static const qint64 MostPixels = 256 << 20;

KWDocument_Img::KWDocument_Img(QObject *parent)
    : KWDocument(parent)
    , m_frames(256 * 1024)
{
}

int KWDocument_Img::docType()
{
    const int kind = docKindOfName(isCloudFile() ? cloudFileName() : plainDocName(localFilePath()));
    return isPictureKind(kind) ? kind : PngPicture;
}

bool KWDocument_Img::openLocalFile(const QString &path)
{
    KWDocument::openLocalFile(path);
    return readSizes(new QFile(plainDocName(path)));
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
    std::lock_guard<std::mutex> lock(m_lock);
    m_device.reset(device);
    if (!device->open(QIODevice::ReadOnly))
        return false;
    m_reader.setDevice(device);
    m_reader.setDecideFormatFromContent(true);
    m_reader.setAutoTransform(true); // photos stand upright
    const int count = docType() == TiffPicture ? qMax(1, m_reader.imageCount()) : 1;
    for (int i = 0; i < count; ++i) {
        if (i > 0 && !m_reader.jumpToImage(i))
            break;
        QSize size = m_reader.size();
        if (m_reader.transformation() & QImageIOHandler::TransformationRotate90)
            size.transpose();
        if (!size.isValid() || qint64(size.width()) * size.height() > MostPixels)
            break;
        m_sizes.append(size);
    }
    setPageCount(m_sizes.size());
    return !m_sizes.isEmpty();
}

void KWDocument_Img::close()
{
    emit pagesEnd();
    emit contentEnds();
    std::lock_guard<std::mutex> lock(m_lock);
    m_reader.setDevice(nullptr);
    m_device.reset();
    m_sizes.clear();
    m_frames.clear();
    setPageCount(0);
}

QByteArray KWDocument_Img::urlContent()
{
    if (!m_data.isEmpty())
        return m_data;
    QFile file(plainDocName(localFilePath()));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QSize KWDocument_Img::pageSize(int page)
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_sizes.value(page - 1);
}

QImage KWDocument_Img::draw(int page, const QRectF &area, double zoom, double degrees)
{
    QImage image;
    {
        std::lock_guard<std::mutex> lock(m_lock);
        if (page < 1 || page > m_sizes.size())
            return QImage();
        if (const QImage *kept = m_frames.object(page)) {
            image = *kept;
        } else {
            // A reader hands out each frame once: it starts afresh.
            m_device->seek(0);
            m_reader.setDevice(m_device.get());
            if (page > 1)
                m_reader.jumpToImage(page - 1);
            image = m_reader.read();
            m_frames.insert(page, new QImage(image), int(image.sizeInBytes() / 1024) + 1);
        }
    }
    if (!area.isEmpty())
        image = image.copy(area.toRect());
    if (zoom != 1 || degrees != 0)
        image = image.transformed(QTransform().rotate(degrees).scale(zoom, zoom), Qt::SmoothTransformation);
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
