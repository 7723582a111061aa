// A seal's signed value.
#ifndef SEAL_FORMAT_ESIGNATURE_H
#define SEAL_FORMAT_ESIGNATURE_H

#include <memory>
#include <string>

#include <QByteArray>
#include <QDateTime>

#include "base/KWExport.h"

class eSeal;

// ESealGM makes one of a signed value's bytes.
class KW_EXPORT eSignature {
public:
    eSignature();
    virtual ~eSignature();
    eSignature(const eSignature &) = delete;
    eSignature &operator=(const eSignature &) = delete;

    virtual bool load(const QByteArray &der); // false: no such structure
    virtual bool verify();                    // the signature value alone

    int getVersion() const { return m_version; }
    eSeal *getESeal() const { return m_seal.get(); } // stays the signature's; null without one
    QDateTime getTimeInfo() const { return m_time; } // local
    QByteArray getDataHash() const { return m_dataHash; }
    const std::string &getData() const { return m_data; }
    const std::string &getPropertyInfo() const { return m_propertyInfo; }
    const std::string &getCert() const { return m_cert; } // the signer's
    const std::string &getSignatureAlgorithm() const { return m_signatureAlgorithm; }
    const std::string &getSignature() const { return m_signature; }

private:
    int m_version = 0;
    std::unique_ptr<eSeal> m_seal;
    QDateTime m_time;
    QByteArray m_dataHash;
    std::string m_data, m_propertyInfo, m_cert, m_signatureAlgorithm, m_signature;
};

#endif
