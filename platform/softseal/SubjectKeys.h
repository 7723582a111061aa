// A subject's keys: to sign, to decipher, and to make seals for him.
#ifndef PLATFORM_SOFTSEAL_SUBJECTKEYS_H
#define PLATFORM_SOFTSEAL_SUBJECTKEYS_H

#include <QHash>

#include "platform/softseal/Keys.h"
#include "platform/softseal/SoftStore.h"

struct SubjectKeys {
    KeyPtr sign, encrypt, maker;
};

// Of those subjects whose keys the PIN opens. Where it opens none, each has had one more wrong PIN, unless it
// was the same as before.
int readKeys(SoftStore *store, const QList<QByteArray> &subjectIds, const QByteArray &pin,
    QHash<QByteArray, SubjectKeys> *opened);
int readKeys(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, SubjectKeys *keys);
KW_EXPORT bool writeKeys(
    SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, const SubjectKeys &keys);
int changePin(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, const QByteArray &newPin);
int triesLeft();                                   // on the keys that were tried last in this process
KW_EXPORT bool isUsablePin(const QByteArray &pin); // 6 to 63 bytes

#endif
