/*
 * Reads a timestamp token, a signed message whose content states a digest and a time, and checks
 * it against the value that it should cover. The token is located first, then its content is
 * parsed; only then come digest, time, signature and certificate, in this order, and the first
 * that fails decides the answer. Reading the time alone checks none of these.
 */
#include "crypto/timestamp.h"

#include "crypto/digest.h"
#include "crypto/signed_data.h"

#include <openssl/x509v3.h>

static const size_t prefixLimit = 64;

// The imprint points into the bytes of the message it was read from, which has to live as long.
struct Stamp {
    std::string method;
    der_bytes imprint;
    int64_t time;
};

static bool readStamp(der_bytes content, Stamp *stamp)
{
    der_element whole, version, policy, imprint, method, oid, digest, serial, time;
    if (!der_reader(content).next(DER_SEQUENCE, &whole))
        return false;
    der_reader fields(whole.content);
    // The fields are read by position up to the time; what follows it is left alone.
    if (!fields.next(DER_INTEGER, &version) || !fields.next(DER_OID, &policy)
        || !fields.next(DER_SEQUENCE, &imprint) || !fields.next(DER_INTEGER, &serial) || !fields.next(&time)
        || !der_get_time(time, &stamp->time))
        return false;
    der_reader parts(imprint.content);
    if (!parts.next(DER_SEQUENCE, &method) || !der_reader(method.content).next(DER_OID, &oid)
        || !parts.next(DER_OCTET_STRING, &digest))
        return false;
    stamp->method = der_oid_text(oid.content);
    stamp->imprint = digest.content;
    return true;
}

// Some providers put a status or a few other bytes before the token.
static bool readToken(der_bytes token, signed_message *message)
{
    bool found = false;
    // The first offset that yields a message wins; an empty token has none to try.
    for (size_t skip = 0; !found && skip < prefixLimit && skip < token.size; ++skip)
        found = signed_message_read({ token.data + skip, token.size - skip }, message);
    return found;
}

bool timestamp_read_time(der_bytes token, int64_t *seconds)
{
    signed_message message;
    Stamp stamp;
    if (!readToken(token, &message) || !readStamp(message.content, &stamp))
        return false;
    *seconds = stamp.time;
    return true;
}

int timestamp_verify(der_bytes token, const byte_source &stamped, timestamp_info *info, int64_t signed_at)
{
    signed_message message;
    if (!readToken(token, &message))
        return SES_MALFORMED;
    const message_signer &signer = message.signers.front();
    const x509_ptr authority = signed_message_certificate(message, signer);
    // Filled before the content is read, so the caller can name the authority even of an
    // unreadable stamp.
    info->authority = x509_write(authority.get());
    info->carried = signed_message_certificates(message);
    if (info->authority.empty() && !message.certificates.empty())
        info->authority = message.certificates.front().text();
    Stamp stamp;
    if (!readStamp(message.content, &stamp))
        return SES_UNREADABLE_TIMESTAMP;
    info->time = stamp.time;
    info->weak_digest = digest_is_weak(stamp.method) || digest_is_weak(signer.digest_method);
    const std::string digest = digest_of(stamp.method, stamped);
    if (digest.empty())
        return SES_UNSUPPORTED;
    // The stamp may lie before the stated signing time by as much as ses_clocks_differ, and no
    // more.
    if (!(stamp.imprint == der_from(digest)) || stamp.time + ses_clocks_differ < signed_at)
        return SES_BAD_TIMESTAMP;
    if (!signed_message_verify(message, signer, source_of(message.content))) {
        // Many tokens come without the authority's certificate: that alone makes nothing false.
        const bool known = authority && signed_message_is_known(message, signer);
        const std::string content = digest_of(signer.digest_method, message.content);
        return known || signed_message_denies(message, der_from(content)) ? SES_BAD_TIMESTAMP
                                                                          : SES_UNSUPPORTED;
    }
    // The moment of the stamp counts, not the present: a certificate that has expired since still
    // serves.
    return x509_is_for_timestamps(authority.get()) && x509_valid_at(authority.get(), stamp.time)
        ? SES_VALID
        : SES_UNTRUSTED;
}
