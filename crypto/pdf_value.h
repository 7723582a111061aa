// The signature values of PDF signature fields, by their SubFilter. Plain C++, nothing raises.
#ifndef CRYPTO_PDF_VALUE_H
#define CRYPTO_PDF_VALUE_H

#include "crypto/certificate.h"
#include "crypto/timestamp.h"

struct kw_pdf_value_info { // filled as far as the value can be read
    std::string signer;    // certificate
    certificate_list carried;
    std::string digest_method;
    bool sm2 = false;
    bool is_timestamp = false; // of the document itself
    bool weak_digest = false;  // somebody may have exchanged the signed data
    int64_t time = 0;          // 0: the value does not say
    bool zoned = true;         // as in ses_signature
    int timestamp_state = 1;   // 0 good, 1 none, else the check's code
    timestamp_info timestamp;
};

// contents is the decoded Contents string, with the zeros that fill it up; data are the signed byte ranges;
// certificate is the field's Cert, which only "adbe.x509.rsa_sha1" needs. Answers a code of ses_result.
int kw_pdf_value_verify(const std::string &sub_filter, der_bytes contents, const byte_source &data,
    der_bytes certificate, kw_pdf_value_info *info);

#endif
