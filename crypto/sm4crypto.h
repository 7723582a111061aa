// SM4 for protected packages: a work key that encrypts parts, itself wrapped under a password. Plain C++:
// none of this raises; false is failure and changes nothing.
#ifndef CRYPTO_SM4CRYPTO_H
#define CRYPTO_SM4CRYPTO_H

#include <cstddef>
#include <string>
#include <vector>

using sm4_bytes = std::vector<unsigned char>;

struct sm4crypto {
    sm4_bytes iv, wk;    // 16 bytes each, or empty
    bool chained = true; // CBC; else ECB, without iv, for peers that speak nothing else

    sm4crypto() = default;
    sm4crypto(const sm4crypto &) = default;
    sm4crypto &operator=(const sm4crypto &) = default;
    ~sm4crypto(); // wipes the key
};

bool sm4crypto_get_iv(sm4crypto *crypto, std::string *base64); // a new random one
bool sm4crypto_set_iv(sm4crypto *crypto, const char *base64);
// A new random work key, answered as it is stored: wrapped under the password.
bool sm4crypto_get_encryptwk(sm4crypto *crypto, std::string *wrapped, const char *password);
bool sm4crypto_set_encryptwk(
    sm4crypto *crypto, const char *wrapped, const char *password); // false: wrong password
bool sm4crypto_rewrap_encryptwk(const sm4crypto *crypto, std::string *wrapped, const char *password);
bool sm4crypto_encrypt(const sm4crypto *crypto, const unsigned char *data, size_t length, sm4_bytes *out);
bool sm4crypto_decrypt(const sm4crypto *crypto, const unsigned char *data, size_t length, sm4_bytes *out);
bool sm4crypto_kdf(const char *password, size_t length, size_t key_length, sm4_bytes *key);

#endif
