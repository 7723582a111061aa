// Makes a store of subjects, keys, certificates and seals from a description.
#ifndef PLATFORM_PICTURES_STOREMAKER_H
#define PLATFORM_PICTURES_STOREMAKER_H

#include <QStringList>

#include "base/KWExport.h"

struct StoreRequest {
    QString store;          // its folder, which must not exist or be empty
    QByteArray description; // JSON; empty: a subject with a key and one with an account, to try things
    QString pictures;       // folder of the pictures that the description names
    QByteArray pin;         // every subject starts with it
};

// Makes all or nothing. False: error tells why. The lines name what was made. Needs a QGuiApplication.
KW_EXPORT bool makeStore(const StoreRequest &request, QStringList *lines, QString *error);

#endif
