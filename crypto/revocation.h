// What authorities say of the certificates that they have revoked (RFC 5280, 5). Plain C++, nothing raises.
#ifndef CRYPTO_REVOCATION_H
#define CRYPTO_REVOCATION_H

#include "crypto/certificate.h"

struct revocation {
    int64_t since = 0;       // 0: not revoked. With a stolen key, since the theft
    int reason = 0;          // as OpenSSL's CRL_REASON_...
    std::string certificate; // that was revoked: the signer's, or that of an authority above him
};

class revocation_list {
public:
    // Null when the bytes are none.
    static std::shared_ptr<const revocation_list> read(std::string der);

    struct entry {
        int64_t since = 0;
        int reason = -1; // -1: not told
    };
    bool find(der_bytes serial, entry *found) const;
    bool is_signed_by(der_bytes authority) const;

    int64_t made = 0;
    bool is_delta = false; // tells only what is new
    std::string scope;     // which certificates it speaks of, where an authority spreads them over several
    der_bytes issuer;      // its name

private:
    std::string bytes, digest;
    std::vector<std::pair<der_bytes, der_bytes>> entries; // serial number and all, sorted
};
using revocation_lists = std::vector<std::shared_ptr<const revocation_list>>; // the newest one first

// By lists of the certificate's own authority: genuine ones, of any key that it has had. Whoever was revoked
// stays so, also when a later list drops him because he has expired; only what is on hold can come back.
revocation find_revocation(
    der_bytes certificate, const std::vector<der_bytes> &authorities, const revocation_lists &lists);

#endif
