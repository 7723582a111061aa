#include "platform/softseal/SoftSeal.h"

#include <memory>

#include "platform/softseal/Certificates.h"
#include "platform/softseal/SignedValue.h"
#include "seal/format/ESealGM.h"
#include "seal/format/Sm2Check.h"
#include "seal/format/eSeal.h"
#include "seal/format/eSignature.h"
#include "seal/format/yCertificate.h"

// The list holds certificates, or digests of them.
static bool isListed(const eSeal &seal, const std::string &signer)
{
    const QByteArray certificate = QByteArray::fromStdString(signer);
    const QList<std::string> &list = seal.getCertList();
    return !signer.empty()
        && (list.contains(signer) || list.contains(digestOf(digestMethod("sm3"), certificate).toStdString())
            || list.contains(digestOf(digestMethod("sha256"), certificate).toStdString()));
}

static bool isTrusted(const std::string &certificate, const QDateTime &time)
{
    return certificateStatus(QByteArray::fromStdString(certificate), SoftStore().authorities(), time)
        == SoftOk;
}

static int verifyWithSeal(eSignature *signature, const QByteArray &digest, const QByteArray &given)
{
    eSeal &seal = *signature->getESeal();
    const QDateTime time = signature->getTimeInfo();
    if (!given.isEmpty() && given.toStdString() != seal.getData())
        return SoftBadSeal;
    if (digest.isEmpty() || signature->getDataHash() != digest)
        return SoftOtherData;
    if (!isListed(seal, signature->getCert()) || !signature->verify())
        return SoftBadSeal;
    if (!seal.isValidAt(time))
        return SoftOutsidePeriod;
    const int code = seal.verify();
    if (code != eSeal::Valid && code != eSeal::NotValidNow)
        return code;
    return isTrusted(signature->getCert(), time) && isTrusted(seal.getCert(), seal.getCreateDate())
        ? SoftOk
        : SoftUntrusted;
}

static int verifyPlainly(const PlainSignature &signature, const QByteArray &digest)
{
    yCertificate signer;
    if (digest.isEmpty() || signature.digest != digest)
        return SoftOtherData;
    if (!signer.open(signature.signer) || !sm2Verifies(signer.getSm2Key(), digest, signature.signature))
        return SoftBadSeal;
    // It tells no time of signing.
    return isTrusted(signature.signer.toStdString(), QDateTime::currentDateTime()) ? SoftOk : SoftUntrusted;
}

int SoftSeal::verify(const QByteArray &digest, const QByteArray &signedValue, const QByteArray &seal)
{
    const std::unique_ptr<eSignature> signature(ESealGM::createSignatureByData(signedValue));
    if (signature && signature->getESeal())
        return verifyWithSeal(signature.get(), digest, seal);
    PlainSignature plain;
    return seal.isEmpty() && readPlainSignature(signedValue, &plain) ? verifyPlainly(plain, digest)
                                                                     : int(SoftBadSignedValue);
}

int SoftSeal::certStatus(const QByteArray &certDer, const QDateTime &time)
{
    return certificateStatus(certDer, SoftStore().authorities(), time);
}

int SoftSeal::cancel(const QByteArray &signedValueOrCert)
{
    const std::unique_ptr<eSignature> signature(ESealGM::createSignatureByData(signedValueOrCert));
    PlainSignature plain;
    const QByteArray signer = signature                 ? QByteArray::fromStdString(signature->getCert())
        : readPlainSignature(signedValueOrCert, &plain) ? plain.signer
                                                        : signedValueOrCert;
    const QByteArray only = chosen();
    const SoftStore store;
    for (const SoftSubject &subject : store.subjects()) {
        if ((only.isEmpty() || subject.id == only) && !signer.isEmpty()
            && store.certificate(subject.id, "sign") == signer)
            return SoftOk;
    }
    return SoftNotOwner;
}
