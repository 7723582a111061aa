// Reads one X.509 certificate for display and for the checks of seals. It verifies nothing.
#ifndef SEAL_FORMAT_YCERTIFICATE_H
#define SEAL_FORMAT_YCERTIFICATE_H

#include <string>
#include <vector>

#include <QByteArray>
#include <QDateTime>

#include "base/KWExport.h"

struct certificate_attribute;

class KW_EXPORT yCertificate {
public:
    yCertificate();
    ~yCertificate();
    bool open(const QByteArray &der); // false: no certificate

    std::string getVersion() const;                // "1" to "3"
    std::string getSerialNumber() const;           // lower-case hexadecimal
    std::string getSignatureAlgorithm() const;     // "SM3WithSM2", "sha256RSA"
    std::string getSignatureHashAlgorithm() const; // "SM3", "sha256", "sha1"

    std::string getIssuerC() const;
    std::string getIssuerO() const;
    std::string getIssuerOU() const;
    std::string getIssuerCN() const;
    std::string getIssuerName() const; // CN, or what else there is
    std::string getIssuerText() const; // a line "CN=…" an attribute
    std::string getSubjectC() const;
    std::string getSubjectO() const;
    std::string getSubjectOU() const;
    std::string getSubjectCN() const;
    std::string getSubjectName() const; // never empty
    std::string getSubjectE() const;
    std::string getSubjectText() const;
    QDateTime getNotBefore() const; // local
    QDateTime getNotAfter() const;

    std::string getPublicKeyAlgorithm() const;  // "RSA", "ECC"
    std::string getPublicKeyParameters() const; // name of the curve, or empty
    QByteArray getPublicKey() const;            // of the BIT STRING, as it is
    int getPublicKeyBits() const;               // 0 for a key of an unknown kind
    QByteArray getSm2Key() const;               // X and Y, 64 bytes; empty for another key

    // Texts to be shown, of several lines; empty without the extension.
    std::string getSubjectKeyId() const; // lower-case hexadecimal
    std::string getAuthorityKeyId() const;
    std::string getKeyUsage() const;
    std::string getBasicConstraints() const;
    std::string getCertificatePolicies() const;
    std::string getCrlDistributionPoints() const;
    std::string getAuthorityInfoAccess() const;
    std::string getSubjectAltName() const;
    std::string getExtendedKeyUsage() const;
    std::string getNetscapeCertType() const;
    int getExtensionCount() const;                  // of the others
    std::string getExtensionName(int index) const;  // dotted
    std::string getExtensionValue(int index) const; // hexadecimal

    // Names of object identifiers. Without one: "OID." and the text; the text itself.
    static std::string attributeName(const std::string &oid);
    static std::string oidName(const std::string &oid);

private:
    struct Attribute {
        std::string oid, value;
    };
    using Name = std::vector<Attribute>;

    std::string extensionText(const std::string &oid) const;
    static Name readName(const std::vector<certificate_attribute> &attributes);
    static std::string valueOf(const Name &name, const char *oid);
    static std::string textOf(const Name &name);

    int m_version = 1;
    std::string m_serialNumber, m_signature, m_keyAlgorithm, m_keyParameters;
    Name m_issuer, m_subject;
    QDateTime m_notBefore, m_notAfter;
    QByteArray m_publicKey, m_keyInfo;
    std::vector<std::pair<std::string, std::string>> m_texts;  // OID and text of the extensions above
    std::vector<std::pair<std::string, std::string>> m_others; // name and value
};

#endif
