#include "seal/format/yCertificate.h"

#include <algorithm>

#include "crypto/certificate.h"
#include "crypto/certificate_fields.h"
#include "seal/format/ExtensionText.h"

static const char commonName[] = "2.5.4.3", country[] = "2.5.4.6", organization[] = "2.5.4.10",
                  unit[] = "2.5.4.11";

yCertificate::yCertificate() = default;
yCertificate::~yCertificate() = default;

yCertificate::Name yCertificate::readName(const std::vector<certificate_attribute> &attributes)
{
    Name name;
    for (const certificate_attribute &attribute : attributes)
        name.push_back({ attribute.oid, shownText(attribute.value) });
    return name;
}

bool yCertificate::open(const QByteArray &der)
{
    *this = yCertificate();
    certificate_fields fields;
    if (!certificate_read_fields(
            { reinterpret_cast<const unsigned char *>(der.constData()), size_t(der.size()) }, &fields))
        return false;
    m_version = fields.version;
    m_serialNumber = derHex(fields.serial);
    m_signature = fields.method;
    m_issuer = readName(fields.issuer);
    m_subject = readName(fields.subject);
    m_notBefore = QDateTime::fromSecsSinceEpoch(fields.from);
    m_notAfter = QDateTime::fromSecsSinceEpoch(fields.to);
    m_keyAlgorithm = fields.key_method;
    m_keyParameters = fields.key_parameters;
    m_publicKey = QByteArray::fromStdString(fields.key.text());
    m_keyInfo = QByteArray::fromStdString(fields.key_info.text());
    for (const certificate_extension &extension : fields.extensions) {
        std::string text;
        if (formatExtension(extension.oid, extension.value, &text))
            m_texts.emplace_back(extension.oid, text);
        else if (extension.oid == "1.3.6.1.4.1.18760.1.14")
            m_others.emplace_back("用户证书服务号", lastText(extension.value));
        else
            m_others.emplace_back(extension.oid, derHex(extension.value));
    }
    return true;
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

std::string yCertificate::getVersion() const { return std::to_string(std::min(m_version, 3)); }
std::string yCertificate::getSerialNumber() const { return m_serialNumber; }
std::string yCertificate::getSignatureAlgorithm() const { return oidName(m_signature); }

std::string yCertificate::getSignatureHashAlgorithm() const
{
    const algorithm *method = algorithm_find(m_signature);
    return method && method->shown && method->digest ? algorithm_find(method->digest)->shown : "";
}

// Not every certificate has a common name.
static std::string firstOf(std::initializer_list<std::string> names)
{
    const auto *const found = std::find_if(
        names.begin(), names.end(), [](const std::string &name) { return !name.empty(); });
    return found == names.end() ? std::string() : *found;
}

std::string yCertificate::getIssuerC() const { return valueOf(m_issuer, country); }
std::string yCertificate::getIssuerO() const { return valueOf(m_issuer, organization); }
std::string yCertificate::getIssuerOU() const { return valueOf(m_issuer, unit); }
std::string yCertificate::getIssuerCN() const { return valueOf(m_issuer, commonName); }
std::string yCertificate::getIssuerName() const
{
    return firstOf({ getIssuerCN(), getIssuerO(), getIssuerOU(), getIssuerText() });
}
std::string yCertificate::getIssuerText() const { return textOf(m_issuer); }
std::string yCertificate::getSubjectC() const { return valueOf(m_subject, country); }
std::string yCertificate::getSubjectO() const { return valueOf(m_subject, organization); }
std::string yCertificate::getSubjectOU() const { return valueOf(m_subject, unit); }
std::string yCertificate::getSubjectCN() const { return valueOf(m_subject, commonName); }
std::string yCertificate::getSubjectName() const
{
    return firstOf({ getSubjectCN(), getSubjectO(), getSubjectOU(), getSubjectText(), getSerialNumber() });
}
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

int yCertificate::getPublicKeyBits() const
{
    return public_key_bits(
        { reinterpret_cast<const unsigned char *>(m_keyInfo.constData()), size_t(m_keyInfo.size()) });
}

QByteArray yCertificate::getSm2Key() const
{
    const bool sm2 = m_keyParameters == sm2_oid && m_publicKey.size() == 65 && m_publicKey[0] == '\4';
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
