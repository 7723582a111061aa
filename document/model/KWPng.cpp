#include "document/KWPng.h"

#include <QBuffer>

QByteArray kwPng(const QImage &picture)
{
    QBuffer png;
    png.open(QIODevice::WriteOnly);
    return picture.save(&png, "PNG") ? png.data() : QByteArray();
}
