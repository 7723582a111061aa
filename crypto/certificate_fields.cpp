#include "crypto/certificate_fields.h"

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
    if (names.next(DER_OID, &parameters))
        fields->key_parameters = der_oid_text(parameters.content);
    return true;
}

static void readExtension(const der_element &extension, certificate_fields *fields)
{
    der_reader parts(extension.content);
    der_element oid, critical, value;
    const int boolean = 0x01;
    if (!parts.next(DER_OID, &oid))
        return;
    parts.next(boolean, &critical);
    if (parts.next(DER_OCTET_STRING, &value))
        fields->extensions.push_back({ der_oid_text(oid.content), value.content });
}

bool certificate_read_fields(der_bytes certificate, certificate_fields *fields)
{
    *fields = certificate_fields();
    der_element whole, tbs, version, number, serial, method, oid, issuer, validity, subject, key, rest;
    if (!der_reader(certificate).next(DER_SEQUENCE, &whole)
        || !der_reader(whole.content).next(DER_SEQUENCE, &tbs))
        return false;
    der_reader parts(tbs.content);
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
        if (rest.tag == DER_CONTEXT + 3 && der_reader(rest.content).next(DER_SEQUENCE, &whole))
            for (const der_element &extension : der_list(whole.content))
                readExtension(extension, fields);
    return true;
}
