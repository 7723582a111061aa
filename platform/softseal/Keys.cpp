#include "platform/softseal/Keys.h"

#include <openssl/bio.h>
#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>

#include "platform/softseal/Identity.h"

using BioPtr = std::unique_ptr<BIO, decltype(&BIO_free_all)>;
using PlainKey = std::unique_ptr<PKCS8_PRIV_KEY_INFO, decltype(&PKCS8_PRIV_KEY_INFO_free)>;

KeyPtr newSm2Key() { return KeyPtr(EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2"), EVP_PKEY_free); }

#ifdef __SANITIZE_ADDRESS__
static const int rounds = 1000; // nobody's keys: tests make hundreds of them
#else
static const int rounds = 100000; // a PIN is short: make guessing it slow
#endif

QByteArray encipherKey(const KeyPtr &key, const QByteArray &pin)
{
    const PlainKey plain(EVP_PKEY2PKCS8(key.get()), PKCS8_PRIV_KEY_INFO_free);
    X509_SIG *enciphered = plain
        ? PKCS8_encrypt(-1, EVP_aes_256_cbc(), pin.constData(), pin.size(), nullptr, 0, rounds, plain.get())
        : nullptr;
    if (!enciphered)
        return {};
    const BioPtr out(BIO_new(BIO_s_mem()), BIO_free_all);
    PEM_write_bio_PKCS8(out.get(), enciphered);
    X509_SIG_free(enciphered);
    char *text = nullptr;
    const long length = BIO_get_mem_data(out.get(), &text);
    return QByteArray(text, int(length));
}

template <class Take> static void eachKey(const QByteArray &pem, const Take &take)
{
    const BioPtr in(BIO_new_mem_buf(pem.constData(), pem.size()), BIO_free_all);
    while (X509_SIG *enciphered = PEM_read_bio_PKCS8(in.get(), nullptr, nullptr, nullptr)) {
        take(enciphered);
        X509_SIG_free(enciphered);
    }
    ERR_clear_error(); // the end leaves some behind, and so does a wrong PIN
}

std::vector<KeyPtr> decipherKeys(const QByteArray &pem, const QByteArray &pin)
{
    std::vector<KeyPtr> keys;
    eachKey(pem, [&](const X509_SIG *enciphered) {
        const PlainKey plain(pin.isEmpty() ? nullptr : PKCS8_decrypt(enciphered, pin.constData(), pin.size()),
            PKCS8_PRIV_KEY_INFO_free);
        keys.emplace_back(plain ? EVP_PKCS82PKEY(plain.get()) : nullptr, EVP_PKEY_free);
    });
    return keys;
}

int countKeys(const QByteArray &pem)
{
    int count = 0;
    eachKey(pem, [&](const X509_SIG *) { ++count; });
    return count;
}

QByteArray sm2Sign(const KeyPtr &key, const QByteArray &data)
{
    const Sm2Context context(key.get());
    size_t length = 0;
    if (!context.digest || EVP_DigestSignInit(context.digest, nullptr, EVP_sm3(), nullptr, key.get()) != 1
        || EVP_DigestSign(context.digest, nullptr, &length, bytesOf(data), size_t(data.size())) != 1)
        return {};
    QByteArray signature(int(length), '\0');
    if (EVP_DigestSign(context.digest, reinterpret_cast<unsigned char *>(signature.data()), &length,
            bytesOf(data), size_t(data.size()))
        != 1)
        return {};
    signature.truncate(int(length));
    return signature;
}

using Cipher = int (*)(EVP_PKEY_CTX *, unsigned char *, size_t *, const unsigned char *, size_t);

static QByteArray crypt(
    const KeyPtr &key, int (*begin)(EVP_PKEY_CTX *), Cipher cipher, const QByteArray &data)
{
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        is_sm2_key(key.get()) ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr, EVP_PKEY_CTX_free);
    size_t length = 0;
    QByteArray result;
    if (context && !data.isEmpty() && begin(context.get()) == 1
        && cipher(context.get(), nullptr, &length, bytesOf(data), size_t(data.size())) == 1) {
        result.resize(int(length));
        const int done = cipher(context.get(), reinterpret_cast<unsigned char *>(result.data()), &length,
            bytesOf(data), size_t(data.size()));
        result.truncate(done == 1 ? int(length) : 0);
    }
    ERR_clear_error();
    return result;
}

QByteArray sm2Encrypt(const KeyPtr &key, const QByteArray &data)
{
    return crypt(key, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, data);
}

QByteArray sm2Decrypt(const KeyPtr &key, const QByteArray &envelope)
{
    return crypt(key, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, envelope);
}
