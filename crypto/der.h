// Reads DER in steps, without copying and without recursion: bytes of strangers. Plain C++, nothing raises.
#ifndef CRYPTO_DER_H
#define CRYPTO_DER_H

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct der_bytes { // belong to somebody else
    const unsigned char *data = nullptr;
    size_t size = 0;

    std::string text() const { return { reinterpret_cast<const char *>(data), size }; }
    explicit operator bool() const { return data != nullptr; }
    bool operator==(const der_bytes &other) const;
};

inline der_bytes der_from(const std::string &text)
{
    return { reinterpret_cast<const unsigned char *>(text.data()), text.size() };
}

enum der_tag {
    DER_INTEGER = 0x02,
    DER_BIT_STRING = 0x03,
    DER_OCTET_STRING = 0x04,
    DER_OID = 0x06,
    DER_UTF8_STRING = 0x0c,
    DER_PRINTABLE_STRING = 0x13,
    DER_IA5_STRING = 0x16,
    DER_UTC_TIME = 0x17,
    DER_GENERALIZED_TIME = 0x18,
    DER_BMP_STRING = 0x1e,
    DER_SEQUENCE = 0x30,
    DER_SET = 0x31,
    DER_CONTEXT = 0xa0, // [0], constructed; the next ones follow
};

struct der_element {
    int tag = -1;
    der_bytes whole, content; // whole begins with the tag
};

// The elements of a constructed one, one after another.
class der_reader {
public:
    explicit der_reader(der_bytes bytes)
        : rest(bytes)
    {
    }
    bool at_end() const { return rest.size == 0; }
    int peek() const { return rest.size ? rest.data[0] : -1; }
    bool next(der_element *element);
    // Passes over nothing when the next element has another tag.
    bool next(int tag, der_element *element) { return peek() == tag && next(element); }

private:
    der_bytes rest;
};

// All that can be read of them.
std::vector<der_element> der_list(der_bytes content);

// Many programs write messages in BER, with elements that state no length and strings in pieces. Answers the
// first element in DER, "" when it has no end. What states its length stays as it is: it may be signed.
std::string der_from_ber(der_bytes ber);

// Values; false for other content than they expect.
bool der_get_int(der_bytes integer, int *value);             // from 0 to 2^31 - 1
bool der_get_bits(der_bytes bit_string, der_bytes *content); // of whole bytes only
// Of an element that is a time, or a BIT STRING with a time's text; seconds since 1970 UTC. A text without
// zone counts as local time, and shows as it is written.
bool der_get_time(const der_element &element, int64_t *seconds, bool *zoned = nullptr);
bool der_parse_time(const std::string &text, int64_t *seconds, bool *zoned = nullptr);
// "20240301083000Z", UTC; DER_UTC_TIME has two digits for the year.
std::string der_time_text(int64_t seconds, int tag = DER_GENERALIZED_TIME);
std::string der_time_as_known(int64_t seconds, bool zoned); // the same, or "20240301163000", local time

std::string der_oid_text(der_bytes oid); // "1.2.156.10197.1.501", or "" for a wrong one

// Writing: each answers one element.
std::string der_wrap(int tag, const std::string &content);
std::string der_number(unsigned number);
std::string der_bits(const std::string &octets);
std::string der_oid(const std::string &text); // "" for a wrong text

#endif
