// The host of the platform's plug-ins.
#ifndef BASE_PLATFORM_PLUGINMANAGER_H
#define BASE_PLATFORM_PLUGINMANAGER_H

#include <QString>

#include "base/platform/IPlugin.h"

// The interface through which plug-ins are found by name, join and leave, and hand over log lines
// and an error code.
class KW_EXPORT PluginManager {
public:
    virtual ~PluginManager() = default;

    // findPlugin() passes in a null pointer and takes only 0 for found.
    virtual int getPlugin(const char *interfaceName, IPlugin **plugin) = 0; // none: *plugin stays null, 1
    virtual int registerPlugin(IPlugin *plugin) = 0;
    virtual int unregisterPlugin(IPlugin *plugin) = 0;
    virtual void writeLog(QString line) = 0;
    virtual void setLastError(int code) = 0;
};

#endif
