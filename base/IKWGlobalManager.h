// The process's one way to everything that exists once: paths, settings, themes, the logger, the HTTP client,
// the seal providers and the documents.
#ifndef BASE_IKWGLOBALMANAGER_H
#define BASE_IKWGLOBALMANAGER_H

#include <QObject>
#include <QString>

#include "base/KWExport.h"

class IKWConfigManager;
class IKWCurlManager;
class IKWDocManager;
class IKWFramesManager;
class IKWOESManager;
class IKWRecentFileManager;
class IKWSetting;
class IKWThemeManager;
class ILog;
struct PlatformBridgeApi;

// Paths use "/", carry no trailing one, and are neither tested nor made by the getters.
class KW_EXPORT IKWGlobalManager : public QObject {
    Q_OBJECT
public:
    explicit IKWGlobalManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    virtual QString programPath() = 0; // the reader's folder
    virtual QString resourcePath() = 0;
    virtual QString qrcPath(const QString &name) = 0;
    virtual QString configPath() = 0;
    virtual QString configFile(const QString &name) = 0;
    virtual QString userConfigPath() = 0;
    virtual QString userConfigFile(const QString &name) = 0;
    virtual QString userHistoryPath() = 0;
    virtual QString userHistoryFile(const QString &name) = 0;
    virtual QString userLogPath() = 0;
    virtual QString frameDir() = 0; // frame plug-ins

    virtual QString lastOpenFilePath() = 0;
    virtual void setLastOpenFilePath(const QString &folder) = 0;
    virtual QString lastSaveFilePath() = 0;
    virtual void setLastSaveFilePath(const QString &folder) = 0;
    virtual QString lastImagePath() = 0; // of this process only
    virtual void setLastImagePath(const QString &path) = 0;

    virtual bool isEmbedded() = 0; // the last main window was made for a host
    virtual void setEmbedded(bool embedded) = 0;

    virtual IKWConfigManager *configManager() = 0;
    virtual IKWSetting *setting() = 0; // start values of the host settings
    virtual IKWThemeManager *themeManager() = 0;
    virtual IKWRecentFileManager *recentFileManager() = 0;
    virtual ILog *log() = 0; // any thread
    virtual IKWCurlManager *curlManager() = 0;
    virtual IKWCurlManager *newCurlManager(QObject *parent) = 0; // a client of the caller's own
    virtual IKWOESManager *oesManager() = 0;
    virtual IKWDocManager *docManager() = 0;
    virtual PlatformBridgeApi *platformBridge() = 0; // never null; entries may be
    virtual IKWFramesManager *framesManager() = 0;
};

KW_EXPORT IKWGlobalManager *kwGlobal(); // null until somebody has set it
KW_EXPORT void setKwGlobal(IKWGlobalManager *manager);

#endif
