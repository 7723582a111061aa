#include "platform/softseal/SoftSeal.h"

#include <algorithm>

#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "crypto/signed_data.h"
#include "crypto/timestamp.h"
#include "platform/softseal/Certificates.h"
#include "platform/softseal/SignedValue.h"
#include "seal/format/eSeal.h"

static bool isCertified(const std::string &certificate, const certificate_list &carried, int64_t time)
{
    const QList<QByteArray> authorities = SoftStore().authorities();
    return x509_is_vouched_for(der_from(certificate), carried, time, [&](der_bytes one) {
        return certificateStatus(
                   QByteArray::fromStdString(one.text()), authorities, QDateTime::fromSecsSinceEpoch(time))
            == SoftOk;
    });
}

// By a list of its authority that the user has put beside the authorities.
static bool isRevoked(der_bytes certificate, const certificate_list &carried, int64_t time)
{
    const SoftStore store;
    const QList<QByteArray> lists = store.revocationLists();
    QList<QByteArray> authorities = lists.isEmpty() ? lists : store.authorities();
    for (const std::string &one : carried)
        authorities.append(QByteArray::fromStdString(one));
    return std::any_of(lists.begin(), lists.end(), [&](const QByteArray &list) {
        return std::any_of(authorities.begin(), authorities.end(), [&](const QByteArray &authority) {
            return x509_is_revoked(certificate, derOf(authority), derOf(list), time);
        });
    });
}

// What is wrong in itself comes before what nobody here knows.
static int signerStatus(const X509 *certificate, const certificate_list &carried, int64_t time)
{
    const std::string bytes = x509_write(certificate);
    return !x509_is_for_signing(certificate)        ? SoftMayNotSign
        : !x509_valid_at(certificate, time)         ? SoftCertificateExpired
        : isRevoked(der_from(bytes), carried, time) ? SoftCertificateRevoked
        : isCertified(bytes, carried, time)         ? SoftOk
                                                    : SoftUntrusted;
}

// When the signature was there for certain. Signers may state any time, and those with an expired key would.
static int64_t provenTime(der_bytes timestamp, der_bytes signature, int64_t stated)
{
    timestamp_info stamp;
    const bool proven = timestamp.size && timestamp_verify(timestamp, signature, &stamp, stated) == SES_VALID
        && isCertified(stamp.authority, stamp.carried, stamp.time);
    return proven ? stamp.time : stated;
}

// An authority certifies many people; few of them may make seals, and those are listed.
static bool mayMakeSeals(const ses_seal &seal)
{
    return SoftStore().makers().contains(QByteArray::fromStdString(seal.maker.text()));
}

static int verifyWithSeal(const ses_signature &value, const ses_seal &seal, der_bytes digest)
{
    if (!digest.size || !(value.hash == digest))
        return SoftOtherData;
    if (!ses_is_listed(seal, value.signer) || !ses_is_genuine(value))
        return SoftBadSeal;
    const int64_t time = provenTime(value.timestamp, value.signature, value.time);
    if (value.time < seal.from || std::max(value.time, time) > seal.to || ses_is_future(value.time))
        return SoftOutsidePeriod;
    const x509_ptr maker = x509_read(seal.maker);
    if (!maker || !x509_valid_at(maker.get(), seal.made) || isRevoked(seal.maker, {}, seal.made))
        return eSeal::MakerUnreadable;
    if (!ses_is_genuine(seal))
        return eSeal::Forged;
    const int signer = signerStatus(x509_read(value.signer).get(), {}, time);
    return (signer == SoftOk || signer == SoftUntrusted) && !mayMakeSeals(seal) ? int(eSeal::MakerRefused)
                                                                                : signer;
}

static int verifyPlainly(const signed_message &message, der_bytes digest)
{
    const message_signer &signer = message.signers.front();
    const x509_ptr certificate = signed_message_certificate(message, signer);
    if (!certificate)
        return SoftBadSeal;
    if (!signed_message_fits(message, digest))
        return signed_message_fits(message, message.content) ? SoftOtherData
            : signed_message_is_known(message, signer) || signed_message_denies(message, digest)
            ? SoftBadSeal
            : SoftUnsupported;
    const int64_t stated = message_signing_time(signer),
                  time = provenTime(message_timestamp(signer), signer.signature, stated);
    if (ses_is_future(stated))
        return SoftOutsidePeriod;
    return signerStatus(certificate.get(), signed_message_certificates(message),
        time ? time : QDateTime::currentSecsSinceEpoch());
}

int SoftSeal::verify(const QByteArray &digest, const QByteArray &signedValue, const QByteArray &seal)
{
    ses_signature value;
    ses_seal used;
    signed_message message;
    if (ses_read_signature(derOf(signedValue), &value) && ses_read_seal(value.seal, &used))
        return seal.isEmpty() || value.seal == derOf(seal) ? verifyWithSeal(value, used, derOf(digest))
                                                           : int(SoftBadSeal);
    return seal.isEmpty() && signed_message_read(derOf(signedValue), &message) && message.signers.size() == 1
        ? verifyPlainly(message, derOf(digest))
        : int(SoftBadSignedValue);
}

int SoftSeal::certStatus(const QByteArray &certDer, const QDateTime &time)
{
    const int status = certificateStatus(certDer, SoftStore().authorities(), time);
    return status == SoftOk && isRevoked(derOf(certDer), {}, time.toSecsSinceEpoch()) ? SoftCertificateRevoked
                                                                                      : status;
}

int SoftSeal::cancel(const QByteArray &signedValueOrCert)
{
    ses_signature value;
    PlainSignature plain;
    const QByteArray signer = ses_read_signature(derOf(signedValueOrCert), &value)
        ? QByteArray::fromStdString(value.signer.text())
        : readPlainSignature(signedValueOrCert, &plain) ? plain.signer
                                                        : signedValueOrCert;
    const QByteArray only = chosen();
    const SoftStore store;
    for (const SoftSubject &subject : store.subjects()) {
        if ((only.isEmpty() || subject.id == only) && !signer.isEmpty()
            && store.certificate(subject.id, "sign") == signer) {
            QByteArray id = subject.id;
            SubjectKeys keys;
            return needKeys(&id, &keys, true);
        }
    }
    return SoftNotOwner;
}
