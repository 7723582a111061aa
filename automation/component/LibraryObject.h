// A class that lives in a library, for programs that cannot load it.
#ifndef AUTOMATION_COMPONENT_LIBRARYOBJECT_H
#define AUTOMATION_COMPONENT_LIBRARYOBJECT_H

#include "automation/component/KWComponentServer.h"

// True when such a class is registered under this name. Its objects block in their calls: this process ends
// soon after the connection to its user does.
bool findInLibrary(const QString &nameOrClassId, int connection, KWComponentFactory *factory);

#endif
