// Which provider answers for a signature, and other small rules that all checks share.
#ifndef DOCUMENT_OFD_SIGNATUREPROVIDER_H
#define DOCUMENT_OFD_SIGNATUREPROVIDER_H

#include "document/SealRecords.h"

const QString cloudProvider = QStringLiteral("ymarkcloud");

// The one that signed; else the one with the other name; else the first. Without any, one without entries.
inline stOESRef signatureProvider(
    const stOESRefs &providers, const QString &company, const QString &otherwise)
{
    for (const QString &name : { company, otherwise })
        for (const stOESRef &provider : providers)
            if (!name.isEmpty() && provider.name == name)
                return provider;
    return providers.value(0);
}

// The engine's "20240301083000Z" as records have it, in local time; empty for anything else.
QString signingTimeText(const char *time);

#endif
