#include "platform/softseal/SealRecord.h"

#include "base/CJsonObject.h"
#include "base/KWText.h"

static QByteArray text(const QDateTime &time) { return timeToText(time).toLatin1(); }

std::array<QByteArray, sealTextCount> sealTexts(const SoftSealEntry &seal)
{
    return { seal.esID, seal.name, "1", seal.picture.toBase64(), "png", QByteArray::number(seal.widthMM),
        QByteArray::number(seal.heightMM), text(seal.made), seal.creator, text(seal.from), text(seal.to),
        QByteArray::number(seal.sealDataType), seal.isGM() ? seal.data.toBase64() : QByteArray() };
}

QByteArray sealRecord(const SoftSealEntry &seal)
{
    static const char *const keys[sealTextCount] = { "esID", "name", "type", "imageData", "imageType",
        "width", "height", "createDate", "creator", "validBegin", "validEnd", "sealDataType", "sealDataB64" };
    neb::CJsonObject record;
    const auto texts = sealTexts(seal);
    for (size_t i = 0; i < texts.size(); ++i)
        record.Add(keys[i], texts[i].toStdString());
    return QByteArray::fromStdString(record.ToString());
}
