#include "platform/softseal/SubjectKeys.h"

#include <algorithm>
#include <atomic>

#include <openssl/rand.h>

#include <QCryptographicHash>
#include <QFileInfo>
#include <QMutex>

#include "base/KWFile.h"
#include "platform/softseal/ErrorText.h"

static KeyPtr SubjectKeys::*const order[] = { &SubjectKeys::sign, &SubjectKeys::encrypt,
    &SubjectKeys::maker };

// How many of them the PIN opens: all, or none when it is wrong.
static int read(const SoftStore &store, const QByteArray &subjectId, const QByteArray &pin, SubjectKeys *keys)
{
    const std::vector<KeyPtr> found = decipherKeys(store.keys(subjectId), pin);
    int opened = 0;
    for (size_t i = 0; i < std::min(found.size(), std::size(order)); ++i) {
        keys->*order[i] = found[i];
        opened += found[i] ? 1 : 0;
    }
    return opened;
}

namespace {

// While it lives, nobody else tries a PIN on these keys or changes it, in this or another program. So many
// tries at one moment are as many one after another.
class KeyLock {
public:
    KeyLock(const SoftStore &store, QList<QByteArray> subjectIds)
    {
        std::sort(subjectIds.begin(), subjectIds.end()); // else two could wait for each other
        subjectIds.erase(std::unique(subjectIds.begin(), subjectIds.end()), subjectIds.end());
        for (const QByteArray &id : qAsConst(subjectIds)) {
            const QString folder = store.subjectPath(id);
            if (isPlainId(id) && QFileInfo(folder).isDir())
                m_locks.push_back(std::make_unique<KWFolderLock>(folder));
        }
    }

private:
    std::vector<std::unique_ptr<KWFolderLock>> m_locks;
};

} // namespace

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

static std::atomic<int> s_triesLeft{ 0 };

int triesLeft() { return s_triesLeft; }

// A subject whose keys no PIN opens any more.
static bool hasDamagedKeys(const SoftStore &store, const QByteArray &id)
{
    return isPlainId(id) && QFileInfo(store.subjectPath(id)).isDir()
        && countKeys(store.keys(id)) != int(std::size(order));
}

static int tryPin(SoftStore *store, const QList<QByteArray> &subjectIds, const QByteArray &pin,
    QHash<QByteArray, SubjectKeys> *opened)
{
    QList<QByteArray> tried;
    int damaged = 0;
    bool fitsDamaged = false; // then it is right, whatever the keys of others say to it
    for (const QByteArray &id : subjectIds) {
        SubjectKeys keys;
        if (hasDamagedKeys(*store, id)) {
            ++damaged;
            continue;
        }
        if (store->triesLeft(id) == 0)
            continue;
        const int opens = read(*store, id, pin, &keys);
        if (opens > 0 && opens < int(std::size(order))) {
            fitsDamaged = true;
            continue;
        }
        tried.append(id);
        if (opens)
            opened->insert(id, keys);
    }
    for (const QByteArray &id : qAsConst(tried)) {
        if (opened->contains(id) || (opened->isEmpty() && !fitsDamaged && !pin.isEmpty()))
            count(store, id, pin, opened->contains(id));
    }
    int left = 0;
    for (const QByteArray &id : subjectIds)
        left = qMax(left, store->triesLeft(id));
    s_triesLeft = left;
    return !opened->isEmpty()                                      ? SoftOk
        : fitsDamaged || (damaged && damaged == subjectIds.size()) ? SoftKeysDamaged
        : left == 0 && !subjectIds.isEmpty()                       ? SoftLocked
                                                                   : SoftWrongPin;
}

int readKeys(SoftStore *store, const QList<QByteArray> &subjectIds, const QByteArray &pin,
    QHash<QByteArray, SubjectKeys> *opened)
{
    const KeyLock lock(*store, subjectIds);
    return tryPin(store, subjectIds, pin, opened);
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
    QByteArray pem;
    for (const auto key : order) {
        const QByteArray enciphered = encipherKey(keys.*key, pin);
        if (enciphered.isEmpty())
            return false;
        pem += enciphered;
    }
    return store->writeKeys(subjectId, pem);
}

int changePin(SoftStore *store, const QByteArray &subjectId, const QByteArray &pin, const QByteArray &newPin)
{
    const KeyLock lock(*store, { subjectId });
    QHash<QByteArray, SubjectKeys> opened;
    if (const int code = tryPin(store, { subjectId }, pin, &opened))
        return code;
    return isUsablePin(newPin) && writeKeys(store, subjectId, newPin, opened.value(subjectId))
        ? SoftOk
        : SoftBadArgument;
}

bool isUsablePin(const QByteArray &pin) { return pin.size() >= 6 && pin.size() <= 63; }
