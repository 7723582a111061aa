// How UpdateManager brings a package here and runs it. Nothing runs that the installation's signers have not
// signed.
#include <chrono>
#include <future>
#include <sys/statvfs.h>

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QLockFile>
#include <QProcess>
#include <QTemporaryDir>

#include "base/KWPaths.h"
#include "base/KWText.h"
#include "base/platform/ILocalHostNetPlugin.h"
#include "programs/yPlatformUpdate/PackageSigners.h"
#include "programs/yPlatformUpdate/UpdateManager.h"
#include "programs/yPlatformUpdate/UpdateServer.h"
#include "programs/yPlatformUpdate/yLog.h"

static const int Good = 200;

// The signature lies beside the package: setup.run?id=1 has setup.run.p7s?id=1.
static QString signatureUrl(const QString &packageUrl)
{
    const int end = packageUrl.indexOf(QLatin1Char('?'));
    return QString(packageUrl).insert(end < 0 ? packageUrl.size() : end, QStringLiteral(".p7s"));
}

static QString fileName(const QString &packageUrl)
{
    const QString name = safeFileName(packageUrl.section(QLatin1Char('?'), 0, 0));
    return name.isEmpty() ? QStringLiteral("package") : name;
}

int UpdateManager::downloadPackage(const QString &path)
{
    Y_SPAN;
    ILocalHostNetPlugin *plugin = GetLocalHostNetPlugin();
    const QByteArray from = m_packageUrl.toUtf8(), to = path.toUtf8();
    std::future<int> download = std::async(std::launch::async,
        [&] { return plugin->downloadToFile(from.constData(), "GET", nullptr, 0, "", to.constData()); });
    for (bool ended = false; !ended;) {
        ended = download.wait_for(std::chrono::seconds(1)) == std::future_status::ready;
        emit downloadChanged(plugin->downloadProgress());
    }
    emit downloadFinished();
    const int code = download.get();
    Y_DEBUG(QStringLiteral(" code:%1").arg(code));
    return code;
}

int UpdateManager::fetchSignature(QByteArray *signature)
{
    const HttpReply *reply = GetLocalHostNetPlugin()->request(
        signatureUrl(m_packageUrl).toUtf8().constData(), "GET", nullptr, 0, "");
    *signature = QByteArray(reinterpret_cast<const char *>(reply->body), reply->length);
    if (reply->status == 0)
        return DownloadBrokenOff;
    return reply->status / 100 == 4 ? PackageNotSigned : reply->status;
}

static QByteArray digestOf(QIODevice *package)
{
    QCryptographicHash digest(QCryptographicHash::Sha256);
    return digest.addData(package) ? digest.result().toHex() : QByteArray();
}

int UpdateManager::fetchPackage(QFile *package)
{
    const PackageSigners signers(m_settings.signers);
    if (signers.isEmpty())
        return PackageWithoutSigners;
    int code = downloadPackage(package->fileName());
    QByteArray signature;
    if (code == Good && !m_stopped)
        code = fetchSignature(&signature);
    if (code != Good)
        return code;
    SignedRelease release;
    if (!package->open(QIODevice::ReadOnly) || !signers.read(signature, &release)
        || digestOf(package) != release.digest)
        return PackageBadlySigned;
    // The server's word for the version is not signed.
    const bool isMeant = release.version == m_versionRemote
        && release.system == runningSystem().join(QLatin1Char(' '))
        && compareVersion(readConfig("Global", "Version"), release.version);
    return isMeant ? int(Good) : int(PackageOfOtherRelease);
}

bool UpdateManager::install(QFile *package)
{
    package->setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    QProcess installer;
    installer.setStandardInputFile(QProcess::nullDevice());
    installer.setProcessChannelMode(QProcess::ForwardedOutputChannel);
    installer.start(package->fileName(), QStringList());
    if (!installer.waitForStarted(-1)) {
        Y_ERROR(installer.errorString());
        m_installState = NotStarted;
        return false;
    }
    installer.waitForFinished(-1);
    const bool good = installer.exitStatus() == QProcess::NormalExit && installer.exitCode() == 0;
    Y_DEBUG(QStringLiteral(" exit code:%1").arg(installer.exitCode()));
    const QByteArray words = installer.readAllStandardError();
    if (!good && !words.isEmpty())
        Y_ERROR(QString::fromUtf8(words));
    // Its own words; other codes are those of the programs that it calls.
    m_problem = !good && installer.exitCode() == 1 ? QString::fromUtf8(words).trimmed() : QString();
    m_installState = good ? Installed : InstallFailed;
    return good;
}

// Many machines let no program run in the temporary folder.
static QString folderForPrograms()
{
    struct statvfs disk;
    const bool runsNothing = statvfs(QFile::encodeName(QDir::tempPath()).constData(), &disk) == 0
        && (disk.f_flag & ST_NOEXEC) != 0;
    return runsNothing ? getUserDataPath() : QDir::tempPath();
}

bool UpdateManager::doUpdate()
{
    Y_SPAN;
    if (m_installState == InstallFailed) // once is enough
        return false;
    if (m_packageUrl.isEmpty()) {
        Y_DEBUG(QStringLiteral(" Error: packageUrl is empty, cannot do update."));
        return false;
    }
    // Two installers at once could end with half of each release.
    QLockFile lock(privateRuntimePath() + QStringLiteral("/update.lock"));
    lock.setStaleLockTime(0);
    const bool isBusy = !lock.tryLock() && lock.error() == QLockFile::LockFailedError;
    // Nobody else can enter this folder, so what was checked there is what runs.
    const QTemporaryDir folder(folderForPrograms() + QStringLiteral("/yPlatformUpdate-XXXXXX"));
    Y_DEBUG(QStringLiteral("tempFile:") + folder.path());
    Y_DEBUG(QStringLiteral(" url:") + withoutLogin(m_packageUrl));
    QFile package(folder.filePath(fileName(m_packageUrl)));
    const int code = isBusy ? DownloadBusy : folder.isValid() ? fetchPackage(&package) : DownloadNotWritten;
    if (code != Good) {
        Y_ERROR(QStringLiteral(" download package fail!, %1").arg(code));
        m_installState = NotStarted;
        emit lanuchErrcode(code);
        return false;
    }
    Y_DEBUG(QStringLiteral(" download ok!"));
    m_installState = m_stopped ? NotStarted : Installing;
    return m_installState == Installing && install(&package);
}
