#include "seal/format/yCertificate.h"

#include "base/KWText.h"
#include "seal/format/ExtensionText.h"
#include "seal/format/yAsn.h"

static const char commonName[] = "2.5.4.3", country[] = "2.5.4.6", organization[] = "2.5.4.10",
                  unit[] = "2.5.4.11";
static const char sm2Curve[] = "1.2.156.10197.1.301";

yCertificate::yCertificate() = default;
yCertificate::~yCertificate() = default;

bool yCertificate::open(const QByteArray &der)
{
    *this = yCertificate();
    yAsn document;
    if (!document.open(der) || document.type() != AsnSequence)
        return false;
    const yAsnBlock *tbs = document.getChild(0, AsnSequence);
    if (!tbs || !parseTBSCertificate(*tbs)) {
        *this = yCertificate();
        return false;
    }
    return true;
}

yCertificate::Name yCertificate::readName(const yAsnBlock &sequence)
{
    Name name;
    for (int i = 0; i < sequence.getChildCount(); ++i) {
        const yAsnBlock *set = sequence.getChild(i, AsnSet);
        for (int k = 0; set && k < set->getChildCount(); ++k) {
            const yAsnBlock *pair = set->getChild(k, AsnSequence);
            const yAsnBlock *oid = pair ? pair->getChild(0, AsnOid) : nullptr;
            const yAsnBlock *value = oid ? pair->getChild(1) : nullptr;
            if (value) // whatever its tag says, it may be GBK
                name.push_back({ oid->toString(),
                    textFromUtf8OrGbk(QByteArray::fromStdString(value->toString())).toStdString() });
        }
    }
    return name;
}

// Only times with seconds, in UTC.
static QDateTime readTime(const yAsnBlock *time)
{
    const std::string text = time ? time->toString() : std::string();
    const size_t length = time && time->type() == AsnUtcTime ? 13 : 15;
    const bool valid = time && (time->type() == AsnUtcTime || time->type() == AsnGeneralizedTime)
        && text.size() == length && text.back() == 'Z';
    return valid ? asnTime(text, 50) : QDateTime();
}

bool yCertificate::parseTBSCertificate(const yAsnBlock &tbs)
{
    int i = 0;
    if (const yAsnBlock *version = tbs.getChild(0, AsnContext0)) {
        if (!version->getChild(0, AsnInteger))
            return false;
        m_version = version->getChild(0)->toInt();
        ++i;
    }
    const yAsnBlock *serial = tbs.getChild(i++, AsnInteger);
    const yAsnBlock *signature = tbs.getChild(i++, AsnSequence);
    const yAsnBlock *issuer = tbs.getChild(i++, AsnSequence);
    const yAsnBlock *validity = tbs.getChild(i++, AsnSequence);
    const yAsnBlock *subject = tbs.getChild(i++, AsnSequence);
    const yAsnBlock *keyInfo = tbs.getChild(i++, AsnSequence);
    if (!serial || !signature || !signature->getChild(0, AsnOid) || !issuer || !validity || !subject
        || !keyInfo)
        return false;
    m_serialNumber = serial->toByteArray().toHex().toStdString();
    m_signature = signature->getChild(0)->toString();
    m_issuer = readName(*issuer);
    m_subject = readName(*subject);
    m_notBefore = readTime(validity->getChild(0));
    m_notAfter = readTime(validity->getChild(1));

    const yAsnBlock *algorithm = keyInfo->getChild(0, AsnSequence);
    const yAsnBlock *key = keyInfo->getChild(1, AsnBitString);
    if (!m_notBefore.isValid() || !m_notAfter.isValid() || !algorithm || !algorithm->getChild(0, AsnOid)
        || !key)
        return false;
    m_keyAlgorithm = algorithm->getChild(0)->toString();
    if (const yAsnBlock *parameters = algorithm->getChild(1, AsnOid))
        m_keyParameters = parameters->toString();
    m_publicKey = key->toByteArray();

    const int extensionsTag = AsnContext0 + 3;
    for (; i < tbs.getChildCount(); ++i) { // unique identifiers may stand before the extensions
        const yAsnBlock *wrapper = tbs.getChild(i, extensionsTag);
        const yAsnBlock *extensions = wrapper ? wrapper->getChild(0, AsnSequence) : nullptr;
        for (int k = 0; extensions && k < extensions->getChildCount(); ++k)
            readExtension(*extensions->getChild(k));
    }
    return true;
}

void yCertificate::readExtension(const yAsnBlock &extension)
{
    const yAsnBlock *oid = extension.getChild(0, AsnOid);
    const yAsnBlock *value = extension.getChild(extension.getChildCount() - 1, AsnOctetString);
    if (!oid || !value)
        return;
    const std::string name = oid->toString();
    std::string text;
    if (formatExtension(name, value->toByteArray(), &text))
        m_texts.emplace_back(name, text);
    else if (name == "1.3.6.1.4.1.18760.1.14")
        m_others.emplace_back("用户证书服务号", lastText(value->toByteArray()));
    else
        m_others.emplace_back(name, value->toByteArray().toHex().toStdString());
}

// ---- answers ----

std::string yCertificate::valueOf(const Name &name, const char *oid)
{
    std::string value; // the last of several
    for (const Attribute &attribute : name) {
        if (attribute.oid == oid)
            value = attribute.value;
    }
    return value;
}

std::string yCertificate::textOf(const Name &name)
{
    std::string text;
    for (const Attribute &attribute : name)
        text += (text.empty() ? "" : "\n") + attributeName(attribute.oid) + "=" + attribute.value;
    return text;
}

std::string yCertificate::extensionText(const std::string &oid) const
{
    std::string text;
    for (const auto &extension : m_texts) {
        if (extension.first == oid)
            text = extension.second;
    }
    return text;
}

std::string yCertificate::getVersion() const { return m_version == 0 ? "1" : m_version == 1 ? "2" : "3"; }
std::string yCertificate::getSerialNumber() const { return m_serialNumber; }
std::string yCertificate::getSignatureAlgorithm() const { return oidName(m_signature); }

std::string yCertificate::getSignatureHashAlgorithm() const
{
    const std::string name = getSignatureAlgorithm();
    for (const char *hash : { "sha256", "sha384", "sha512", "sha1" }) {
        if (name.find(hash) != std::string::npos)
            return hash;
    }
    return name.find("SM2") != std::string::npos || name.find("SM3") != std::string::npos ? "SM3" : "";
}

std::string yCertificate::getIssuerC() const { return valueOf(m_issuer, country); }
std::string yCertificate::getIssuerO() const { return valueOf(m_issuer, organization); }
std::string yCertificate::getIssuerOU() const { return valueOf(m_issuer, unit); }
std::string yCertificate::getIssuerCN() const { return valueOf(m_issuer, commonName); }
std::string yCertificate::getIssuerText() const { return textOf(m_issuer); }
std::string yCertificate::getSubjectC() const { return valueOf(m_subject, country); }
std::string yCertificate::getSubjectO() const { return valueOf(m_subject, organization); }
std::string yCertificate::getSubjectOU() const { return valueOf(m_subject, unit); }
std::string yCertificate::getSubjectCN() const { return valueOf(m_subject, commonName); }
std::string yCertificate::getSubjectText() const { return textOf(m_subject); }

std::string yCertificate::getSubjectE() const
{
    const std::string value = valueOf(m_subject, "1.2.840.113549.1.9.1");
    return value.empty() ? valueOf(m_subject, "1.2.840.16013.1.9.1") : value;
}

QDateTime yCertificate::getNotBefore() const { return m_notBefore; }
QDateTime yCertificate::getNotAfter() const { return m_notAfter; }

std::string yCertificate::getPublicKeyAlgorithm() const
{
    return m_keyAlgorithm.empty() ? "" : attributeName(m_keyAlgorithm);
}

std::string yCertificate::getPublicKeyParameters() const
{
    return m_keyParameters.empty() ? "" : attributeName(m_keyParameters);
}

QByteArray yCertificate::getPublicKey() const { return m_publicKey; }

QByteArray yCertificate::getSm2Key() const
{
    const bool sm2 = m_keyParameters == sm2Curve && m_publicKey.size() == 65 && m_publicKey[0] == '\4';
    return sm2 ? m_publicKey.mid(1) : QByteArray();
}

std::string yCertificate::getSubjectKeyId() const { return extensionText("2.5.29.14"); }
std::string yCertificate::getAuthorityKeyId() const { return extensionText("2.5.29.35"); }
std::string yCertificate::getKeyUsage() const { return extensionText("2.5.29.15"); }
std::string yCertificate::getBasicConstraints() const { return extensionText("2.5.29.19"); }
std::string yCertificate::getCertificatePolicies() const { return extensionText("2.5.29.32"); }
std::string yCertificate::getCrlDistributionPoints() const { return extensionText("2.5.29.31"); }
std::string yCertificate::getAuthorityInfoAccess() const { return extensionText("1.3.6.1.5.5.7.1.1"); }
std::string yCertificate::getSubjectAltName() const { return extensionText("2.5.29.17"); }
std::string yCertificate::getExtendedKeyUsage() const { return extensionText("2.5.29.37"); }
std::string yCertificate::getNetscapeCertType() const { return extensionText("2.16.840.1.113730.1.1"); }

int yCertificate::getExtensionCount() const { return int(m_others.size()); }

std::string yCertificate::getExtensionName(int index) const
{
    return index >= 0 && index < getExtensionCount() ? m_others[size_t(index)].first : "";
}

std::string yCertificate::getExtensionValue(int index) const
{
    return index >= 0 && index < getExtensionCount() ? m_others[size_t(index)].second : "";
}
