// A class that lives in a library, for programs that cannot load it: the server hands their connection to a
// process of its own, where nobody else's logins are and what takes long holds up nobody.
#ifndef AUTOMATION_COMPONENT_LIBRARYOBJECT_H
#define AUTOMATION_COMPONENT_LIBRARYOBJECT_H

#include "automation/component/KWComponentServer.h"

class KWComponentChannel;

// Starts that process when such a class is registered under this name. It gets what the user has sent so far,
// from this request on; the channel is closed then.
bool serveFromLibrary(const QString &nameOrClassId, const QJsonObject &request, KWComponentChannel *channel);
int libraryMain(int argc, char **argv, const QString &nameOrClassId); // that process

#endif
