#include "seal/format/yCertificate.h"

#include <algorithm>

#include "crypto/algorithm.h"

struct OidName {
    const char *oid, *name;
};

static const OidName names[] = {
    // beside those of algorithms
    { "2.5.4.6", "C" },
    { "2.5.4.8", "S" },
    { "2.5.4.7", "L" },
    { "2.5.4.10", "O" },
    { "2.5.4.11", "OU" },
    { "2.5.4.3", "CN" },
    { "2.5.29.19", "Basic Constraints" },
    { "2.5.29.37", "Enhanced Key Usage" },
    { "1.3.6.1.5.5.7.2.1", "cps" },
    { "1.3.6.1.5.5.7.1.1", "Authority Information Access" },
    { "1.3.6.1.5.5.7.48.1", "Online Certificate Status Protocol" },
    { "1.3.6.1.5.5.7.48.2", "Certificate authority issuers" },
    { "2.5.29.35", "Authority Key Identifier" },
    { "2.5.29.17", "Subject Alternative Name" },
    { "2.5.29.14", "Subject Key Identifier" },
    { "1.3.6.1.5.5.7.3.1", "Server authentication" },
    { "1.3.6.1.5.5.7.3.2", "Client authentication" },
    { "2.5.29.15", "Key Usage" },
    { "2.5.29.31", "CRL Distribution Points" },
    { "2.5.4.13", "Description" },
    { "1.2.840.113549.1.9.1", "E" },
    { "2.5.29.32.0", "All Issuance Policies" },
    { "2.16.840.1.113730.1.1", "Netscape CertType" },
    { "2.23.140.1.2.1", "domain-validated" },
    { "2.16.840.1.114412.1.2", "Domain validated SSL certificate" },
    { "2.16.840.1.114412.1.1", "Organizationally Validated (OV) SSL Certificate" },
    { "2.23.140.1.2.2", "organization-validated" },
    { "1.3.6.1.4.1.4146.1.20", "organisation-validation" },
    { "1.2.840.10045.3.1.7", "ECDSA_P256" },
    { "1.3.132.0.34", "ECDSA_P384" },
    { "1.3.132.0.35", "ECDSA_P521" },
    { "1.3.6.1.5.5.7.2.2", "The user notices" },
    { "2.16.840.1.114414.1.7.23.1", "Domain validated certificate" },
    { "1.3.6.1.5.5.7.3.4", "Secure E-mail" },
    { "2.5.4.12", "T" },
    { "2.5.4.4", "SN" },
    { "1.2.156.112646", "Sichuan Digital Certificate Certification Management Center Co., Ltd" },
};

static const char *find(const std::string &oid)
{
    if (const algorithm *known = algorithm_find(oid))
        return known->shown;
    const auto *row = std::find_if(
        std::begin(names), std::end(names), [&oid](const OidName &each) { return oid == each.oid; });
    return row == std::end(names) ? nullptr : row->name;
}

std::string yCertificate::attributeName(const std::string &oid)
{
    const char *name = oid == "2.5.4.42" ? "G" : find(oid);
    return name ? name : "OID." + oid;
}

std::string yCertificate::oidName(const std::string &oid)
{
    const char *name = oid == "2.5.4.45" ? "UID" : find(oid);
    return name ? name : oid;
}
