#include "platform/softseal/SealMaker.h"

#include <memory>

#include "crypto/certificate.h"
#include "seal/format/SESeal.h"

bool buildSeal(const QByteArray &signer, const QByteArray &maker, const KeyPtr &makerKey, SoftSealEntry *seal)
{
    const int largestMM = 255;
    const seal_standard *standard = seal_standard_of(seal->sealDataType);
    if (!standard || signer.isEmpty() || maker.isEmpty() || !makerKey || seal->picture.isEmpty()
        || seal->widthMM < 1 || seal->widthMM > largestMM || seal->heightMM < 1 || seal->heightMM > largestMM)
        return false;
    const auto time = [standard](const QDateTime &when) {
        return der_time_text(when.toSecsSinceEpoch(), standard->time);
    };
    SESeal built(standard->kind);
    stSealBuildData data;
    data.esID = seal->esID.toStdString();
    data.name = seal->name.toStdString();
    data.createDate = time(QDateTime::currentDateTime());
    data.validStart = time(seal->from);
    data.validEnd = time(seal->to);
    data.certList = { signer.toStdString() };
    data.pictureType = "png";
    data.pictureData = seal->picture.toStdString();
    data.pictureWidth = (unsigned char)(seal->widthMM);
    data.pictureHeight = (unsigned char)(seal->heightMM);
    data.cert = maker.toStdString();
    data.signatureAlgorithm = sm2_with_sm3;
    if (built.BuildPreSealData(&data) != 0)
        return false;
    data.signedValue = sm2Sign(makerKey, QByteArray::fromStdString(data.preSealData)).toStdString();
    if (data.signedValue.empty() || built.BuildSealData(&data) != 0)
        return false;
    if (built.getValidStart().toSecsSinceEpoch() != seal->from.toSecsSinceEpoch()
        || built.getValidEnd().toSecsSinceEpoch() != seal->to.toSecsSinceEpoch())
        return false; // some times have two digits for the year
    const QByteArray subjectId = seal->subjectId;
    *seal = entryOfSeal(QByteArray::fromStdString(built.getData()));
    seal->subjectId = subjectId;
    return true;
}
