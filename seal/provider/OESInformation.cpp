// What stands in seals and signed values.
#include "seal/provider/OESProvider.h"

#include "seal/format/ESealGM.h"
#include "seal/format/eSignature.h"
#include "seal/provider/OESCodes.h"

using SignaturePtr = std::unique_ptr<eSignature>;

// ---- signed values ----

static int readSignature(const char *signedValue, bool needsSeal, SignaturePtr *signature)
{
    if (!signedValue || !*signedValue)
        return OESBadArgument;
    signature->reset(ESealGM::createSignatureByData(QByteArray::fromBase64(signedValue)));
    return *signature && (!needsSeal || (*signature)->getESeal()) ? OESOk : OESBadSignedValue;
}

static std::string hashOf(const eSignature &signature) { return signature.getDataHash().toStdString(); }

char *OESProvider::OES_GetSignInfo(char *signedValue)
{
    SignaturePtr signature;
    if (const int code = readSignature(signedValue, true, &signature))
        return answerCode(code);
    return answer(OESAnswer()
                      .decimal("version", signature->getVersion())
                      .time("date_time", signature->getESeal()->getCreateDate())
                      .base64("digest_data", hashOf(*signature))
                      .base64("property_info", signature->getPropertyInfo())
                      .base64("signer_cert", signature->getCert())
                      .base64("signature", signature->getSignature()));
}

char *OESProvider::OESV4_GetSignInfo(qulonglong session, char *signedValue)
{
    SignaturePtr signature;
    if (const int code = isOpen(session) ? readSignature(signedValue, true, &signature) : int(OESNoSession))
        return answerCode(code);
    const eSeal &seal = *signature->getESeal();
    return answer(OESAnswer()
                      .decimal("sign_version", signature->getVersion())
                      .text("seal_id", seal.getEsID())
                      .decimal("seal_version", seal.getVersion())
                      .text("vender_id", seal.getVid())
                      .decimal("seal_type", seal.getType())
                      .base64("seal_name", seal.getName())
                      .base64("cert_info", signature->getCert())
                      .time("valid_start", seal.getValidStart())
                      .time("valid_end", seal.getValidEnd())
                      .time("signed_date", seal.getCreateDate())
                      .base64("signer_name", seal.getCert())
                      .text("seal_sign_method", seal.getSignatureAlgorithm())
                      .base64("seal_signature", seal.getSignature())
                      .time("time_info", signature->getTimeInfo())
                      .base64("data_hash", hashOf(*signature))
                      .base64("property_info", signature->getPropertyInfo())
                      .base64("cert", signature->getCert())
                      .text("sign_method", signature->getSignatureAlgorithm())
                      .base64("signature", signature->getSignature()));
}

char *OESProvider::OESV4_GetRawSignInfo(qulonglong session, char *signedValue)
{
    SignaturePtr signature;
    if (const int code = isOpen(session) ? readSignature(signedValue, false, &signature) : int(OESNoSession))
        return answerCode(code);
    return answer(OESAnswer()
                      .decimal("sign_version", signature->getVersion())
                      .time("time_info", signature->getTimeInfo())
                      .base64("data_hash", hashOf(*signature))
                      .base64("property_info", signature->getPropertyInfo())
                      .base64("cert_list", signature->getCert())
                      .text("sign_method", signature->getSignatureAlgorithm())
                      .base64("signature", signature->getSignature()));
}

char *OESProvider::OES_GetSignImage(char *signedValue)
{
    SignaturePtr signature;
    if (const int code = readSignature(signedValue, true, &signature))
        return answerCode(code);
    const eSeal &seal = *signature->getESeal();
    return answer(OESAnswer()
                      .base64("picture_data", seal.getPictureData())
                      .text("picture_type", seal.getPictureType())
                      .number("picture_width", seal.getPictureWidth())
                      .number("picture_height", seal.getPictureHeight()));
}

char *OESProvider::OESV4_GetSignImage(qulonglong session, char *signedValue, char *extendParam)
{
    if (!isOpen(session))
        return answerCode(OESNoSession);
    return extendParam ? OES_GetSignImage(signedValue) : answerCode(OESBadArgument);
}

// ---- seals ----

static std::string firstSigner(const eSeal &seal)
{
    return seal.getCertList().isEmpty() ? std::string() : seal.getCertList().first();
}

char *OESProvider::OES_GetSealInfo(char *sealData)
{
    if (!sealData || !*sealData)
        return answerCode(OESBadArgument);
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(QByteArray::fromBase64(sealData)));
    if (!seal)
        return answerCode(OESBadSeal);
    return answer(OESAnswer()
                      .text("seal_id", seal->getEsID())
                      .decimal("version", seal->getVersion())
                      .text("vender_id", seal->getVid())
                      .decimal("seal_type", seal->getType())
                      .base64("seal_name", seal->getName())
                      .base64("cert_info", firstSigner(*seal))
                      .time("valid_start", seal->getValidStart())
                      .time("valid_end", seal->getValidEnd())
                      .time("signed_date", seal->getCreateDate())
                      .base64("signer_name", seal->getCert())
                      .text("sign_method", seal->getSignatureAlgorithm()));
}

char *OESProvider::OESV4_GetSealInfoById(qulonglong session, char *sealId)
{
    if (!isOpen(session))
        return answerCode(OESNoSession);
    if (!sealId || !*sealId)
        return answerCode(OESBadArgument);
    const OESSealEntry *entry = findSeal(sealId);
    if (!entry || !entry->seal->isGMSeal())
        return answerCode(entry ? OESBadSeal : OESUnknownSeal);
    const eSeal &seal = *entry->seal;
    return answer(OESAnswer()
                      .decimal("version", seal.getVersion())
                      .text("vender_id", seal.getVid())
                      .decimal("seal_type", seal.getType())
                      .base64("seal_name", seal.getName())
                      .base64("cert_list", firstSigner(seal))
                      .time("signed_date", seal.getCreateDate())
                      .time("valid_start", seal.getValidStart())
                      .time("valid_end", seal.getValidEnd())
                      .base64("signer_name", seal.getCert())
                      .text("sign_method", seal.getSignatureAlgorithm())
                      .base64("signature", seal.getSignature()));
}
