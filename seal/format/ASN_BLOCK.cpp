/*
 * Reads DER into a tree of ASN_BLOCK nodes, lets callers add or refill nodes, and writes the tree
 * back. Parsing runs from ASNParseData through the recursive parse, and nodes reach their owner
 * through attach. Writing takes two passes: ASNUpdate works out length fields and sizes from the
 * leaves up, then ASNBuildData copies octets from the root down. A tree changed after ASNUpdate
 * has to be updated again before it is built; ASNToDer runs both passes in order.
 */
#include "seal/format/ASN_BLOCK.h"

#include <cstring>
#include <string>

// Outside data can hold neither deeper nor more elements.
static const int nestingLimit = 64;
static const int elementLimit = 200000;

static const unsigned char constructedBit = 0x20;

struct Header {
    unsigned size, content;
};

// False when the element does not fit into the data.
static bool readHeader(const unsigned char *data, unsigned available, Header *header)
{
    const unsigned char longTag = 0x1f;
    // A node keeps one tag octet, so a tag number spread over several is refused, as is a zero
    // tag.
    if (available < 2 || data[0] == 0 || (data[0] & longTag) == longTag)
        return false;
    const unsigned first = data[1];
    *header = { 2, first };
    if (first >= 0x80) {
        const unsigned octets = first & 0x7f; // none: an open end, which DER forbids; taken as empty
        if (octets > 4 || available < 2 + octets)
            return false;
        // With 82 01 2c two octets follow the count, so size becomes 4 and content 0x012c, which
        // is 300.
        header->size += octets;
        header->content = 0;
        for (unsigned i = 0; i < octets; ++i)
            header->content = header->content << 8 | data[2 + i];
    }
    // The header is known to fit, so the subtraction cannot wrap; size plus content could, with a
    // length near the top of unsigned.
    return header->content <= available - header->size;
}

// With a parent the node lives in its children; without one the caller owns the result and ends it
// with ASNFree.
static ASN_BLOCK *attach(std::unique_ptr<ASN_BLOCK> node, ASN_BLOCK *parent)
{
    ASN_BLOCK *result = node.get();
    if (parent)
        parent->children.push_back(std::move(node));
    else
        node.release();
    return result;
}

static std::unique_ptr<ASN_BLOCK> newNode(unsigned char tag)
{
    auto node = std::make_unique<ASN_BLOCK>();
    node->tag = tag;
    return node;
}

// One elements counter serves all levels of a parse, so it bounds the total, while depth bounds
// the recursion.
static std::unique_ptr<ASN_BLOCK> parse(const unsigned char *data, unsigned length, int depth, int *elements)
{
    Header header;
    if (depth > nestingLimit || ++*elements > elementLimit || !readHeader(data, length, &header))
        return nullptr;
    auto node = newNode(data[0]);
    // After an open length the field stays empty, so stillHolds fails and ASNUpdate writes a
    // proper one.
    if (header.size != 2 || data[1] != 0x80)
        node->length.assign(data + 1, data + header.size);
    const unsigned char *content = data + header.size, *end = content + header.content;
    if (!(node->tag & constructedBit)) {
        node->value.assign(content, end);
        return node;
    }
    while (content < end) {
        auto child = parse(content, unsigned(end - content), depth + 1, elements);
        if (!child)
            break;
        // The child was just read from these same octets, so this succeeds; it is repeated to
        // learn how far to step. The node's own header is no longer needed, as end is already
        // fixed.
        readHeader(content, unsigned(end - content), &header);
        content += header.size + header.content;
        node->children.push_back(std::move(child));
    }
    return node;
}

ASN_BLOCK *ASNParseData(ASN_BLOCK *parent, const unsigned char *data, unsigned length)
{
    int elements = 0;
    // Octets after the first element are ignored, and size stays 0 until ASNUpdate.
    auto node = data ? parse(data, length, 1, &elements) : nullptr;
    return node ? attach(std::move(node), parent) : nullptr;
}

ASN_BLOCK *ASNAddStruct(unsigned char tag, ASN_BLOCK *parent)
{
    return tag & constructedBit ? attach(newNode(tag), parent) : nullptr;
}

ASN_BLOCK *ASNAddSample(unsigned char tag, ASN_BLOCK *parent)
{
    return tag & constructedBit ? nullptr : attach(newNode(tag), parent);
}

int ASNSetData(ASN_BLOCK *node, const unsigned char *data, unsigned length)
{
    if (!node)
        return 0;
    // Old children go too, since write puts out both value and children.
    node->children.clear();
    // Null data gives an empty value, whatever the length says.
    node->value.assign(data, data ? data + length : data);
    return 1;
}

int ASNSetBitString(ASN_BLOCK *node, const unsigned char *data, unsigned length, unsigned char unusedBits)
{
    const unsigned char bitString = 0x03;
    if (!node || node->tag != bitString || !ASNSetData(node, data, length))
        return 0;
    // The count of unused bits leads the content of a BIT STRING, so it goes in after ASNSetData
    // has replaced the value.
    node->value.insert(node->value.begin(), unusedBits);
    return 1;
}

// ---- object identifiers ----

static void appendArc(std::string *out, unsigned long long arc)
{
    // Base 128, built from the last group forward, with the top bit set on all but the last: 840
    // is 6 * 128 + 72, so 86 48. Zero still gives one octet.
    std::string groups(1, char(arc & 0x7f));
    while (arc >>= 7)
        groups.insert(groups.begin(), char((arc & 0x7f) | 0x80));
    *out += groups;
}

bool ASNOidFromText(const char *text, unsigned char *out, unsigned *length)
{
    if (!text || !out || !length)
        return false;
    std::string octets;
    unsigned long long arc = 0, first = 0;
    int place = 0;
    for (const char *c = text;; ++c) {
        if (*c >= '0' && *c <= '9') {
            // Below this bound, times ten plus a digit cannot overflow.
            if (arc > ~0ULL / 16)
                return false;
            arc = arc * 10 + unsigned(*c - '0');
            continue;
        }
        if (*c && *c != '.')
            return false;
        // The first two arcs share one number: 1.2 becomes 1 * 40 + 2 = 42. The first is therefore
        // held back, and a text with a single arc succeeds with length 0.
        if (place == 0)
            first = arc;
        else
            appendArc(&octets, place == 1 ? first * 40 + arc : arc);
        ++place;
        arc = 0;
        if (!*c)
            break;
    }
    if (first > 2 || octets.size() > *length)
        return false;
    memcpy(out, octets.data(), octets.size());
    *length = unsigned(octets.size());
    return true;
}

bool ASNOidToText(const unsigned char *data, unsigned length, char *out, unsigned *textLength)
{
    // A top bit on the last octet means that its arc is unfinished.
    if (!data || !length || !out || !textLength || data[length - 1] & 0x80)
        return false;
    std::string text;
    unsigned long long arc = 0;
    for (unsigned i = 0; i < length; ++i) {
        // Seven more bits would push the highest ones out of the 64.
        if (arc >> 57)
            return false;
        arc = arc << 7 | (data[i] & 0x7f);
        if (data[i] & 0x80)
            continue;
        if (text.empty()) {
            // Undoes the joining: 42 gives 1 and 2, while 180 gives 2 and 100, as only below 2 is
            // the second arc limited to 39.
            const unsigned long long first = arc < 80 ? arc / 40 : 2;
            text = std::to_string(first);
            arc -= first * 40;
        }
        text += '.' + std::to_string(arc);
        arc = 0;
    }
    // Room for the closing null is required, though the length handed back leaves it out.
    if (text.size() >= *textLength)
        return false;
    memcpy(out, text.c_str(), text.size() + 1);
    *textLength = unsigned(text.size());
    return true;
}

// ---- writing ----

static bool stillHolds(const std::vector<unsigned char> &length, unsigned content)
{
    if (length.size() < 2)
        return !length.empty() && length[0] == content;
    // Leading zeros do not matter here, so 82 00 10 still holds for 16 octets and is kept as read.
    unsigned value = 0;
    for (size_t i = 1; i < length.size(); ++i)
        value = value << 8 | length[i];
    return value == content;
}

int ASNUpdate(ASN_BLOCK *root)
{
    if (!root)
        return 0;
    unsigned content = unsigned(root->value.size());
    // Children come first, because their sizes make up this node's content.
    for (const auto &child : root->children) {
        ASNUpdate(child.get());
        content += child->size;
    }
    if (!stillHolds(root->length, content)) {
        root->length.clear();
        // For 300 this gives 01 2c, and the count octet 82 goes in front; 5 stays a lone 05. Zero
        // runs no round and is set below.
        for (unsigned rest = content; rest; rest >>= 8)
            root->length.insert(root->length.begin(), (unsigned char)(rest));
        if (content >= 0x80)
            root->length.insert(root->length.begin(), (unsigned char)(0x80 | root->length.size()));
        else if (!content)
            root->length = { 0 };
    }
    root->size = 1 + unsigned(root->length.size()) + content;
    return 1;
}

unsigned ASNGetSize(ASN_BLOCK *root) { return root ? root->size : 0; }

static unsigned char *write(const ASN_BLOCK &node, unsigned char *out)
{
    *out++ = node.tag;
    out = std::copy(node.length.begin(), node.length.end(), out);
    out = std::copy(node.value.begin(), node.value.end(), out);
    for (const auto &child : node.children)
        out = write(*child, out);
    return out;
}

int ASNBuildData(ASN_BLOCK *root, unsigned char *out, unsigned capacity)
{
    // A size of 0 means that ASNUpdate has not run. write checks no bounds, so the sizes must
    // match the tree as it is now.
    if (!root || !out || !root->size || capacity < root->size)
        return 0;
    write(*root, out);
    return 1;
}

// For roots; a node with a parent is deleted along with it.
void ASNFree(ASN_BLOCK *root) { delete root; }

static const unsigned char *bytesOf(const QByteArray &data)
{
    return reinterpret_cast<const unsigned char *>(data.constData());
}

void ASNAddValue(ASN_BLOCK *parent, int tag, const QByteArray &content)
{
    ASN_BLOCK *node = ASNAddSample((unsigned char)(tag), parent);
    // ASNSetBitString refuses other tags without touching the node, which then takes the plain
    // content.
    if (!ASNSetBitString(node, bytesOf(content), unsigned(content.size()), 0))
        ASNSetData(node, bytesOf(content), unsigned(content.size()));
}

void ASNAddNumber(ASN_BLOCK *parent, unsigned char number)
{
    const unsigned char integer = 0x02,
                        octets[] = { 0, number }; // the first one keeps it from being negative
    // 5 is written as 05, and 200 as 00 c8.
    const unsigned length = number & 0x80 ? 2 : 1;
    ASNSetData(ASNAddSample(integer, parent), octets + 2 - length, length);
}

bool ASNAddOid(ASN_BLOCK *parent, const char *text)
{
    const unsigned char oid = 0x06;
    unsigned char octets[128];
    unsigned length = sizeof octets;
    // The length test turns away texts too short to give octets; no node is added unless the text
    // converts.
    return ASNOidFromText(text, octets, &length) && length
        && ASNSetData(ASNAddSample(oid, parent), octets, length);
}

bool ASNAddDer(ASN_BLOCK *parent, const QByteArray &der)
{
    return ASNParseData(parent, bytesOf(der), unsigned(der.size())) != nullptr;
}

QByteArray ASNToDer(ASN_BLOCK *root)
{
    ASNUpdate(root);
    QByteArray der(int(ASNGetSize(root)), '\0');
    ASNBuildData(root, reinterpret_cast<unsigned char *>(der.data()), unsigned(der.size()));
    return der;
}
