// OpenSSL takes the signer's identity of SM2 signatures only when told.
#ifndef PLATFORM_SOFTSEAL_IDENTITY_H
#define PLATFORM_SOFTSEAL_IDENTITY_H

#include <cstring>

#include <openssl/evp.h>

#include "crypto/certificate.h"

// To sign with, for EVP_DigestSignInit and X509_sign_ctx.
struct Sm2Context {
    explicit Sm2Context(EVP_PKEY *pair)
        : key(EVP_PKEY_CTX_new(pair, nullptr))
        , digest(EVP_MD_CTX_new())
    {
        if (key && digest && EVP_PKEY_CTX_set1_id(key, sm2_identity, strlen(sm2_identity)) > 0)
            EVP_MD_CTX_set_pkey_ctx(digest, key);
    }
    ~Sm2Context()
    {
        EVP_MD_CTX_free(digest);
        EVP_PKEY_CTX_free(key);
    }
    Sm2Context(const Sm2Context &) = delete;
    Sm2Context &operator=(const Sm2Context &) = delete;

    EVP_PKEY_CTX *const key;
    EVP_MD_CTX *const digest;
};

#endif
