// Digests by the names that documents give them. Plain C++, nothing raises.
#ifndef CRYPTO_DIGEST_H
#define CRYPTO_DIGEST_H

#include "crypto/der.h"

#include <functional>
#include <memory>
#include <openssl/evp.h>

// By OID or name, letter case ignored: SM3, MD5, SHA-1, SHA-256, SHA-384, SHA-512, SHA-3. Null for others.
const EVP_MD *digest_method(const std::string &name);

// By shorter digests, as MD5 and SHA-1, two different documents may have the same.
const size_t strong_digest_size = 32;
// Not so for unknown ones.
bool digest_is_weak(const std::string &method);

class message_digest {
public:
    explicit message_digest(const std::string &method);
    bool known() const { return usable; }
    void update(const void *data, size_t size);
    std::string finish(); // the digest, "" after a failure; once

private:
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context;
    bool usable = false;
};

std::string digest_of(const std::string &method, der_bytes data); // "" for an unknown method

// Hands data on piece by piece; false when it cannot be read.
using byte_sink = std::function<void(der_bytes)>;
using byte_source = std::function<bool(const byte_sink &)>;
byte_source source_of(der_bytes data);
std::string digest_of(const std::string &method, const byte_source &data);

#endif
