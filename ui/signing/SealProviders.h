// The installed seal providers, and the seals that they hand out.
#ifndef UI_SIGNING_SEALPROVIDERS_H
#define UI_SIGNING_SEALPROVIDERS_H

#include "base/IKWOESManager.h"
#include "document/InstalledProviders.h"

class KWPictureStrip;

// The program's one seal manager; null in tools and tests that have none.
KW_EXPORT IKWOESManager *sealProviders();
KW_EXPORT stSealData providerRecord(const stOESInfo *provider); // names it, to check, revoke or cancel

// Seal, picture and size, by the seal's place in the provider's list or by its identifier. Null: the current
// provider. False: there is no such seal, and the record stays as it was.
KW_EXPORT bool takeSeal(int index, stSealData *record, stOESInfo *provider = nullptr);
KW_EXPORT bool takeSeal(const QByteArray &id, stSealData *record, stOESInfo *provider = nullptr);

// With whose they are and until when. The strip has room for two lines below the names. Null: none.
KW_EXPORT void showSeals(stOESInfo *provider, KWPictureStrip *strip);
// Why the seal cannot sign today; empty: nothing speaks against it. Said before anybody types a PIN.
KW_EXPORT QString whyNotToday(const stSealData &record);

#endif
