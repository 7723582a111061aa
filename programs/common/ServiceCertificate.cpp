#include "programs/common/ServiceCertificate.h"

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

#include "base/KWFile.h"
#include "base/KWPaths.h"

static QString pathIn(const QString &folder, ServiceFile file)
{
    return folder
        + (file == ServiceFile::Key ? QStringLiteral("/ymarkcet.key") : QStringLiteral("/ymarkcet.pem"));
}

QString serviceFile(ServiceFile file)
{
    const QString own = pathIn(getUserDataPath(), file);
    return QFileInfo::exists(own) ? own : pathIn(getInstallPath(), file);
}

static bool writePrivately(const QString &path, const QByteArray &content)
{
    QSaveFile file(path);
    return file.open(QIODevice::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner)
        && file.write(content) == content.size() && commitWhole(&file);
}

static bool writeServiceFile(ServiceFile file, const QByteArray &content)
{
    QDir().mkpath(getUserDataPath());
    for (const QString &folder : { getUserDataPath(), getInstallPath() })
        writePrivately(pathIn(folder, file), content);
    QFile written(serviceFile(file));
    return written.open(QIODevice::ReadOnly) && written.readAll() == content;
}

// The key first: the updater renews a certificate that lacks its key only while it is the old one.
bool writeServiceCertificate(const QByteArray &certificate, const QByteArray &key)
{
    return writeServiceFile(ServiceFile::Key, key) && writeServiceFile(ServiceFile::Certificate, certificate);
}
