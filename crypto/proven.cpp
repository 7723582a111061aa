/*
 * Remembers which checks succeeded, by a digest of their facts, so that they need not run again.
 * The facts must hold everything the answer depends on.
 */
#include "crypto/proven.h"

#include "crypto/digest.h"

#include <mutex>
#include <unordered_set>

bool is_proven(std::initializer_list<der_bytes> facts, const std::function<bool()> &check)
{
    static const size_t most = 1000;
    static std::mutex mutex;
    static std::unordered_set<std::string> proven;
    message_digest digest("SHA-256");
    for (const der_bytes &fact : facts) {
        const uint64_t size = fact.size; // else bytes could move from one fact to the next
        digest.update(&size, sizeof size);
        digest.update(fact.data, fact.size);
    }
    const std::string key = digest.finish();
    {
        const std::lock_guard<std::mutex> guard(mutex);
        if (!key.empty() && proven.count(key))
            return true;
    }
    // Runs without the lock, so a slow check does not hold up other threads; two may do the same
    // one. Failures are not remembered.
    if (!check())
        return false;
    const std::lock_guard<std::mutex> guard(mutex);
    if (proven.size() >= most)
        proven.clear();
    if (!key.empty())
        proven.insert(key);
    return true;
}
