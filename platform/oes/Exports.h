// The entries that this provider exports, and how they hand data back.
#ifndef PLATFORM_OES_EXPORTS_H
#define PLATFORM_OES_EXPORTS_H

#include <QByteArray>

#include "base/KWExport.h"
#include "base/KWText.h"
#include "engine/table/oes_entries.h"
#include "platform/softseal/SoftSeal.h"

extern "C" {
#define OES_ENTRY(type, name, args) KW_EXPORT type name args;
#include "engine/table/oes_entries.def"
#undef OES_ENTRY
}

inline SoftSeal &core() { return SoftSeal::instance(); }

// In two calls: without a buffer the length alone. Without a length the caller does not want it.
int give(const QByteArray &data, void *out, int *length);
inline void giveSize(int value, int *out)
{
    if (out)
        *out = value;
}

template <typename Byte> QByteArray taken(const Byte *data, int length)
{
    return data && length > 0 ? QByteArray(reinterpret_cast<const char *>(data), length) : QByteArray();
}

inline QByteArray timeBytes(const QDateTime &time) { return timeToText(time).toLatin1(); }

#define GIVE(name, data) give(data, name, name##_len)
#define TAKE(name) taken(name, name##_len)

// The first code that is none of success.
inline int firstOf(std::initializer_list<int> codes)
{
    for (const int code : codes) {
        if (code)
            return code;
    }
    return 0;
}

#endif
