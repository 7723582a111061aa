/*
 * Packs pictures into the bytes of an image file; a null picture or a failed save gives an empty
 * array.
 */
#include "document/KWPng.h"

#include <QBuffer>

QByteArray kwPacked(const QImage &picture, const char *format, int quality)
{
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    return !picture.isNull() && picture.save(&file, format, quality) ? file.data() : QByteArray();
}

QByteArray kwPng(const QImage &picture) { return kwPacked(picture, "PNG", -1); }

QByteArray kwPngOrPhoto(const QImage &picture)
{
    const QByteArray png = kwPng(picture);
    // JPEG has no transparency, so a picture with an alpha channel stays PNG.
    const QByteArray photo = picture.hasAlphaChannel() ? QByteArray() : kwPacked(picture, "JPG", 95);
    // For a PNG of 1000 bytes, a JPEG of 499 wins and one of 500 does not.
    return !photo.isEmpty() && photo.size() < png.size() / 2 ? photo : png;
}
