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

// False when it is no picture; the reader then reads nothing.
inline bool openPicture(QImageReader *reader, QIODevice *device)
{
    reader->setAutoDetectImageFormat(false);
    reader->setFormat(pictureFormat(device));
    reader->setDevice(device);
    return !reader->format().isEmpty() && isPictureSize(reader->size());
}

// Photos of telephones and pictures of screens bring along what their colours mean.
inline QImage withScreenColors(QImage picture)
{
    const QColorSpace screen(QColorSpace::SRgb), own = picture.colorSpace();
    if (!own.isValid() || own == screen)
        return picture;
    if (picture.colorCount() > 0) // Qt would put the pixels back without their palette, in black and white
        picture = picture.convertToFormat(QImage::Format_ARGB32);
    picture.convertToColorSpace(screen);
    return picture;
}

// Null when it cannot be read. `upright`: turned as its camera noted.
inline QImage readPicture(QIODevice *device, bool upright = false)
{
    QImageReader reader;
    reader.setAutoTransform(upright);
    return openPicture(&reader, device) ? withScreenColors(reader.read()) : QImage();
}

inline QImage pictureOf(QByteArray bytes)
{
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    return readPicture(&buffer);
}

// False also for what only looks like a file: a device or a pipe may never end.
inline bool openPictureFile(QFile *file)
{
    return QFileInfo(*file).isFile() && file->open(QIODevice::ReadOnly);
}

// As the picture is to be seen: cameras turn it by a note in its file.
inline QSize shownSize(const QImageReader &reader)
{
    const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
    return lies ? reader.size().transposed() : reader.size();
}

// Empty when it cannot be read.
inline QSize pictureSize(const QString &path)
{
    QFile file(path);
    QImageReader reader;
    return openPictureFile(&file) && openPicture(&reader, &file) ? shownSize(reader) : QSize();
}

// Why one of these could not be read, for users.
inline QString pictureProblem(QIODevice *device)
{
    const bool isThere = device->isOpen() || device->open(QIODevice::ReadOnly);
    return !isThere ? QStringLiteral("图片无法读取：没有这个文件，或没有读取权限")
        : pictureFormat(device).isEmpty()
        ? QStringLiteral("图片无法读取：只支持 PNG、JPEG、BMP、TIFF 和 GIF 格式")
        : QStringLiteral("图片无法读取：文件已损坏，或尺寸过大");
}

inline QString pictureFileProblem(const QString &path)
{
    QFile file(path);
    return pictureProblem(&file) + QLatin1Char('\n') + path;
}

inline QImage pictureInFile(const QString &path)
{
    QFile file(path);
    return openPictureFile(&file) ? readPicture(&file, true) : QImage();
}

#endif
