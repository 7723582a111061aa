#include "platform/main/PlatformCore.h"

#include <QDirIterator>
#include <QLibrary>
#include <QMutex>

#include "base/KWPaths.h"
#include "base/platform/PluginManager.h"
#include "platform/net/NetPlugin.h"
#include "platform/softseal/PlatformLog.h"
#include "platform/softseal/SoftPluginManager.h"

static QMutex mutex;
static QStringList loaded; // files of plugins/platform/

// Calls an export that every plug-in library has.
static int callPlugin(const QString &file, const char *name)
{
    const auto entry = reinterpret_cast<int (*)(PluginManager *)>(QLibrary(file).resolve(name));
    const int code = entry ? entry(&SoftPluginManager::instance()) : -1;
    if (code != 0)
        writePlatformLog(file.toUtf8() + ": " + name + " answered " + QByteArray::number(code));
    return code;
}

int YM_InitPlugins(int)
{
    const QMutexLocker lock(&mutex);
    SoftPluginManager &manager = SoftPluginManager::instance();
    manager.registerPlugin(GetPlugin("ILocalHostNetPlugin"));
    const QDir folder(getInstallPath() + QStringLiteral("/plugins/platform"));
    for (const QFileInfo &file : folder.entryInfoList({ QStringLiteral("*.so") }, QDir::Files, QDir::Name)) {
        if (!loaded.contains(file.filePath()) && callPlugin(file.filePath(), "LoadPlugin") == 0)
            loaded.append(file.filePath());
    }
    return 0;
}

int YM_UninitPlugins()
{
    const QMutexLocker lock(&mutex);
    while (!loaded.isEmpty())
        callPlugin(loaded.takeLast(), "UnloadPlugin");
    return 0;
}

int YM_GetPluginManger(PluginManager **manager)
{
    if (!manager)
        return 1;
    *manager = &SoftPluginManager::instance();
    return 0;
}

int YM_CopyConfigFile()
{
    const QDir installed(getInstallPath() + QStringLiteral("/cfgs"));
    QDirIterator files(installed.path(), QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        userCfgFile(installed.relativeFilePath(files.next()));
    return 0;
}

int YM_UpdateCfg(const char *) { return YM_CopyConfigFile(); }

const char *YM_GetConfigPath()
{
    static const QByteArray path = getUserDataPath().toUtf8() + "/cfgs";
    return path.constData();
}

const char *YM_GetInstallPath()
{
    static const QByteArray path = getInstallPath().toUtf8();
    return path.constData();
}

int YM_Log(const char *line, int)
{
    writePlatformLog(line);
    return 0;
}
