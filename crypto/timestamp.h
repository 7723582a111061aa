// Timestamps (RFC 3161, GM/T 0033) over signature values. Plain C++, nothing raises.
#ifndef CRYPTO_TIMESTAMP_H
#define CRYPTO_TIMESTAMP_H

#include "crypto/certificate.h"
#include "crypto/ses.h"

struct timestamp_info {
    int64_t time = 0;
    std::string authority; // its certificate; both are filled as far as the token can be read
    certificate_list carried;
    bool weak_digest = false; // something else may have the same
};

// Whether the token is a timestamp of this signature value: SES_VALID, SES_MALFORMED, SES_BAD_TIMESTAMP, also
// when it is older than the signature, SES_UNREADABLE_TIMESTAMP, SES_UNSUPPORTED when it cannot be checked,
// as without the authority's certificate, or SES_UNTRUSTED for an authority whose certificate is not meant
// for timestamps or was not valid then. Who the authority is, the caller has to ask.
int timestamp_verify(
    der_bytes token, const byte_source &stamped, timestamp_info *info, int64_t signed_at = 0);
inline int timestamp_verify(
    der_bytes token, der_bytes signature_value, timestamp_info *info, int64_t signed_at = 0)
{
    return timestamp_verify(token, source_of(signature_value), info, signed_at);
}
// The time that a token states, whoever has made it. False when it is none.
bool timestamp_read_time(der_bytes token, int64_t *seconds);

#endif
