#include "platform/bridge/Requests.h"

#include "base/CJsonObject.h"
#include "base/KWSecret.h"
#include "base/platform/PluginManager.h"
#include "platform/bridge/Operations.h"
#include "platform/main/PlatformCore.h"

using neb::CJsonObject;

enum Refusal { NoRequest = 1, NoPlugin = 2, NoOperation = 3 };

static QByteArray refuse(Refusal why) { return "{\"code\":\"" + QByteArray::number(why) + "\"}"; }

static QByteArray succeed(const std::string &answer, bool plainText)
{
    if (!plainText && !answer.empty() && answer.front() == '{') // as it was written
        return "{\"code\":\"0\",\"reslut\":" + QByteArray::fromStdString(answer) + '}';
    return QByteArray::fromStdString(CJsonObject{ { "code", "0" }, { "reslut", answer } }.ToString());
}

static IPlugin *findPlugin(const std::string &name)
{
    static PluginManager *manager = [] {
        PluginManager *found = nullptr;
        YM_InitPlugins(0);
        YM_GetPluginManger(&found);
        return found;
    }();
    IPlugin *plugin = nullptr;
    manager->getPlugin(name.c_str(), &plugin);
    return plugin;
}

static Parameters parametersOf(const CJsonObject &request)
{
    Parameters parameters;
    CJsonObject list;
    request.Get("params", list);
    parameters.reserve(size_t(list.GetArraySize()));
    for (int i = 0; i < list.GetArraySize(); ++i)
        parameters.push_back({ list[unsigned(i)].Text() });
    list.Wipe();
    return parameters;
}

static QByteArray carryOut(const CJsonObject &request)
{
    const std::string name = request("plugin"), operationName = request("fun");
    IPlugin *plugin = findPlugin(name);
    if (!plugin)
        return refuse(NoPlugin);
    Parameters parameters = parametersOf(request);
    const Operation *operation = findOperation(name, operationName, parameters.size());
    std::string answer;
    bool known = operation;
    if (operation)
        answer = operation->call(plugin, parameters);
    else
        known = callInvokable(plugin, operationName, parameters, &answer);
    for (Parameter &each : parameters)
        wipeSecret(&each.text);
    return known ? succeed(answer, operation && operation->plainText) : refuse(NoOperation);
}

// No copy of a PIN stays behind.
QByteArray carryOut(const QByteArray &request)
{
    std::string text = request.toStdString();
    CJsonObject json;
    const bool readable = json.Parse(text) && json.IsObject();
    wipeSecret(&text);
    const QByteArray answer = readable ? carryOut(json) : refuse(NoRequest);
    json.Wipe();
    return answer;
}
