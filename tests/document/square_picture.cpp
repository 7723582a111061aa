/*
 * Paints an 8 by 8 square in one colour and returns it as PNG bytes, without touching disk.
 */
#include <QBuffer>
#include <QImage>

#include "tests/engine/seal_maker.h"

std::string squarePicture(int red, int green, int blue)
{
    QImage image(8, 8, QImage::Format_RGB32);
    image.fill(QColor(red, green, blue));
    QBuffer png;
    png.open(QIODevice::WriteOnly);
    image.save(&png, "PNG");
    return png.data().toStdString();
}
