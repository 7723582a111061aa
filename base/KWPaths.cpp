#include "base/KWPaths.h"

#include <cstring>
#include <fcntl.h>
#include <link.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QStandardPaths>

#include "base/KWFile.h"
#include "base/KWXmlConfig.h"
#include "base/SettingsCopy.h"

// The platform's core may run in a foreign program: then the library's place counts, not the program's. As it
// was called when it was loaded.
static QByteArray platformLibrary()
{
    QByteArray path;
    dl_iterate_phdr(
        [](dl_phdr_info *info, size_t, void *out) {
            const char *name = strrchr(info->dlpi_name, '/');
            if (!name || strcmp(name + 1, "libyPlatformMain.so") != 0)
                return 0;
            *static_cast<QByteArray *>(out) = info->dlpi_name;
            return 1;
        },
        &path);
    return path;
}

// An update moves the folder from which programs run, and they go on there: what they load later has to fit.
static QString folderNow(const QByteArray &library)
{
    static std::mutex mutex;
    static QHash<QByteArray, int> opened;
    const std::lock_guard<std::mutex> lock(mutex);
    const QByteArray name = library.mid(library.lastIndexOf('/'));
    if (!opened.contains(library)) {
        QByteArray path = library;
        QFile maps(QStringLiteral("/proc/self/maps"));
        maps.open(QIODevice::ReadOnly);
        for (const QByteArray &line : maps.readAll().split('\n'))
            if (line.endsWith(name))
                path = line.mid(line.indexOf('/'));
        const QFileInfo file(QFile::decodeName(path));
        opened[library] = open(
            QFile::encodeName(file.canonicalPath()).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    }
    const QString now = QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(opened[library]));
    return QFileInfo::exists(now + QFile::decodeName(name))
        ? now
        : QFileInfo(QFile::decodeName(library)).canonicalPath();
}

QString getInstallPath()
{
    const QByteArray library = platformLibrary();
    QString folder = library.isEmpty()
        ? QFileInfo(QFile::symLinkTarget(QStringLiteral("/proc/self/exe"))).canonicalPath()
        : folderNow(library);
    const QString last = QFileInfo(folder).fileName();
    if (last == QLatin1String("bin") || last == QLatin1String("quorelreader"))
        folder = QFileInfo(folder).path();
    return folder;
}

QString installPrefix(const QString &file)
{
    return file.left(qMax(0, file.indexOf(QLatin1String("/" KW_ROOT "/"))));
}

QString getUserDataPath()
{
    const QFileInfo install(getInstallPath());
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    return QDir::cleanPath(data + QLatin1Char('/') + QFileInfo(install.path()).fileName() + QLatin1Char('/')
        + install.fileName());
}

// As after a power cut. The next change would begin it anew, without anything that the installation sets.
static bool isBroken(const QString &copy)
{
    KWXmlConfig settings(copy);
    settings.value("Global", "Version");
    return settings.errorCode() == KWXmlConfig::NoXml;
}

QString userCfgFile(const QString &name)
{
    const QString folder = getUserDataPath() + QStringLiteral("/cfgs"),
                  copy = folder + QLatin1Char('/') + name,
                  known = getUserDataPath() + QStringLiteral("/defaults/cfgs/") + name;
    QDir().mkpath(folder);
    closeFolder(folder); // handwritten signatures are kept there
    const QString installed = getInstallPath() + QStringLiteral("/cfgs/") + name;
    const QByteArray now = fileContent(installed);
    if (now.isEmpty() || (QFileInfo::exists(copy) && fileContent(known) == now && !isBroken(copy)))
        return copy;
    const KWFolderLock lock(QFileInfo(copy).path()); // another program may have made and changed it meanwhile
    // What the installation itself has no better, such as a file that is no XML, would be set aside again at
    // every call.
    const bool begins = !QFileInfo::exists(copy)
        || (isBroken(copy) && !isBroken(installed) && setAside(copy));
    QByteArray before = fileContent(known);
    if (before.isEmpty()) // older programs didn't say what they had copied
        before = fileContent(getInstallPath() + QStringLiteral("/former/cfgs/") + name);
    if (replaceFile(copy, begins ? now : followedSettings(fileContent(copy), before, now))
        && QFileInfo(known).dir().mkpath(QStringLiteral(".")))
        replaceFile(known, now);
    return copy;
}

QString getProgramPath(const QString &name)
{
    if (name.isEmpty() || name.contains(QLatin1Char('/')) || name.startsWith(QLatin1Char('.')))
        return {};
    for (const char *folder : { "/", "/bin/", "/quorelreader/" }) {
        const QFileInfo program(getInstallPath() + QLatin1String(folder) + name);
        if (program.isFile() && program.isExecutable())
            return program.filePath();
    }
    return {};
}

QString pathBelow(const QString &folder, const QString &name)
{
    return folder + (name.startsWith(QLatin1Char('/')) ? QString() : QStringLiteral("/")) + name;
}

// Makes the folder when it is missing; false when others could enter it.
static bool makePrivateFolder(const QByteArray &path)
{
    mkdir(path.constData(), 0700);
    struct stat info;
    return lstat(path.constData(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == getuid()
        && (info.st_mode & 077) == 0;
}

QString privateRuntimePath()
{
    // After a change of user the variable may still name the other user's folder.
    const QByteArray session = qgetenv("XDG_RUNTIME_DIR");
    if (session.startsWith('/') && makePrivateFolder(session + "/yplatform"))
        return QFile::decodeName(session + "/yplatform");
    const QByteArray own = "/tmp/yplatform-" + QByteArray::number(getuid());
    return makePrivateFolder(own) ? QFile::decodeName(own) : QString();
}
