// X.509 certificates: made for a store, and checked against the trusted authorities.
#ifndef PLATFORM_SOFTSEAL_CERTIFICATES_H
#define PLATFORM_SOFTSEAL_CERTIFICATES_H

#include "crypto/trust.h"
#include "platform/softseal/Keys.h"

struct CertificateRequest {
    QByteArray commonName, organization;
    const char *keyUsage; // as in OpenSSL's extension files
    bool authority = false;
};

struct Issuer {
    QByteArray certificate; // DER; empty: the certificate signs itself
    KeyPtr key;
};

// DER, valid for eleven years from yesterday.
KW_EXPORT QByteArray makeCertificate(
    const CertificateRequest &request, const KeyPtr &key, const Issuer &issuer);
KW_EXPORT QByteArray certificateToPem(const QByteArray &der);
QByteArray certificateFromPem(const QByteArray &pem); // or DER; empty when unreadable
// All that a file holds, whatever authorities hand out: one or many, in PEM or DER, or a PKCS#7 bundle, and
// lists of what they have revoked.
struct AuthorityFile {
    std::vector<std::string> certificates; // DER
    revocation_lists lists;
};
void readAuthorities(const QByteArray &file, AuthorityFile *all); // adds them
KeyPtr certificateKey(const QByteArray &der);                     // null when unreadable

#endif
