#include "base/UserKeyring.h"

#include <cerrno>
#include <keyutils.h>

#include <QFile>
#include <QStandardPaths>

static const key_serial_t User = KEY_SPEC_USER_KEYRING;
static const key_serial_t Process = KEY_SPEC_PROCESS_KEYRING;

// Like settings, they belong to a data folder: who tries something out in another one finds none there and
// changes none here.
static QByteArray keyName(const QByteArray &name)
{
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    return name + '@' + QFile::encodeName(data);
}

QByteArray readSecret(const QByteArray &name)
{
    const long key = keyctl_search(User, "user", keyName(name).constData(), 0);
    void *payload = nullptr;
    const int length = key < 0 ? -1 : keyctl_read_alloc(key_serial_t(key), &payload);
    if (length < 0)
        return {};
    const QByteArray secret(static_cast<const char *>(payload), length);
    explicit_bzero(payload, size_t(length));
    free(payload);
    return secret;
}

bool keepSecret(const QByteArray &name, const QByteArray &secret)
{
    if (secret.isEmpty()) {
        const long key = keyctl_search(User, "user", keyName(name).constData(), 0);
        return key < 0 ? errno == ENOKEY : keyctl_unlink(key_serial_t(key), User) == 0;
    }
    // Only who possesses a key may open it to the user's other sessions, and what lies in the process's own
    // keyring is possessed for certain.
    const key_serial_t key = add_key(
        "user", keyName(name).constData(), secret.constData(), size_t(secret.size()), Process);
    if (key < 0)
        return false;
    const bool kept = keyctl_setperm(key, KEY_POS_ALL | KEY_USR_ALL) == 0 && keyctl_link(key, User) == 0;
    keyctl_unlink(key, Process);
    return kept;
}
