/*
 * Walks the DER of a certificate in the order in which its fields stand, and hands out slices of
 * the caller's bytes, with OIDs turned into text. Reading opens the outer SEQUENCE, then the part
 * in it that holds the fields, and takes one after another from a single reader; a required field
 * that is missing or malformed ends it with false, perhaps with some results already filled in.
 * Names and extensions are read leniently: what does not fit is left out. The slices are good only
 * as long as the input bytes live. Apart from this, hidden characters of a text can be made
 * visible.
 */
#include "crypto/certificate_fields.h"

#include <algorithm>
#include <openssl/asn1.h>

// A pair without a leading OID or without a value is skipped, and the others keep their order.
// Each value keeps its tag, which tells how its text is encoded.
static std::vector<certificate_attribute> readName(const der_element &name)
{
    std::vector<certificate_attribute> attributes;
    for (const der_element &set : der_list(name.content))
        for (const der_element &pair : der_list(set.content)) {
            der_reader parts(pair.content);
            der_element oid, value;
            if (parts.next(DER_OID, &oid) && parts.next(&value))
                attributes.push_back({ der_oid_text(oid.content), value });
        }
    return attributes;
}

// Only times with seconds, in UTC.
static bool readTime(der_reader *validity, int64_t *seconds)
{
    der_element time;
    if (!validity->next(&time))
        return false;
    // "240301083000Z" has 13 characters, "20240301083000Z" 15; any other tag gives 0 and fails.
    // The checks come first because der_parse_time also takes times without seconds or zone.
    const size_t length = time.tag == DER_UTC_TIME ? 13 : time.tag == DER_GENERALIZED_TIME ? 15 : 0;
    return length && time.content.size == length && time.content.data[length - 1] == 'Z'
        && der_get_time(time, seconds);
}

static bool readKey(const der_element &info, certificate_fields *fields)
{
    der_reader parts(info.content);
    der_element algorithm, key, oid, parameters;
    if (!parts.next(DER_SEQUENCE, &algorithm) || !parts.next(DER_BIT_STRING, &key)
        || !der_get_bits(key.content, &fields->key))
        return false;
    der_reader names(algorithm.content);
    if (!names.next(DER_OID, &oid))
        return false;
    fields->key_method = der_oid_text(oid.content);
    // Parameters that are an OID, such as the curve of an EC key, are kept. Others, such as the
    // NULL of an RSA key, leave the text empty and are no failure.
    if (names.next(DER_OID, &parameters))
        fields->key_parameters = der_oid_text(parameters.content);
    return true;
}

std::vector<certificate_extension> certificate_read_extensions(der_bytes list)
{
    std::vector<certificate_extension> all;
    der_element whole;
    if (!der_reader(list).next(DER_SEQUENCE, &whole))
        return all;
    for (const der_element &extension : der_list(whole.content)) {
        const std::vector<der_element> parts = der_list(extension.content); // name, perhaps "critical", value
        // The last part is the value whether or not the flag stands before it. With a single part,
        // name and value would be the same element.
        if (parts.size() >= 2 && parts.back().tag == DER_OCTET_STRING)
            all.push_back({ der_oid_text(parts.front().content), parts.back().content });
    }
    return all;
}

bool certificate_read_fields(der_bytes certificate, certificate_fields *fields)
{
    *fields = certificate_fields();
    der_element whole, tbs, version, number, serial, method, oid, issuer, validity, subject, key, rest;
    if (!der_reader(certificate).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &tbs))
        return false;
    der_reader parts(tbs.content);
    // The version may be absent: then the reader does not move, the default of 1 stays, and the
    // serial number is read next. A stored 2 means version 3.
    if (parts.next(DER_CONTEXT, &version)) {
        if (!der_reader(version.content).next(DER_INTEGER, &number)
            || !der_get_int(number.content, &fields->version))
            return false;
        ++fields->version; // counted from 0
    }
    if (!parts.next(DER_INTEGER, &serial) || !parts.next(DER_SEQUENCE, &method)
        || !der_reader(method.content).next(DER_OID, &oid) || !parts.next(DER_SEQUENCE, &issuer)
        || !parts.next(DER_SEQUENCE, &validity) || !parts.next(DER_SEQUENCE, &subject)
        || !parts.next(DER_SEQUENCE, &key) || !readKey(key, fields))
        return false;
    der_reader times(validity.content);
    if (!readTime(&times, &fields->from) || !readTime(&times, &fields->to))
        return false;
    fields->key_info = key.whole;
    fields->serial = serial.content;
    fields->method = der_oid_text(oid.content);
    fields->issuer = readName(issuer);
    fields->issuer_name = issuer.whole;
    fields->subject = readName(subject);
    while (parts.next(&rest)) // unique identifiers may stand before the extensions
        if (rest.tag == DER_CONTEXT + 3)
            fields->extensions = certificate_read_extensions(rest.content);
    return true;
}

static bool isUnseen(unsigned long letter)
{
    static const struct {
        unsigned long first, last;
    } ranges[] = { { 0, 0x1f }, { 0x7f, 0x9f }, { 0xad, 0xad }, { 0x34f, 0x34f }, { 0x61c, 0x61c },
        { 0x115f, 0x1160 }, { 0x17b4, 0x17b5 }, { 0x180b, 0x180f }, { 0x200b, 0x200f }, { 0x2028, 0x202e },
        { 0x2060, 0x206f }, { 0x3164, 0x3164 }, { 0xfeff, 0xfeff }, { 0xffa0, 0xffa0 }, { 0xfff0, 0xfffb },
        { 0x1bca0, 0x1bca3 }, { 0x1d173, 0x1d17a }, { 0xe0000, 0xe007f } };
    return std::any_of(std::begin(ranges), std::end(ranges),
        [letter](const auto &range) { return range.first <= letter && letter <= range.last; });
}

std::string text_as_seen(const std::string &utf8)
{
    std::string result;
    for (size_t at = 0; at < utf8.size();) {
        unsigned long letter = 0;
        // A negative or zero length means that no character could be decoded here. Then one byte
        // is copied as it is and decoding resumes at the next, so broken text neither stops the
        // loop nor gets lost.
        const int length = UTF8_getc(
            reinterpret_cast<const unsigned char *>(utf8.data()) + at, int(utf8.size() - at), &letter);
        char number[32] = "";
        // At least four digits: 0xad becomes "[U+00AD]". For visible characters the buffer stays
        // empty, and their own bytes are copied.
        if (length > 0 && isUnseen(letter))
            snprintf(number, sizeof number, "[U+%04lX]", letter);
        const size_t size = length > 0 ? size_t(length) : 1;
        result += *number ? number : utf8.substr(at, size);
        at += size;
    }
    return result;
}
