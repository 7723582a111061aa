// The algorithms that documents, certificates and seals name, a row for each. Plain C++, nothing raises.
#ifndef CRYPTO_ALGORITHM_H
#define CRYPTO_ALGORITHM_H

#include <string>
#include <vector>

extern const char sm3_oid[];      // "1.2.156.10197.1.401"
extern const char sm2_oid[];      // "1.2.156.10197.1.301", the curve of the keys
extern const char sm2_with_sm3[]; // "1.2.156.10197.1.501"

enum seal_use {
    NOT_IN_SEALS,
    IN_SEALS,
    IN_RSA_SEALS, // which few standards know
};

struct algorithm {
    const char *oid;
    const char *shown;    // what users read; null: the OID
    const char *names[2]; // by which some documents name it
    const char *key;      // OpenSSL's name of the keys that sign with it; null for a digest
    const char *digest;   // OpenSSL's name of its digest; null: it does not tell one
    seal_use use = NOT_IN_SEALS;
};

const std::vector<algorithm> &algorithms();
const algorithm *algorithm_find(const std::string &name); // by OID or name, letter case ignored; or null

#endif
