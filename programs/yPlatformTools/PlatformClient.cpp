#include "programs/yPlatformTools/PlatformClient.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QStringList>

#include "base/KWPaths.h"
#include "base/KWSecret.h"
#include "base/LocalPort.h"
#include "base/PlatformBridge.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "ui/widgets/KWLongWork.h"

static const int noAnswer = 1; // none that can be read, or not the one that was asked for

static QByteArray requestText(const char *plugin, const char *operation, const QJsonArray &parameters)
{
    const QJsonObject request{ { QStringLiteral("plugin"), QString::fromLatin1(plugin) },
        { QStringLiteral("fun"), QString::fromLatin1(operation) }, { QStringLiteral("params"), parameters } };
    return QJsonDocument(request).toJson(QJsonDocument::Compact);
}

// What the operation answered; undefined when it was not carried out.
static QJsonValue ask(const char *operation, const QJsonArray &parameters, int *code)
{
    *code = noAnswer;
    const KWSecret request(requestText("ISealSignPlugin", operation, parameters)); // it may hold a PIN
    QByteArray reply;
    if (askPlatformBridge(request.bytes().constData(), request.bytes().size(), &reply) != 0)
        return QJsonValue::Undefined;
    const QJsonObject answer = QJsonDocument::fromJson(reply).object();
    const QString accepted = answer.value(QLatin1String("code")).toVariant().toString();
    if (accepted != QLatin1String("0")) {
        *code = accepted.toInt() != 0 ? accepted.toInt() : noAnswer;
        return QJsonValue::Undefined;
    }
    *code = 0;
    return answer.value(QLatin1String("reslut"));
}

// "0", or a number up to 32 bits without a sign; anything else is no success either.
static int codeFrom(const QString &text)
{
    bool isNumber = false;
    const qlonglong number = text.toLongLong(&isNumber);
    return isNumber ? int(number) : noAnswer;
}

int askPlatform(const char *operation, const QJsonArray &parameters, PlatformRecords *records)
{
    if (records)
        records->clear();
    int code = 0;
    const QJsonValue answer = ask(operation, parameters, &code);
    if (code == 0)
        code = codeFrom(answer.toObject().value(QLatin1String("code")).toVariant().toString());
    if (code != 0 || !records)
        return code;
    for (const QJsonValue &element : answer.toObject().value(QLatin1String("data")).toArray()) {
        PlatformRecord record;
        const QJsonObject values = element.toObject();
        for (auto value = values.begin(); value != values.end(); ++value)
            record.insert(value.key(), value.value().toVariant().toString());
        records->append(record);
    }
    return 0;
}

int askPlatformWhether(const char *operation, const QJsonArray &parameters)
{
    PlatformRecords verdicts;
    const int code = askPlatform(operation, parameters, &verdicts);
    if (code != 0 || verdicts.isEmpty())
        return code != 0 ? code : noAnswer;
    const PlatformRecord &verdict = verdicts.last();
    const QString answer = verdict.value(QStringLiteral("ret"));
    if (answer == QLatin1String("true"))
        return 0;
    if (answer != QLatin1String("false"))
        return codeFrom(answer);
    const int reason = codeFrom(verdict.value(QStringLiteral("errorCode")));
    return reason != 0 ? reason : noAnswer;
}

static int askSubjects(const char *operation, int type, PlatformRecords *subjects)
{
    int code = 0;
    ask("SetCustomField", { QStringLiteral("SoftType"), QStringLiteral("01") }, &code);
    return askPlatform(operation, { type }, subjects);
}

int GetSubjectList(PlatformRecords *subjects)
{
    return askSubjects("GetSubjectList", installedSetting("Global", "SubjectType").toInt(), subjects);
}

int GetSubjectListV2(int type, PlatformRecords *subjects)
{
    return askSubjects("GetSubjectListV2", type, subjects);
}

int ParseSeal(const QString &sealDataB64, const char *field, QStringList *certificates)
{
    PlatformRecords records;
    const int code = askPlatform("ParseSeal", { sealDataB64, QString::fromLatin1(field) }, &records);
    certificates->clear();
    for (const PlatformRecord &record : qAsConst(records))
        certificates->append(record.value(QString::fromLatin1(field)));
    return code;
}

int ParseCert(const QString &certB64, const char *fields, PlatformRecord *values)
{
    PlatformRecords records;
    const int code = askPlatform("ParseCert", { certB64, QString::fromLatin1(fields) }, &records);
    *values = records.value(0);
    return code;
}

QString commonName(const QString &certB64)
{
    PlatformRecord values;
    ParseCert(certB64, "SubjectCN", &values);
    return values["SubjectCN"];
}

int UpdatePin(const QString &subjectId, const QString &oldPin, const QString &newPin, int type)
{
    return askPlatformWhether("UpdatePin", { subjectId, oldPin, newPin, type });
}

int TestSealSvr(const QString &address) { return askPlatform("TestSealSvr", { address }); }

int IsOfflineWork() { return askPlatform("IsOfflineWork", {}); }

// Some texts begin with a number that is not for the user.
QString GetErrorString(int code)
{
    int failure = 0;
    const QJsonValue text = ask("GetErrorString", { double(unsigned(code)) }, &failure);
    return failure == 0 ? text.toString().section('_', -1) : QStringLiteral("签章平台没有正确应答，请重试");
}

// ---- the local service ----

bool isPlatformServiceRunning()
{
    const PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    return bridge && bridge->yRPCIsRun && bridge->yRPCIsRun() != 0;
}

bool isPlatformPortTaken()
{
    const quint16 commands = 6551;
    return ownerOfPort(commands) == PortOwner::SomebodyElse;
}

// A new service waits for the ports of one that is still ending.
static bool restart()
{
    const int slot = 1;
    const PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    if (bridge && bridge->yHttpRequest) {
        const QByteArray request = requestText("SysCmd", "ShutDownServer", {}).toBase64();
        bridge->yHttpRequest("http://127.0.0.1:6551/rpc", "POST", request.constData(), slot, "");
        if (const char *answer = bridge->yHttpResponse(slot))
            bridge->yFreeHttpResponse(answer);
    }
    const QString service = getProgramPath(QStringLiteral("yPlatform"));
    return !service.isEmpty() && QProcess::startDetached(service, {});
}

// One that hangs answers late or never.
bool restartPlatformService(QWidget *window)
{
    bool isStarted = false;
    doLongWork(window, QStringLiteral("正在重启服务……"), [&] { isStarted = restart(); });
    return isStarted;
}
