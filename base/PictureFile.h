// Pictures from outside: in files that a user chose, in documents, in seals, from hosts. The bytes say which
// format it is, whatever the file is called, and only the formats of the picture window are read. Qt alone
// would open drawings, too, which name other files of this machine.
#ifndef BASE_PICTUREFILE_H
#define BASE_PICTUREFILE_H

#include <QBuffer>
#include <QColorSpace>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QPixmap>

#include "base/PictureReader.h"

// A few bytes can announce a picture that fills the memory; this is a sheet of A0 at 400 dpi.
inline bool isPictureSize(QSize size)
{
    return !size.isEmpty() && qint64(size.width()) * size.height() <= 256 << 20;
}

// Empty for anything else.
inline QByteArray pictureFormat(QIODevice *device)
{
    static const struct {
        QByteArray sign;
        const char *format;
    } signs[] = { { "\x89PNG\r\n\x1a\n", "png" }, { "\xff\xd8\xff", "jpeg" }, { "BM", "bmp" },
        { QByteArray("II*\0", 4), "tiff" }, { QByteArray("MM\0*", 4), "tiff" }, { "GIF8", "gif" } };
    const QByteArray head = device->peek(8);
    for (const auto &known : signs) {
        if (head.startsWith(known.sign))
            return known.format;
    }
    return QByteArray();
}

// Whether Qt shows the colours of a file of that format: it takes ink for light.
inline bool hasPlainColors(QIODevice *device)
{
    const QByteArray head = device->peek(1 << 20);
    const auto byte = [&](int at) { return at < head.size() ? uchar(head[at]) : 0; };
    int at = 2;
    while (byte(at) == 0xff && (byte(at + 1) < 0xc0 || byte(at + 1) > 0xc2) && byte(at + 1) != 0xda)
        at += 2 + (byte(at + 2) << 8 | byte(at + 3));
    return !head.startsWith("\xff\xd8") || byte(at + 9) < 4; // colours of a photo
}

// Without the engine. A picture that would look otherwise there is none here.
inline void readPlainPicture(QIODevice *device, bool upright, PictureLook *look, QImage *image)
{
    QImageReader reader;
    reader.setAutoDetectImageFormat(false);
    reader.setAutoTransform(upright);
    reader.setFormat(pictureFormat(device));
    if (!hasPlainColors(device))
        return;
    reader.setDevice(device);
    const bool lies = upright && reader.transformation() & QImageIOHandler::TransformationRotate90;
    look->pixels = lies ? reader.size().transposed() : reader.size();
    look->size = look->pixels;
    if (!image || !isPictureSize(look->pixels))
        return;
    *image = reader.read();
    const QColorSpace screen(QColorSpace::SRgb);
    if (!image->colorSpace().isValid() || image->colorSpace() == screen)
        return;
    if (image->colorCount() > 0) // Qt would put the pixels back without their palette, in black and white
        *image = image->convertToFormat(QImage::Format_ARGB32);
    image->convertToColorSpace(screen);
}

// The look is empty when it cannot be read.
inline PictureLook lookAtPicture(QIODevice *device, bool upright = true, QImage *image = nullptr)
{
    PictureLook look;
    if (pictureFormat(device).isEmpty())
        return look;
    if (const PictureReader read = pictureReader())
        read(device->readAll(), upright, &look, image);
    else
        readPlainPicture(device, upright, &look, image);
    return isPictureSize(look.pixels) ? look : PictureLook();
}

// Null when it cannot be read. `upright`: turned as its camera noted; pages show seals without that.
inline QImage pictureOf(QByteArray bytes, bool upright = true)
{
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    QImage image;
    lookAtPicture(&buffer, upright, &image);
    return image;
}

// False also for what only looks like a file: a device or a pipe may never end.
inline bool openPictureFile(QFile *file)
{
    return QFileInfo(*file).isFile() && file->open(QIODevice::ReadOnly);
}

// Empty when it cannot be read.
inline PictureLook lookAtPictureFile(const QString &path, QImage *image = nullptr)
{
    QFile file(path);
    return openPictureFile(&file) ? lookAtPicture(&file, true, image) : PictureLook();
}

// Why one of these could not be read, for users.
inline QString pictureProblem(QIODevice *device)
{
    const bool isThere = device->isOpen() || device->open(QIODevice::ReadOnly);
    return !isThere ? QStringLiteral("图片无法读取：没有这个文件，或没有读取权限")
        : pictureFormat(device).isEmpty()
        ? QStringLiteral("图片无法读取：只支持 PNG、JPEG、BMP、TIFF 和 GIF 格式")
        : QStringLiteral("图片无法读取：文件已损坏、尺寸过大，或颜色格式不受支持");
}

inline QString pictureFileProblem(const QString &path)
{
    QFile file(path);
    return pictureProblem(&file) + QLatin1Char('\n') + path;
}

inline QImage pictureInFile(const QString &path)
{
    QImage image;
    lookAtPictureFile(path, &image);
    return image;
}

#endif
