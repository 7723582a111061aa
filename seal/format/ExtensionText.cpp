#include "seal/format/ExtensionText.h"

#include "seal/format/yAsn.h"
#include "seal/format/yCertificate.h"

// Tags of a GeneralName.
enum { Email = 0x81, Dns = 0x82, DirectoryName = 0xa4, Uri = 0x86, Address = 0x87 };
static const int context0Value = 0x80; // [0], primitive

static std::string hex(const yAsnBlock &block) { return block.toByteArray().toHex().toStdString(); }

static std::string leafText(const yAsnBlock &leaf)
{
    switch (leaf.type()) {
    case AsnOid:
        return yCertificate::oidName(leaf.toString());
    case AsnUtf8String:
    case AsnBmpString:
    case AsnPrintableString:
    case AsnIa5String:
    case AsnUtcTime:
    case AsnGeneralizedTime:
    case Email:
    case Dns:
    case Uri:
        return leaf.toString();
    default:
        return hex(leaf);
    }
}

static void collectLeafTexts(const yAsnBlock &block, std::vector<std::string> *texts)
{
    if (block.getChildCount() == 0)
        texts->push_back(leafText(block));
    for (int i = 0; i < block.getChildCount(); ++i)
        collectLeafTexts(*block.getChild(i), texts);
}

static std::string withoutBlanks(const std::string &text)
{
    std::string result;
    for (const char c : text) {
        if (!isspace(static_cast<unsigned char>(c)))
            result += c;
    }
    return result;
}

static std::string lines(const std::vector<std::string> &texts)
{
    std::string result;
    for (const std::string &text : texts)
        result += (result.empty() ? "" : "\n") + text;
    return result;
}

// The attributes of the directory names below the block, last one first.
static std::string nameLines(const yAsnBlock &block, const std::string &indent)
{
    std::vector<std::string> texts;
    std::string result;
    collectLeafTexts(block, &texts);
    for (size_t i = 0; i + 1 < texts.size(); i += 2)
        result.insert(0, indent + texts[i] + "=" + texts[i + 1] + "\n");
    return result;
}

// ---- flags ----

struct Flag {
    int bit;
    const char *text;
};

static const Flag keyUsages[] = { { 0x80, "Digital Signature" }, { 0x20, "Key Encipherment" },
    { 0x40, "Non-Repudiation" }, { 0x10, "Data Encipherment" }, { 0x08, "Key Agreement" },
    { 0x04, "Certificate Signing" }, { 0x02, "Off_line CRL Signing, CRL Signing" }, { 0x01, "Encipher Only" },
    { 0x8000, "Decipher Only" } };
static const Flag netscapeTypes[] = { { 0x01, "Object Signing CA" }, { 0x02, "Email CA" }, { 0x04, "SSL CA" },
    { 0x08, "Reserved" }, { 0x10, "Object Signing" }, { 0x20, "Email" }, { 0x40, "SSL Server" },
    { 0x80, "SSL Client" } };

template <size_t Count> static std::string flagText(const yAsnBlock &value, const Flag (&flags)[Count])
{
    const QByteArray octets = value.toByteArray();
    const int bits = (octets.isEmpty() ? 0 : uchar(octets[0]))
        | (octets.size() < 2 ? 0 : uchar(octets[1]) << 8);
    std::string text;
    for (const Flag &flag : flags) {
        if (bits & flag.bit)
            text += (text.empty() ? "" : ",") + std::string(flag.text);
    }
    return text;
}

static std::string keyUsage(const yAsnBlock &value)
{
    return flagText(value, keyUsages) + "(" + value.toByteArray().toHex().toUpper().toStdString() + ")";
}

static std::string netscapeCertType(const yAsnBlock &value) { return flagText(value, netscapeTypes); }

// ---- one function an extension ----

static std::string basicConstraints(const yAsnBlock &value)
{
    const int boolean = 0x01;
    const yAsnBlock *authority = value.getChild(0, boolean);
    const yAsnBlock *length = value.getChild(authority ? 1 : 0, AsnInteger);
    const bool isAuthority = authority && authority->toByteArray() != QByteArray(1, '\0');
    return std::string("Subject Type=") + (isAuthority ? "CA" : "End Entity")
        + "\nPath Length Constraint=" + (length ? hex(*length) : "None");
}

static std::string subjectKeyId(const yAsnBlock &value) { return hex(value); }

static std::string authorityKeyId(const yAsnBlock &value)
{
    std::string text;
    for (int i = 0; i < value.getChildCount(); ++i) {
        const yAsnBlock &part = *value.getChild(i);
        if (part.type() == context0Value)
            text += "KeyID=" + hex(part) + "\n";
        else if (part.type() == AsnContext0 + 1)
            text += "Certificate Issuer:\n    Directory Address:\n" + nameLines(part, "     ");
        else if (part.type() == context0Value + 2)
            text += "Certificate SerialNumber=" + hex(part);
    }
    return text;
}

static std::string extendedKeyUsage(const yAsnBlock &value)
{
    std::vector<std::string> texts;
    collectLeafTexts(value, &texts);
    return lines(texts);
}

static std::string subjectAltName(const yAsnBlock &value)
{
    std::vector<std::string> texts;
    for (int i = 0; i < value.getChildCount(); ++i) {
        const yAsnBlock &name = *value.getChild(i);
        const QByteArray octets = name.toByteArray();
        if (name.type() == DirectoryName)
            texts.push_back("Directory Address:\n" + nameLines(name, "     "));
        else if (name.type() == Address && octets.size() == 4)
            texts.push_back("IP Address=" + std::to_string(uchar(octets[0])) + "."
                + std::to_string(uchar(octets[1])) + "." + std::to_string(uchar(octets[2])) + "."
                + std::to_string(uchar(octets[3])));
        else {
            const char *kind = name.type() == Dns ? "DNS Name="
                : name.type() == Email            ? "RFC822 Name="
                : name.type() == Uri              ? "URL="
                : name.type() == Address          ? "IP Address="
                                                  : "Other Name=";
            std::vector<std::string> leaves;
            collectLeafTexts(name, &leaves);
            texts.push_back(kind + withoutBlanks(lines(leaves)));
        }
    }
    return lines(texts);
}

static std::string authorityInfoAccess(const yAsnBlock &value)
{
    std::string text;
    for (int i = 0; i < value.getChildCount(); ++i) {
        const yAsnBlock &access = *value.getChild(i);
        std::vector<std::string> texts;
        collectLeafTexts(access, &texts);
        text += "[" + std::to_string(i + 1) + "]Authority Info Access\n    Access Method=" + texts[0] + "\n";
        if (texts.size() > 1)
            text += "    Alternative Name:\n        URL=" + withoutBlanks(texts[1]) + "\n";
    }
    return text;
}

static std::string certificatePolicies(const yAsnBlock &value)
{
    std::string text;
    for (int i = 0; i < value.getChildCount(); ++i) {
        const yAsnBlock &policy = *value.getChild(i);
        const std::string number = std::to_string(i + 1);
        const yAsnBlock *oid = policy.getChild(0, AsnOid), *qualifiers = policy.getChild(1);
        text += "[" + number + "]Certificate Policy:\n    Policy Identifier=" + (oid ? leafText(*oid) : "")
            + "\n";
        for (int k = 0; qualifiers && k < qualifiers->getChildCount(); ++k) {
            std::vector<std::string> texts;
            collectLeafTexts(*qualifiers->getChild(k), &texts);
            text += "    [" + number + "," + std::to_string(k + 1)
                + "]Policy Qualifier Info:\n        Policy Qualifier Id=" + texts[0] + "\n";
            for (size_t leaf = 1; leaf < texts.size(); ++leaf)
                text += "        Qualifier:\n               " + withoutBlanks(texts[leaf]) + "\n";
        }
    }
    return text;
}

static std::string crlDistributionPoints(const yAsnBlock &value)
{
    std::string text;
    for (int i = 0; i < value.getChildCount(); ++i) {
        const yAsnBlock &point = *value.getChild(i);
        text += "[" + std::to_string(i + 1) + "]CRL Distribution Point\n";
        for (int k = 0; k < point.getChildCount(); ++k) {
            const yAsnBlock &part = *point.getChild(k);
            const yAsnBlock *names = part.getChild(0);
            if (part.type() == AsnContext0 && names) { // the point's name, in full
                text += "    Distribution Point Name:\n        Full Name:\n";
                for (int n = 0; n < names->getChildCount(); ++n) {
                    const yAsnBlock &name = *names->getChild(n);
                    text += name.type() == DirectoryName
                        ? "       Directory Address:\n" + nameLines(name, "            ")
                        : "URL=" + withoutBlanks(leafText(name)) + "\n";
                }
            } else if (part.type() == AsnContext0 + 2)
                text += "   CRL Issuer:\n       Directory Address:\n" + nameLines(part, "            ");
        }
    }
    return text;
}

static const struct {
    const char *oid;
    std::string (*format)(const yAsnBlock &value);
} formats[] = {
    { "1.3.6.1.5.5.7.1.1", authorityInfoAccess },
    { "2.16.840.1.113730.1.1", netscapeCertType },
    { "2.5.29.14", subjectKeyId },
    { "2.5.29.15", keyUsage },
    { "2.5.29.17", subjectAltName },
    { "2.5.29.19", basicConstraints },
    { "2.5.29.31", crlDistributionPoints },
    { "2.5.29.32", certificatePolicies },
    { "2.5.29.35", authorityKeyId },
    { "2.5.29.37", extendedKeyUsage },
};

bool formatExtension(const std::string &oid, const QByteArray &value, std::string *text)
{
    yAsn content;
    for (const auto &row : formats) {
        if (oid == row.oid && content.open(value)) {
            *text = row.format(content);
            return true;
        }
    }
    return false;
}

std::string lastText(const QByteArray &value)
{
    yAsn content;
    std::vector<std::string> texts;
    if (!content.open(value))
        return value.toHex().toStdString();
    collectLeafTexts(content, &texts);
    return texts.back();
}
