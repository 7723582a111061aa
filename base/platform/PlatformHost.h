// The process's plug-in host, and the two plug-ins that everybody asks it for.
#ifndef BASE_PLATFORM_PLATFORMHOST_H
#define BASE_PLATFORM_PLATFORMHOST_H

#include "base/KWExport.h"

class PluginManager;
class ISealSignPlugin;

KW_EXPORT void setHost(PluginManager *host);
KW_EXPORT PluginManager *getHost();
// Null without host or plug-in. One that was found is kept; a missing one is asked for again.
KW_EXPORT ISealSignPlugin *getSealSignPlugin();

#endif
