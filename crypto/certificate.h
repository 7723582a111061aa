// Certificates, and signatures that were made with their keys. Plain C++, nothing raises.
#ifndef CRYPTO_CERTIFICATE_H
#define CRYPTO_CERTIFICATE_H

#include "crypto/algorithm.h"
#include "crypto/digest.h"

#include <functional>
#include <memory>
#include <openssl/x509.h>
#include <vector>

extern const char
    sm2_identity[]; // "1234567812345678": the signer's, which every national standard prescribes

struct x509_free {
    void operator()(X509 *certificate) const { X509_free(certificate); }
};
using x509_ptr = std::unique_ptr<X509, x509_free>;

// Null when it is none, or when bytes follow it. Others may hold the same object: change a copy.
x509_ptr x509_read(der_bytes certificate);
std::string x509_write(const X509 *certificate);
bool x509_valid_at(const X509 *certificate, int64_t seconds);
// Whether the authority issued the certificate, while it was valid and in a way that nobody can forge. This
// tells nothing about whether the authority is to be trusted.
bool x509_is_issued_by(der_bytes certificate, der_bytes authority);
using certificate_list = std::vector<std::string>; // DER
// Some authorities may certify the people of one company only, others web servers or clocks alone.
bool x509_may_certify(X509 *authority, X509 *certificate);
// Whether the certificate's key signed this other certificate, or revocation list.
bool x509_has_signed(const X509 *issuer, der_bytes signed_bytes);
bool x509_same_name(der_bytes name, der_bytes other); // of people or authorities, in DER
// People have a second certificate for ciphers, whose key others keep, too.
bool x509_is_for_signing(const X509 *certificate);
bool x509_is_for_timestamps(const X509 *certificate);
bool is_sm2_key(const EVP_PKEY *key);
bool x509_has_sm2_key(const X509 *certificate);
int public_key_bits(der_bytes key_info); // 0 for a key that cannot be read

// Whether the signature over the data was made with the certificate's key. The method is that of the digest,
// by OID or name. With an SM2 key it is SM3, under sm2_identity; such a signature is the DER of r and s, or
// their 64 bytes. Signatures of RSA keys have one of two forms; in the second one the mask may come from
// another digest.
enum rsa_form { RSA_PLAIN, RSA_PSS };
bool signature_verify(const X509 *certificate, const std::string &method, const byte_source &data,
    der_bytes signature, rsa_form form = RSA_PLAIN, const std::string &mask_method = "");
// Whether it can tell at all, for signatures of this key and digest.
bool signature_is_known(const X509 *certificate, const std::string &method);

#endif
