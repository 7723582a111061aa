// What stands in a certificate, to be shown. Reads also those whose texts break the rules, such as names in
// GBK. Plain C++, nothing raises.
#ifndef CRYPTO_CERTIFICATE_FIELDS_H
#define CRYPTO_CERTIFICATE_FIELDS_H

#include "crypto/der.h"

struct certificate_attribute {
    std::string oid;
    der_element value;
};

struct certificate_extension {
    std::string oid;
    der_bytes value; // DER
};

struct certificate_fields {
    int version = 1;
    der_bytes serial;
    std::string method; // OID of its signature, as the next two
    std::string key_method, key_parameters;
    der_bytes key;
    der_bytes key_info; // key and methods, in DER
    int64_t from = 0, to = 0;
    std::vector<certificate_attribute> issuer, subject;
    der_bytes issuer_name; // DER
    std::vector<certificate_extension> extensions;
};

// All points into the bytes given. False when they are no certificate.
bool certificate_read_fields(der_bytes certificate, certificate_fields *fields);

// Of a certificate, a list or an entry of one, in DER.
std::vector<certificate_extension> certificate_read_extensions(der_bytes list);

// A text in UTF-8 with signs that nobody would see written out, as in "[U+202E]": those without width, line
// ends and other controls, and what turns the writing round. They make one name look like another.
std::string text_as_seen(const std::string &utf8);

#endif
