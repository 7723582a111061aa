// Asks the update server what is new, renews the service's certificate and installs a newer release.
#ifndef PROGRAMS_YPLATFORMUPDATE_UPDATEMANAGER_H
#define PROGRAMS_YPLATFORMUPDATE_UPDATEMANAGER_H

#include <atomic>

#include <QObject>

#include "programs/yPlatformUpdate/UpdateSettings.h"

class QFile;

// What lanuchErrcode tells beside HTTP statuses and the failures of the download (DownloadFailure). The texts
// for all of them stand in langs/yplatform.xml.
enum PackageFailure {
    PackageWithoutSigners = 0x10, // the installation names nobody who may sign
    PackageNotSigned = 0x11,
    PackageBadlySigned = 0x12,    // changed, or signed by a stranger
    PackageOfOtherRelease = 0x13, // not the version that was offered, not newer, or for another system
};

// checkSSL, checkVersion and doUpdate last as long as the server does: they run on a worker thread, one at a
// time. All else is for the window's thread.
class UpdateManager : public QObject {
    Q_OBJECT
public:
    enum InstallState { Idle, Installing, InstallFailed, NotStarted, Installed };

    UpdateManager(const UpdateSettings &settings, QObject *parent);

    static QString readConfig(const char *section, const char *key); // of the user's settings
    static QStringList runningSystem(); // as update servers know it: "linux", "x86", "64"
    // Whether the new version is newer. Only versions of four numbers can be compared.
    static bool compareVersion(const QString &oldVersion, const QString &newVersion);

    bool checkSSL();                // true when the server sent a new certificate
    bool checkVersion(bool silent); // true when the server has a newer release
    bool doUpdate();                // true when that one's installer ended with 0
    void stop();                    // what runs ends soon; an installer goes on

    QString problem() const { return m_problem; } // why the last check or installer failed; else empty
    QString remoteVersion() const { return m_versionRemote; }
    InstallState installState() const { return m_installState; }

signals:
    void downloadChanged(int percent);
    void downloadFinished(); // well or not
    void lanuchErrcode(int code);

private:
    QByteArray getCloudSoftware(bool silent);
    QByteArray getCloudSSL(const QString &server);
    int downloadPackage(const QString &path);
    int fetchSignature(QByteArray *signature);
    int fetchPackage(QFile *package);
    bool install(QFile *package);

    const UpdateSettings m_settings;
    QString m_packageUrl, m_versionRemote, m_packageMessage, m_problem;
    std::atomic<InstallState> m_installState{ Idle };
    std::atomic<bool> m_stopped{ false };
};

#endif
