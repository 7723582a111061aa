/*
 * Keeps the process's one host and the seal plug-in last found through it, both as atomics that
 * are read without a lock.
 */
#include "base/platform/PlatformHost.h"

#include <atomic>

#include "base/platform/ISealSignPlugin.h"
#include "base/platform/PluginManager.h"

static std::atomic<PluginManager *> s_host{ nullptr };
static std::atomic<IPlugin *> s_sealSign{ nullptr };

static IPlugin *findPlugin(std::atomic<IPlugin *> &kept, const char *name)
{
    IPlugin *plugin = kept;
    PluginManager *host = s_host;
    if (!plugin && host && host->getPlugin(name, &plugin) == 0)
        kept = plugin;
    return plugin;
}

void setHost(PluginManager *host)
{
    s_host = host;
    // What the former host gave is forgotten, so that later calls ask the new one.
    s_sealSign = nullptr;
}

PluginManager *getHost() { return s_host; }

ISealSignPlugin *getSealSignPlugin()
{
    return static_cast<ISealSignPlugin *>(findPlugin(s_sealSign, "ISealSignPlugin"));
}
