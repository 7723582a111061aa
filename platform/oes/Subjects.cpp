// The choice of a key or an account.
#include <QMutex>

#include "platform/oes/Exports.h"
#include "platform/softseal/Keys.h"
#include "platform/softseal/SoftSeal.h"

static SoftSeal &core() { return SoftSeal::instance(); }

int OES_GetUKeyList(int type, OES_TEXT(list))
{
    const int singleCall = 1024; // what callers provide that never ask for the length
    QByteArray ids;
    for (const SoftSubject &subject : core().subjects(type))
        ids += subject.id + '\0';
    ids += '\0';
    if (list && list_len && *list_len < ids.size() && ids.size() <= singleCall)
        *list_len = ids.size();
    return GIVE(list, ids);
}

int OES_SetCurrentUKey(const char *key_id)
{
    core().choose(key_id);
    return SoftOk;
}

// The texts of the last log-in, handed back on request.
static struct {
    QMutex mutex;
    QByteArray account, pin, model, name;
} login;

int OES_SetUSerLoginMessage(
    const char *account, const char *pin, const char *login_model, const char *sub_name)
{
    {
        const QMutexLocker lock(&login.mutex);
        wipe(&login.pin);
        login.account = account;
        login.pin = pin;
        login.model = login_model;
        login.name = sub_name;
    }
    const QByteArray id = account, secret = pin;
    if (id.isEmpty() && secret.isEmpty()) {
        core().choose({});
        return SoftOk;
    }
    const int code = id.isEmpty() ? int(SoftWrongPin) : core().unlock(id, secret);
    if (code == SoftOk)
        core().choose(id);
    else
        core().chooseNobody();
    return code;
}

int OES_GetUSerLoginMessage(OES_TEXT(account), OES_TEXT(pin), OES_TEXT(login_model), OES_TEXT(sub_name))
{
    const QMutexLocker lock(&login.mutex);
    return firstOf({ GIVE(account, login.account), GIVE(pin, login.pin), GIVE(login_model, login.model),
        GIVE(sub_name, login.name) });
}
