// Timestamps (RFC 3161, GM/T 0033) over signature values. Plain C++, nothing raises.
#ifndef CRYPTO_TIMESTAMP_H
#define CRYPTO_TIMESTAMP_H

#include "crypto/certificate.h"
#include "crypto/ses.h"

struct timestamp_info {
    int64_t time = 0;
    std::string authority; // its certificate; both are filled as far as the token can be read
    certificate_list carried;
};

// Whether the token is a timestamp of this signature value: SES_VALID, SES_MALFORMED, SES_BAD_TIMESTAMP, also
// when it is older than the signature, SES_UNREADABLE_TIMESTAMP, or SES_UNTRUSTED for an authority whose
// certificate is not meant for timestamps or was not valid then. Who the authority is, the caller has to ask.
int timestamp_verify(der_bytes token, der_bytes signature_value, timestamp_info *info, int64_t signed_at = 0);

#endif
