// PINs that the user asked to remember. They go with his last process.
#ifndef BASE_PINCACHE_H
#define BASE_PINCACHE_H

#include <QString>

#include "base/KWExport.h"

// Login type: 0 key, 1 account, 2 what a provider names its keys.
KW_EXPORT QString readPinCache(const QString &id, int loginType); // "" when unknown
KW_EXPORT bool savePinCache(const QString &id, const QString &pin, int loginType);
// One that was refused: offered and tried by each program anew, it would lock the key in the end.
KW_EXPORT void forgetRefusedPin(const QString &id, const QString &pin, int loginType);
// After a change: the same key may stand here under other names, and each try with the old PIN counts.
KW_EXPORT void changeRememberedPin(
    const QString &id, const QString &before, const QString &now, int loginType);
KW_EXPORT bool clearPinCache(); // of logins: types 0 and 1

#endif
