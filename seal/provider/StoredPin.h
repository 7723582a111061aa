// The PIN of the current subject, for as long as he is logged in.
#ifndef SEAL_PROVIDER_STOREDPIN_H
#define SEAL_PROVIDER_STOREDPIN_H

#include <cstring>

#include "base/KWSecret.h"

class StoredPin {
public:
    StoredPin() = default;
    ~StoredPin() { clear(); }
    StoredPin(const StoredPin &) = delete;
    StoredPin &operator=(const StoredPin &) = delete;

    bool set(const char *pin) // false: too long; then there is none
    {
        clear();
        const size_t length = pin ? strlen(pin) : 0;
        if (length >= sizeof m_text)
            return false;
        memcpy(m_text, pin ? pin : "", length);
        return true;
    }
    bool setBase64(const char *pin)
    {
        const KWSecret decoded(QByteArray::fromBase64(pin));
        return set(decoded.bytes().constData());
    }
    void clear() { explicit_bzero(m_text, sizeof m_text); }
    const char *text() const { return m_text; }

private:
    char m_text[64] = {};
};

#endif
