#include "platform/softseal/SubjectKeys.h"

#include "platform/softseal/ErrorText.h"

static const struct {
    const char *name;
    KeyPtr SubjectKeys::*key;
} files[] = { { "sign", &SubjectKeys::sign }, { "encrypt", &SubjectKeys::encrypt },
    { "maker", &SubjectKeys::maker } };

int readKeys(const SoftStore &store, const QByteArray &subjectId, const QByteArray &pin, SubjectKeys *keys)
{
    SubjectKeys read;
    for (const auto &file : files) {
        read.*file.key = decipherKey(store.key(subjectId, file.name), pin);
        if (!(read.*file.key))
            return SoftWrongPin;
    }
    *keys = read;
    return SoftOk;
}

bool writeKeys(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, const SubjectKeys &keys)
{
    QList<QPair<QByteArray, QByteArray>> enciphered;
    for (const auto &file : files)
        enciphered.append({ file.name, encipherKey(keys.*file.key, pin) });
    return store->writeKeys(subjectId, enciphered);
}

bool isUsablePin(const QByteArray &pin) { return pin.size() >= 6 && pin.size() <= 63; }
