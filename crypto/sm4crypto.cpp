/*
 * Encrypts and decrypts buffers with SM4 through OpenSSL, and makes, wraps and unwraps the random
 * work key that does it. A password never touches the data: SM3 derives from it the key of a
 * temporary handle, and that handle encrypts the work key. The wrapping takes the handle's iv, so
 * an iv has to be drawn or set before a work key is made, rewrapped or read back. Results are
 * built in locals and handed over at the end, which leaves the caller's values alone on failure.
 */
#include "crypto/sm4crypto.h"

#include "crypto/base64.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

static const size_t blockSize = 16;

static void wipe(sm4_bytes *bytes)
{
    if (!bytes->empty())
        OPENSSL_cleanse(bytes->data(), bytes->size());
}

// Each copy wipes its own work key, so local handles need no cleaning on their several ways out.
sm4crypto::~sm4crypto() { wipe(&wk); }

// One run of SM4 over whole blocks.
static bool crypt(
    const sm4crypto &crypto, bool encrypt, const unsigned char *data, size_t length, sm4_bytes *out)
{
    // OpenSSL takes and reports lengths as int, so the longest output, one block more than the
    // input, has to fit.
    if ((crypto.chained && crypto.iv.size() != blockSize) || crypto.wk.size() != blockSize
        || length > INT_MAX - blockSize)
        return false;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    sm4_bytes result(length + blockSize);
    int written = 0, tail = 0;
    // Padding is switched off for decryption, so it is still there for the callers, who judge it
    // by different rules.
    if (!context
        || !EVP_CipherInit_ex(context.get(), crypto.chained ? EVP_sm4_cbc() : EVP_sm4_ecb(), nullptr,
            crypto.wk.data(), crypto.chained ? crypto.iv.data() : nullptr, encrypt)
        || !EVP_CIPHER_CTX_set_padding(context.get(), encrypt)
        || !EVP_CipherUpdate(context.get(), result.data(), &written, data, int(length))
        || !EVP_CipherFinal_ex(context.get(), result.data() + written, &tail))
        return false;
    result.resize(size_t(written + tail));
    out->swap(result);
    return true;
}

bool sm4crypto_encrypt(const sm4crypto *crypto, const unsigned char *data, size_t length, sm4_bytes *out)
{
    return crypt(*crypto, true, data, length, out);
}

bool sm4crypto_decrypt(const sm4crypto *crypto, const unsigned char *data, size_t length, sm4_bytes *out)
{
    sm4_bytes plain;
    if (!length || length % blockSize || !crypt(*crypto, false, data, length, &plain))
        return false;
    // Some writers fill the padding with other bytes than its length; only the last one counts.
    // What peers without chains send may end without any.
    const size_t padding = crypto->chained || plain.back() <= blockSize ? plain.back() : 0;
    // Only a chained message gets here with a number too large: 200 at the end of 32 bytes would
    // make the new size wrap around. A last byte of 5 leaves 27 of them.
    if (padding > plain.size())
        return false;
    plain.resize(plain.size() - padding);
    out->swap(plain);
    return true;
}

bool sm4crypto_kdf(const char *password, size_t length, size_t key_length, sm4_bytes *key)
{
    if (!password || !length || !key_length)
        return false;
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    sm4_bytes result;
    // Each round hashes the password and a big-endian counter from 1 on. SM3 gives 32 bytes, so a
    // key of 16 is the first half of one digest, and one of 48 takes a digest and a half.
    for (unsigned counter = 1; result.size() < key_length; ++counter) {
        const unsigned char number[4] = { (unsigned char)(counter >> 24), (unsigned char)(counter >> 16),
            (unsigned char)(counter >> 8), (unsigned char)counter };
        unsigned char digest[EVP_MAX_MD_SIZE];
        unsigned size = 0;
        if (!context || !EVP_DigestInit_ex(context.get(), EVP_sm3(), nullptr)
            || !EVP_DigestUpdate(context.get(), password, length)
            || !EVP_DigestUpdate(context.get(), number, sizeof number)
            || !EVP_DigestFinal_ex(context.get(), digest, &size))
            return false;
        result.insert(result.end(), digest, digest + size);
        OPENSSL_cleanse(digest, sizeof digest);
    }
    result.resize(key_length);
    key->swap(result);
    // After the swap this holds the caller's former key.
    wipe(&result);
    return true;
}

static bool randomBlock(sm4_bytes *bytes)
{
    bytes->resize(blockSize);
    return RAND_priv_bytes(bytes->data(), int(blockSize)) == 1;
}

bool sm4crypto_get_iv(sm4crypto *crypto, std::string *base64)
{
    sm4_bytes iv;
    if (!randomBlock(&iv))
        return false;
    *base64 = base64_standard_encode(iv.data(), iv.size());
    crypto->iv = iv;
    return true;
}

bool sm4crypto_set_iv(sm4crypto *crypto, const char *base64)
{
    sm4_bytes iv;
    if (!base64_standard_decode(base64, &iv) || iv.size() != blockSize)
        return false;
    crypto->iv = iv;
    return true;
}

// The handle whose work key is derived from the password.
static bool passwordHandle(const sm4crypto &crypto, const char *password, sm4crypto *handle)
{
    // Only the iv is taken over. The handle stays chained, so wrapping needs an iv even when the
    // parts go without.
    handle->iv = crypto.iv;
    return password && sm4crypto_kdf(password, strlen(password), blockSize, &handle->wk);
}

// The work key itself stays the same, so parts encrypted before remain readable under the new
// password.
bool sm4crypto_rewrap_encryptwk(const sm4crypto *crypto, std::string *wrapped, const char *password)
{
    sm4crypto handle;
    sm4_bytes bytes;
    if (crypto->wk.size() != blockSize || !passwordHandle(*crypto, password, &handle)
        || !sm4crypto_encrypt(&handle, crypto->wk.data(), crypto->wk.size(), &bytes))
        return false;
    *wrapped = base64_standard_encode(bytes.data(), bytes.size());
    return true;
}

bool sm4crypto_get_encryptwk(sm4crypto *crypto, std::string *wrapped, const char *password)
{
    sm4crypto fresh;
    fresh.iv = crypto->iv;
    if (!randomBlock(&fresh.wk) || !sm4crypto_rewrap_encryptwk(&fresh, wrapped, password))
        return false;
    *crypto = fresh;
    return true;
}

bool sm4crypto_set_encryptwk(sm4crypto *crypto, const char *wrapped, const char *password)
{
    sm4crypto handle;
    sm4_bytes bytes, plain;
    // A key of 16 bytes is followed by a whole block of padding, which tells the right password from others.
    const bool right = base64_standard_decode(wrapped, &bytes) && passwordHandle(*crypto, password, &handle)
        && bytes.size() == 2 * blockSize && crypt(handle, false, bytes.data(), bytes.size(), &plain)
        && std::all_of(
            plain.begin() + blockSize, plain.end(), [](unsigned char c) { return c == blockSize; });
    if (right) {
        // Assigning could move to new storage and leave the former key behind in the old.
        wipe(&crypto->wk);
        crypto->wk.assign(plain.begin(), plain.begin() + blockSize);
    }
    wipe(&plain);
    return right;
}
