// Signed messages: PKCS#7, CMS and GB/T 35275, which share one structure. Plain C++, nothing raises.
#ifndef CRYPTO_SIGNED_DATA_H
#define CRYPTO_SIGNED_DATA_H

#include "crypto/certificate.h"

#include <memory>
#include <vector>

struct message_signer {
    der_bytes issuer, serial; // of its certificate; or the key identifier as serial, without issuer
    std::string digest_method, signature_method; // OIDs
    std::string mask_method;                     // of an RSA signature whose mask comes from another digest
    der_bytes attributes;                        // the whole [0] element; without data when there is none
    der_bytes signature;
    der_bytes unsigned_attributes; // the elements
};

struct signed_message {
    std::string content_type; // OID
    der_bytes content;        // without data when it lies elsewhere
    std::vector<der_bytes> certificates;
    std::vector<message_signer> signers;
    std::shared_ptr<const std::string> bytes; // that all else points into
};

// Reads BER, too. False when the bytes begin with no such structure.
bool signed_message_read(der_bytes bytes, signed_message *message);
// The signer's own; null also when several are named alike, as nobody can say then who signed.
x509_ptr signed_message_certificate(const signed_message &message, const message_signer &signer);
certificate_list signed_message_certificates(const signed_message &message); // all that came along
// Whether the signer signed this data.
bool signed_message_verify(
    const signed_message &message, const message_signer &signer, const byte_source &data);
// Whether that can be told here: not everybody knows each kind of key and digest.
bool signed_message_is_known(const signed_message &message, const message_signer &signer);
// A plain signature tells only the digest of what it signs: whether its one signer signed that. The message
// may hold the data, or the digest in its place, or neither.
bool signed_message_fits(const signed_message &message, der_bytes digest);
// Whether the message itself says that it signs something else; it need not say what it signs. This tells
// nothing about the signature.
bool signed_message_denies(const signed_message &message, der_bytes digest);
// Whether something else may have the same digest as what the signer signed.
bool signed_message_is_weak(const signed_message &message, const message_signer &signer);
// Whether one signer states one time, or none: programs may take any of several.
bool signed_message_is_clear(const signed_message &message);
// When the signer says that he signed; 0 when he does not. It is signed, too.
int64_t message_signing_time(const message_signer &signer);
der_bytes message_timestamp(const message_signer &signer); // without data when there is none

#endif
