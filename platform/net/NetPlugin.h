// The platform's network plug-in, for programs that reach it through their own loader.
#ifndef PLATFORM_NET_NETPLUGIN_H
#define PLATFORM_NET_NETPLUGIN_H

#include "base/KWExport.h"

class IPlugin;

extern "C" KW_EXPORT IPlugin *GetPlugin(
    const char *interfaceName); // null for another than "ILocalHostNetPlugin"

#endif
