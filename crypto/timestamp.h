// Timestamps (RFC 3161, GM/T 0033) over signature values. Plain C++, nothing raises.
#ifndef CRYPTO_TIMESTAMP_H
#define CRYPTO_TIMESTAMP_H

#include "crypto/ses.h"

struct timestamp_info {
    int64_t time = 0;
    std::string authority; // its certificate; both are filled as far as the token can be read
};

// Whether the token is a timestamp of this signature value: SES_VALID, SES_MALFORMED, SES_BAD_TIMESTAMP or
// SES_UNREADABLE_TIMESTAMP. Who the authority is does not matter here.
int timestamp_verify(der_bytes token, der_bytes signature_value, timestamp_info *info);

#endif
