/*
 * Turns certificate extensions into indented text for display. formatExtension looks up the OID in
 * a table and hands the first element of the value to that row's function. Most of those functions
 * flatten nested elements with collectLeafTexts, which yields one text per leaf, and put labels
 * around the results. What a leaf looks like is decided in leafText: names for OIDs, readable text
 * for strings and times, hex for the rest. lastText serves extensions without a table row just as
 * well, as it needs no knowledge of their structure.
 */
#include "seal/format/ExtensionText.h"

#include <QTextCodec>

#include "base/KWText.h"
#include "crypto/certificate_fields.h"
#include "seal/format/yCertificate.h"

// Tags of a GeneralName.
enum { Email = 0x81, Dns = 0x82, DirectoryName = 0xa4, Uri = 0x86, Address = 0x87 };
static const int context0Value = 0x80; // [0], primitive
// Past this depth an element is shown in hex instead of being opened, which bounds the recursion
// over nested data.
static const int nestingLimit = 32;

std::string derHex(der_bytes bytes) { return QByteArray::fromStdString(bytes.text()).toHex().toStdString(); }

static std::string derText(const der_element &element)
{
    if (element.tag == DER_OID)
        return der_oid_text(element.content);
    if (element.tag != DER_BMP_STRING)
        return element.content.text();
    // The byte order is fixed by the type, so the codec need not look for a mark.
    QTextCodec::ConverterState state(QTextCodec::IgnoreHeader);
    return QTextCodec::codecForName("UTF-16BE")
        ->toUnicode(reinterpret_cast<const char *>(element.content.data), int(element.content.size), &state)
        .toStdString();
}

// Whatever its tag says, it may be GBK.
std::string shownText(const der_element &element)
{
    return text_as_seen(textFromUtf8OrGbk(QByteArray::fromStdString(derText(element))).toStdString());
}

// The elements of a constructed one.
static std::vector<der_element> children(const der_element &element)
{
    // This tag bit tells whether the content is itself a list of elements; a primitive one has
    // none.
    const int constructed = 0x20;
    return element.tag & constructed ? der_list(element.content) : std::vector<der_element>();
}

// Of a BIT STRING without the octet that counts its unused bits.
static der_bytes octetsOf(const der_element &element)
{
    const der_bytes content = element.content;
    // An empty BIT STRING has no count octet to skip, and without the size test the subtraction
    // below would wrap.
    const size_t count = element.tag == DER_BIT_STRING && content.size ? 1 : 0;
    return { content.data + count, content.size - count };
}

static std::string hex(const der_element &element) { return derHex(octetsOf(element)); }

static std::string leafText(const der_element &leaf)
{
    switch (leaf.tag) {
    case DER_OID:
        // Goes by derText, since oidName takes the dotted form.
        return yCertificate::oidName(derText(leaf));
    case DER_UTF8_STRING:
    case DER_BMP_STRING:
    case DER_PRINTABLE_STRING:
    case DER_IA5_STRING:
    case DER_UTC_TIME:
    case DER_GENERALIZED_TIME:
    case Email:
    case Dns:
    case Uri:
        return shownText(leaf);
    // Integers, octet strings and IP addresses, among others, end here.
    default:
        return hex(leaf);
    }
}

// Never none.
static void collectLeafTexts(const der_element &element, std::vector<std::string> *texts, int depth = 0)
{
    // An element without parts counts as a leaf itself, even an empty SEQUENCE, so at least one
    // text is added. Callers that take texts[0] or texts.back() unchecked depend on that.
    const std::vector<der_element> parts = depth < nestingLimit ? children(element)
                                                                : std::vector<der_element>();
    if (parts.empty())
        texts->push_back(leafText(element));
    for (const der_element &part : parts)
        collectLeafTexts(part, texts, depth + 1);
}

static std::string withoutBlanks(const std::string &text)
{
    std::string result;
    for (const char c : text) {
        // isspace is undefined for negative values, which the octets of UTF-8 text can be where
        // char is signed.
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
    // The break goes in front of a text once there is something before it, so the result does not
    // end in one.
    return result;
}

// The attributes of the directory names below the block, last one first.
static std::string nameLines(const der_element &block, const std::string &indent)
{
    std::vector<std::string> texts;
    std::string result;
    collectLeafTexts(block, &texts);
    // In a directory name the leaves alternate between attribute type and value, hence the step of
    // two; a leftover without a partner is dropped. Inserting at the front turns the order round:
    // leaves a, b, c, d give c=d above a=b.
    for (size_t i = 0; i + 1 < texts.size(); i += 2)
        result.insert(0, indent + texts[i] + "=" + texts[i + 1] + "\n");
    return result;
}

// ---- flags ----

struct Flag {
    int bit;
    const char *text;
};

// The order of the rows is the order in the text. Masks up to 0x80 belong to the first octet of
// the BIT STRING, those from 0x100 to the second.
static const Flag keyUsages[] = { { 0x80, "Digital Signature" }, { 0x20, "Key Encipherment" },
    { 0x40, "Non-Repudiation" }, { 0x10, "Data Encipherment" }, { 0x08, "Key Agreement" },
    { 0x04, "Certificate Signing" }, { 0x02, "Off_line CRL Signing, CRL Signing" }, { 0x01, "Encipher Only" },
    { 0x8000, "Decipher Only" } };
// These masks all lie in the first octet.
static const Flag netscapeTypes[] = { { 0x01, "Object Signing CA" }, { 0x02, "Email CA" }, { 0x04, "SSL CA" },
    { 0x08, "Reserved" }, { 0x10, "Object Signing" }, { 0x20, "Email" }, { 0x40, "SSL Server" },
    { 0x80, "SSL Client" } };

// Taking the table by reference keeps its size known, so the loop needs no end marker.
template <size_t Count> static std::string flagText(const der_element &value, const Flag (&flags)[Count])
{
    const der_bytes octets = octetsOf(value);
    // The second octet goes above the first, and a missing one counts as zero. A key usage of 03
    // 02 05 a0 leaves a0, which is 0x80 and 0x20: "Digital Signature,Key Encipherment".
    const int bits = (octets.size < 1 ? 0 : octets.data[0]) | (octets.size < 2 ? 0 : octets.data[1] << 8);
    std::string text;
    for (const Flag &flag : flags) {
        if (bits & flag.bit)
            text += (text.empty() ? "" : ",") + std::string(flag.text);
    }
    return text;
}

static std::string keyUsage(const der_element &value)
{
    // The raw octets follow in brackets, so bits without a row in the table can still be seen.
    return flagText(value, keyUsages) + "(" + QByteArray::fromStdString(hex(value)).toUpper().toStdString()
        + ")";
}

static std::string netscapeCertType(const der_element &value) { return flagText(value, netscapeTypes); }

// ---- one function an extension ----

static std::string basicConstraints(const der_element &value)
{
    const int boolean = 0x01;
    der_reader parts(value.content);
    der_element authority, length;
    // The BOOLEAN may be left out, which means false; ff makes it a CA. It has to be read before
    // the path length, which follows it.
    const bool isAuthority = parts.next(boolean, &authority) && hex(authority) != "00";
    // The length is shown in hex, so 0 appears as 00.
    return std::string("Subject Type=") + (isAuthority ? "CA" : "End Entity")
        + "\nPath Length Constraint=" + (parts.next(DER_INTEGER, &length) ? hex(length) : "None");
}

static std::string subjectKeyId(const der_element &value) { return hex(value); }

static std::string authorityKeyId(const der_element &value)
{
    std::string text;
    // Key identifier and serial number are primitive, the issuer is constructed, hence the two
    // bases for the tags. The serial number comes last in the structure and so gets no line break.
    for (const der_element &part : children(value)) {
        if (part.tag == context0Value)
            text += "KeyID=" + hex(part) + "\n";
        else if (part.tag == DER_CONTEXT + 1)
            text += "Certificate Issuer:\n    Directory Address:\n" + nameLines(part, "     ");
        else if (part.tag == context0Value + 2)
            text += "Certificate SerialNumber=" + hex(part);
    }
    return text;
}

static std::string extendedKeyUsage(const der_element &value)
{
    std::vector<std::string> texts;
    // The value is a list of OIDs, so this gives one purpose a line, by name.
    collectLeafTexts(value, &texts);
    return lines(texts);
}

static std::string subjectAltName(const der_element &value)
{
    std::vector<std::string> texts;
    for (const der_element &name : children(value)) {
        const der_bytes octets = name.content;
        if (name.tag == DirectoryName)
            texts.push_back("Directory Address:\n" + nameLines(name, "     "));
        else if (name.tag == Address && octets.size == 4)
            texts.push_back("IP Address=" + std::to_string(octets.data[0]) + "."
                + std::to_string(octets.data[1]) + "." + std::to_string(octets.data[2]) + "."
                + std::to_string(octets.data[3]));
        else {
            const char *kind = name.tag == Dns ? "DNS Name="
                : name.tag == Email            ? "RFC822 Name="
                : name.tag == Uri              ? "URL="
                : name.tag == Address          ? "IP Address="
                                               : "Other Name=";
            std::vector<std::string> leaves;
            collectLeafTexts(name, &leaves);
            // Removing blanks also takes out the breaks that lines puts in, so several leaves run
            // together on one line.
            texts.push_back(kind + withoutBlanks(lines(leaves)));
        }
    }
    return lines(texts);
}

static std::string authorityInfoAccess(const der_element &value)
{
    std::string text;
    int number = 0;
    for (const der_element &access : children(value)) {
        std::vector<std::string> texts;
        collectLeafTexts(access, &texts);
        // The first leaf is the access method and the second its location; the first is there even
        // when the entry is empty.
        text += "[" + std::to_string(++number) + "]Authority Info Access\n    Access Method=" + texts[0]
            + "\n";
        if (texts.size() > 1)
            text += "    Alternative Name:\n        URL=" + withoutBlanks(texts[1]) + "\n";
    }
    return text;
}

static std::string certificatePolicies(const der_element &value)
{
    std::string text;
    int count = 0;
    for (const der_element &policy : children(value)) {
        const std::string number = std::to_string(++count);
        der_reader parts(policy.content);
        der_element oid, qualifiers;
        const bool named = parts.next(DER_OID, &oid);
        // Qualifiers are optional, so a failed read is no error and the policy is still listed.
        parts.next(&qualifiers);
        text += "[" + number + "]Certificate Policy:\n    Policy Identifier=" + (named ? leafText(oid) : "")
            + "\n";
        int place = 0;
        for (const der_element &qualifier : children(qualifiers)) {
            std::vector<std::string> texts;
            collectLeafTexts(qualifier, &texts);
            text += "    [" + number + "," + std::to_string(++place)
                + "]Policy Qualifier Info:\n        Policy Qualifier Id=" + texts[0] + "\n";
            // The first leaf names the kind of qualifier; a user notice can hold several texts
            // after it, and each gets its own entry.
            for (size_t leaf = 1; leaf < texts.size(); ++leaf)
                text += "        Qualifier:\n               " + withoutBlanks(texts[leaf]) + "\n";
        }
    }
    return text;
}

static std::string crlDistributionPoints(const der_element &value)
{
    std::string text;
    int number = 0;
    for (const der_element &point : children(value)) {
        text += "[" + std::to_string(++number) + "]CRL Distribution Point\n";
        for (const der_element &part : children(point)) {
            der_element names;
            // Two layers are opened here: the [0] of the point and the choice inside it, whose
            // children are the names.
            if (part.tag == DER_CONTEXT && der_reader(part.content).next(&names)) { // the name, in full
                text += "    Distribution Point Name:\n        Full Name:\n";
                for (const der_element &name : children(names)) {
                    // nameLines ends its own lines, so the break is added for the other names
                    // alone.
                    text += name.tag == DirectoryName
                        ? "       Directory Address:\n" + nameLines(name, "            ")
                        : "URL=" + withoutBlanks(leafText(name)) + "\n";
                }
            } else if (part.tag == DER_CONTEXT + 2)
                text += "   CRL Issuer:\n       Directory Address:\n" + nameLines(part, "            ");
        }
    }
    return text;
}

// To support another extension, add a row. The functions get the element inside the value, not the
// raw octets.
static const struct {
    const char *oid;
    std::string (*format)(const der_element &value);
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

bool formatExtension(const std::string &oid, der_bytes value, std::string *text)
{
    der_element content;
    for (const auto &row : formats) {
        // A known OID whose value cannot be read matches no other row, so the result is false and
        // text stays untouched.
        if (oid == row.oid && der_reader(value).next(&content)) {
            *text = row.format(content);
            return true;
        }
    }
    return false;
}

std::string lastText(der_bytes value)
{
    der_element content;
    std::vector<std::string> texts;
    // Octets that are not DER are shown in hex as they are.
    if (!der_reader(value).next(&content))
        return derHex(value);
    collectLeafTexts(content, &texts);
    return texts.back();
}
