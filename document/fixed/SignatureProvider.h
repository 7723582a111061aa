// Which provider answers for a signature, and other small rules that all checks share.
#ifndef DOCUMENT_FIXED_SIGNATUREPROVIDER_H
#define DOCUMENT_FIXED_SIGNATUREPROVIDER_H

#include <atomic>
#include <functional>

#include "document/SealRecords.h"

class KWDocument;
struct kwpw_document;
struct kwpw_sign;

const QString cloudProvider = QStringLiteral("ymarkcloud");

// The one that signed, by the company that the signature names; a provider's name may say more than that.
// Without entries when it is not there.
inline stOESRef signingProvider(const stOESRefs &providers, const QString &company)
{
    for (const stOESRef &provider : providers)
        if (provider.name == company)
            return provider;
    for (const stOESRef &provider : providers)
        if (!company.isEmpty() && provider.name.contains(company))
            return provider;
    return {};
}

// The one that signed; else the one with the other name; else the first.
inline stOESRef checkingProvider(const stOESRefs &providers, const QString &company, const QString &otherwise)
{
    const stOESRef own = signingProvider(providers, company);
    if (own.oesEntries)
        return own;
    for (const stOESRef &provider : providers)
        if (provider.name == otherwise)
            return provider;
    return providers.value(0);
}

// What asks a provider while it holds the document: IKWOESManager::askBriefly.
void askBriefly(const std::function<void()> &operation);
// What asks a provider as the document's work: the user can give it up.
// Whoever can be stopped between two answers, too, hears by `stopped` that the user has given up.
void askProviders(KWDocument *document, const QString &text, const std::function<void()> &operation,
    std::atomic<bool> *stopped = nullptr);

// For the engine, which has seals judged before it draws their pages for others.
void judgeSeal(kwpw_document *document, kwpw_sign *signature);

// The engine's "20240301083000Z" as records have it, in local time; empty for anything else. Without the Z
// nobody knows the zone, and the time stays as it is.
QString signingTimeText(const char *time, QString *zone = nullptr);

#endif
