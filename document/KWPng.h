#ifndef DOCUMENT_KWPNG_H
#define DOCUMENT_KWPNG_H

#include <QPixmap>

#include "base/KWExport.h"

// A picture as the bytes of a PNG file; empty without a picture.
KW_EXPORT QByteArray kwPng(const QImage &picture);
inline QByteArray kwPng(const QPixmap &picture) { return kwPng(picture.toImage()); }
// For documents: a photo, which would take several times the room as a PNG, is a JPEG.
KW_EXPORT QByteArray kwPngOrPhoto(const QImage &picture);
KW_EXPORT QByteArray kwPacked(const QImage &picture, const char *format, int quality);

#endif
