#include "platform/softseal/SubjectKeys.h"

#include <algorithm>

#include <openssl/rand.h>

#include <QCryptographicHash>
#include <QMutex>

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

static QByteArray digestOf(const QByteArray &pin)
{
    static const QByteArray salt = [] {
        QByteArray bytes(32, '\0');
        RAND_bytes(reinterpret_cast<unsigned char *>(bytes.data()), bytes.size());
        return bytes;
    }();
    QCryptographicHash digest(QCryptographicHash::Sha256);
    digest.addData(salt);
    digest.addData(pin);
    return digest.result();
}

// A remembered PIN that is no longer right is tried whenever somebody looks at his seals, and a host's for
// each of its documents. That is one wrong PIN, not many, and must not lock the key.
static void count(SoftStore *store, const QByteArray &id, const QByteArray &pin, bool right)
{
    static QMutex mutex;
    static QHash<QByteArray, QByteArray> lastWrong;
    const QMutexLocker lock(&mutex);
    const QByteArray digest = right ? QByteArray() : digestOf(pin);
    if (right || lastWrong.value(id) != digest)
        store->countPin(id, right);
    lastWrong[id] = digest;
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
            count(store, id, pin, opened->contains(id));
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
