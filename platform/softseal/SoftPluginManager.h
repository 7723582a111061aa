// The plug-in host of a process that has no other.
#ifndef PLATFORM_SOFTSEAL_SOFTPLUGINMANAGER_H
#define PLATFORM_SOFTSEAL_SOFTPLUGINMANAGER_H

#include <QList>
#include <QMutex>

#include "base/platform/PluginManager.h"

class KW_EXPORT SoftPluginManager : public PluginManager {
public:
    static SoftPluginManager &instance(); // with the seal-sign plug-in

    int getPlugin(const char *interfaceName, IPlugin **plugin) override;
    int registerPlugin(IPlugin *plugin) override;
    int unregisterPlugin(IPlugin *plugin) override;
    void writeLog(QString line) override;
    void setLastError(int code) override;

private:
    SoftPluginManager();

    QMutex m_mutex;
    QList<IPlugin *> m_plugins;
};

#endif
