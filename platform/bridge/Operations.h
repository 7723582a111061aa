// What requests can ask of each plug-in.
#ifndef PLATFORM_BRIDGE_OPERATIONS_H
#define PLATFORM_BRIDGE_OPERATIONS_H

#include "platform/bridge/Operation.h"

// Null when the plug-in has none of this name for so few parameters.
const Operation *findOperation(const std::string &plugin, const std::string &name, size_t parameters);

// Operations that a plug-in shows to Qt's meta-object system alone. False when there is none for these
// parameters.
bool callInvokable(
    IPlugin *plugin, const std::string &name, const Parameters &parameters, std::string *answer);

#endif
