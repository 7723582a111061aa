/*
 * Loads the platform's core into this process and turns its JSON replies into entries and texts
 * for the user. The constructor starts the core and gets the plug-in; the questions call it, wrap
 * the reply in an Answer and send codes that mean failure through errorText(). keys() and
 * account() both rest on subjects(). Errors are written only on failure, so callers have to pass a
 * string that is empty.
 */
#include "programs/yUserLogin/LoginPlatform.h"

#include <algorithm>

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLibrary>
#include <QVariant>

#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PlatformHost.h"
#include "programs/yUserLogin/LoginSettings.h"

static const int accounts = 2; // a type of subjects
static const char unreadable[] = "签章平台没有正确应答，请重试";

// A reply of the platform: a code and a list of records.
class Answer {
public:
    // A reply that is null or no JSON object leaves the code empty and the list without records.
    // Going through QVariant makes the number 0 and the text "0" the same code.
    explicit Answer(const char *reply)
    {
        const QJsonObject object = QJsonDocument::fromJson(reply).object();
        code = object.value(QLatin1String("code")).toVariant().toString();
        m_data = object.value(QLatin1String("data")).toArray();
    }
    bool isGood() const { return code == QLatin1String("0"); }
    int count() const { return m_data.size(); }
    // A missing record or key gives an empty text, so callers need no test of their own before
    // they read.
    QString text(const char *key, int record = 0) const
    {
        return m_data.at(record).toObject().value(QLatin1String(key)).toVariant().toString();
    }

    QString code; // empty: no reply that can be read

private:
    QJsonArray m_data;
};

// Starting the core and getting its manager have to work, in this order; logging and the settings
// update are optional. The library stays loaded after the QLibrary object is gone, so the returned
// pointer remains usable.
static PluginManager *startCore()
{
    QLibrary core(getInstallPath() + QStringLiteral("/bin/yPlatformMain"));
    const auto start = reinterpret_cast<int (*)(int)>(core.resolve("YM_InitPlugins"));
    const auto manager = reinterpret_cast<int (*)(PluginManager **)>(core.resolve("YM_GetPluginManger"));
    const auto updateSettings = reinterpret_cast<int (*)(const char *)>(core.resolve("YM_UpdateCfg"));
    const auto log = reinterpret_cast<int (*)(const char *, int)>(core.resolve("YM_Log"));
    PluginManager *plugins = nullptr;
    if (!start || !manager || start(0) != 0 || manager(&plugins) != 0 || !plugins) {
        if (log)
            log("[yUserLogin] the platform has no plug-ins", 0);
        return nullptr;
    }
    if (updateSettings)
        updateSettings("");
    return plugins;
}

LoginPlatform::LoginPlatform()
{
    setHost(startCore());
    m_plugin = getSealSignPlugin();
    if (m_plugin)
        m_plugin->SetCustomField("SoftType", "11");
}

// Numbers are codes that the platform explains; some of its texts begin with one that is not for the user.
QString LoginPlatform::errorText(const QString &code, const char *otherwise) const
{
    bool isNumber = false;
    const qlonglong number = code.toLongLong(&isNumber);
    if (code.isEmpty() || (isNumber && number == 0)) // no error, and yet no success
        return QString::fromUtf8(otherwise);
    if (!isNumber)
        return code;
    // Needs the plug-in, unlike the cases above. The cast wraps a negative code: -1 is asked for
    // as 4294967295.
    const QString text = QString::fromUtf8(m_plugin->GetErrorString(static_cast<unsigned int>(number)));
    // Keeps what follows the last underscore: "12_Locked" becomes "Locked", and a text without one
    // stays whole.
    return text.isEmpty() ? QString::fromUtf8(otherwise) : text.section('_', -1);
}

QVector<SubjectEntry> LoginPlatform::subjects(int type, const QString &id, QString *error) const
{
    QVector<SubjectEntry> found;
    if (!m_plugin)
        return found;
    const Answer answer(m_plugin->GetSubjectListV2(type, id.toUtf8().constData(), 0));
    // This code leaves the error empty: the list is just empty, and the login page then shows its
    // own request for a key.
    const QLatin1String noKey("1024");
    if (!answer.isGood() && answer.code != noKey)
        *error = errorText(answer.code, unreadable);
    for (int i = 0; answer.isGood() && i < answer.count(); ++i) {
        // Status "1" means no problem. Others are explained by errorText(), and a missing one or
        // "0" gets the general text, so the entry is still barred.
        const QString status = answer.text("Status", i);
        found.append({ answer.text("subjectId", i), answer.text("name", i),
            status == QLatin1String("1") ? QString() : errorText(status, "该用户不能登录") });
    }
    return found;
}

QVector<SubjectEntry> LoginPlatform::keys(QString *error) const
{
    const QString last = platformSetting("CurAccount");
    QVector<SubjectEntry> found = subjects(platformSetting("SubjectType").toInt(), QString(), error);
    // Brings the last used key to the front, where the combo box selects it, and keeps the order
    // of the rest: A, B, C with C last used becomes C, A, B.
    std::stable_partition(
        found.begin(), found.end(), [&last](const SubjectEntry &key) { return key.id == last; });
    return found;
}

SubjectEntry LoginPlatform::account(const QString &id, QString *error) const
{
    return subjects(accounts, id, error).value(0);
}

// The reply has two levels: its code tells whether the question was answered, "ret" in the first
// record whether the PIN is right. Code "0" without a record is still a refusal, since errorText()
// turns "0" into the fallback text and not into an empty one.
QString LoginPlatform::wrongPin(const QString &id, const QString &pin) const
{
    const KWSecret secret(pin);
    if (!m_plugin)
        return QString::fromUtf8(unreadable);
    const Answer answer(m_plugin->VerifyPin(id.toUtf8().constData(), secret.bytes().constData()));
    if (!answer.isGood() || answer.count() == 0)
        return errorText(answer.code, unreadable);
    return answer.text("ret") == QLatin1String("true") ? QString()
                                                       : errorText(answer.text("errorCode"), "密码错误");
}

// Does not test m_plugin, so it may be called only after wrongPin() has accepted someone, which
// takes a plug-in.
QVector<SealEntry> LoginPlatform::seals(const QString &subjectId, QString *error) const
{
    const QByteArray subject = subjectId.toUtf8();
    const Answer list(m_plugin->GetSealList(subject.constData(), 0));
    QVector<SealEntry> found;
    if (!list.isGood())
        *error = errorText(list.code, unreadable);
    else if (list.count() == 0)
        *error = QStringLiteral("暂无可用印章");
    for (int i = 0; list.isGood() && i < list.count(); ++i) {
        const QByteArray id = list.text("esID", i).toUtf8();
        const Answer seal(m_plugin->GetSeal(subject.constData(), id.constData()));
        if (seal.count() == 0)
            continue;
        // A seal that fails this check stays in the list with its problem, so that the user sees
        // it; SealPage refuses it when chosen. A status that cannot be read counts as a problem,
        // too.
        const Answer status(m_plugin->CheckSealStatus(subject.constData(), id.constData(), ""));
        const QString code = status.text("ret");
        found.append({ QString::fromUtf8(id), seal.text("name"), seal.text("imageData").toLatin1(),
            seal.text("width"), seal.text("height"),
            code == QLatin1String("0") ? QString() : errorText(code, "无法确认印章的状态") });
    }
    return found;
}
