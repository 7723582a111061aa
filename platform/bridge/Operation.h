// An operation of a plug-in, called with the parameters of a request.
#ifndef PLATFORM_BRIDGE_OPERATION_H
#define PLATFORM_BRIDGE_OPERATION_H

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "base/platform/IPlugin.h"

// Requests write numbers with or without quotes.
struct Parameter {
    std::string text;

    explicit operator const char *() const { return text.c_str(); }
    explicit operator int() const { return int(strtoll(text.c_str(), nullptr, 10)); }
    explicit operator unsigned() const { return unsigned(strtoll(text.c_str(), nullptr, 10)); }
};
using Parameters = std::vector<Parameter>;

struct Operation {
    const char *name;
    size_t required; // parameters; the others may be missing at the end
    std::function<std::string(IPlugin *, const Parameters &)> call;
    bool plainText; // the answer is no JSON
};

inline std::string answerText(const char *answer) { return answer ? answer : ""; }
inline std::string answerText(int answer) { return std::to_string(answer); }

template <class Plugin, typename Result, typename... Arguments, size_t... I>
std::string callWith(const Parameters &parameters, Plugin *plugin, Result (Plugin::*function)(Arguments...),
    std::index_sequence<I...>)
{
    const Parameter missing;
    return answerText(
        (plugin->*function)(static_cast<Arguments>(I < parameters.size() ? parameters[I] : missing)...));
}

template <class Plugin, typename Result, typename... Arguments>
Operation operation(
    const char *name, size_t required, Result (Plugin::*function)(Arguments...), bool plainText = false)
{
    const auto call = [function](IPlugin *plugin, const Parameters &parameters) {
        return callWith(
            parameters, static_cast<Plugin *>(plugin), function, std::index_sequence_for<Arguments...>());
    };
    return { name, required, call, plainText };
}

#endif
