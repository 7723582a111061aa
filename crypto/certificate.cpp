#include "crypto/certificate.h"

#include "crypto/certificate_fields.h"
#include "crypto/digest.h"
#include "crypto/proven.h"

#include <algorithm>
#include <array>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

const char sm2_identity[] = "1234567812345678";

static x509_ptr readWhole(der_bytes certificate)
{
    const unsigned char *at = certificate.data;
    x509_ptr result(certificate.size ? d2i_X509(nullptr, &at, long(certificate.size)) : nullptr);
    if (result && at != certificate.data + certificate.size)
        result.reset();
    return result;
}

// Some authorities write names in GBK and call them UTF-8, which OpenSSL does not read. It reads them under
// another tag. Then the certificate keeps its own bytes beside it: they are what was signed.
static int placeOfBytes()
{
    const auto drop = [](void *, void *bytes, CRYPTO_EX_DATA *, int, long, void *) {
        delete static_cast<std::string *>(bytes);
    };
    static const int place = X509_get_ex_new_index(0, nullptr, nullptr, nullptr, drop);
    return place;
}

static const std::string *bytesBeside(const X509 *certificate)
{
    return static_cast<const std::string *>(X509_get_ex_data(certificate, placeOfBytes()));
}

static bool isUtf8(der_bytes text)
{
    unsigned long letter = 0;
    for (int length = 0; text.size; text = { text.data + length, text.size - size_t(length) }) {
        length = UTF8_getc(text.data, int(std::min<size_t>(text.size, 8)), &letter);
        if (length < 1)
            return false;
    }
    return true;
}

static x509_ptr readWithOtherTags(der_bytes certificate)
{
    certificate_fields fields;
    std::string changed = certificate.text();
    if (!certificate_read_fields(certificate, &fields))
        return nullptr;
    for (const auto *name : { &fields.issuer, &fields.subject })
        for (const auto &[oid, value] : *name)
            if (value.tag == DER_UTF8_STRING && !isUtf8(value.content))
                changed[size_t(value.whole.data - certificate.data)] = V_ASN1_T61STRING;
    x509_ptr result = readWhole(der_from(changed));
    auto bytes = std::make_unique<std::string>(certificate.text());
    if (!result || X509_set_ex_data(result.get(), placeOfBytes(), bytes.get()) != 1)
        return nullptr;
    bytes.release(); // now the certificate's
    return result;
}

static x509_ptr readAnew(der_bytes certificate)
{
    x509_ptr result = readWhole(certificate);
    return result ? std::move(result) : readWithOtherTags(certificate);
}

// Checking one signature asks for the same few certificates several times, and reading their keys takes as
// long as using them.
x509_ptr x509_read(der_bytes certificate)
{
    struct Known {
        std::string bytes;
        x509_ptr certificate;
    };
    static thread_local std::array<Known, 8> known;
    static thread_local size_t oldest = 0;
    for (const Known &one : known)
        if (one.certificate && der_from(one.bytes) == certificate && X509_up_ref(one.certificate.get()) == 1)
            return x509_ptr(one.certificate.get());
    x509_ptr result = readAnew(certificate);
    if (result && X509_up_ref(result.get()) == 1) {
        known[oldest] = { certificate.text(), x509_ptr(result.get()) };
        oldest = (oldest + 1) % known.size();
    }
    return result;
}

std::string x509_write(const X509 *certificate)
{
    if (const std::string *own = certificate ? bytesBeside(certificate) : nullptr)
        return *own;
    unsigned char *data = nullptr;
    const int length = certificate ? i2d_X509(certificate, &data) : 0;
    std::string bytes(reinterpret_cast<char *>(data), size_t(length > 0 ? length : 0));
    OPENSSL_free(data);
    return bytes;
}

bool x509_valid_at(const X509 *certificate, int64_t seconds)
{
    const time_t time = seconds;
    const int from = ASN1_TIME_cmp_time_t(X509_get0_notBefore(certificate), time);
    const int to = ASN1_TIME_cmp_time_t(X509_get0_notAfter(certificate), time);
    return from != -2 && from <= 0 && to >= 0; // -2: no time at all
}

// Old roots tell nothing of what they are for. Others have to: people's certificates may lie among the
// trusted ones.
static bool mayIssue(X509 *authority)
{
    const uint32_t flags = X509_get_extension_flags(authority);
    return (flags & EXFLAG_BCONS ? flags & EXFLAG_CA : flags & EXFLAG_SI)
        && (X509_get_key_usage(authority) & KU_KEY_CERT_SIGN);
}

// A forger finds two certificates of one MD5 or SHA-1 digest, and lets the harmless one be signed.
static bool hasStrongSignature(X509 *certificate)
{
    const int least = 112;
    int strength = 0;
    return X509_get_signature_info(certificate, nullptr, nullptr, &strength, nullptr) == 1
        && strength >= least;
}

// Others can compute the private key to a short one, as to the RSA keys of 512 bits that some old cards hold.
static bool hasStrongKey(const X509 *certificate)
{
    const int least = 80; // RSA with 1024 bits
    const EVP_PKEY *key = X509_get0_pubkey(certificate);
    return key && EVP_PKEY_get_security_bits(key) >= least;
}

// Some are for web servers or timestamps and nothing else (RFC 5280, 4.2.1.12).
static bool isForMachines(const X509 *certificate)
{
    const std::unique_ptr<EXTENDED_KEY_USAGE, decltype(&EXTENDED_KEY_USAGE_free)> uses(
        static_cast<EXTENDED_KEY_USAGE *>(X509_get_ext_d2i(certificate, NID_ext_key_usage, nullptr, nullptr)),
        EXTENDED_KEY_USAGE_free);
    bool machines = false, others = false;
    for (int i = 0; uses && i < sk_ASN1_OBJECT_num(uses.get()); ++i) {
        const int use = OBJ_obj2nid(sk_ASN1_OBJECT_value(uses.get(), i));
        const int of_machines[] = { NID_server_auth, NID_ms_sgc, NID_ns_sgc, NID_pkInitKDC, NID_ipsec_IKE,
            NID_time_stamp, NID_OCSP_sign };
        const bool forMachines = std::count(std::begin(of_machines), std::end(of_machines), use);
        machines = machines || forMachines;
        others = others || (!forMachines && use != NID_client_auth); // which both log in with
    }
    return machines && !others;
}

static bool isForClocks(X509 *certificate)
{
    return (X509_get_extension_flags(certificate) & EXFLAG_XKUSAGE)
        && (X509_get_extended_key_usage(certificate) & XKU_TIMESTAMP);
}

bool x509_may_certify(X509 *authority, X509 *certificate)
{
    // What an authority is for holds for all below it.
    if (isForMachines(authority) && !(isForMachines(certificate) && isForClocks(authority)))
        return false;
    const std::unique_ptr<NAME_CONSTRAINTS, decltype(&NAME_CONSTRAINTS_free)> names(
        static_cast<NAME_CONSTRAINTS *>(X509_get_ext_d2i(authority, NID_name_constraints, nullptr, nullptr)),
        NAME_CONSTRAINTS_free);
    return !names || NAME_CONSTRAINTS_check(certificate, names.get()) == X509_V_OK;
}

static bool isAuthority(X509 *certificate) { return X509_get_extension_flags(certificate) & EXFLAG_CA; }

// OpenSSL's own check knows neither the identity of SM2 signers nor the bytes beside a certificate.
bool x509_has_signed(const X509 *issuer, der_bytes signed_bytes)
{
    der_element whole, names, method, oid, signature;
    der_bytes value;
    if (!issuer || !der_reader(signed_bytes).next(DER_SEQUENCE, &whole))
        return false;
    der_reader parts(whole.content);
    return parts.next(DER_SEQUENCE, &names) && parts.next(DER_SEQUENCE, &method)
        && der_reader(method.content).next(DER_OID, &oid) && parts.next(DER_BIT_STRING, &signature)
        && der_get_bits(signature.content, &value)
        && signature_verify(issuer, der_oid_text(oid.content), source_of(names.whole), value);
}

bool x509_same_name(der_bytes name, der_bytes other)
{
    if (name == other) // names in GBK, which OpenSSL doesn't read, have no other form
        return true;
    const auto read = [](der_bytes one) {
        return std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)>(
            d2i_X509_NAME(nullptr, &one.data, long(one.size)), X509_NAME_free);
    };
    const auto first = read(name), second = read(other);
    ERR_clear_error();
    return first && second && X509_NAME_cmp(first.get(), second.get()) == 0;
}

static bool isIssuedBy(der_bytes certificate, der_bytes authority)
{
    const x509_ptr issued = x509_read(certificate), issuer = x509_read(authority);
    if (!issued || !issuer
        || X509_NAME_cmp(X509_get_issuer_name(issued.get()), X509_get_subject_name(issuer.get())) != 0
        || !hasStrongKey(issuer.get()) || !hasStrongKey(issued.get()))
        return false;
    const ASN1_TIME *from = X509_get0_notBefore(issued.get());
    if (!(certificate == authority)
        && (!mayIssue(issuer.get()) || !hasStrongSignature(issued.get())
            || (X509_get_extension_flags(issued.get()) & EXFLAG_CRITICAL) // one that nobody knows here (4.2)
            || !x509_may_certify(issuer.get(), issued.get())
            || (isAuthority(issued.get()) && X509_get_pathlen(issuer.get()) == 0)
            || ASN1_TIME_compare(from, X509_get0_notBefore(issuer.get())) < 0
            || ASN1_TIME_compare(X509_get0_notAfter(issuer.get()), from) < 0))
        return false;
    const bool valid = x509_has_sm2_key(issuer.get()) || bytesBeside(issued.get())
        ? x509_has_signed(issuer.get(), certificate)
        : X509_verify(issued.get(), X509_get0_pubkey(issuer.get())) == 1;
    ERR_clear_error();
    return valid;
}

bool x509_is_issued_by(der_bytes certificate, der_bytes authority)
{
    return is_proven({ certificate, authority }, [&] { return isIssuedBy(certificate, authority); });
}

bool x509_is_for_signing(const X509 *certificate)
{
    const uint32_t uses = KU_DIGITAL_SIGNATURE | KU_NON_REPUDIATION; // one that tells none is for all
    return certificate && (X509_get_key_usage(const_cast<X509 *>(certificate)) & uses)
        && !isForMachines(certificate);
}

// Who signs documents, too, would be his own clock, or his friend's (RFC 3161, 2.3).
bool x509_is_for_timestamps(const X509 *certificate)
{
    return certificate && isForClocks(const_cast<X509 *>(certificate)) && !x509_is_for_signing(certificate);
}

bool is_sm2_key(const EVP_PKEY *key) { return key && EVP_PKEY_is_a(key, "SM2"); }

bool x509_has_sm2_key(const X509 *certificate)
{
    return certificate && is_sm2_key(X509_get0_pubkey(certificate));
}

int public_key_bits(der_bytes key_info)
{
    const unsigned char *at = key_info.data;
    EVP_PKEY *key = key_info.size ? d2i_PUBKEY(nullptr, &at, long(key_info.size)) : nullptr;
    const int bits = key ? EVP_PKEY_get_bits(key) : 0;
    EVP_PKEY_free(key);
    return bits;
}

// The DER INTEGER of a big-endian number.
static std::string integerOf(der_bytes number)
{
    while (number.size > 1 && *number.data == 0)
        number = { number.data + 1, number.size - 1 };
    return der_wrap(
        DER_INTEGER, (*number.data & 0x80 ? std::string(1, '\0') : std::string()) + number.text());
}

// An SM2 value as OpenSSL wants it. Others write its two numbers bare, fill them up with zeros, or forget the
// one that keeps a number positive.
static std::string sm2Value(der_bytes signature)
{
    der_element pair, r, s;
    if (signature.size == 64) {
        r.content = { signature.data, 32 };
        s.content = { signature.data + 32, 32 };
    } else {
        der_reader whole(signature);
        if (!whole.next(DER_SEQUENCE, &pair) || !whole.at_end())
            return {};
        der_reader numbers(pair.content);
        if (!numbers.next(DER_INTEGER, &r) || !numbers.next(DER_INTEGER, &s) || !numbers.at_end()
            || !r.content.size || !s.content.size)
            return {};
    }
    return der_wrap(DER_SEQUENCE, integerOf(r.content) + integerOf(s.content));
}

static bool isOneOf(const EVP_PKEY *key, std::initializer_list<const char *> names)
{
    return key && std::any_of(names.begin(), names.end(), [key](const char *name) {
        return EVP_PKEY_is_a(key, name);
    });
}

// Their keys digest the data in a way of their own, and want it in one piece.
static bool takesWhole(const EVP_PKEY *key) { return isOneOf(key, { "ED25519", "ED448" }); }

bool signature_is_known(const X509 *certificate, const std::string &method)
{
    const EVP_PKEY *key = certificate ? X509_get0_pubkey(certificate) : nullptr;
    return is_sm2_key(key) || takesWhole(key)
        || (isOneOf(key, { "RSA", "RSA-PSS", "EC", "DSA" }) && digest_method(method));
}

bool signature_verify(const X509 *certificate, const std::string &method, const byte_source &data,
    der_bytes signature, rsa_form form, const std::string &mask_method)
{
    EVP_PKEY *key = certificate ? X509_get0_pubkey(certificate) : nullptr;
    const bool sm2 = is_sm2_key(key), whole = takesWhole(key);
    const EVP_MD *md = whole ? nullptr : digest_method(sm2 ? sm3_oid : method);
    const EVP_MD *mask = mask_method.empty() ? md : digest_method(mask_method);
    const std::string converted = sm2 ? sm2Value(signature) : std::string();
    if (sm2)
        signature = der_from(converted);
    if (!key || (!md && !whole) || !signature.size)
        return false;
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    if (!check || !context
        || (sm2 && EVP_PKEY_CTX_set1_id(context.get(), sm2_identity, sizeof sm2_identity - 1) <= 0))
        return false;
    EVP_MD_CTX_set_pkey_ctx(check.get(), context.get());
    bool good = EVP_DigestVerifyInit(check.get(), nullptr, md, nullptr, key) == 1;
    if (form == RSA_PSS) // the salt may have any length
        good = good && mask && EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PSS_PADDING) == 1
            && EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), mask) == 1;
    std::string all;
    const byte_sink sink = [&](der_bytes piece) {
        if (whole)
            all.append(reinterpret_cast<const char *>(piece.data), piece.size);
        else
            good = good && EVP_DigestVerifyUpdate(check.get(), piece.data, piece.size) == 1;
    };
    if (!good || !data(sink) || !good)
        return false;
    return whole
        ? EVP_DigestVerify(check.get(), signature.data, signature.size, der_from(all).data, all.size()) == 1
        : EVP_DigestVerifyFinal(check.get(), signature.data, signature.size) == 1;
}
