// Digests, signed values, and their checks.
#include <functional>
#include <memory>

#include "crypto/certificate.h"
#include "crypto/digest.h"
#include "platform/oes/Exports.h"
#include "platform/softseal/Keys.h"
#include "platform/softseal/SignedValue.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/eSignature.h"

// ---- digests ----

int OES_GetDigestMethod(OES_OUT(method)) { return GIVE(method, sm3_oid); }
int OESV4_GetDigestMethod(void *, OES_OUT(method)) { return GIVE(method, sm3_oid); }
int OES_GetSignMethod(OES_OUT(method)) { return GIVE(method, sm2_with_sm3); }

// By the clock of who makes seals: time() may still be in the second before, when a seal that was just made
// isn't valid yet.
int OES_GetSignDateTime(OES_OUT(date_time))
{
    const int64_t now = QDateTime::currentDateTime().toSecsSinceEpoch();
    return GIVE(date_time, QByteArray::fromStdString(der_time_text(now)));
}

int OES_Digest(OES_IN(data), OES_IN(method), OES_OUT(digest))
{
    // Null for a method that isn't known, so a wrong name fails here before any data is looked at.
    const EVP_MD *kind = digest_method(TAKE(method).toStdString());
    if (!kind)
        return SoftUnsupported;
    // Zeros of the right size are enough for give() to report the length, 32 for SM3, without
    // reading the data.
    if (!digest) // the data may be large: digest it once
        return GIVE(digest, QByteArray(EVP_MD_get_size(kind), '\0'));
    // Null data or a negative length counts as empty input, and the digest of nothing is a valid
    // result.
    const der_bytes bytes = { data, data ? size_t(qMax(0, data_len)) : 0 };
    return GIVE(digest, QByteArray::fromStdString(digest_of(TAKE(method).toStdString(), bytes)));
}

int OESV4_Digest(void *, OES_IN(data), OES_IN(method), OES_OUT(digest))
{
    return OES_Digest(data, data_len, method, method_len, digest, digest_len);
}

// Starts a digest in steps. The context belongs to the caller as an opaque handle until
// OESV4_Digest_Final frees it, so each digest begun has to be brought to a successful end.
int OESV4_Digest_Init(void *, OES_IN(method), void **hash)
{
    const EVP_MD *kind = digest_method(TAKE(method).toStdString());
    // An unknown method is reported before a missing place for the handle.
    if (!kind || !hash)
        return kind ? SoftBadArgument : SoftUnsupported;
    EVP_MD_CTX *context = EVP_MD_CTX_new();
    EVP_DigestInit_ex(context, kind, nullptr);
    *hash = context;
    return SoftOk;
}

int OESV4_Digest_Update(void *, void *hash, OES_IN(data))
{
    // Null data passes only with length 0. The sign is checked before the cast, because -1 as
    // size_t would be an enormous length.
    const bool done = hash && (data || !data_len) && data_len >= 0
        && EVP_DigestUpdate(static_cast<EVP_MD_CTX *>(hash), data, size_t(data_len)) == 1;
    return done ? SoftOk : SoftBadArgument;
}

int OESV4_Digest_Final(void *, void *hash, OES_OUT(digest))
{
    auto *context = static_cast<EVP_MD_CTX *>(hash);
    if (!context || !digest_len)
        return SoftBadArgument;
    const int size = EVP_MD_CTX_get_size(context);
    if (!digest) {
        *digest_len = size;
        // The context is left as it was, so the caller can get a buffer and call again with the
        // same handle.
        return SoftOk;
    }
    // Checked before finishing, since a context can be finished only once; after this refusal a
    // larger buffer still gets the digest.
    if (*digest_len < size)
        return SoftBufferTooSmall;
    EVP_DigestFinal_ex(context, digest, nullptr);
    // The handle is dead from here on: neither Update nor Final may be given it again.
    EVP_MD_CTX_free(context);
    *digest_len = size;
    return SoftOk;
}

// ---- signing ----

// A signature differs in length from run to run: the call that asks for the length makes it, and it is kept
// for this thread's second call.
static int signInTwoCalls(
    const QList<QByteArray> &request, void *out, int *length, const std::function<int(QByteArray *)> &sign)
{
    // The request that the kept signature answers. Both are per thread, so threads that sign at
    // the same time can't pick up each other's result, and the two calls have to come from the
    // same thread.
    static thread_local QList<QByteArray> keptRequest;
    static thread_local QByteArray kept;
    if (!length)
        return SoftBadArgument;
    // Signs anew when only the length is asked for, when nothing is kept, or when the request is
    // another one. A caller who brings a large enough buffer at once is thus served in one call.
    // OES_Sign keeps four parts and OESV4_RawSign two, so neither takes the other's signature.
    if (!out || kept.isEmpty() || request != keptRequest) {
        kept.clear();
        const int code = sign(&kept);
        if (code != SoftOk) {
            kept.clear();
            return code;
        }
        // Noted only after success, so that a failed attempt can't be matched by the next call.
        keptRequest = request;
    }
    const int code = give(kept, out, length);
    // Handed out once. If the length call made 300 bytes, the second call copies those same 300
    // and forgets them, and a third signs again. After SoftBufferTooSmall the signature stays for
    // another try.
    if (out && code == SoftOk) {
        kept.clear();
        keptRequest.clear();
    }
    return code;
}

static QDateTime readTime(const QByteArray &text)
{
    QDateTime time = QDateTime::fromString(QString::fromLatin1(text), QStringLiteral("yyyyMMddhhmmss'Z'"));
    // The Z is matched as a plain letter, so the parsed time counts as local. This relabels it as
    // UTC without moving the clock: 030405Z stays 03:04:05. Text of another form, or none, gives
    // an invalid time.
    time.setTimeSpec(Qt::UTC);
    return time;
}

int OES_Sign(OES_IN(seal_id), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(date_time),
    OES_OUT(signed_value))
{
    const QList<QByteArray> request{ TAKE(seal_id), TAKE(property), TAKE(digest), TAKE(date_time) };
    (void)method, (void)method_len; // the key decides
    // The parts go to the key in the order they have in the request: seal id, property, digest,
    // time. The lambda may refer to the request because it runs before this function returns.
    return signInTwoCalls(request, signed_value, signed_value_len, [&request](QByteArray *value) {
        return core().sign(request[0], request[1], request[2], readTime(request[3]), value);
    });
}

int OESV4_Sign(void *, OES_IN(seal_id), OES_IN(property), OES_IN(digest), OES_OUT(signed_value))
{
    // Without a method or a time; readTime then has no text to parse and passes on an invalid
    // time.
    return OES_Sign(seal_id, seal_id_len, property, property_len, digest, digest_len, nullptr, 0, nullptr, 0,
        signed_value, signed_value_len);
}

int OESV4_RawSign(void *, OES_IN(cert_id), OES_IN(property), OES_IN(digest), OES_OUT(signed_value))
{
    // The property isn't signed and so isn't part of the request: a change of it between the two
    // calls still yields the kept signature.
    const QList<QByteArray> request{ TAKE(cert_id), TAKE(digest) };
    (void)property, (void)property_len;
    return signInTwoCalls(request, signed_value, signed_value_len,
        [&request](QByteArray *value) { return core().rawSign(request[0], request[1], value); });
}

// ---- checks ----

int OES_Verify(OES_IN(seal), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(date_time),
    OES_IN(signed_value), int)
{
    (void)property, (void)property_len, (void)method, (void)method_len, (void)date_time, (void)date_time_len;
    // Only the digest, the signed value and the seal are compared; the property, method and time
    // that a caller passes have no effect on the result.
    return core().verify(TAKE(digest), TAKE(signed_value), TAKE(seal));
}

int OESV4_Verify(void *, OES_IN(digest), OES_IN(signed_value), int)
{
    return core().verify(TAKE(digest), TAKE(signed_value));
}

int OES_CancelSeal(OES_IN(signed_value)) { return core().cancel(TAKE(signed_value)); }
int OESV4_CancelSeal(void *, OES_IN(signed_value)) { return core().cancel(TAKE(signed_value)); }

int OES_CheckCertStatus(const char *cert_b64, const char *date_time)
{
    // A missing or empty date asks for the status at this moment.
    const bool now = !date_time || !*date_time;
    return core().certStatus(QByteArray::fromBase64(cert_b64),
        now ? QDateTime::currentDateTime() : timeFromText(QString::fromLatin1(date_time)));
}

// ---- what stands in a signed value ----

static QByteArray bytes(const std::string &data) { return QByteArray::fromStdString(data); }

int OES_GetSignInfo(OES_IN(signed_value), OES_OUT(version), OES_OUT(date_time), OES_OUT(digest),
    OES_OUT(property), OES_OUT(signer_cert), OES_OUT(signature))
{
    const std::unique_ptr<eSignature> value(ESealGM::createSignatureByData(TAKE(signed_value)));
    if (!value)
        return SoftBadSignedValue;
    // As with seals, every field is handed out before the codes are weighed, so a caller can
    // collect all the lengths in one call with null buffers.
    return firstOf({ GIVE(version, QByteArray::number(value->getVersion())),
        GIVE(date_time, timeBytes(value->getTimeInfo())), GIVE(digest, value->getDataHash()),
        GIVE(property, bytes(value->getPropertyInfo())), GIVE(signer_cert, bytes(value->getCert())),
        GIVE(signature, bytes(value->getSignature())) });
}

int OESV4_GetRawSignInfo(void *, OES_IN(signed_value), OES_OUT(sign_version), OES_OUT(time_info),
    OES_OUT(data_hash), OES_OUT(property_info), OES_OUT(cert_list), OES_OUT(sign_method), OES_OUT(signature))
{
    PlainSignature plain;
    // The plain form is tried first. It has no version or property of its own, so the version is
    // given as 1 and the property as empty.
    if (readPlainSignature(TAKE(signed_value), &plain))
        return firstOf({ GIVE(sign_version, "1"), GIVE(time_info, timeBytes(plain.time)),
            GIVE(data_hash, plain.digest), GIVE(property_info, {}), GIVE(cert_list, plain.signer),
            GIVE(sign_method, sm2_with_sm3), GIVE(signature, plain.signature) });
    // Parsed here for the sake of the algorithm, which OES_GetSignInfo doesn't hand out; that
    // function parses the same bytes again for the rest.
    const std::unique_ptr<eSignature> value(ESealGM::createSignatureByData(TAKE(signed_value)));
    if (!value)
        return SoftBadSignedValue;
    return firstOf({ OES_GetSignInfo(signed_value, signed_value_len, sign_version, sign_version_len,
                         time_info, time_info_len, data_hash, data_hash_len, property_info, property_info_len,
                         cert_list, cert_list_len, signature, signature_len),
        GIVE(sign_method, bytes(value->getSignatureAlgorithm())) });
}

int OESV4_GetSignInfo(void *, OES_IN(signed_value), OES_OUT(sign_version), OES_OUT(seal_id),
    OES_OUT(seal_version), OES_OUT(vender_id), OES_OUT(seal_type), OES_OUT(seal_name), OES_OUT(cert_info),
    OES_OUT(valid_start), OES_OUT(valid_end), OES_OUT(signed_date), OES_OUT(signer_name),
    OES_OUT(seal_sign_method), OES_OUT(seal_signature), OES_OUT(time_info), OES_OUT(data_hash),
    OES_OUT(property_info), OES_OUT(cert), OES_OUT(sign_method), OES_OUT(signature))
{
    const std::unique_ptr<eSignature> value(ESealGM::createSignatureByData(TAKE(signed_value)));
    // Points into value, which has to live until the return. Null stands both for data that can't
    // be read and for a signature that carries no seal, and both get the same code.
    const eSeal *seal = value ? value->getESeal() : nullptr;
    if (!seal)
        return SoftBadSignedValue;
    const std::string &data = seal->getData();
    // Three sources fill the fields: the seal's own signature directly, the seal's details through
    // OES_GetSealInfo, and those of the signed value through OESV4_GetRawSignInfo. The names are
    // close: cert_info and signature details of the seal come from the second, cert and
    // sign_method from the third.
    return firstOf({ GIVE(seal_signature, bytes(seal->getSignature())),
        OES_GetSealInfo(reinterpret_cast<const unsigned char *>(data.data()), int(data.size()), seal_id,
            seal_id_len, seal_version, seal_version_len, vender_id, vender_id_len, seal_type, seal_type_len,
            seal_name, seal_name_len, cert_info, cert_info_len, valid_start, valid_start_len, valid_end,
            valid_end_len, signed_date, signed_date_len, signer_name, signer_name_len, seal_sign_method,
            seal_sign_method_len),
        OESV4_GetRawSignInfo(nullptr, signed_value, signed_value_len, sign_version, sign_version_len,
            time_info, time_info_len, data_hash, data_hash_len, property_info, property_info_len, cert,
            cert_len, sign_method, sign_method_len, signature, signature_len) });
}

static QByteArray sealOf(const QByteArray &signedValue)
{
    const std::unique_ptr<eSignature> value(ESealGM::createSignatureByData(signedValue));
    // Copied out, because the seal goes away with value at the return. Empty means unreadable or
    // without a seal, which the two callers report as SoftBadSignedValue.
    return value && value->getESeal() ? bytes(value->getESeal()->getData()) : QByteArray();
}

int OES_GetSignImage(OES_IN(signed_value), int render, OES_OUT(picture), int *width_mm, int *height_mm)
{
    // Held in a local so that the bytes stay in place while OES_GetSealImage reads them through a
    // pointer.
    const QByteArray seal = sealOf(TAKE(signed_value));
    return seal.isEmpty()
        ? int(SoftBadSignedValue)
        : OES_GetSealImage(bytesOf(seal), seal.size(), render, picture, picture_len, width_mm, height_mm);
}

int OESV4_GetSignImage(void *, OES_IN(signed_value), const unsigned char *, int, OES_OUT(picture),
    OES_OUT(type), int *width_mm, int *height_mm)
{
    const QByteArray seal = sealOf(TAKE(signed_value));
    // Same path as above, but the type of the picture is handed out as well.
    return seal.isEmpty() ? int(SoftBadSignedValue)
                          : OESV4_GetSealImage(nullptr, bytesOf(seal), seal.size(), nullptr, 0, picture,
                              picture_len, type, type_len, width_mm, height_mm);
}
