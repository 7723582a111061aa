#include "seal/format/eSignature.h"

#include "crypto/ses.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"

eSignature::eSignature() = default;
eSignature::~eSignature() = default;

bool eSignature::load(const QByteArray &der)
{
    ses_signature value;
    m_data = der.toStdString();
    if (!ses_read_signature(der_from(m_data), &value))
        return false;
    m_version = value.version;
    m_seal.reset(ESealGM::createSealByData(QByteArray::fromStdString(value.seal.text())));
    m_time = QDateTime::fromSecsSinceEpoch(value.time);
    m_dataHash = QByteArray::fromStdString(value.hash.text());
    m_propertyInfo = value.property.text();
    m_cert = value.signer.text();
    m_signatureAlgorithm = der_oid_text(value.method);
    m_signature = value.signature.text();
    return true;
}

bool eSignature::verify()
{
    ses_signature value;
    return m_seal && ses_read_signature(der_from(m_data), &value) && ses_is_genuine(value);
}
