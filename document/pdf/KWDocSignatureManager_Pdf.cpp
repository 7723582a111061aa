/*
 * Asks the provider named in a seal record to convert the seal for PDF use; with no provider, or
 * when it cannot convert, the base class's seal stays.
 */
#include "document/pdf/KWDocSignatureManager_Pdf.h"

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"

KWDocSignatureManager::Seal KWDocSignatureManager_Pdf::sealOf(const stSealData &record)
{
    Seal seal = KWDocSignatureManager::sealOf(record);
    IKWOESManager *manager = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
    stOESInfo *provider = manager ? manager->providerByName(record.providerName) : nullptr;
    KWOESTexts texts;
    // The shares of a cross-page seal were chosen for its own size.
    if (provider && manager->convertSeal(provider, seal.id, &texts)) {
        // Kind 1 keeps its own width and height; others take texts 5 and 6.
        const bool across = record.kind == 1;
        seal = { QByteArray::fromBase64(texts[12]), texts[0], across ? seal.widthMM : texts[5].toFloat(),
            across ? seal.heightMM : texts[6].toFloat() };
    }
    return seal;
}
