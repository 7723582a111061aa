/*
 * The constructor finds the libraries' folder, makes the user's folders and opens his settings,
 * which userValue() and setUserValue() then work on. The order counts: the settings file is
 * checked, and a damaged one copied, before m_userSettings opens it.
 */
#include "base/KWPlainGlobalManager.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "base/PlatformBridge.h"

// The reader's libraries lie together, also when a foreign program has loaded them.
static QString libraryFolder()
{
    Dl_info info;
    // dladdr() names the file that holds this very function, so the main program's place doesn't
    // matter.
    const bool found = dladdr(reinterpret_cast<void *>(&libraryFolder), &info) != 0;
    return QFileInfo(found ? QFile::decodeName(info.dli_fname) : QString()).canonicalPath();
}

static void makePrivateFolder(const QString &path)
{
    // With this mask new folders get 0700 instead of 0777. It holds for the whole process and is
    // therefore put back at once.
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
        // QFile::copy() doesn't overwrite, so an earlier copy has to go first.
        QFile::remove(path + QStringLiteral(".broken"));
        QFile::copy(path, path + QStringLiteral(".broken"));
    }
    return path;
}

KWPlainGlobalManager::KWPlainGlobalManager()
    : m_programPath(libraryFolder())
    , m_userDataPath(getUserDataPath())
    , m_userSettings(
          checkedSettingsFile(m_userDataPath + QStringLiteral("/quorelreader/config")), QSettings::IniFormat)
{
    // Qt wants the codec set before any value is read or written.
    m_userSettings.setIniCodec("UTF-8");
    makePrivateFolder(userHistoryPath());
    makePrivateFolder(userLogPath());
}

bool KWPlainGlobalManager::setUserValue(const QString &key, const QVariant &value)
{
    m_userSettings.setValue(QStringLiteral("DefSysCfg/") + key, value);
    // Writing at once lets status() tell now whether the file could be written.
    m_userSettings.sync();
    return m_userSettings.status() != QSettings::AccessError;
}

QString KWPlainGlobalManager::lastOpenFilePath()
{
    return userValue(QStringLiteral("lastOpenFilePath")).toString();
}

void KWPlainGlobalManager::setLastOpenFilePath(const QString &folder)
{
    setUserValue(QStringLiteral("lastOpenFilePath"), folder);
}

QString KWPlainGlobalManager::lastSaveFilePath()
{
    return userValue(QStringLiteral("lastSaveFilePath")).toString();
}

void KWPlainGlobalManager::setLastSaveFilePath(const QString &folder)
{
    setUserValue(QStringLiteral("lastSaveFilePath"), folder);
}

PlatformBridgeApi *KWPlainGlobalManager::platformBridge()
{
    // It lives as long as the process, so callers get a pointer that is never null and stays
    // valid.
    static PlatformBridgeApi nothing{};
    PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    return bridge ? bridge : &nothing;
}
