/*
 * Turns an opened certificate into labelled rows for a table. certificateRows adds the fixed
 * fields first, then the known extensions that are present, then the remaining ones by index, and
 * last the fingerprint. A row carries a short value and a whole text, which are the same unless a
 * longer text is given.
 */
#include "programs/yCertView/CertificateRows.h"

#include <QCryptographicHash>

#include "base/KWText.h"
#include "seal/format/yCertificate.h"

// Common name "A", no unit and organization "B" give "A , B...". The dots say that the whole text
// holds more; when all three are empty, the result stays empty without them.
static QString summary(
    const std::string &commonName, const std::string &unit, const std::string &organization)
{
    QString text = QString::fromStdString(commonName);
    for (const std::string &part : { unit, organization }) {
        if (!part.empty())
            text += QStringLiteral(" , ") + QString::fromStdString(part);
    }
    return text.isEmpty() ? text : text + QStringLiteral("...");
}

// Decoding first drops whatever separators the text has, so the spacing comes out even: "0a1b"
// gives "0a 1b".
static QString spaceHexPairs(const QByteArray &hex)
{
    return QString::fromLatin1(QByteArray::fromHex(hex).toHex(' '));
}

static QString publicKey(const yCertificate &certificate)
{
    // A size of 0 or less counts as unknown and leaves out the bracket.
    const int bits = certificate.getPublicKeyBits();
    return QString::fromStdString(certificate.getPublicKeyAlgorithm())
        + (bits > 0 ? QStringLiteral("(%1 Bits)").arg(bits) : QString());
}

// Extensions, which a certificate may lack.
static const struct {
    const char *label;
    // Pointing to the getter lets one loop serve the whole table: a new line here is a new row, in
    // this order.
    std::string (yCertificate::*text)() const;
} extensions[] = {
    { "基本约束", &yCertificate::getBasicConstraints },
    { "授权密钥标识符", &yCertificate::getAuthorityKeyId },
    { "授权信息访问", &yCertificate::getAuthorityInfoAccess },
    { "证书策略", &yCertificate::getCertificatePolicies },
    { "CRL分发点", &yCertificate::getCrlDistributionPoints },
    { "使用者密钥标识符", &yCertificate::getSubjectKeyId },
    { "密钥用法", &yCertificate::getKeyUsage },
    { "增强型密钥用法", &yCertificate::getExtendedKeyUsage },
    { "使用者可选名称", &yCertificate::getSubjectAltName },
    { "Netscape证书类型", &yCertificate::getNetscapeCertType },
};

QVector<CertificateRow> certificateRows(const yCertificate &certificate, const QByteArray &der)
{
    QVector<CertificateRow> rows;
    // An empty whole falls back to the value, so the detail text isn't blank where the value has
    // something to show.
    const auto add = [&rows](const char *label, const QString &value, const QString &whole = {}) {
        rows.append({ QString::fromUtf8(label), value, whole.isEmpty() ? value : whole });
    };
    const auto text = [](const std::string &value) { return QString::fromStdString(value); };
    const std::string parameters = certificate.getPublicKeyParameters();
    add("版本", QStringLiteral("V") + text(certificate.getVersion()));
    add("序列号", text(certificate.getSerialNumber()));
    add("签名算法", text(certificate.getSignatureAlgorithm()));
    add("签名哈希算法", text(certificate.getSignatureHashAlgorithm()));
    add("颁发者", summary(certificate.getIssuerCN(), certificate.getIssuerOU(), certificate.getIssuerO()),
        text(certificate.getIssuerText()));
    add("有效期从", timeToText(certificate.getNotBefore()));
    add("到", timeToText(certificate.getNotAfter()));
    add("使用者", summary(certificate.getSubjectCN(), certificate.getSubjectOU(), certificate.getSubjectO()),
        text(certificate.getSubjectText()));
    add("公钥", publicKey(certificate), spaceHexPairs(certificate.getPublicKey().toHex()));
    // Unlike an extension, this row appears even without parameters, then with a fixed text.
    add("公钥参数", parameters.empty() ? QStringLiteral("05 00") : text(parameters));
    for (const auto &extension : extensions) {
        const std::string value = (certificate.*extension.text)();
        // An empty text means that the certificate lacks the extension, so it gets no row.
        if (!value.empty())
            add(extension.label, text(value));
    }
    for (int i = 0; i < certificate.getExtensionCount(); ++i) {
        const std::string name = certificate.getExtensionName(i), value = certificate.getExtensionValue(i);
        // A name of digits and dots alone, such as "1.2.3", is a bare identifier: its value is
        // taken as hex and spaced in pairs. With a letter in the name the value is shown as the
        // text it is.
        const bool isHex = name.find_first_not_of("0123456789.") == std::string::npos;
        add(name.c_str(), isHex ? spaceHexPairs(value.c_str()) : text(value));
    }
    // Taken over the bytes handed in, not from the certificate object, so der must be what that
    // object was opened from.
    add("指纹", QString::fromLatin1(QCryptographicHash::hash(der, QCryptographicHash::Sha1).toHex()));
    return rows;
}
