// Settings files that were made from others: a user's from the installation's, an administrator's from those
// that a version brings.
#ifndef BASE_SETTINGSCOPY_H
#define BASE_SETTINGSCOPY_H

#include <QByteArray>

#include "base/KWExport.h"

// What the copy says now that its source has changed from `before` to `now`. What its owner has set stays;
// all else follows. Without knowledge of `before` (empty) every value that isn't empty counts as his.
KW_EXPORT QByteArray followedSettings(
    const QByteArray &copy, const QByteArray &before, const QByteArray &now);

#endif
