// What authorities say of the certificates that they have revoked (RFC 5280, 5). Plain C++, nothing raises.
#ifndef CRYPTO_REVOCATION_H
#define CRYPTO_REVOCATION_H

#include "crypto/certificate.h"

struct revocation {
    int64_t since = 0;       // 0: not revoked. With a stolen key, since the theft
    int reason = 0;          // as OpenSSL's CRL_REASON_...
    std::string certificate; // that was revoked: the signer's, or that of an authority above him
    bool is_proven = true;   // false: nobody here knows who has signed the list
    int64_t told = 0;        // when the list was made
};

// One without content is a list that cannot be read. It may have named anybody.
class revocation_list {
public:
    // Null when the bytes are none. One that was cut off may have named anybody.
    static std::shared_ptr<const revocation_list> read(std::string der);

    struct entry {
        int64_t since = 0;
        int reason = -1; // -1: not told
    };
    bool find(der_bytes serial, entry *found) const;
    bool is_signed_by(der_bytes authority) const;

    int64_t made = INT64_MAX; // so that no other list is newer
    bool is_delta = false;    // tells only what is new
    std::string scope;        // which certificates it speaks of, where an authority spreads them over several
    der_bytes issuer;         // its name

private:
    std::string bytes, digest;
    bool is_whole = false;
    std::vector<std::pair<der_bytes, der_bytes>> entries; // serial number and all, sorted
};
using revocation_lists = std::vector<std::shared_ptr<const revocation_list>>; // the newest one first

// By lists of the certificate's own authority, of any key that it has had. Whoever was revoked stays so, also
// when a later list drops him because he has expired; only what is on hold can come back. With `for_clock` it
// is about somebody who vouches for the time, or an authority above him.
revocation find_revocation(der_bytes certificate, const std::vector<der_bytes> &authorities,
    const revocation_lists &lists, bool for_clock);

#endif
