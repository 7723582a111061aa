#include "crypto/digest.h"

#include <strings.h>

const EVP_MD *digest_method(const std::string &method)
{
    // Fetched once: else OpenSSL looks for it, under locks, whenever a digest begins.
    static const auto fetch = [](const EVP_MD *digest) -> const EVP_MD * {
        const EVP_MD *fetched = EVP_MD_fetch(nullptr, EVP_MD_get0_name(digest), nullptr);
        return fetched ? fetched : digest;
    };
    static const struct {
        const char *names[5]; // some documents name the digest by a signature algorithm that uses it
        const EVP_MD *digest;
    } digests[] = {
        { { "1.2.156.10197.1.401", "SM3", "1.2.156.10197.1.501" }, fetch(EVP_sm3()) },
        { { "1.2.840.113549.2.5", "MD5", "1.2.840.113549.1.1.4" }, fetch(EVP_md5()) },
        { { "1.3.14.3.2.26", "SHA1", "SHA-1", "1.2.840.113549.1.1.5", "1.3.14.3.2.29" }, fetch(EVP_sha1()) },
        { { "2.16.840.1.101.3.4.2.1", "SHA256", "SHA-256", "1.2.840.113549.1.1.11" }, fetch(EVP_sha256()) },
        { { "2.16.840.1.101.3.4.2.2", "SHA384", "SHA-384", "1.2.840.113549.1.1.12" }, fetch(EVP_sha384()) },
        { { "2.16.840.1.101.3.4.2.3", "SHA512", "SHA-512", "1.2.840.113549.1.1.13" }, fetch(EVP_sha512()) },
    };
    for (const auto &row : digests)
        for (const char *name : row.names)
            if (name && strcasecmp(name, method.c_str()) == 0)
                return row.digest;
    return nullptr;
}

message_digest::message_digest(const std::string &method)
    : context(EVP_MD_CTX_new(), EVP_MD_CTX_free)
{
    const EVP_MD *digest = digest_method(method);
    usable = context && digest && EVP_DigestInit_ex(context.get(), digest, nullptr) == 1;
}

void message_digest::update(const void *data, size_t size)
{
    usable = usable && EVP_DigestUpdate(context.get(), data, size) == 1;
}

std::string message_digest::finish()
{
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (!usable || EVP_DigestFinal_ex(context.get(), digest, &length) != 1)
        length = 0;
    usable = false;
    return { reinterpret_cast<char *>(digest), length };
}

std::string digest_of(const std::string &method, der_bytes data)
{
    message_digest digest(method);
    digest.update(data.data, data.size);
    return digest.finish();
}
