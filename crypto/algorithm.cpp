/*
 * Turns the OID or name of an algorithm into a row that tells which OpenSSL key and digest belong
 * to it. algorithm_find() walks the table that algorithms() builds at its first call, and the
 * first row that fits wins. The rows are constant and never freed, so a pointer to one stays good
 * until the process ends and callers need not copy it.
 */
#include "crypto/algorithm.h"

#include <strings.h>

// Constants at namespace level are private to their source file unless declared extern before,
// which the included header does. Without it, other files would not link.
const char sm3_oid[] = "1.2.156.10197.1.401";
const char sm2_oid[] = "1.2.156.10197.1.301";
const char sm2_with_sm3[] = "1.2.156.10197.1.501";

// The table is built once, by the first caller, while other threads that ask meanwhile wait. A row
// that leaves out its last column is NOT_IN_SEALS, and empty braces leave both names null. When
// adding a row, keep OIDs and names unique, since a second one alike would never be found.
const std::vector<algorithm> &algorithms()
{
    // Never destroyed, as threads may ask while the program ends.
    static const auto &rows = *new std::vector<algorithm>{
        { sm3_oid, "SM3", { "SM3" }, nullptr, "SM3" },
        { "1.2.156.10197.1.401.1", nullptr, {}, nullptr, "SM3" }, // the same, said to be without a key
        { "1.2.840.113549.2.5", "md5", { "MD5" }, nullptr, "MD5" },
        { "1.3.14.3.2.26", "sha1", { "SHA1", "SHA-1" }, nullptr, "SHA1" },
        { "2.16.840.1.101.3.4.2.1", "sha256", { "SHA256", "SHA-256" }, nullptr, "SHA256" },
        { "2.16.840.1.101.3.4.2.2", "sha384", { "SHA384", "SHA-384" }, nullptr, "SHA384" },
        { "2.16.840.1.101.3.4.2.3", "sha512", { "SHA512", "SHA-512" }, nullptr, "SHA512" },
        { "2.16.840.1.101.3.4.2.8", "sha3-256", {}, nullptr, "SHA3-256" },
        { "2.16.840.1.101.3.4.2.9", "sha3-384", {}, nullptr, "SHA3-384" },
        { "2.16.840.1.101.3.4.2.10", "sha3-512", {}, nullptr, "SHA3-512" },

        // Makers of seals name the same by the curve, too.
        { sm2_with_sm3, "SM3WithSM2", {}, "SM2", "SM3", IN_SEALS },
        { sm2_oid, "SM2 elliptic curve cryptography", {}, "SM2", "SM3", IN_SEALS },
        { "1.2.156.10197.1.301.1", nullptr, {}, "SM2", "SM3", IN_SEALS },

        { "1.2.840.113549.1.1.1", "RSA", {}, "RSA", nullptr },
        { "1.2.840.113549.1.1.4", nullptr, {}, "RSA", "MD5" },
        { "1.2.840.113549.1.1.5", "sha1-with-rsa-signature", {}, "RSA", "SHA1", IN_RSA_SEALS },
        { "1.2.840.16013.1.1.5", nullptr, {}, "RSA", "SHA1", IN_RSA_SEALS },
        { "2.3.72.65.49.87.105.116.104.82.83.65", nullptr, {}, "RSA", "SHA1", // the text "SHA1WithRSA"
            IN_RSA_SEALS },
        { "1.3.14.3.2.29", "sha1RSA", {}, "RSA", "SHA1" },
        { "1.2.840.113549.1.1.11", "sha256RSA", {}, "RSA", "SHA256" },
        { "1.2.840.113549.1.1.12", "sha384RSA", {}, "RSA", "SHA384" },
        { "1.2.840.113549.1.1.13", "sha512RSA", {}, "RSA", "SHA512" },
        { "2.16.840.1.101.3.4.3.14", "sha3-256RSA", {}, "RSA", "SHA3-256" },
        { "2.16.840.1.101.3.4.3.15", "sha3-384RSA", {}, "RSA", "SHA3-384" },
        { "2.16.840.1.101.3.4.3.16", "sha3-512RSA", {}, "RSA", "SHA3-512" },

        { "1.2.840.10045.2.1", "ECC", {}, "EC", nullptr },
        { "1.2.840.10045.4.3.2", "sha256ECDSA", {}, "EC", "SHA256" },
        { "1.2.840.10045.4.3.3", "sha384ECDSA", {}, "EC", "SHA384" },
        { "1.2.840.10045.4.3.4", "sha512ECDSA", {}, "EC", "SHA512" },
        { "2.16.840.1.101.3.4.3.10", "sha3-256ECDSA", {}, "EC", "SHA3-256" },
        { "2.16.840.1.101.3.4.3.11", "sha3-384ECDSA", {}, "EC", "SHA3-384" },
        { "2.16.840.1.101.3.4.3.12", "sha3-512ECDSA", {}, "EC", "SHA3-512" },
        // These digest by themselves what they sign.
        { "1.3.101.112", "Ed25519", {}, "ED25519", nullptr },
        { "1.3.101.113", "Ed448", {}, "ED448", nullptr },
    };
    return rows;
}

// Only whole names count, and the shown text is not searched: "sha-256" finds the row
// 2.16.840.1.101.3.4.2.1 by its second name, but "sha256RSA" finds nothing. An empty name gives
// null, too.
const algorithm *algorithm_find(const std::string &name)
{
    // Many rows have no names, and strcasecmp() must not get a null pointer, hence the test before
    // it.
    const auto is = [&name](const char *known) { return known && strcasecmp(known, name.c_str()) == 0; };
    for (const algorithm &row : algorithms())
        if (is(row.oid) || is(row.names[0]) || is(row.names[1]))
            return &row;
    return nullptr;
}
