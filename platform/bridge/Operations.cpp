#include "platform/bridge/Operations.h"

#include <array>

#include <QMetaMethod>
#include <QMutex>

#include "base/platform/ILocalHostNetPlugin.h"
#include "base/platform/ISealSignPlugin.h"

using Seal = ISealSignPlugin;
using VerifySignature = const char *(
    Seal::*)(const char *, const char *, const char *, const char *, const char *);
using VerifyCertificate = const char *(Seal::*)(const char *, const char *, int);

// Of two with one name, the one that needs more parameters stands first.
static const Operation sealSign[] = {
    operation("GetSubjectList", 1, &Seal::GetSubjectList),
    operation("GetSubjectListV2", 1, &Seal::GetSubjectListV2),
    operation("GetCertList", 1, &Seal::GetCertList),
    operation("GetSealList", 1, &Seal::GetSealList),
    operation("GetSeal", 2, &Seal::GetSeal),
    operation("ParseSeal", 2, &Seal::ParseSeal),
    operation("ParseCert", 2, &Seal::ParseCert),
    operation("VerifyPin", 2, &Seal::VerifyPin),
    operation("UpdatePin", 4, &Seal::UpdatePin),
    operation("SignData", 7, &Seal::SignData),
    operation("VerifySignData", 5, VerifySignature(&Seal::VerifySignData)),
    operation("VerifySignData", 3, VerifyCertificate(&Seal::VerifySignData)),
    operation("CheckCertStatus", 3, &Seal::CheckCertStatus),
    operation("CheckSealStatus", 2, &Seal::CheckSealStatus),
    operation("SaveStampLog", 3, &Seal::SaveStampLog),
    operation("CancelSign", 4, &Seal::CancelSign),
    operation("MakeGMSeal", 9, &Seal::MakeGMSeal),
    operation("EncryptData", 4, &Seal::EncryptData),
    operation("DecryptData", 2, &Seal::DecryptData),
    operation("GetTimeStamp", 2, &Seal::GetTimeStamp),
    operation("IsOfflineWork", 0, &Seal::IsOfflineWork),
    operation("TestSealSvr", 1, &Seal::TestSealSvr),
    operation("SetCustomField", 2, &Seal::SetCustomField, true),
    operation("GetCustomField", 1, &Seal::GetCustomField, true),
    operation("GetErrorString", 1, &Seal::GetErrorString, true),
    operation("GetRenewalSite", 0, &Seal::GetRenewalSite, true),
};

static const Operation network[] = {
    operation("GetAllNetInfo", 0, &ILocalHostNetPlugin::GetAllNetInfo),
};

template <size_t Count>
static const Operation *find(const Operation (&all)[Count], const std::string &name, size_t parameters)
{
    for (const Operation &each : all) {
        if (name == each.name && parameters >= each.required)
            return &each;
    }
    return nullptr;
}

const Operation *findOperation(const std::string &plugin, const std::string &name, size_t parameters)
{
    if (plugin == "ISealSignPlugin")
        return find(sealSign, name, parameters);
    return plugin == "ILocalHostNetPlugin" ? find(network, name, parameters) : nullptr;
}

// ---- by name ----

static const int MaxParameters = 10; // of Qt's calls by name

struct Argument { // a parameter in each form that an operation may take
    char *text = nullptr;
    int number = 0;
    qulonglong handle = 0;

    QGenericArgument as(const QByteArray &type) const
    {
        const void *value = type == "char*" ? static_cast<const void *>(&text)
            : type == "int"                 ? static_cast<const void *>(&number)
            : type == "qulonglong"          ? static_cast<const void *>(&handle)
                                            : nullptr;
        return value ? QGenericArgument(type.constData(), value) : QGenericArgument();
    }
};

static bool invoke(
    IPlugin *plugin, const QMetaMethod &method, const Parameters &parameters, std::string *answer)
{
    static QMutex mutex; // an answer may last only until the plug-in's next one
    const QMutexLocker lock(&mutex);
    const QList<QByteArray> types = method.parameterTypes();
    std::array<Argument, MaxParameters> values;
    std::array<QGenericArgument, MaxParameters> a;
    for (int i = 0; i < types.size(); ++i) {
        const Parameter &given = parameters[size_t(i)];
        values[i] = { const_cast<char *>(given.text.c_str()), int(given),
            strtoull(given.text.c_str(), nullptr, 10) };
        a[i] = values[i].as(types[i]);
    }
    char *text = nullptr;
    int number = 0;
    const bool isText = qstrcmp(method.typeName(), "char*") == 0;
    const QGenericReturnArgument result(method.typeName(), isText ? static_cast<void *>(&text) : &number);
    const bool done = method.invoke(
        plugin, Qt::DirectConnection, result, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8], a[9]);
    *answer = isText ? answerText(text) : answerText(number);
    return done;
}

bool callInvokable(
    IPlugin *plugin, const std::string &name, const Parameters &parameters, std::string *answer)
{
    const QMetaObject *type = plugin->metaObject();
    const int most = qMin(MaxParameters, int(parameters.size()));
    for (int i = IPlugin::staticMetaObject.methodCount(); i < type->methodCount(); ++i) {
        const QMetaMethod method = type->method(i);
        const bool endsIt = name == "Release"; // that is the host's
        if (method.name() == name.c_str() && method.parameterCount() <= most && !endsIt)
            return invoke(plugin, method, parameters, answer);
    }
    return false;
}
