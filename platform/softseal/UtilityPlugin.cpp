/*
 * Offers SM2, SM3, RSA and text conversions over raw buffers, with OpenSSL and Qt doing the work.
 * An SM2 check takes two or three calls: sm3_with_sm2() makes the digest from message, key and
 * user id, sm2SignatureToDer() turns a bare signature into DER where needed, and sm2Verify() takes
 * both. Return values differ: sm2Verify() gives 0 for a valid signature, while sm3_with_sm2() and
 * rsaVerifyWithCert() give 1 for success. Results returned as pointers lie in a shared buffer that
 * a later call may replace.
 */
#include "platform/softseal/UtilityPlugin.h"

#include <cstring>

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/param_build.h>
#include <openssl/x509.h>

#include <QTextCodec>

// In the key block x takes bytes 36 to 67 and y bytes 100 to 131, the last of its 132. The other
// bytes are not read.
static const int keyBlockLength = 132, xPlace = 36, yPlace = 100, coordinateLength = 32;

UtilityPlugin::UtilityPlugin()
    : SoftPlugin("IUtilityPlugin", "SM2, SM3, RSA")
{
}

// The plugin keeps the bytes, so the caller must not free them and should copy them before asking
// for another result.
static const unsigned char *handOut(const QByteArray &bytes, int *length)
{
    QByteArray &kept = UtilityPlugin::handedOut();
    kept = bytes;
    *length = kept.size();
    return bytesOf(kept);
}

// What a signer puts before his message: SM3 of his name, the curve and his key (GB/T 32918.2, 5.5).
static QByteArray identityDigest(const QByteArray &userId, const unsigned char *key)
{
    static const QByteArray curve = QByteArray::fromHex(
        "FFFFFFFEFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF00000000FFFFFFFFFFFFFFFC"   // a
        "28E9FA9E9D9F5E344D5A9E4BCF6509A7F39789F515AB8F92DDBCBD414D940E93"   // b
        "32C4AE2C1F1981195F9904466A39C9948FE30BBFF2660BE1715A4589334C74C7"   // the base point's x
        "BC3736A2F4F6779C59BDCEE36B692153D0A9877CC62A474002DF32E52139F0A0"); // and y
    // The length goes in as bits, high octet first: an id of 16 bytes has 128 bits and gives 00
    // 80.
    const int bits = userId.size() * 8;
    QByteArray data;
    data.append(char(bits >> 8)).append(char(bits)).append(userId).append(curve);
    data.append(reinterpret_cast<const char *>(key + xPlace), coordinateLength);
    data.append(reinterpret_cast<const char *>(key + yPlace), coordinateLength);
    return digestOf(EVP_sm3(), data);
}

int UtilityPlugin::sm3_with_sm2(const unsigned char *message, int messageLength, const unsigned char *key,
    int keyLength, const unsigned char *userId, int userIdLength, unsigned char *digest)
{
    // 8191 bytes are 65528 bits, which still fits; 8192 would be 65536 and wrap to 0.
    const int longestId = 8191; // its length in bits has two octets
    if (!message || messageLength < 0 || !key || keyLength != keyBlockLength || !userId || userIdLength < 0
        || userIdLength > longestId || !digest)
        return 0;
    // The identity digest is hashed ahead of the message, so the same message gives another digest
    // for another signer or user id. The caller's buffer must have room for 32 bytes.
    const QByteArray identity = identityDigest(
        QByteArray(reinterpret_cast<const char *>(userId), userIdLength), key);
    EVP_MD_CTX *context = EVP_MD_CTX_new();
    const bool done = EVP_DigestInit_ex(context, EVP_sm3(), nullptr) == 1
        && EVP_DigestUpdate(context, identity.constData(), size_t(identity.size())) == 1
        && EVP_DigestUpdate(context, message, size_t(messageLength)) == 1
        && EVP_DigestFinal_ex(context, digest, nullptr) == 1;
    EVP_MD_CTX_free(context);
    return done;
}

static KeyPtr publicKey(const unsigned char *block)
{
    // An uncompressed point is one marking octet, then x and y, 65 bytes in all.
    unsigned char point[1 + 2 * coordinateLength] = { POINT_CONVERSION_UNCOMPRESSED };
    memcpy(point + 1, block + xPlace, coordinateLength);
    memcpy(point + 1 + coordinateLength, block + yPlace, coordinateLength);
    char group[] = "SM2";
    // The parameters only point to group and point, so both must live until the key is made.
    OSSL_PARAM parameters[] = { OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point, sizeof point),
        OSSL_PARAM_construct_end() };
    EVP_PKEY_CTX *context = EVP_PKEY_CTX_new_from_name(nullptr, "SM2", nullptr);
    EVP_PKEY *key = nullptr;
    if (EVP_PKEY_fromdata_init(context) == 1)
        EVP_PKEY_fromdata(context, &key, EVP_PKEY_PUBLIC_KEY, parameters);
    EVP_PKEY_CTX_free(context);
    // When OpenSSL refuses the point, key stays null and sm2Verify() reports an invalid signature.
    return KeyPtr(key, EVP_PKEY_free);
}

int UtilityPlugin::sm2Verify(const unsigned char *key, int keyLength, const unsigned char *digest,
    int digestLength, const unsigned char *der, int derLength)
{
    if (!key || keyLength != keyBlockLength || !digest || digestLength != 32 || !der || derLength < 1)
        return 1;
    const KeyPtr signer = publicKey(key);
    EVP_PKEY_CTX *context = signer ? EVP_PKEY_CTX_new(signer.get(), nullptr) : nullptr;
    // The digest is used as it is, without hashing, so it must already cover the identity.
    // Comparing with 1 matters, as errors can be negative and would count as true.
    const bool valid = context && EVP_PKEY_verify_init(context) == 1
        && EVP_PKEY_verify(context, der, size_t(derLength), digest, size_t(digestLength)) == 1;
    EVP_PKEY_CTX_free(context);
    // A failed check leaves entries in the thread's error queue, which later OpenSSL calls could
    // take for their own.
    ERR_clear_error();
    return valid ? 0 : 1;
}

const unsigned char *UtilityPlugin::sm2SignatureToDer(const unsigned char *rs, int rsLength, int *derLength)
{
    if (!derLength)
        return nullptr;
    *derLength = 0;
    if (!rs || rsLength != 2 * coordinateLength)
        return nullptr;
    ECDSA_SIG *signature = ECDSA_SIG_new();
    // The signature now owns both numbers, and they are freed with it.
    ECDSA_SIG_set0(signature, BN_bin2bn(rs, coordinateLength, nullptr),
        BN_bin2bn(rs + coordinateLength, coordinateLength, nullptr));
    unsigned char *bytes = nullptr;
    // With a null pointer OpenSSL allocates the buffer itself, hence OPENSSL_free after the copy.
    // The length varies: a number whose top bit is set gets a zero octet in front, so 64 bytes
    // become at most 2 + 35 + 35 = 72.
    const int length = i2d_ECDSA_SIG(signature, &bytes);
    const QByteArray der(reinterpret_cast<char *>(bytes), qMax(0, length));
    OPENSSL_free(bytes);
    ECDSA_SIG_free(signature);
    return handOut(der, derLength);
}

int UtilityPlugin::rsaVerifyWithCert(const unsigned char *cert, int certLength, const unsigned char *data,
    int dataLength, const unsigned char *signature, int signatureLength)
{
    if (!cert || certLength < 1 || !data || dataLength < 0 || !signature || signatureLength < 1)
        return 0;
    // d2i_X509 moves the pointer on, but only this function's copy of it.
    X509 *certificate = d2i_X509(nullptr, &cert, certLength);
    // The key still belongs to the certificate, which therefore is freed only after the check.
    EVP_PKEY *key = certificate ? X509_get0_pubkey(certificate) : nullptr;
    EVP_MD_CTX *context = EVP_MD_CTX_new();
    // Unlike sm2Verify() this takes the data itself and hashes it with SHA-1. A key of another
    // kind is refused beforehand.
    const bool valid = key && EVP_PKEY_is_a(key, "RSA")
        && EVP_DigestVerifyInit(context, nullptr, EVP_sha1(), nullptr, key) == 1
        && EVP_DigestVerify(context, signature, size_t(signatureLength), data, size_t(dataLength)) == 1;
    EVP_MD_CTX_free(context);
    X509_free(certificate);
    ERR_clear_error();
    return valid;
}

int UtilityPlugin::bmpStringToBytes(const unsigned char *units, int count, char *text, int capacity)
{
    if (!units || count < 1 || !text || capacity < 1)
        return 0;
    // count is in units of two bytes, but capacity and the result are in bytes of UTF-8. One unit
    // can become three bytes, so 3 * count is always enough room.
    const QByteArray utf8 = QTextCodec::codecForName("UTF-16BE")
                                ->toUnicode(reinterpret_cast<const char *>(units), count * 2)
                                .toUtf8();
    const int length = qMin(capacity, utf8.size());
    // No zero is put at the end; the caller has to go by the returned length.
    memcpy(text, utf8.constData(), size_t(length));
    return length;
}

int UtilityPlugin::bmpStringToStdString(const unsigned char *units, int count, char *text, int capacity)
{
    // Despite the name this fills a plain buffer too, under the same rules.
    return bmpStringToBytes(units, count, text, capacity);
}

const unsigned char *UtilityPlugin::decodeBase64(const char *text, int length, int *outLength)
{
    if (!text || length < 0 || !outLength)
        return nullptr;
    // The text needs no zero at its end, as length bounds it. Qt skips characters that are not
    // Base64, so line breaks do no harm.
    return handOut(QByteArray::fromBase64(QByteArray(text, length)), outLength);
}
