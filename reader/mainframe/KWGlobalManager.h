// The reader's global manager: paths, and the services that exist once.
#ifndef READER_MAINFRAME_KWGLOBALMANAGER_H
#define READER_MAINFRAME_KWGLOBALMANAGER_H

#include <QList>
#include <QSettings>

#include "base/IKWGlobalManager.h"
#include "base/KWPaths.h"

class KWMainFrame;

class KWGlobalManager : public IKWGlobalManager {
    Q_OBJECT
public:
    KWGlobalManager();
    void makeServices(); // after setKwGlobal, so that services can log

    QString programPath() override { return m_programPath; }
    QString resourcePath() override { return m_programPath + QStringLiteral("/resources"); }
    QString qrcPath(const QString &name) override { return QStringLiteral(":/resources/") + name; }
    QString configPath() override { return m_programPath + QStringLiteral("/config"); }
    QString configFile(const QString &name) override { return pathBelow(configPath(), name); }
    QString userDataPath() override { return m_userDataPath; }
    QString userConfigPath() override { return m_userDataPath + QStringLiteral("/quorelreader/config"); }
    QString userConfigFile(const QString &name) override { return pathBelow(userConfigPath(), name); }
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
    void ensureFile(const QString &folder, const QString &name) override;

    bool isEmbedded() override { return m_embedded; }
    void setEmbedded(bool embedded) override { m_embedded = embedded; }

    IKWConfigManager *configManager() override { return m_configManager; }
    IKWSetting *setting() override { return m_setting; }
    IKWThemeManager *themeManager() override { return m_themeManager; }
    IKWRecentFileManager *recentFileManager() override { return m_recentFileManager; }
    ILog *log() override { return m_log; }
    IKWCurlManager *curlManager() override { return m_curlManager; }
    IKWCurlManager *newCurlManager(QObject *parent) override;
    IKWOESManager *oesManager() override { return m_oesManager; }
    IKWDocManager *docManager() override;
    PlatformBridgeApi *platformBridge() override;
    IKWFramesManager *framesManager() override { return m_framesManager; }
    IKWMainWindow *mainFrame() override;

    // deflautCfg.ini; keys stand below "DefSysCfg/".
    QVariant userValue(const QString &key)
    {
        return m_userSettings.value(QStringLiteral("DefSysCfg/") + key);
    }
    bool setUserValue(const QString &key, const QVariant &value); // false: it holds for this process only

    void windowActivated(KWMainFrame *window);
    void windowClosed(KWMainFrame *window) { m_windows.removeAll(window); }
    void closeDocuments(); // of all windows, without a question: the process ends

private:
    const QString m_programPath, m_userDataPath;
    QSettings m_userSettings;
    QString m_lastImagePath;
    bool m_embedded = false;
    QList<KWMainFrame *> m_windows; // the one activated last stands first

    IKWConfigManager *m_configManager = nullptr;
    IKWSetting *m_setting = nullptr;
    IKWThemeManager *m_themeManager = nullptr;
    IKWRecentFileManager *m_recentFileManager = nullptr;
    ILog *m_log = nullptr;
    IKWCurlManager *m_curlManager = nullptr;
    IKWOESManager *m_oesManager = nullptr;
    IKWFramesManager *m_framesManager = nullptr;
    IKWDocManager *m_docManager = nullptr;
};

#endif
