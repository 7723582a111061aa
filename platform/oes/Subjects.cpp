// The choice of a key or an account, and the fields that callers set.
#include <QMutex>

#include "base/KWSecret.h"
#include "platform/oes/Exports.h"
#include "platform/softseal/CustomFields.h"
#include "platform/softseal/Keys.h"

int OES_GetUKeyList(int type, OES_TEXT(list))
{
    const int singleCall = 1024; // what callers provide that never ask for the length
    QByteArray ids;
    for (const SoftSubject &subject : core().subjects(type == 2 ? 2 : 1))
        ids += subject.id + '\0';
    ids += '\0';
    if (list && list_len && *list_len == 0 && ids.size() <= singleCall)
        *list_len = ids.size();
    return GIVE(list, ids);
}

int OES_SetCurrentUKey(const char *key_id)
{
    core().choose(key_id);
    return SoftOk;
}

// ---- log-in ----

// The texts of the log-in that holds, handed back on request.
static struct {
    QMutex mutex;
    QByteArray account, pin, model, name;

    void keep(const char *newAccount, const char *newPin, const char *newModel, const char *newName)
    {
        const QMutexLocker lock(&mutex);
        wipeSecret(&pin);
        account = newAccount;
        pin = newPin;
        model = newModel;
        name = newName;
    }
} login;

static int loggedIn(int code)
{
    if (code != SoftOk)
        login.keep("", "", "", "");
    return code;
}

int OES_Login(OES_IN(pin))
{
    const QByteArray secret = QByteArray::fromRawData(reinterpret_cast<const char *>(pin), pin ? pin_len : 0);
    return loggedIn(core().unlock({}, secret));
}

// With several keys a PIN is that of one of them, and a wrong one counts for no other.
int OES_LoginForSeal(OES_IN(id), OES_IN(pin))
{
    const QByteArray holder = core().holder(TAKE(id));
    const QByteArray secret = QByteArray::fromRawData(reinterpret_cast<const char *>(pin), pin ? pin_len : 0);
    return holder.isEmpty() ? int(SoftUnknownSeal) : loggedIn(core().unlock(holder, secret));
}

int OES_Logout()
{
    core().lock();
    login.keep("", "", "", "");
    return SoftOk;
}

int OES_SetUSerLoginMessage(
    const char *account, const char *pin, const char *login_model, const char *sub_name)
{
    const QByteArray id = account, secret = borrowed(pin);
    const bool nobody = id.isEmpty() && secret.isEmpty();
    const int code = nobody ? int(SoftOk) : id.isEmpty() ? int(SoftWrongPin) : core().unlock(id, secret);
    if (code == SoftOk)
        core().choose(id);
    else
        core().chooseNobody();
    if (code == SoftOk)
        login.keep(account, pin, login_model, sub_name);
    return loggedIn(code);
}

int OES_GetUSerLoginMessage(OES_TEXT(account), OES_TEXT(pin), OES_TEXT(login_model), OES_TEXT(sub_name))
{
    const QMutexLocker lock(&login.mutex);
    return firstOf({ GIVE(account, login.account), GIVE(pin, login.pin), GIVE(login_model, login.model),
        GIVE(sub_name, login.name) });
}

// ---- fields ----

int OES_SetCustomField(const char *name, const char *value)
{
    setCustomField(name, value);
    return SoftOk;
}

int OES_GetCustomField(const char *name, OES_TEXT(value)) { return GIVE(value, customField(name)); }

int OES_SetSoftType(const char *type) { return OES_SetCustomField("SoftType", type); }

// The field that names the user: empty, or his key locked, asks for him.
int OES_PlatformGetAuth()
{
    const bool byKey = customField("ScanSignModel") != "0";
    QByteArray id = customField(byKey ? "UkeySN" : "PersionId");
    if (id.isEmpty() || !core().isUnlocked(id)) {
        id.clear(); // he may be another one by now
        const int code = core().login(&id);
        if (code != SoftOk)
            return code;
        for (const char *field : { "UkeySN", "PersionId", "PersionCardNo" })
            setCustomField(field, id);
        const QByteArray name = core().subjects(0, id).value(0).name;
        for (const char *field : { "UkeySignCertSN", "PersionName" }) // windows show it as the user's name
            setCustomField(field, name);
    }
    core().choose(id);
    return SoftOk;
}
