// Makes seals in DER.
#ifndef PLATFORM_SOFTSEAL_SEALMAKER_H
#define PLATFORM_SOFTSEAL_SEALMAKER_H

#include "platform/softseal/Keys.h"
#include "platform/softseal/SoftStore.h"

// The entry's texts, picture, size, type and period become a seal for the signer, signed by the maker.
// Certificates are in DER. False when something is missing or refused.
KW_EXPORT bool buildSeal(
    const QByteArray &signer, const QByteArray &maker, const KeyPtr &makerKey, SoftSealEntry *seal);

#endif
