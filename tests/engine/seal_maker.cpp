/*
 * Puts certificates, seals and signed values together as DER strings and offers them to the engine
 * through a table of C functions. derElement wraps content in a tag and a length, small helpers
 * give it fixed tags, and OpenSSL makes the keys, certificates and SM2 signatures. A TestProvider
 * makes its identities and its seal in the constructor; the functions of the table then find it
 * through two static pointers, not through their arguments. Signing takes two calls in one thread:
 * the first, without a buffer, makes and keeps the value, and the second copies it out.
 */
#include "tests/engine/seal_maker.h"

#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "crypto/signed_data.h"

#include <cstring>
#include <openssl/x509v3.h>
#include <stdexcept>

// SM2 mixes this ID into the digest ahead of the message. signContext signs with it and isTrusted
// checks with it, so both have to use the same bytes.
static const char identityText[] = "1234567812345678";

static void must(bool done)
{
    if (!done)
        throw std::runtime_error("OpenSSL refused");
}

// The tag has to fit in one byte, and the content has to stay below 2^24 bytes, as three length
// bytes are the longest form here.
std::string derElement(int tag, const std::string &content)
{
    std::string length;
    // DER wants the shortest form of a length: 100 bytes give 64, 200 give 81 C8, and 300 give 82
    // 01 2C. The casts to char keep the low eight bits, so the shifted sizes need no mask.
    if (content.size() < 128)
        length = std::string(1, char(content.size()));
    else if (content.size() < 256)
        length = std::string("\x81") + char(content.size());
    else if (content.size() < 65536)
        length = std::string("\x82") + char(content.size() >> 8) + char(content.size());
    else
        length = std::string("\x83") + char(content.size() >> 16) + char(content.size() >> 8)
            + char(content.size());
    return char(tag) + length + content;
}

// The result has its own tag and length already, so it goes into a sequence without derElement.
static std::string oid(const char *text)
{
    ASN1_OBJECT *object = OBJ_txt2obj(text, 1);
    unsigned char *bytes = nullptr;
    // With a null pointer to start from, OpenSSL allocates the buffer itself, which is why
    // OPENSSL_free follows.
    const int length = i2d_ASN1_OBJECT(object, &bytes);
    const std::string result(reinterpret_cast<char *>(bytes), size_t(length));
    OPENSSL_free(bytes);
    ASN1_OBJECT_free(object);
    return result;
}

static std::string sequence(const std::string &content) { return derElement(0x30, content); }
// One content byte holds 0 to 127; from 128 on the top bit would make the number negative.
static std::string integer(int value) { return derElement(2, std::string(1, char(value))); }
// The leading zero says that no bits of the last byte are unused.
static std::string bits(const std::string &content) { return derElement(3, std::string(1, '\0') + content); }
static std::string octets(const std::string &content) { return derElement(4, content); }
static const char sm2Method[] = "1.2.156.10197.1.501";

// The caller gives the result back through dropContext, because a key context that was set by hand
// stays with whoever set it.
static EVP_MD_CTX *signContext(EVP_PKEY *key)
{
    EVP_MD_CTX *context = EVP_MD_CTX_new();
    EVP_PKEY_CTX *keyContext = EVP_PKEY_CTX_new(key, nullptr);
    // The ID has to be in the key context before EVP_DigestSignInit, which starts the digest with
    // it.
    must(EVP_PKEY_CTX_set1_id(keyContext, identityText, strlen(identityText)) > 0);
    EVP_MD_CTX_set_pkey_ctx(context, keyContext);
    must(EVP_DigestSignInit(context, nullptr, EVP_sm3(), nullptr, key) == 1);
    return context;
}

static void dropContext(EVP_MD_CTX *context)
{
    // The key context is fetched first, since it cannot be asked for once the digest context is
    // gone.
    EVP_PKEY_CTX *keyContext = EVP_MD_CTX_get_pkey_ctx(context);
    EVP_MD_CTX_free(context);
    EVP_PKEY_CTX_free(keyContext);
}

std::string sm2Sign(const TestIdentity &identity, const std::string &message)
{
    EVP_MD_CTX *context = signContext(identity.key.get());
    const auto data = reinterpret_cast<const unsigned char *>(message.data());
    // The first call tells the greatest length, the second the true one. The two numbers in the
    // DER signature vary in length, so the string is cut to size afterwards.
    size_t length = 0;
    must(EVP_DigestSign(context, nullptr, &length, data, message.size()) == 1);
    std::string signature(length, '\0');
    must(EVP_DigestSign(
             context, reinterpret_cast<unsigned char *>(signature.data()), &length, data, message.size())
        == 1);
    dropContext(context);
    signature.resize(length);
    return signature;
}

TestIdentity newIdentity(const std::string &name, const TestIdentity *issuer, int fromDay, int toDay)
{
    // plainSignature names a certificate by issuer and serial number, so every certificate gets a
    // number of its own, from 1001 on.
    static int serial = 1000;
    EVP_PKEY *key = EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2");
    must(key != nullptr);
    // From here on the shared pointer frees the key, also when a later step throws.
    TestIdentity identity = { { key, EVP_PKEY_free }, {} };
    X509 *certificate = X509_new();
    // Versions count from zero, so 2 stands for X.509 v3.
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), ++serial);
    X509_time_adj_ex(X509_getm_notBefore(certificate), fromDay, 0, nullptr);
    X509_time_adj_ex(X509_getm_notAfter(certificate), toDay, 0, nullptr);
    X509_NAME *subject = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(
        subject, "CN", MBSTRING_UTF8, reinterpret_cast<const unsigned char *>(name.c_str()), -1, -1, 0);
    if (issuer) {
        const x509_ptr parent = x509_read(der_from(issuer->certificate));
        X509_set_issuer_name(certificate, X509_get_subject_name(parent.get()));
    } else
        X509_set_issuer_name(certificate, subject);
    X509_set_pubkey(certificate, key);
    // Signing comes after all fields are set, as it covers them. Without an issuer the new key
    // signs its own certificate.
    EVP_MD_CTX *context = signContext(issuer ? issuer->key.get() : key);
    must(X509_sign_ctx(certificate, context) > 0);
    dropContext(context);
    identity.certificate = x509_write(certificate);
    X509_free(certificate);
    return identity;
}

static std::string timeText(const char *format, time_t when)
{
    // The longest format used here gives 15 characters, so 32 are enough.
    char text[32];
    tm utc = {};
    gmtime_r(&when, &utc);
    strftime(text, sizeof text, format, &utc);
    return text;
}

std::string TestSeal::bytes(const TestIdentity &maker, const TestIdentity &signer) const
{
    // Below version 4 times are UTCTime with two digits for the year, from 4 on GeneralizedTime
    // with four.
    const auto day = [this](int days) {
        const time_t when = time(nullptr) + days * 86400;
        return version < 4 ? derElement(0x17, timeText("%y%m%d%H%M%SZ", when))
                           : derElement(0x18, timeText("%Y%m%d%H%M%SZ", when));
    };
    const std::string header = sequence(
        derElement(textTag, "ES") + integer(version) + derElement(textTag, "test"));
    const std::string property = sequence(integer(1) + derElement(0x0c, "测试公章")
        + (version < 4 ? "" : integer(1)) + sequence(octets(signer.certificate)) + day(-6) + day(fromDay)
        + day(toDay));
    // Without a picture of its own the seal is a green square, which the tests see as "090".
    const std::string show = sequence(derElement(textTag, pictureType)
        + octets(picture.empty() ? squarePicture(0, 255, 0) : picture) + integer(40) + integer(40));
    const std::string info = sequence(header + derElement(textTag, "1001") + property + show);
    const std::string head = octets(maker.certificate) + oid(method.c_str());
    // Below version 4 the maker's certificate and the method are signed together with the info and
    // share an inner sequence with the signature. From 4 on the info alone is signed and the rest
    // stands beside it.
    if (version < 4)
        return sequence(info + sequence(head + bits(sm2Sign(maker, sequence(info + head)))));
    return sequence(info + head + bits(sm2Sign(maker, info)));
}

std::string signedValue(int version, const std::string &seal, const TestIdentity &signer,
    const std::string &digest, const std::string &property, time_t when, const std::string &method,
    const std::string &time)
{
    const std::string usual = timeText("%Y%m%d%H%M%SZ", when);
    const std::string head = octets(signer.certificate) + oid(method.c_str());
    // An element passed in as time goes in as it is, whatever the version. The signature covers
    // this whole sequence, which holds the certificate and the method below version 4 only.
    const std::string toSign = sequence(integer(version) + seal
        + (!time.empty()      ? time
                : version < 4 ? bits(usual)
                              : derElement(0x18, usual))
        + bits(digest) + derElement(0x16, property) + (version < 4 ? head : ""));
    return sequence(toSign + (version < 4 ? "" : head) + bits(sm2Sign(signer, toSign)));
}

std::string plainSignature(const TestIdentity &signer, const std::string &digest, const std::string &stated,
    const std::string &beside)
{
    // Without a stated digest the message holds the digest itself. With one it holds what is
    // beside, and an empty string there leaves the content out.
    const std::string &content = stated.empty() ? digest : beside;
    const x509_ptr certificate = x509_read(der_from(signer.certificate));
    unsigned char *name = nullptr, *serial = nullptr;
    const int nameLength = i2d_X509_NAME(X509_get_issuer_name(certificate.get()), &name);
    const int serialLength = i2d_ASN1_INTEGER(X509_get0_serialNumber(certificate.get()), &serial);
    const std::string issuer = sequence(std::string(reinterpret_cast<char *>(name), size_t(nameLength))
        + std::string(reinterpret_cast<char *>(serial), size_t(serialLength)));
    OPENSSL_free(name);
    OPENSSL_free(serial);
    const std::string sm3 = sequence(oid("1.2.156.10197.1.401"));
    const std::string attributes = stated.empty()
        ? ""
        : derElement(0xa0, sequence(oid("1.2.840.113549.1.9.4") + derElement(0x31, octets(stated))));
    // The signature is made over digest in either case, so the attributes do not enter into it.
    const std::string info = sequence(integer(1) + issuer + sm3 + attributes
        + sequence(oid("1.2.156.10197.1.301.1")) + octets(sm2Sign(signer, digest)));
    return sequence(oid("1.2.156.10197.6.1.4.2.2")
        + derElement(0xa0,
            sequence(integer(1) + derElement(0x31, sm3)
                + sequence(oid("1.2.156.10197.6.1.4.2.1")
                    + (content.empty() ? "" : derElement(0xa0, octets(content))))
                + derElement(0xa0, signer.certificate) + derElement(0x31, info))));
}

// ---- the provider ----

// The thread's own, or for threads without one the latest.
static TestProvider *latest;
static thread_local TestProvider *own;
// Looked up at each use, so a TestProvider has to be alive whenever a function of the table is
// called.
#define provider (own ? own : latest)
static thread_local std::string kept; // SM2 values differ in length from run to run

// Without a buffer it tells the length alone. A buffer that is too small gets an error, and
// neither it nor the length is changed.
static int give(const std::string &data, unsigned char *out, int *length)
{
    if (out && length && *length < int(data.size()))
        return 0x0D003004;
    if (out)
        memcpy(out, data.data(), data.size());
    if (length)
        *length = int(data.size());
    return 0;
}

static std::string text(const unsigned char *data, int length)
{
    return { reinterpret_cast<const char *>(data), size_t(length) };
}

static int getInfo(OES_OUT(name), OES_OUT(company), OES_OUT(version), OES_OUT(extend))
{
    give("test", name, name_len);
    give("测试", company, company_len);
    give("1.0", version, version_len);
    return give("", extend, extend_len);
}
static int getDigestMethod(OES_OUT(method)) { return give("1.2.156.10197.1.401", method, method_len); }
static int getSignMethod(OES_OUT(method)) { return give(sm2Method, method, method_len); }
static int getTime(OES_OUT(date)) { return give(timeText("%Y%m%d%H%M%SZ", time(nullptr)), date, date_len); }

static int sign(
    OES_IN(seal_id), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(date), OES_OUT(value))
{
    (void)method, (void)method_len, (void)date, (void)date_len;
    // A failure set by the test goes before a wrong seal ID; "1001" is the ID that TestSeal::bytes
    // writes.
    if (provider->failure || text(seal_id, seal_id_len) != "1001")
        return provider->failure ? provider->failure : 0x0D003008;
    provider->property = text(property, property_len);
    // The call with a buffer hands out what the call before it kept, even if its digest differs.
    if (!value)
        kept = signedValue(provider->version, provider->seal, provider->signer, text(digest, digest_len),
            provider->property, provider->when ? provider->when : time(nullptr));
    return give(kept, value, value_len);
}

static int rawSign(void *, OES_IN(cert), OES_IN(property), OES_IN(digest), OES_OUT(value))
{
    (void)cert, (void)cert_len, (void)property, (void)property_len;
    if (provider->failure)
        return provider->failure;
    if (!value)
        kept = plainSignature(provider->signer, text(digest, digest_len));
    return give(kept, value, value_len);
}

static bool isTrusted(der_bytes certificate)
{
    // The ID is set on a copy of the certificate. The copy then owns it, so it is freed here only
    // where there is no copy.
    const x509_ptr read = x509_read(certificate), one(read ? X509_dup(read.get()) : nullptr);
    const x509_ptr authority = x509_read(der_from(provider->authority.certificate));
    ASN1_OCTET_STRING *id = ASN1_OCTET_STRING_new();
    ASN1_OCTET_STRING_set(
        id, reinterpret_cast<const unsigned char *>(identityText), int(strlen(identityText)));
    if (one)
        X509_set0_distinguishing_id(one.get(), id);
    else
        ASN1_OCTET_STRING_free(id);
    return one && X509_verify(one.get(), X509_get0_pubkey(authority.get())) == 1;
}

static int verify(
    OES_IN(seal), OES_IN(property), OES_IN(digest), OES_IN(method), OES_IN(date), OES_IN(value), int)
{
    (void)property, (void)property_len, (void)method, (void)method_len, (void)date, (void)date_len;
    ses_signature signature;
    const std::string bytes = text(value, value_len);
    if (!ses_read_signature(der_from(bytes), &signature))
        return SES_MALFORMED;
    if (!(signature.seal == der_bytes{ seal, size_t(seal_len) }))
        return SES_BAD_SEAL;
    const int result = ses_verify(signature, { digest, size_t(digest_len) });
    // An error of the value itself goes first; 304 is for a good value whose certificate the
    // authority did not sign.
    return result ? result : isTrusted(signature.signer) ? 0 : 304;
}

static int verifyPlain(void *, OES_IN(digest), OES_IN(value), int)
{
    signed_message message;
    if (!signed_message_read({ value, size_t(value_len) }, &message)
        || !(message.content == der_bytes{ digest, size_t(digest_len) }))
        return SES_OTHER_DATA;
    return signed_message_verify(message, message.signers.front(), source_of(message.content)) ? 0 : 305;
}

static int cancel(OES_IN(value))
{
    (void)value, (void)value_len;
    return provider->failure;
}

static int getText(unsigned long code, OES_OUT(message))
{
    return give("code " + std::to_string(code), message, message_len);
}

TestProvider::TestProvider(int version)
    : authority(newIdentity("测试根"))
    , maker(newIdentity("制章者", &authority))
    , signer(newIdentity("张三", &authority))
    , version(version)
{
    TestSeal description;
    description.version = version;
    seal = description.bytes(maker, signer);
    table.OES_GetProviderInfo = getInfo;
    table.OES_GetDigestMethod = getDigestMethod;
    table.OES_GetSignMethod = getSignMethod;
    table.OES_GetSignDateTime = getTime;
    table.OES_Sign = sign;
    table.OES_Verify = verify;
    table.OES_CancelSeal = cancel;
    table.OES_GetErrMessage = getText;
    table.OESV4_RawSign = rawSign;
    table.OESV4_Verify = verifyPlain;
    // The table points into this object, which is one reason why it must not be copied.
    table.params = &params;
    own = latest = this;
}

TestProvider::~TestProvider()
{
    // This clears the pointer of the running thread, so the provider has to end in the thread that
    // made it.
    own = nullptr;
    if (latest == this)
        latest = nullptr;
}
