/*
 * Judges signed values and certificates and answers with a code, some with a more exact text left
 * by softExplain. verify tries the form with a seal first and the plain message second; each path
 * checks the data and the signature, then asks whether the people behind it could be trusted at
 * the time. That time is the stated one, unless a trusted timestamp proves another. Answers fall
 * into refusals and doubts, and a doubt is reported only when no refusal is found. cancel goes
 * from a signature to its owner and asks for his key.
 */
#include "platform/softseal/SoftSeal.h"

#include <algorithm>

#include <openssl/x509v3.h>

#include "base/KWText.h"
#include "crypto/ses.h"
#include "crypto/signed_data.h"
#include "crypto/timestamp.h"
#include "platform/softseal/SignedValue.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"

static QByteArray reasonText(int reason)
{
    static const struct {
        int reason;
        const char *text;
    } texts[] = { { CRL_REASON_KEY_COMPROMISE, "密钥泄露" },
        { CRL_REASON_CA_COMPROMISE, "颁发机构的密钥泄露" },
        { CRL_REASON_AFFILIATION_CHANGED, "持有者的隶属关系变更" }, { CRL_REASON_SUPERSEDED, "已换发新证书" },
        { CRL_REASON_CESSATION_OF_OPERATION, "停止使用" }, { CRL_REASON_CERTIFICATE_HOLD, "暂停使用" },
        { CRL_REASON_PRIVILEGE_WITHDRAWN, "权限被撤销" },
        { CRL_REASON_AA_COMPROMISE, "颁发机构的密钥泄露" } };
    for (const auto &row : texts)
        if (row.reason == reason)
            return "（" + QByteArray(row.text) + "）";
    // A reason not listed adds nothing to the text.
    return {};
}

static QByteArray revocationText(const revocation &why, der_bytes signer)
{
    yCertificate authority;
    authority.open(QByteArray::fromStdString(why.certificate));
    // The revoked certificate may be the signer's own or that of an authority above it; the text
    // names the authority in the second case. The date is left out unless `since` is greater than
    // 1.
    const QByteArray whose = der_from(why.certificate) == signer
        ? "证书"
        : "颁发机构“" + QByteArray::fromStdString(authority.getSubjectName()) + "”的证书",
                     when = why.since > 1
        ? "于 " + timeToText(QDateTime::fromSecsSinceEpoch(why.since)).toUtf8() + " "
        : QByteArray();
    return whose + "已" + when + "被吊销" + reasonText(why.reason);
}

static int codeOf(trust_answer answer, const revocation &why, der_bytes certificate)
{
    switch (answer) {
    case TRUST_GOOD:
        return SoftOk;
    case TRUST_EXPIRED:
        return SoftCertificateExpired;
    case TRUST_REVOKED:
        return softExplain(SoftCertificateRevoked, "12052_" + revocationText(why, certificate));
    case TRUST_REVOKED_LATER:
        return softExplain(
            SoftRevokedLater, "12053_" + revocationText(why, certificate) + "。" + trust_unproven_time);
    case TRUST_UNSURE_REVOKED:
        return SoftUnsureRevoked;
    case TRUST_NOT_FOR_SIGNING:
        return SoftMayNotSign;
    default:
        return SoftUnknownAuthority;
    }
}

// Of a certificate whose authorities may have come along.
static int statusOf(der_bytes certificate, const certificate_list &carried, signing_time time)
{
    const std::shared_ptr<const trust_store> store = SoftStore().trust();
    revocation why;
    // The judge may be asked about several certificates; the lambda lets each judgement write to
    // the same `why`, from which codeOf then makes the text.
    const trust_answer answer = trust_judge(certificate, carried, time,
        [&](const trust_question &question) { return store->judge(question, &why); });
    return codeOf(answer, why, certificate);
}

// When the signature was there for certain; 0 without a trusted timestamp.
static int64_t provenTime(der_bytes timestamp, der_bytes signature, int64_t stated)
{
    timestamp_info stamp;
    // A timestamp counts only if it covers this very signature and its own authority's certificate
    // was good at the stamped time. Anything less gives 0, and the signature is then judged by its
    // stated time.
    const bool proven = timestamp.size && timestamp_verify(timestamp, signature, &stamp, stated) == SES_VALID
        && statusOf(der_from(stamp.authority), stamp.carried, signing_time(stamp.time, stamp.time)) == SoftOk;
    return proven ? stamp.time : 0;
}

// Signers may state any time, and those with an expired key would.
static int signerStatus(
    const X509 *certificate, const certificate_list &carried, int64_t stated, int64_t proven)
{
    if (!x509_is_for_signing(certificate))
        return SoftMayNotSign;
    const std::string bytes = x509_write(certificate);
    // A proven time takes the place of the stated one altogether.
    const int status = statusOf(
        der_from(bytes), carried, proven ? signing_time(proven, proven) : signing_time(stated));
    // An unknown authority becomes a doubt here and not a refusal. The longer text for an expired
    // certificate explains a gap: one that ended in June, with May stated and July stamped, is
    // judged by July and so has expired, though the stated time looks fine.
    return status == SoftUnknownAuthority ? int(SoftUntrusted)
        : status == SoftCertificateExpired && trust_ended_between(der_from(bytes), stated, proven)
        ? softExplain(status, softErrorText(status) + "。" + trust_stamped_later)
        : status;
}

// An authority certifies many people; few of them may make seals, and those are listed.
static bool mayMakeSeals(const ses_seal &seal)
{
    const std::vector<std::string> makers = SoftStore().makers();
    // The whole certificate must match byte for byte; a renewed one for the same maker is another
    // entry.
    return std::find(makers.begin(), makers.end(), seal.maker.text()) != makers.end();
}

static bool isDoubt(int status)
{
    // Codes missing here count as refusals, so a new code for a doubt has to be added to this
    // list.
    return status == SoftUntrusted || status == SoftRevokedLater || status == SoftUnsureRevoked
        || status == eSeal::MakerRefused;
}

static int makerStatus(const ses_seal &seal, int64_t proven)
{
    const x509_ptr maker = x509_read(seal.maker);
    // The maker's certificate has to be valid on the day the seal was made, not today.
    if (!maker || !x509_valid_at(maker.get(), seal.made))
        return eSeal::MakerUnreadable;
    const int status = statusOf(seal.maker, {}, signing_time(seal.made, proven));
    // The order sets what is told first: revocation, then a forged seal, then an unlisted maker,
    // then the lesser doubts about revocation. The prefix of six characters is cut off so that the
    // maker's text can stand before the rest. For a listed maker of a genuine seal, an unknown
    // authority is no obstacle.
    return status == SoftCertificateRevoked ? softExplain(
               eSeal::MakerUnreadable, "制章者证书无效：" + softErrorText(status).mid(int(strlen("12052_"))))
        : !ses_is_genuine(seal) ? int(eSeal::Forged)
        : !mayMakeSeals(seal)   ? int(eSeal::MakerRefused)
        : status == SoftRevokedLater || status == SoftUnsureRevoked
        ? softExplain(status, softErrorText(status).replace("12053_", "12053_制章者的"))
        : int(SoftOk);
}

static int verifyWithSeal(const ses_signature &value, const ses_seal &seal, der_bytes digest)
{
    // An empty digest is refused outright and never compared.
    if (!digest.size || !(value.hash == digest))
        return SoftOtherData;
    // Comes before the signature check, so that an unfamiliar algorithm is not reported as a bad
    // seal.
    if (!ses_knows_method(*value.standard, value.method) || !ses_knows_method(*seal.standard, seal.method))
        return SoftUnsupported;
    if (!ses_is_genuine(value))
        return SoftBadSeal;
    if (!value.time)
        return SoftUnsupported;
    if (!ses_is_listed(seal, value.signer))
        return softExplain(SoftBadSeal, "签章者不在这枚印章的使用者名单中");
    const int64_t proven = provenTime(value.timestamp, value.signature, value.time);
    // The stated time has to lie within the seal's period, both ends included.
    if (value.time < seal.from || value.time > seal.to)
        return SoftOutsidePeriod;
    // With a seal good until 2030, a stated time in 2029 passes the line above, but a stamp of
    // 2031 is refused here.
    if (proven > seal.to)
        return softExplain(SoftOutsidePeriod, softErrorText(SoftOutsidePeriod) + "。" + trust_stamped_later);
    // A refusal counts for more than a doubt.
    const int maker = makerStatus(seal, proven);
    if (maker && !isDoubt(maker))
        return maker;
    const int signer = signerStatus(x509_read(value.signer).get(), {}, value.time, proven);
    if (signer && !isDoubt(signer))
        return signer;
    // Only success and doubts are left now. A time in the future goes first, then an unlisted
    // maker, then the signer's doubt, and the maker's other doubts last: with the maker revoked
    // later and the signer untrusted, the answer is SoftUntrusted.
    return ses_is_future(value.time)              ? int(SoftFutureTime)
        : maker == eSeal::MakerRefused || !signer ? maker
                                                  : signer;
}

static int verifyPlainly(const signed_message &message, der_bytes digest)
{
    const message_signer &signer = message.signers.front();
    const x509_ptr certificate = signed_message_certificate(message, signer);
    if (!certificate)
        return SoftBadSeal;
    // Tells three failures apart. If the message fits its own content, it is sound but belongs to
    // other data; if its methods are known or it denies the digest, it is bad; otherwise it cannot
    // be judged.
    if (!signed_message_fits(message, digest))
        return signed_message_fits(message, message.content) ? SoftOtherData
            : signed_message_is_known(message, signer) || signed_message_denies(message, digest)
            ? SoftBadSeal
            : SoftUnsupported;
    const int64_t stated = message_signing_time(signer);
    // Without a stated time the certificate is judged as of now, while the timestamp is still
    // checked against the missing time, 0.
    const int status = signerStatus(certificate.get(), signed_message_certificates(message),
        stated ? stated : QDateTime::currentSecsSinceEpoch(),
        provenTime(message_timestamp(signer), signer.signature, stated));
    return (!status || isDoubt(status)) && ses_is_future(stated) ? int(SoftFutureTime) : status;
}

int SoftSeal::verify(const QByteArray &digest, const QByteArray &signedValue, const QByteArray &seal)
{
    ses_signature value;
    ses_seal used;
    signed_message message;
    // Clears the explanation, so that one from an earlier call does not go with this answer.
    softExplain(SoftOk);
    // Both the value and the seal inside it must be readable. A seal given by the caller has to
    // equal the embedded one byte for byte.
    if (ses_read_signature(derOf(signedValue), &value) && ses_read_seal(value.seal, &used))
        return seal.isEmpty() || value.seal == derOf(seal) ? verifyWithSeal(value, used, derOf(digest))
                                                           : int(SoftBadSeal);
    // A caller who names a seal does not get a plain message accepted.
    if (!seal.isEmpty() || !signed_message_read(derOf(signedValue), &message))
        return SoftBadSignedValue;
    // Asked before the list of signers is cut to the first, since the answer concerns the message
    // as it came.
    const bool isClear = signed_message_is_clear(message);
    message.signers.resize(1);
    const int status = verifyPlainly(message, derOf(digest));
    // An unclear message can at best be unsupported, but a refusal found in it still stands.
    return !isClear && (!status || isDoubt(status)) ? int(SoftUnsupported) : status;
}

int SoftSeal::certStatus(const QByteArray &certDer, const QDateTime &time)
{
    der_element certificate;
    der_reader all(derOf(certDer));
    softExplain(SoftOk);
    // Exactly one element is allowed; bytes after the certificate make it unknown.
    if (!all.next(&certificate) || !all.at_end())
        return SoftUnknownAuthority;
    // An invalid time is not replaced by the present one.
    if (!time.isValid())
        return SoftCertificateExpired;
    revocation why;
    const trust_answer answer = SoftStore().trust()->judge(
        { certificate.whole, time.toSecsSinceEpoch() }, &why);
    return codeOf(answer, why, certificate.whole);
}

int SoftSeal::cancel(const QByteArray &signedValueOrCert)
{
    ses_signature value;
    PlainSignature plain;
    // Takes a value made with a seal, a plain message or, if it is neither, the bytes as the
    // certificate itself.
    const QByteArray signer = ses_read_signature(derOf(signedValueOrCert), &value)
        ? QByteArray::fromStdString(value.signer.text())
        : readPlainSignature(signedValueOrCert, &plain) ? plain.signer
                                                        : signedValueOrCert;
    const QByteArray only = chosen();
    const SoftStore store;
    for (const SoftSubject &subject : store.subjects()) {
        // After chooseNobody no subject fits, so the answer is SoftNotOwner. An empty signer is
        // kept from matching a subject without a certificate.
        if ((only.isEmpty() || subject.id == only) && !signer.isEmpty()
            && store.certificate(subject.id, "sign") == signer) {
            QByteArray id = subject.id;
            SubjectKeys keys;
            // Success means only that the owner's key is at hand; nothing is removed here.
            return needKeys(&id, &keys, true);
        }
    }
    return SoftNotOwner;
}
