#include "seal/format/eSignature.h"

#include "seal/format/ESealGM.h"
#include "seal/format/Sm2Check.h"
#include "seal/format/eSeal.h"
#include "seal/format/yAsn.h"
#include "seal/format/yCertificate.h"

eSignature::eSignature() = default;
eSignature::~eSignature() = default;

static std::string textAt(const yAsnBlock &parent, int index, int tag)
{
    const yAsnBlock *child = parent.getChild(index, tag);
    return child ? child->toString() : std::string();
}

static bool isRsa(const std::string &algorithm)
{
    return algorithm == "1.2.840.113549.1.1.5" || algorithm == "1.2.840.16013.1.1.5";
}

bool eSignature::load(const QByteArray &der)
{
    yAsn document;
    const bool whole = document.open(der) && document.type() == AsnSequence && document.isWhole(der);
    const yAsnBlock *toSign = whole ? document.getChild(0, AsnSequence) : nullptr;
    const yAsnBlock *version = toSign ? toSign->getChild(0, AsnInteger) : nullptr;
    m_version = version ? version->toInt() : 0;
    if (m_version != 1 && m_version != 2 && m_version != 4)
        return false;
    m_data = der.toStdString();
    m_toSign = toSign->build();
    if (const yAsnBlock *seal = toSign->getChild(1, AsnSequence))
        m_seal.reset(ESealGM::createSealByData(seal->build()));
    if (const yAsnBlock *time = toSign->getChild(2))
        m_time = time->toDateTime();
    if (const yAsnBlock *hash = toSign->getChild(3, AsnBitString))
        m_dataHash = hash->toByteArray();
    m_propertyInfo = textAt(*toSign, 4, AsnIa5String);

    // The older versions sign the certificate and the algorithm, too.
    const bool inner = m_version != 4;
    const yAsnBlock &signer = inner ? *toSign : document;
    const int first = inner ? 5 : 1;
    m_cert = textAt(signer, first, AsnOctetString);
    m_signatureAlgorithm = textAt(signer, first + 1, AsnOid);
    if (const yAsnBlock *signature = document.getChild(inner ? 1 : 3, AsnBitString))
        m_signature = signature->toOctets().toStdString();
    m_type = !inner ? GbT38540 : isRsa(m_signatureAlgorithm) ? GmT0031WithRsa : GmT0031;
    return true;
}

bool eSignature::verify()
{
    const QByteArray cert = QByteArray::fromStdString(m_cert);
    const QByteArray signature = QByteArray::fromStdString(m_signature);
    yCertificate signer;
    if (!m_seal || !signer.open(cert) || (m_signatureAlgorithm != sm2WithSm3 && !isRsa(m_signatureAlgorithm)))
        return false;
    return m_type == GmT0031WithRsa ? rsaVerifies(cert, m_toSign, signature)
                                    : sm2Verifies(signer.getSm2Key(), m_toSign, signature);
}
