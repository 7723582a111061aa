#include "platform/softseal/Neighbour.h"

#include <dlfcn.h>

#include <QByteArray>

#include "platform/softseal/PlatformLog.h"

void *findInNeighbour(const char *library, const char *name)
{
    Dl_info own;
    if (!dladdr(reinterpret_cast<void *>(&findInNeighbour), &own))
        return nullptr;
    QByteArray path = own.dli_fname;
    path.replace(path.lastIndexOf('/') + 1, path.size(), library);
    void *loaded = dlopen(path.constData(), RTLD_LAZY | RTLD_LOCAL);
    void *function = loaded ? dlsym(loaded, name) : nullptr;
    if (!function)
        writePlatformLog(dlerror());
    return function;
}
