// A reply of the seal platform: {"code":"0","data":[{…},…]}, without "data" when it refuses.
#ifndef SEAL_PROVIDER_PLATFORMREPLY_H
#define SEAL_PROVIDER_PLATFORMREPLY_H

#include "base/CJsonObject.h"
#include "seal/provider/OESCodes.h"

class PlatformReply {
public:
    explicit PlatformReply(const char *text);

    // 0 or the platform's code. What cannot be read is a failure, too: the given one.
    int code(int unreadable = OESBadReply) const;
    // The same for a reply that must have data.
    int check(int empty, int unreadable = OESBadReply) const;
    int count() const { return m_data.GetArraySize(); }
    std::string operator()(const char *key, int index = 0) const; // a value of an element; "" without it

private:
    std::string m_code;
    mutable neb::CJsonObject m_data; // it makes its elements when they are asked for
};

// The number that a text begins with.
bool readNumber(const std::string &text, int *number);

#endif
