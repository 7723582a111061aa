#include "reader/mainframe/KWGlobalManager.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "base/PlatformBridge.h"
#include "document/IKWDocManager.h"
#include "reader/mainframe/KWConfigManager.h"
#include "reader/mainframe/KWCurlManager.h"
#include "reader/mainframe/KWFramesManager.h"
#include "reader/mainframe/KWMainFrame.h"
#include "reader/mainframe/KWOESManager.h"
#include "reader/mainframe/KWRecentFileManager.h"
#include "reader/mainframe/KWSetting.h"
#include "reader/mainframe/KWThemeManager.h"
#include "reader/mainframe/Log.h"

// The reader's libraries lie together, also when a foreign program has loaded them.
static QString libraryFolder()
{
    Dl_info info;
    const bool found = dladdr(reinterpret_cast<void *>(&libraryFolder), &info) != 0;
    return QFileInfo(found ? QFile::decodeName(info.dli_fname) : QString()).canonicalPath();
}

static void makePrivateFolder(const QString &path)
{
    const mode_t old = umask(077);
    QDir().mkpath(path);
    umask(old);
}

// Settings that cannot be read whole are kept beside the file, which the next change writes anew.
static QString checkedSettingsFile(const QString &folder)
{
    makePrivateFolder(folder);
    const QString path = folder + QStringLiteral("/deflautCfg.ini");
    if (QSettings(path, QSettings::IniFormat).status() == QSettings::FormatError) {
        QFile::remove(path + QStringLiteral(".broken"));
        QFile::copy(path, path + QStringLiteral(".broken"));
    }
    return path;
}

KWGlobalManager::KWGlobalManager()
    : m_programPath(libraryFolder())
    , m_userDataPath(getUserDataPath())
    , m_userSettings(
          checkedSettingsFile(m_userDataPath + QStringLiteral("/quorelreader/config")), QSettings::IniFormat)
{
    m_userSettings.setIniCodec("UTF-8");
    makePrivateFolder(userHistoryPath());
    makePrivateFolder(userLogPath());
}

void KWGlobalManager::makeServices()
{
    const QString mainConfig = QStringLiteral("MainCfg.xml");
    m_configManager = new KWConfigManager(userConfigFile(mainConfig), configFile(mainConfig), this);
    const QString log = QStringLiteral("Log");
    m_log = new Log(userLogPath(), m_configManager->value(log, QStringLiteral("Info"), QStringLiteral("all")),
        m_configManager->value(log, QStringLiteral("Debug")), this);
    m_setting = new KWSetting(this);
    QVariantMap ribbons;
    for (const QString &kind : { QStringLiteral("ofd"), QStringLiteral("pdf") }) {
        const QString name = m_configManager->value(QStringLiteral("Ribbon"), kind);
        QFile definition(qrcPath(name));
        if (!name.isEmpty() && definition.open(QIODevice::ReadOnly))
            ribbons.insert(kind, definition.readAll());
    }
    m_setting->setValue(QStringLiteral("RibbonXml"), ribbons);
    for (const QString &name : KWSetting::names()) {
        const QVariant value = userValue(QStringLiteral("setting/") + name);
        if (value.isValid())
            m_setting->setValue(name, value);
    }
    m_themeManager = new KWThemeManager(resourcePath(), this);
    m_recentFileManager = new KWRecentFileManager(userHistoryFile(QStringLiteral("historydocs.xml")), this);
    m_curlManager = new KWCurlManager(this);
    m_oesManager = new KWOESManager(m_configManager, this);
    m_framesManager = new KWFramesManager(frameDir(), this);
}

bool KWGlobalManager::setUserValue(const QString &key, const QVariant &value)
{
    m_userSettings.setValue(QStringLiteral("DefSysCfg/") + key, value);
    m_userSettings.sync();
    return m_userSettings.status() != QSettings::AccessError;
}

QString KWGlobalManager::lastOpenFilePath()
{
    return userValue(QStringLiteral("lastOpenFilePath")).toString();
}

void KWGlobalManager::setLastOpenFilePath(const QString &folder)
{
    setUserValue(QStringLiteral("lastOpenFilePath"), folder);
}

QString KWGlobalManager::lastSaveFilePath()
{
    return userValue(QStringLiteral("lastSaveFilePath")).toString();
}

void KWGlobalManager::setLastSaveFilePath(const QString &folder)
{
    setUserValue(QStringLiteral("lastSaveFilePath"), folder);
}

void KWGlobalManager::ensureFile(const QString &folder, const QString &name)
{
    QDir().mkpath(folder);
    QFile file(pathBelow(folder, name));
    file.open(QIODevice::WriteOnly | QIODevice::Append); // makes a missing one, leaves the others
}

IKWCurlManager *KWGlobalManager::newCurlManager(QObject *parent) { return new KWCurlManager(parent); }

IKWDocManager *KWGlobalManager::docManager()
{
    void *manager = m_docManager;
    if (!manager && KW_CreateDocInstane(&manager, this) == 0)
        m_docManager = static_cast<IKWDocManager *>(manager);
    return m_docManager;
}

PlatformBridgeApi *KWGlobalManager::platformBridge()
{
    static PlatformBridgeApi nothing{};
    PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    return bridge ? bridge : &nothing;
}

IKWMainWindow *KWGlobalManager::mainFrame() { return m_windows.value(0); }

void KWGlobalManager::closeDocuments()
{
    for (KWMainFrame *window : qAsConst(m_windows))
        window->dropDocuments();
    m_docManager = nullptr; // it ends next
}

void KWGlobalManager::windowActivated(KWMainFrame *window)
{
    m_windows.removeAll(window);
    m_windows.prepend(window);
}
