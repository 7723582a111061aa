/*
 * Picks a check by the SubFilter: a seal, a signed message, a timestamp or a bare RSA signature.
 * Each check first fills info with what it can read, then answers a code, so that even a bad
 * signature can be shown with its signer and time. A timestamp within a seal or message is judged
 * separately in timestamp_state and does not change that code. The data source may be called
 * several times, and must deliver the same bytes from the start each time.
 */
#include "crypto/pdf_value.h"

#include "crypto/digest.h"
#include "crypto/signed_data.h"

#include <algorithm>

static int verifySeal(der_bytes value, const byte_source &data, kw_pdf_value_info *info)
{
    ses_signature signature;
    if (!ses_read_signature(value, &signature))
        return SES_MALFORMED;
    info->signer = signature.signer.text();
    info->digest_method = sm3_oid;
    info->sm2 = true;
    info->time = signature.time;
    info->zoned = signature.zoned;
    info->weak_digest = ses_is_weak(signature);
    // The timestamp covers the signature's bytes, not the document. Without one, the state keeps
    // its default of 1.
    if (signature.timestamp.size)
        info->timestamp_state = timestamp_verify(
            signature.timestamp, signature.signature, &info->timestamp, signature.time);
    const std::string digest = digest_of(sm3_oid, data);
    return ses_verify(signature, der_from(digest));
}

static int verifyMessage(der_bytes value, const byte_source &data, bool signsDigest, kw_pdf_value_info *info)
{
    signed_message message;
    if (!signed_message_read(value, &message))
        return SES_MALFORMED;
    const message_signer &signer = message.signers.front();
    const x509_ptr certificate = signed_message_certificate(message, signer);
    info->signer = x509_write(certificate.get());
    info->carried = signed_message_certificates(message);
    info->digest_method = signer.digest_method;
    info->sm2 = x509_has_sm2_key(certificate.get());
    // With signsDigest the document is bound only through a SHA-1 digest, so it counts as weak
    // whatever digest the signer used.
    info->weak_digest = signsDigest || signed_message_is_weak(message, signer);
    info->time = message_signing_time(signer);
    const der_bytes token = message_timestamp(signer);
    if (token)
        info->timestamp_state = timestamp_verify(token, signer.signature, &info->timestamp, info->time);

    // Here the message's content is the document's SHA-1 digest, and the signature covers that
    // content. The size check matters: digest_of answers "" when the data cannot be read, which
    // would equal an empty content.
    if (signsDigest && !(message.content.size && message.content == der_from(digest_of("SHA1", data))))
        return SES_BAD_SIGNATURE;
    const byte_source signedData = signsDigest ? source_of(message.content) : data;
    const bool good = signed_message_verify(message, signer, signedData);
    // A failure is final only for a method that can be checked. With an unknown one, the digest
    // below may still show that the document differs.
    if (!good && signed_message_is_known(message, signer))
        return SES_BAD_SIGNATURE;
    if (!good || (message.content.size && !signsDigest)) { // but what it signs may be plain, or stand within
        const std::string digest = digest_of(signer.digest_method, signedData);
        // An empty digest means an unknown method or unreadable data, so there is nothing to
        // compare.
        if (!digest.empty() && signed_message_denies(message, der_from(digest)))
            return SES_BAD_SIGNATURE;
    }
    // The order decides which code is told: a signature that cannot be checked comes before a
    // certificate of the wrong kind, and that before a message that is not clear.
    return !good                                  ? SES_UNSUPPORTED
        : !x509_is_for_signing(certificate.get()) ? SES_UNTRUSTED
        : !signed_message_is_clear(message)       ? SES_UNSUPPORTED
                                                  : SES_VALID;
}

// Nobody signs by it: an authority says when the file was so.
static int verifyTimestamp(der_bytes value, const byte_source &data, kw_pdf_value_info *info)
{
    const int code = timestamp_verify(value, data, &info->timestamp);
    signed_message message;
    // Read once more just for the digest's name; if that fails, the code from above still stands.
    if (signed_message_read(value, &message))
        info->digest_method = message.signers.front().digest_method;
    info->is_timestamp = true;
    info->signer = info->timestamp.authority;
    info->carried = info->timestamp.carried;
    info->time = info->timestamp.time;
    info->weak_digest = info->timestamp.weak_digest;
    info->timestamp_state = code;
    return code;
}

// The bare signature of an RSA key, mostly as an OCTET STRING. The field does not tell the digest, and some
// programs write the bytes in reverse.
static int verifyBare(
    der_bytes value, const byte_source &data, der_bytes certificate, kw_pdf_value_info *info)
{
    const x509_ptr signer = x509_read(certificate);
    const EVP_PKEY *key = signer ? X509_get0_pubkey(signer.get()) : nullptr;
    if (!key)
        return SES_MALFORMED;
    if (!EVP_PKEY_is_a(key, "RSA"))
        return SES_UNUSABLE_KEY;
    info->signer = certificate.text();
    der_element wrapped;
    const auto length = size_t(EVP_PKEY_get_size(key));
    // An RSA signature is as long as the key's modulus. With 2048 bits that is 256 bytes, and 260
    // with the header 04 82 01 00, so only a longer value can be wrapped. If it is not, the cut
    // below removes the zeros at its end.
    if (value.size > length && der_reader(value).next(DER_OCTET_STRING, &wrapped))
        value = wrapped.content;
    std::string signature = der_bytes{ value.data, std::min(value.size, length) }.text();
    // First the bytes as they stand, then reversed, each with four digests: up to eight checks.
    // The digest that fits is the one reported.
    for (int round = 0; round < 2; ++round) {
        for (const char *method : { "SHA1", "SHA256", "SHA384", "SHA512" })
            if (signature_verify(signer.get(), method, data, der_from(signature))) {
                info->digest_method = method;
                info->weak_digest = digest_is_weak(method);
                return x509_is_for_signing(signer.get()) ? SES_VALID : SES_UNTRUSTED;
            }
        std::reverse(signature.begin(), signature.end());
    }
    return SES_BAD_SIGNATURE;
}

int kw_pdf_value_verify(const std::string &sub_filter, der_bytes contents, const byte_source &data,
    der_bytes certificate, kw_pdf_value_info *info)
{
    *info = kw_pdf_value_info();
    der_element seal;
    // Taking the first element alone cuts off the zeros that fill up contents.
    if (sub_filter == "GM.sm2seal" || sub_filter == "GM.sm2seal.detached" || sub_filter == "TG.Seal.Detached")
        return der_reader(contents).next(&seal) ? verifySeal(seal.whole, data, info) : int(SES_MALFORMED);
    if (sub_filter == "adbe.pkcs7.detached" || sub_filter == "ETSI.CAdES.detached"
        || sub_filter == "adbe.pkcs7.sha1")
        return verifyMessage(contents, data, sub_filter == "adbe.pkcs7.sha1", info);
    if (sub_filter == "ETSI.RFC3161")
        return verifyTimestamp(contents, data, info);
    if (sub_filter == "adbe.x509.rsa_sha1")
        return verifyBare(contents, data, certificate, info);
    // For an unknown SubFilter info keeps its defaults.
    return SES_UNSUPPORTED;
}
