/*
 * Turns a text into a QR code or a PDF417 symbol, as an image or as Base64 of a PNG. picture()
 * chooses the encoder by kind, and a kind it does not know gives a null image like an empty text
 * does.
 */
#include "ui/stamp/KWBarCode.h"

#include <QPainter>

#include <memory>

#include <qrencode.h>

#include "base/PictureFile.h"
#include "document/KWPng.h"
#include "ui/stamp/KWPdf417.h"

static QImage qrCode(const QString &text, QImage logo)
{
    const int module = 4; // pixels
    // A logo hides modules in the middle, so with one the code gets the stronger error correction.
    // The result is null when the text does not fit.
    const std::unique_ptr<QRcode, void (*)(QRcode *)> code(
        QRcode_encodeString(
            text.toUtf8().constData(), 0, logo.isNull() ? QR_ECLEVEL_L : QR_ECLEVEL_M, QR_MODE_8, 1),
        QRcode_free);
    if (!code)
        return QImage();
    const int side = code->width * module;
    QImage image(side, side, QImage::Format_RGB888);
    image.fill(Qt::white);
    QPainter painter(&image);
    for (int y = 0; y < code->width; ++y)
        for (int x = 0; x < code->width; ++x)
            if (code->data[y * code->width + x] & 1)
                painter.fillRect(x * module, y * module, module, module, Qt::black);
    // A code 21 modules wide has 84 pixels, so a logo wider than 16 is pressed into 16 by 16. A
    // narrow one keeps its size and is left out if it is too tall.
    if (logo.width() > side / 5)
        logo = logo.scaled(side / 5, side / 5, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    const QPoint place((side - logo.width()) / 2, (side - logo.height()) / 2);
    if (!logo.isNull() && place.x() > 0 && place.y() > 0)
        painter.drawImage(place, logo.convertToFormat(QImage::Format_RGB888));
    return image;
}

QImage KWBarCode::picture(const QString &text, int kind, const QImage &logo)
{
    if (text.isEmpty())
        return QImage();
    if (kind == QrCode)
        return qrCode(text, logo);
    if (kind != Pdf417)
        return QImage();
    const QByteArray latin = text.toLatin1(); // what every reader takes the bytes for, where it suffices
    KWPdf417 symbol;
    // toLatin1() replaces what it cannot hold, so the text survives the way back only if Latin-1
    // suffices.
    symbol.encode(QString::fromLatin1(latin) == text ? latin : text.toUtf8());
    return symbol.image;
}

QByteArray KWBarCode::GetBarCodeBase64(
    const QString &strBarCode, int iBarCodeType, const QString &strLogoBase64)
{
    const QImage logo = pictureOf(QByteArray::fromBase64(strLogoBase64.toLatin1()));
    return kwPng(picture(strBarCode, iBarCodeType, logo)).toBase64();
}
