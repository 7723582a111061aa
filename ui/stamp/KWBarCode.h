// Pictures of bar codes.
#ifndef UI_STAMP_KWBARCODE_H
#define UI_STAMP_KWBARCODE_H

#include <QImage>
#include <QObject>

#include "base/KWExport.h"

class KW_EXPORT KWBarCode : public QObject {
    Q_OBJECT
public:
    enum Kind { QrCode = 1, Pdf417 = 2 };

    using QObject::QObject;

    // Null when the text is empty or does not fit. PDF417 holds Latin-1, and UTF-8 where that does not
    // suffice; the logo goes into the middle of a QR code.
    static QImage picture(const QString &text, int kind, const QImage &logo = QImage());

    // The same as a PNG file in Base64, the logo as any picture file in Base64; empty in place of null.
    Q_INVOKABLE QByteArray GetBarCodeBase64(
        const QString &strBarCode, int iBarCodeType, const QString &strLogoBase64);
};

#endif
