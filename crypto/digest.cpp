/*
 * Names are looked up in the algorithm table and lead to OpenSSL methods that are fetched once and
 * shared by all threads. A message_digest is made, updated any number of times and finished once;
 * a failure at any step clears its flag, and the later steps then do nothing, so checking the
 * final result for "" is enough.
 */
#include "crypto/digest.h"

#include "crypto/algorithm.h"

#include <map>

const EVP_MD *digest_method(const std::string &name)
{
    // Fetched once: else OpenSSL looks for it, under locks, whenever a digest begins.
    static const auto &fetched = *[] { // never destroyed, as threads may ask while the program ends
        auto *digests = new std::map<std::string, const EVP_MD *>;
        // Several rows may share a digest. One that OpenSSL does not provide is stored as null and
        // so counts as unknown.
        for (const algorithm &row : algorithms())
            if (row.digest && !digests->count(row.digest))
                (*digests)[row.digest] = EVP_MD_fetch(nullptr, row.digest, nullptr);
        return digests;
    }();
    const algorithm *found = algorithm_find(name); // some documents name a signature algorithm that uses it
    return found && found->digest ? fetched.at(found->digest) : nullptr;
}

bool digest_is_weak(const std::string &name)
{
    const EVP_MD *method = digest_method(name);
    return method && size_t(EVP_MD_get_size(method)) < strong_digest_size;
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
    // A second call answers "".
    usable = false;
    return { reinterpret_cast<char *>(digest), length };
}

std::string digest_of(const std::string &method, der_bytes data)
{
    message_digest digest(method);
    digest.update(data.data, data.size);
    return digest.finish();
}

byte_source source_of(der_bytes data)
{
    // Only pointer and size are captured: the bytes must outlive the source.
    return [data](const byte_sink &sink) {
        sink(data);
        return true;
    };
}

std::string digest_of(const std::string &method, const byte_source &data)
{
    message_digest digest(method);
    // If the source fails midway, the digest of the pieces so far is dropped.
    return data([&](der_bytes piece) { digest.update(piece.data, piece.size); }) ? digest.finish() : "";
}
