/*
 * Reading rests on one step, der_reader::next, which checks an element's header against the bytes
 * left before it moves on; lists, the conversion from BER and the callers' walks all repeat it.
 * The value functions then turn an element's content into numbers, times or OID text, partly
 * through OpenSSL. Writing goes the other way: every writer ends in der_wrap, which puts tag and
 * length before finished content, so nested structures are built from the inside out.
 */
#include "crypto/der.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <ctime>
#include <memory>
#include <openssl/asn1.h>
#include <openssl/objects.h>

bool der_bytes::operator==(const der_bytes &other) const
{
    // Empty slices may hold a null pointer, which memcmp must not get; two of them are equal
    // wherever they point.
    return size == other.size && (size == 0 || memcmp(data, other.data, size) == 0);
}

bool der_reader::next(der_element *element)
{
    // Tags of more than one byte occur in none of the structures read here.
    if (rest.size < 2 || (rest.data[0] & 0x1f) == 0x1f)
        return false;
    size_t head = 2, length = rest.data[1];
    if (length & 0x80) {
        const size_t count = length & 0x7f;
        // The long form: 82 01 0a says that two length bytes follow, so head is 4 and length 266.
        // A count of 0 is BER's open length, which only closeElement handles.
        if (count < 1 || count > 4 || rest.size < head + count)
            return false;
        length = 0;
        for (size_t i = 0; i < count; ++i)
            length = length << 8 | rest.data[head + i];
        head += count;
    }
    // Written as a subtraction because head + length could overflow where size_t has 32 bits; head
    // is known to fit by now. Up to here nothing was changed, so a failure leaves reader and
    // element as they were.
    if (length > rest.size - head)
        return false;
    element->tag = rest.data[0];
    element->whole = { rest.data, head + length };
    element->content = { rest.data + head, length };
    rest = { rest.data + head + length, rest.size - head - length };
    return true;
}

std::vector<der_element> der_list(der_bytes content)
{
    std::vector<der_element> all;
    der_reader reader(content);
    // Stops at the first element that cannot be read and drops the rest without telling; who must
    // know needs a der_reader and at_end().
    for (der_element one; reader.next(&one);)
        all.push_back(one);
    return all;
}

// Takes one element of BER from the rest, and adds it to the DER.
static bool closeElement(der_bytes *rest, std::string *der, int depth)
{
    const int constructed = 0x20, open = 0x80, most = 32;
    const auto take = [rest](size_t size) { *rest = { rest->data + size, rest->size - size }; };
    const auto isAtEnd = [rest] { return rest->size >= 2 && rest->data[0] == 0 && rest->data[1] == 0; };
    // The depth limit keeps nested input from using up the stack. The size check also ends the
    // loop below when the end mark is missing.
    if (rest->size < 2 || depth > most)
        return false;
    const int tag = rest->data[0];
    const bool isOpen = (tag & constructed) && rest->data[1] == open;
    der_element element;
    std::string parts;
    bool known = true;
    if (isOpen) {
        take(2);
        while (!isAtEnd())
            if (!closeElement(rest, &parts, depth + 1))
                return false;
        take(2);
    } else {
        if (!der_reader(*rest).next(&element))
            return false;
        take(element.whole.size);
        der_bytes inside = element.content;
        // Of an element with a stated length, the inside is converted on trial. If a part of it
        // cannot be read, known turns false and the original bytes are kept, instead of failing
        // the whole.
        known = tag & constructed;
        while (known && inside.size)
            known = closeElement(&inside, &parts, depth + 1);
    }
    // Pieces of a string are joined under the plain tag: 24 80 04 01 41 04 01 42 00 00 becomes 04
    // 02 41 42. Other elements get a new header only if they were open or something inside them
    // changed; else they are copied byte for byte.
    if (known && tag == (DER_OCTET_STRING | constructed)) {
        std::string octets;
        for (const der_element &piece : der_list(der_from(parts)))
            octets += piece.content.text();
        *der += der_wrap(DER_OCTET_STRING, octets);
    } else
        *der += isOpen || (known && !(der_from(parts) == element.content)) ? der_wrap(tag, parts)
                                                                           : element.whole.text();
    return true;
}

std::string der_from_ber(der_bytes ber)
{
    std::string der;
    return closeElement(&ber, &der, 0) ? der : std::string();
}

bool der_get_int(der_bytes integer, int *value)
{
    // A set top bit means a negative number. Five bytes are allowed for a leading zero: 00 80 00
    // 00 00 is read as 2^31 and then refused by the last line, with *value already written, so
    // look at the result first.
    if (integer.size < 1 || integer.size > 5 || (integer.data[0] & 0x80))
        return false;
    uint64_t number = 0;
    for (size_t i = 0; i < integer.size; ++i)
        number = number << 8 | integer.data[i];
    *value = int(number);
    return number <= INT_MAX;
}

bool der_get_bits(der_bytes bit_string, der_bytes *content)
{
    // The first byte counts the unused bits at the end.
    if (bit_string.size < 1 || bit_string.data[0] != 0)
        return false;
    *content = { bit_string.data + 1, bit_string.size - 1 };
    return true;
}

bool der_parse_time(const std::string &text, int64_t *seconds, bool *zoned)
{
    const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const bool local = digits == text.size();
    const std::string whole = local ? text + "Z" : text;
    const std::unique_ptr<ASN1_TIME, decltype(&ASN1_TIME_free)> time(ASN1_TIME_new(), ASN1_TIME_free);
    tm parts = {};
    if (!time || whole.size() > 64 || !ASN1_STRING_set(time.get(), whole.data(), int(whole.size())))
        return false;
    // 12 digits are a two-digit year with seconds, 10 the same without them; "20240301083000Z" has
    // 14. OpenSSL reads the year by this type.
    time->type = digits == 12 || digits == 10 ? V_ASN1_UTCTIME : V_ASN1_GENERALIZEDTIME;
    if (!ASN1_TIME_to_tm(time.get(), &parts))
        return false;
    // For local time the "Z" was added only to satisfy the parser; mktime takes the same digits as
    // local, and -1 lets it find out whether summer time applied.
    parts.tm_isdst = -1;
    *seconds = local ? mktime(&parts) : timegm(&parts);
    if (zoned)
        *zoned = !local;
    return true;
}

std::string der_time_text(int64_t seconds, int tag)
{
    char text[32] = "";
    const time_t time = seconds;
    tm parts = {};
    if (gmtime_r(&time, &parts))
        strftime(text, sizeof text, tag == DER_UTC_TIME ? "%y%m%d%H%M%SZ" : "%Y%m%d%H%M%SZ", &parts);
    return text;
}

std::string der_time_as_known(int64_t seconds, bool zoned)
{
    char text[32] = "";
    const time_t time = seconds;
    tm parts = {};
    if (!zoned && localtime_r(&time, &parts))
        strftime(text, sizeof text, "%Y%m%d%H%M%S", &parts);
    return zoned ? der_time_text(seconds) : text;
}

bool der_get_time(const der_element &element, int64_t *seconds, bool *zoned)
{
    der_bytes text = element.content;
    if (element.tag != DER_UTC_TIME && element.tag != DER_GENERALIZED_TIME
        && (element.tag != DER_BIT_STRING || !der_get_bits(element.content, &text)))
        return false;
    return der_parse_time(text.text(), seconds, zoned);
}

std::string der_oid_text(der_bytes oid)
{
    if (oid.size < 1 || oid.size > 64)
        return {};
    // OpenSSL decodes whole elements only, so the content gets its header back.
    const std::string whole = der_wrap(DER_OID, oid.text());
    auto at = reinterpret_cast<const unsigned char *>(whole.data());
    const std::unique_ptr<ASN1_OBJECT, decltype(&ASN1_OBJECT_free)> object(
        d2i_ASN1_OBJECT(nullptr, &at, long(whole.size())), ASN1_OBJECT_free);
    char text[256] = "";
    // The 1 asks for numbers instead of names. The answer is the length needed, so one that
    // reaches the buffer's size means a text cut short, which is refused.
    const int length = object ? OBJ_obj2txt(text, sizeof text, object.get(), 1) : 0;
    return length > 0 && size_t(length) < sizeof text ? text : "";
}

std::string der_wrap(int tag, const std::string &content)
{
    std::string head(1, char(tag));
    size_t length = content.size();
    if (length < 0x80)
        return head + char(length) + content;
    // Low bytes come first and are put in front: 300 gives 01 2c, hence the header bytes 82 01 2c
    // after the tag.
    std::string bytes;
    for (; length; length >>= 8)
        bytes.insert(bytes.begin(), char(length));
    return head + char(0x80 | bytes.size()) + bytes + content;
}

std::string der_number(unsigned number)
{
    std::string octets(1, char(number & 0xff));
    while (number >>= 8)
        octets.insert(octets.begin(), char(number & 0xff));
    // 200 is c8, which would read as negative, so it is written as 00 c8. Zero still has its one
    // octet.
    const bool negative = octets[0] & 0x80;
    return der_wrap(DER_INTEGER, (negative ? std::string(1, '\0') : std::string()) + octets);
}

std::string der_bits(const std::string &octets)
{
    return der_wrap(DER_BIT_STRING, std::string(1, '\0') + octets);
}

std::string der_oid(const std::string &text)
{
    const std::unique_ptr<ASN1_OBJECT, decltype(&ASN1_OBJECT_free)> object(
        OBJ_txt2obj(text.c_str(), 1), ASN1_OBJECT_free);
    return object ? der_wrap(DER_OID,
               { reinterpret_cast<const char *>(OBJ_get0_data(object.get())), OBJ_length(object.get()) })
                  : std::string();
}
