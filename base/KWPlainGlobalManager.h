// What every program's global manager has: paths, and the user's settings in deflautCfg.ini. It has no
// services; a program that needs some overrides their getters.
#ifndef BASE_KWPLAINGLOBALMANAGER_H
#define BASE_KWPLAINGLOBALMANAGER_H

#include <QSettings>

#include "base/IKWGlobalManager.h"
#include "base/KWPaths.h"

// Paths come from two roots: what was installed lies below the libraries' folder, what belongs to
// the user below his data folder. The last folders for opening and saving go into the settings
// file and outlast the program, while the image path and the embedded mark are kept in memory
// only.
class KW_EXPORT KWPlainGlobalManager : public IKWGlobalManager {
    Q_OBJECT
public:
    KWPlainGlobalManager(); // makes the user's folders, which nobody else can enter

    QString programPath() override { return m_programPath; }
    QString resourcePath() override { return m_programPath + QStringLiteral("/resources"); }
    // The name is joined as it is, without pathBelow(), so a leading "/" would be doubled.
    QString qrcPath(const QString &name) override { return QStringLiteral(":/resources/") + name; }
    QString configPath() override { return m_programPath + QStringLiteral("/config"); }
    // "a.xml" and "/a.xml" give the same path here.
    QString configFile(const QString &name) override { return pathBelow(configPath(), name); }
    // The constructor spells this folder out once more for the settings file; both have to change
    // together.
    QString userConfigPath() override { return m_userDataPath + QStringLiteral("/quorelreader/config"); }
    QString userConfigFile(const QString &name) override { return pathBelow(userConfigPath(), name); }
    // The constructor calls this to make the folder, and an override in a derived class isn't in
    // effect by then. Whoever overrides it makes the folder himself.
    QString userHistoryPath() override { return m_userDataPath + QStringLiteral("/quorelreader/history"); }
    QString userHistoryFile(const QString &name) override { return pathBelow(userHistoryPath(), name); }
    QString userLogPath() override { return m_userDataPath + QStringLiteral("/quorelreader/log"); }
    QString frameDir() override { return m_programPath + QStringLiteral("/frame"); }

    QString lastOpenFilePath() override;
    void setLastOpenFilePath(const QString &folder) override;
    QString lastSaveFilePath() override;
    void setLastSaveFilePath(const QString &folder) override;
    QString lastImagePath() override { return m_lastImagePath; }
    void setLastImagePath(const QString &path) override { m_lastImagePath = path; }

    bool isEmbedded() override { return m_embedded; }
    void setEmbedded(bool embedded) override { m_embedded = embedded; }

    IKWConfigManager *configManager() override { return nullptr; }
    IKWSetting *setting() override { return nullptr; }
    IKWThemeManager *themeManager() override { return nullptr; }
    IKWRecentFileManager *recentFileManager() override { return nullptr; }
    // While this is null, KW_INFO and KW_DEBUG do nothing.
    ILog *log() override { return nullptr; }
    IKWCurlManager *curlManager() override { return nullptr; }
    IKWCurlManager *newCurlManager(QObject *) override { return nullptr; }
    IKWOESManager *oesManager() override { return nullptr; }
    IKWDocManager *docManager() override { return nullptr; }
    PlatformBridgeApi *platformBridge() override;
    IKWFramesManager *framesManager() override { return nullptr; }

    // deflautCfg.ini; keys stand below "DefSysCfg/".
    QVariant userValue(const QString &key)
    {
        // A key that isn't there gives an invalid value, which the getters of the last folders
        // turn into an empty text.
        return m_userSettings.value(QStringLiteral("DefSysCfg/") + key);
    }
    bool setUserValue(const QString &key, const QVariant &value); // false: it holds for this process only

private:
    // These stand before m_userSettings because members are initialised in the order of their
    // declaration, and the path of the settings file is built from m_userDataPath.
    const QString m_programPath, m_userDataPath;
    QSettings m_userSettings;
    QString m_lastImagePath;
    bool m_embedded = false;
};

#endif
