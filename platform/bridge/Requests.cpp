#include "platform/bridge/Requests.h"

#include <cstring>

#include <nlohmann/json.hpp>

#include "base/platform/PluginManager.h"
#include "platform/bridge/Operations.h"
#include "platform/main/PlatformCore.h"

using Json = nlohmann::json;

enum Refusal { NoRequest = 1, NoPlugin = 2, NoOperation = 3 };

static QByteArray refuse(Refusal why) { return "{\"code\":\"" + QByteArray::number(why) + "\"}"; }

static QByteArray succeed(const std::string &answer, bool plainText)
{
    const bool object = !plainText && !answer.empty() && answer.front() == '{';
    const std::string result = object ? answer
                                      : Json(answer).dump(-1, ' ', false, Json::error_handler_t::replace);
    return "{\"code\":\"0\",\"reslut\":" + QByteArray::fromStdString(result) + '}';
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

static void wipe(std::string *secret) { explicit_bzero(&(*secret)[0], secret->size()); }

static std::string textOf(const Json &request, const char *key)
{
    const auto found = request.find(key);
    return found != request.end() && found->is_string() ? found->get<std::string>() : std::string();
}

// The texts leave the request, so that no second copy of a PIN stays.
static Parameters takeParameters(Json *request)
{
    Parameters parameters;
    const auto list = request->find("params");
    if (list == request->end() || !list->is_array())
        return parameters;
    parameters.reserve(list->size());
    for (Json &each : *list) {
        parameters.push_back({ each.is_string() ? each.get<std::string>() : each.dump() });
        if (each.is_string())
            wipe(&each.get_ref<std::string &>());
    }
    return parameters;
}

static QByteArray carryOut(Json *request)
{
    const std::string name = textOf(*request, "plugin"), operationName = textOf(*request, "fun");
    IPlugin *plugin = findPlugin(name);
    if (!plugin)
        return refuse(NoPlugin);
    Parameters parameters = takeParameters(request);
    const Operation *operation = findOperation(name, operationName, parameters.size());
    std::string answer;
    bool known = operation;
    if (operation)
        answer = operation->call(plugin, parameters);
    else
        known = callInvokable(plugin, operationName, parameters, &answer);
    for (Parameter &each : parameters)
        wipe(&each.text);
    return known ? succeed(answer, operation && operation->plainText) : refuse(NoOperation);
}

QByteArray carryOut(const QByteArray &request)
{
    Json json = Json::parse(request.begin(), request.end(), nullptr, false);
    return json.is_object() ? carryOut(&json) : refuse(NoRequest);
}
