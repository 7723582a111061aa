/*
 * Turns the bytes of one part into a tree of ofd_xml nodes, and answers questions about the raw
 * bytes without building one. kw_parse_xml_tree checks the size, then parse makes a UTF-8 copy,
 * lets pugixml cut it in place, counts what came out and fills one pool in a second walk. The
 * strings of the nodes point into that copy, so it belongs to the pool on success and is freed
 * here on failure. The questions about raw bytes use the same helpers for encodings as the parser,
 * so a change there alters both.
 */
#include "engine/fitz/xml_node.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"

#include <pugixml.hpp>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

const int maximumDepth = 256;
const size_t treeLimit = 1500u
    << 20; // bytes; of honest parts, those of a quarter of a gigabyte take half of it

std::string declaredEncoding(const char *data, size_t length)
{
    std::string_view head(data, length);
    if (head.substr(0, 3) == "\xef\xbb\xbf")
        head.remove_prefix(3);
    // Without a declaration both positions stay npos. The search ends at "?>", so the word
    // "encoding" in the content is not taken. In <?xml version="1.0" encoding="GBK"?> end is 34,
    // at 20, open 29 and close 33, which leaves the three characters from 30.
    const size_t end = head.compare(0, 5, "<?xml") ? std::string::npos : head.find("?>");
    const size_t at = end == std::string::npos ? end : head.substr(0, end).find("encoding");
    if (at == std::string::npos)
        return {};
    const size_t open = head.find_first_of("\"'", at);
    const size_t close = open < end ? head.find(head[open], open + 1) : std::string::npos;
    const std::string name(close < end ? head.substr(open + 1, close - open - 1) : std::string_view());
    // A name with any other character counts as no declaration.
    const bool plain = name.find_first_not_of(
                           "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.")
        == std::string::npos;
    return plain ? name : std::string();
}

// One damaged character does not make a part anything else than UTF-8.
bool isMostlyUtf8(const char *data, size_t length)
{
    if (kw_is_utf8(data, length))
        return true;
    // Only characters beyond ASCII are counted. With 30 whole ones, 3 broken bytes still pass (30
    // <= 30) and 4 do not.
    size_t whole = 0, broken = 0;
    for (size_t i = 0; i < length;) {
        const unsigned char first = static_cast<unsigned char>(data[i]);
        // A continuation byte comes out as size 2 and then fails the check, since no character
        // begins with one. After a failure the walk moves on by a single byte to find the next
        // whole character.
        const size_t size = first < 0x80 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
        const bool fits = size <= length - i && kw_is_utf8(data + i, size);
        if (first >= 0x80)
            ++(fits ? whole : broken);
        i += fits ? size : 1;
    }
    return broken * 10 <= whole;
}

bool isUtf16(const char *data, size_t length)
{
    // "<" is 3c 00 or 00 3c in UTF-16, so a zero among the first two bytes gives it away even
    // without a byte order mark.
    return length > 1
        && (!data[0] || !data[1] || memcmp(data, "\xff\xfe", 2) == 0 || memcmp(data, "\xfe\xff", 2) == 0);
}

// Neither declared as UTF-8 nor by one of the names of the Chinese character sets.
bool isForeign(const std::string &encoding)
{
    return !encoding.empty() && strcasecmp(encoding.c_str(), "utf-8") != 0
        && strncasecmp(encoding.c_str(), "gb", 2) != 0;
}

// A copy of the part in UTF-8 that the parser may cut up. Many writers declare an encoding they do not use,
// so the declaration counts only when the bytes are no UTF-8.
char *copyAsUtf8(const char *data, size_t *length)
{
    std::string converted;
    if (isUtf16(data, *length)) {
        kw_to_utf8(!data[1] ? "UTF-16LE" : !data[0] ? "UTF-16BE" : "UTF-16", data, *length, &converted);
    } else if (!isMostlyUtf8(data, *length)) {
        // What calls itself GB2312 or GBK, or nothing, may hold any character of the largest of these sets.
        const std::string encoding = declaredEncoding(data, *length);
        if (!isForeign(encoding) || !kw_to_utf8(encoding.c_str(), data, *length, &converted))
            kw_to_utf8("GB18030", data, *length, &converted);
    }
    // If the conversion yielded nothing, the bytes are copied as they are and the parser judges
    // them.
    if (!converted.empty()) {
        data = converted.data();
        *length = converted.size();
    }
    // The caller frees the copy with free(). The closing zero is not counted in *length.
    const auto copy = static_cast<char *>(malloc(*length + 1));
    if (copy) {
        memcpy(copy, data, *length);
        copy[*length] = 0;
    }
    return copy;
}

bool isText(const pugi::xml_node &node)
{
    return node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata;
}

// Blanks alone mean something only as shown text.
bool isIndent(const pugi::xml_node &node, const ofd_xml *parent)
{
    // Blanks in a CDATA section are kept under every parent. The name compared has already lost
    // its prefix, and only the temporary top of parse has no name.
    return node.type() == pugi::node_pcdata && !node.value()[strspn(node.value(), " \t\r\n")]
        && (!parent->string || strcmp(parent->string, "TextCode") != 0);
}

// Half of a character beyond U+FFFF, or 0.
int surrogate(const char *at, int first)
{
    // The bytes ed a0 bd give d000 | 20 << 6 | 3d = d83d. Testing at[1] before at[2] keeps the
    // reading within the closing zero.
    const int code = at[0] == '\xed' && at[1] && at[2] ? 0xd000 | (at[1] & 0x3f) << 6 | (at[2] & 0x3f) : 0;
    return code >= first && code < first + 0x400 ? code : 0;
}

// Some programs write rare characters, most often those of names, as two halves.
void joinSurrogates(char *text)
{
    // Six bytes become four, so writing never overtakes reading in the same text. The halves d83d
    // and de00 give 10000 + 3d * 400 + 200 = 1f600, all in hexadecimal. A half without its partner
    // is copied unchanged.
    char *to = strchr(text, '\xed');
    for (const char *from = to; from && *from;) {
        const int high = surrogate(from, 0xd800), low = high ? surrogate(from + 3, 0xdc00) : 0;
        if (low) {
            to += fz_runetochar(to, 0x10000 + (high - 0xd800) * 0x400 + low - 0xdc00);
            from += 6;
        } else {
            *to++ = *from++;
        }
    }
    if (to)
        *to = 0;
}

// *joined is written only when the data is not UTF-8 as it stands; otherwise the caller's string
// stays untouched.
bool isUtf8ButHalves(const char *data, size_t length, std::string *joined)
{
    if (kw_is_utf8(data, length))
        return true;
    joined->assign(data, length);
    joinSurrogates(joined->data());
    joined->resize(strlen(joined->c_str()));
    return kw_is_utf8(joined->data(), joined->size());
}

// The next node in document order, found without recursion. *depth follows each step down or up;
// past the last node it has counted the document and its missing parent too, and is -2.
pugi::xml_node after(const pugi::xml_node &node, int *depth)
{
    if (pugi::xml_node child = node.first_child()) {
        ++*depth;
        return child;
    }
    pugi::xml_node at = node;
    while (at && !at.next_sibling()) {
        at = at.parent();
        --*depth;
    }
    return at.next_sibling();
}

} // namespace

// Few kilobytes of a package unpack to a part of nothing but tags, whose tree takes forty times its length.
bool kw_is_xml_too_large(const unsigned char *data, size_t length)
{
    const size_t element = 2 * sizeof(ofd_xml), attribute = 2 * sizeof(ofd_xml_attr); // the parser's and ours
    // Each "<" takes a byte, so a short part cannot reach the limit and is not counted. With
    // 8-byte pointers an element costs 2 * 72 = 144 bytes: below 10,922,666 bytes nothing is
    // counted, while 11,000,000 marks make 1,584,000,000 and are refused. End tags and equals
    // signs in text count too, so the estimate errs upwards.
    if (length < treeLimit / element || length > KW_LARGEST_XML)
        return length > KW_LARGEST_XML;
    const auto count = [&](unsigned char mark) { return size_t(std::count(data, data + length, mark)); };
    return count('<') * element + count('=') * attribute > treeLimit;
}

namespace {

// Gives back what was wrong, or null. Leaf: no engine error passes through here.
const char *parse(const unsigned char *data, size_t length, ofd_xml **root)
{
    char *text = copyAsUtf8(reinterpret_cast<const char *>(data), &length);
    if (!text)
        return "out of memory";
    pugi::xml_document document;
    // Naming the encoding keeps pugixml from converting into a buffer of its own, which would
    // vanish with the document while the nodes still point at their strings.
    const pugi::xml_parse_result result = document.load_buffer_inplace(text, length,
        pugi::parse_cdata | pugi::parse_escapes | pugi::parse_ws_pcdata_single, pugi::encoding_utf8);

    // The first walk only counts. Indentation and joined text are counted although they get no
    // node later, so the pool may have slots to spare but never too few.
    size_t nodes = 0, attributes = 0;
    const char *problem = result ? nullptr : result.description();
    int depth = 0;
    for (pugi::xml_node at = document.first_child(); at && !problem; at = after(at, &depth)) {
        ++nodes;
        for (pugi::xml_attribute attribute : at.attributes()) {
            (void)attribute;
            ++attributes;
        }
        if (depth >= maximumDepth)
            problem = "elements are nested too deeply";
    }
    // One zeroed block holds the pool, then the elements, then the attributes; fields not set
    // below are therefore null, 0 or false.
    const size_t size = sizeof(ofd_xml_pool) + nodes * sizeof(ofd_xml) + attributes * sizeof(ofd_xml_attr);
    const auto pool = problem ? nullptr : static_cast<ofd_xml_pool *>(calloc(1, size));
    if (!pool) {
        free(text);
        return problem ? problem : "out of memory";
    }
    pool->text = text;
    auto node = reinterpret_cast<ofd_xml *>(pool + 1);
    auto attribute = reinterpret_cast<ofd_xml_attr *>(node + nodes);

    // A temporary parent, so that linking and climbing work at the root level as they do below it.
    ofd_xml top = {};
    ofd_xml *parent = &top;
    depth = 0;
    for (pugi::xml_node at = document.first_child(); at;) {
        if (isText(at) && parent->last && parent->last->isText) {
            // Cut apart by a comment or a CDATA mark; the gap between the two is free.
            const auto end = const_cast<char *>(parent->last->string) + strlen(parent->last->string);
            // Both texts lie in one buffer and may overlap, hence memmove. From ab<!--x-->cd the
            // "cd" moves up behind "ab" and makes one node "abcd".
            memmove(end, at.value(), strlen(at.value()) + 1);
        } else if (!isIndent(at, parent)) {
            node->pool = pool;
            node->isText = isText(at);
            node->string = node->isText ? at.value() : at.name();
            const char *colon = node->isText ? nullptr : strchr(node->string, ':');
            // "ofd:Page" becomes "ofd\0Page" with prefixLength 3 and string at "Page". A colon at
            // either end leaves the name whole.
            if (colon && colon != node->string && colon[1]) {
                node->prefixLength = colon - node->string;
                *const_cast<char *>(colon) = 0;
                node->string = colon + 1;
            }
            // The tail pointer keeps the attributes in the order of the document.
            ofd_xml_attr **tail = &node->attributes;
            for (pugi::xml_attribute from : at.attributes()) {
                *attribute = { from.name(), from.value(), nullptr, true, false };
                *tail = attribute;
                tail = &attribute++->next;
            }
            if (node->isText)
                joinSurrogates(const_cast<char *>(node->string));
            ofd_xml_link(parent, node);
            // Text nodes count as well. pugixml refuses a document without an element, so a
            // finished pool has at least one.
            ++pool->live;
            ++node;
        }
        const int before = depth;
        at = after(at, &depth);
        // Only elements have children, and they are never skipped above, so the last child is the
        // node just linked.
        if (depth > before)
            parent = parent->last;
        // After the last node depth is -2, so the climb has to stop at top.
        for (int level = before; level > depth && parent != &top; --level)
            parent = parent->parent;
    }
    // top ends with this function, so the root level must not keep pointing to it.
    for (ofd_xml *first = top.down; first; first = first->next)
        first->parent = nullptr;
    *root = top.down;
    return nullptr;
}

} // namespace

// Bytes in UTF-16 or a foreign encoding cannot be searched for the text, so the answer for them is
// yes.
bool kw_xml_may_mention(const unsigned char *data, size_t length, const char *text)
{
    const char *at = reinterpret_cast<const char *>(data);
    return isUtf16(at, length) || isForeign(declaredEncoding(at, length))
        || memmem(data, length, text, strlen(text));
}

// Compares the reading by the stated encoding with the one copyAsUtf8 arrives at, and leaves the
// latter in *characters. Parts taken for UTF-8 return early and fill it only if halves had to be
// joined. UTF-16 always counts as saying its encoding.
bool kw_xml_says_its_encoding(const unsigned char *data, size_t length, std::string *characters)
{
    const char *at = reinterpret_cast<const char *>(data);
    const size_t mark = length > 2 && !memcmp(at, "\xef\xbb\xbf", 3) ? 3 : 0;
    at += mark;
    length -= mark;
    const std::string stated = declaredEncoding(at, length);
    const std::string encoding = isForeign(stated) ? stated : "GB18030"; // as in copyAsUtf8
    const bool wide = isUtf16(at, length);
    std::string head; // what calls itself UTF-16 and begins otherwise, nobody reads so
    // A stated name requires "<?xml" in front, so the four bytes exist.
    if (!wide
        && (stated.empty() || !strcasecmp(stated.c_str(), "utf-8")
            || (kw_to_utf8(encoding.c_str(), at, 4, &head) && head != "<?xm")))
        return isUtf8ButHalves(at, length, characters);
    const bool isRead = wide || kw_to_utf8(encoding.c_str(), at, length, characters);
    size_t size = length;
    char *const read = copyAsUtf8(at, &size);
    const std::string own(read ? read : "", read ? size : 0);
    free(read);
    const bool same = wide
        || (isRead ? *characters == own : std::all_of(at, at + length, [](char c) { return c > 0; }));
    *characters = own;
    return same;
}

// Yes is only a maybe: "Page" is also found in "<ofd:Pages", but not in "TextPage".
bool kw_xml_may_have(const unsigned char *data, size_t length, const char *name)
{
    const char *at = reinterpret_cast<const char *>(data), *const end = at + length;
    if (isUtf16(at, length) || isForeign(declaredEncoding(at, length)))
        return true;
    const size_t size = strlen(name);
    while ((at = static_cast<const char *>(memmem(at, size_t(end - at), name, size)))) {
        if (at > reinterpret_cast<const char *>(data) && (at[-1] == '<' || at[-1] == ':'))
            return true;
        at += size;
    }
    return false;
}

// The size is checked before anything is copied. Problems are thrown only here, after parse has
// returned, because fitz errors leave by longjmp and would skip the destructors of its document
// and strings.
ofd_xml *kw_parse_xml_tree(fz_context *ctx, const unsigned char *data, size_t length)
{
    ofd_xml *root = nullptr;
    const char *problem = !data             ? "no data"
        : kw_is_xml_too_large(data, length) ? "too many elements"
                                            : parse(data, length, &root);
    if (problem)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "%s", problem);
    return root;
}
