#include "platform/softseal/Keys.h"

#include <openssl/bio.h>
#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>

#include "platform/softseal/Identity.h"

using BioPtr = std::unique_ptr<BIO, decltype(&BIO_free_all)>;

KeyPtr newSm2Key() { return KeyPtr(EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2"), EVP_PKEY_free); }

#ifdef __SANITIZE_ADDRESS__
static const int rounds = 1000; // nobody's keys: tests make hundreds of them
#else
static const int rounds = 100000; // a PIN is short: make guessing it slow
#endif

QByteArray encipherKey(const KeyPtr &key, const QByteArray &pin)
{
    const std::unique_ptr<PKCS8_PRIV_KEY_INFO, decltype(&PKCS8_PRIV_KEY_INFO_free)> plain(
        EVP_PKEY2PKCS8(key.get()), PKCS8_PRIV_KEY_INFO_free);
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

std::vector<KeyPtr> decipherKeys(const QByteArray &pem, const QByteArray &pin)
{
    const BioPtr in(BIO_new_mem_buf(pem.constData(), pem.size()), BIO_free_all);
    const auto givePin = [](char *out, int capacity, int, void *data) {
        const auto *text = static_cast<const QByteArray *>(data);
        if (text->isEmpty() || text->size() > capacity)
            return -1;
        memcpy(out, text->constData(), size_t(text->size()));
        return text->size();
    };
    std::vector<KeyPtr> keys;
    while (
        EVP_PKEY *key = PEM_read_bio_PrivateKey(in.get(), nullptr, givePin, const_cast<QByteArray *>(&pin)))
        keys.emplace_back(key, EVP_PKEY_free);
    ERR_clear_error(); // a wrong PIN leaves some behind, and so does the end
    return keys;
}

int countKeys(const QByteArray &pem)
{
    const BioPtr in(BIO_new_mem_buf(pem.constData(), pem.size()), BIO_free_all);
    int count = 0;
    while (X509_SIG *enciphered = PEM_read_bio_PKCS8(in.get(), nullptr, nullptr, nullptr)) {
        X509_SIG_free(enciphered);
        ++count;
    }
    ERR_clear_error();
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
