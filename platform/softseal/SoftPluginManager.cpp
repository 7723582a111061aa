/*
 * Gives a process a plug-in host at load time, unless one is already set. The single manager
 * starts with a SealSignPlugin and keeps a list of plug-ins, which a mutex guards for registering,
 * removing and finding. Log lines and error codes go to the platform log.
 */
#include "platform/softseal/SoftPluginManager.h"

#include <cstring>

#include "base/platform/PlatformHost.h"
#include "platform/softseal/PlatformLog.h"
#include "platform/softseal/SealSignPlugin.h"

// Seals and signatures verify themselves in every process that has this library.
static const bool installed = [] {
    if (!getHost())
        setHost(&SoftPluginManager::instance());
    return true;
}();

SoftPluginManager &SoftPluginManager::instance()
{
    static auto *manager = new SoftPluginManager; // callers' threads may outlive main()
    return *manager;
}

SoftPluginManager::SoftPluginManager()
    : m_plugins{ new SealSignPlugin }
{
}

int SoftPluginManager::getPlugin(const char *interfaceName, IPlugin **plugin)
{
    const QMutexLocker lock(&m_mutex);
    for (IPlugin *each : qAsConst(m_plugins)) {
        // The first plug-in with the name wins. A null name matches none, and without a match the
        // caller's pointer stays untouched.
        if (interfaceName && strcmp(each->GetName(), interfaceName) == 0) {
            *plugin = each;
            return 0;
        }
    }
    return 1;
}

int SoftPluginManager::registerPlugin(IPlugin *plugin)
{
    const QMutexLocker lock(&m_mutex);
    if (plugin && !m_plugins.contains(plugin))
        m_plugins.append(plugin);
    return 0;
}

int SoftPluginManager::unregisterPlugin(IPlugin *plugin)
{
    const QMutexLocker lock(&m_mutex);
    // Only takes the pointer off the list; the plug-in is not released, and pointers handed out
    // before still lead to it.
    return m_plugins.removeAll(plugin) ? 0 : 1;
}

void SoftPluginManager::writeLog(QString line) { writePlatformLog(line.toUtf8()); }

void SoftPluginManager::setLastError(int code) { writePlatformLog("error " + QByteArray::number(code)); }
