#include "platform/softseal/SubjectKeys.h"

#include <algorithm>

#include "platform/softseal/ErrorText.h"

static const struct {
    const char *name;
    KeyPtr SubjectKeys::*key;
} files[] = { { "sign", &SubjectKeys::sign }, { "encrypt", &SubjectKeys::encrypt },
    { "maker", &SubjectKeys::maker } };

static bool read(
    const SoftStore &store, const QByteArray &subjectId, const QByteArray &pin, SubjectKeys *keys)
{
    for (const auto &file : files) {
        keys->*file.key = decipherKey(store.key(subjectId, file.name), pin);
        if (!(keys->*file.key))
            return false;
    }
    return true;
}

int readKeys(SoftStore *store, const QList<QByteArray> &subjectIds, const QByteArray &pin,
    QHash<QByteArray, SubjectKeys> *opened)
{
    QList<QByteArray> tried;
    for (const QByteArray &id : subjectIds) {
        SubjectKeys keys;
        if (store->isLocked(id))
            continue;
        tried.append(id);
        if (read(*store, id, pin, &keys))
            opened->insert(id, keys);
    }
    for (const QByteArray &id : qAsConst(tried)) {
        if (opened->contains(id) || (opened->isEmpty() && !pin.isEmpty()))
            store->countPin(id, opened->contains(id));
    }
    const bool locked = !subjectIds.isEmpty()
        && std::all_of(
            subjectIds.begin(), subjectIds.end(), [&](const auto &id) { return store->isLocked(id); });
    return !opened->isEmpty() ? SoftOk : locked ? SoftLocked : SoftWrongPin;
}

int readKeys(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, SubjectKeys *keys)
{
    QHash<QByteArray, SubjectKeys> opened;
    const int code = readKeys(store, QList<QByteArray>{ subjectId }, pin, &opened);
    if (code == SoftOk)
        *keys = opened.value(subjectId);
    return code;
}

bool writeKeys(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, const SubjectKeys &keys)
{
    QList<QPair<QByteArray, QByteArray>> enciphered;
    for (const auto &file : files)
        enciphered.append({ file.name, encipherKey(keys.*file.key, pin) });
    return store->writeKeys(subjectId, enciphered);
}

bool isUsablePin(const QByteArray &pin) { return pin.size() >= 6 && pin.size() <= 63; }
