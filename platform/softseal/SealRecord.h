// The platform's record of a seal: thirteen texts, in the order of the provider's entries.
#ifndef PLATFORM_SOFTSEAL_SEALRECORD_H
#define PLATFORM_SOFTSEAL_SEALRECORD_H

#include <array>

#include "platform/softseal/SoftStore.h"

static const int sealTextCount = 13;

KW_EXPORT std::array<QByteArray, sealTextCount> sealTexts(const SoftSealEntry &seal);
QByteArray sealRecord(const SoftSealEntry &seal); // as JSON

#endif
