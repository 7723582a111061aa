// What an installation does beside copying files. It opens no window; the scripts beside it call it.
//   installer settle DEFAULTS OLD NEW   the settings files that DEFAULTS brings stand in the folder NEW, with
//                                       what was set in OLD, which may be the same folder
//   installer exchange OLD NEW          the two folders change places, at once and for good
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QDirIterator>

#include "base/KWFile.h"
#include "base/SettingsCopy.h"

static bool write(const QString &path, const QByteArray &content, QFile::Permissions permissions)
{
    return QFileInfo(path).dir().mkpath(QStringLiteral(".")) && replaceFile(path, content)
        && QFile::setPermissions(path, permissions);
}

static bool settleFile(
    const QString &defaults, const QString &old, const QString &target, const QString &name)
{
    const auto forAll = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther;
    const QString known = QStringLiteral("/defaults/") + name, set = old + QLatin1Char('/') + name;
    const QByteArray now = fileContent(defaults + QLatin1Char('/') + name), own = fileContent(set),
                     before = fileContent(old + known);
    const QFile::Permissions rights = own.isEmpty() ? QFile::Permissions(forAll) : QFile::permissions(set);
    // Older versions didn't say what they brought. What users have copied from these files is told by them.
    if (!own.isEmpty() && before.isEmpty() && !write(target + QStringLiteral("/former/") + name, own, rights))
        return false;
    return write(target + QLatin1Char('/') + name, followedSettings(own, before, now), rights)
        && write(target + known, now, forAll);
}

static bool settle(const QString &defaults, const QString &old, const QString &target)
{
    for (const char *folder : { "cfgs", "quorelreader/config" }) {
        QDirIterator files(
            defaults + QLatin1Char('/') + QLatin1String(folder), QDir::Files, QDirIterator::Subdirectories);
        while (files.hasNext()) {
            if (!settleFile(defaults, old, target, QDir(defaults).relativeFilePath(files.next())))
                return false;
        }
    }
    return true;
}

static void flushDisk(const char *folder)
{
    const int opened = open(folder, O_RDONLY | O_DIRECTORY);
    syncfs(opened);
    close(opened);
}

static bool exchange(const char *old, const char *target)
{
    flushDisk(target);
    if (renameat2(AT_FDCWD, old, AT_FDCWD, target, RENAME_EXCHANGE) != 0)
        return false;
    flushDisk(old);
    return true;
}

int main(int argc, char **argv)
{
    const auto path = [argv](int i) { return QFile::decodeName(argv[i]); };
    bool done = false;
    if (argc == 5 && strcmp(argv[1], "settle") == 0)
        done = settle(path(2), path(3), path(4));
    else if (argc == 4 && strcmp(argv[1], "exchange") == 0)
        done = exchange(argv[2], argv[3]);
    else
        errno = EINVAL;
    if (!done)
        fprintf(stderr, "installer: %s\n", strerror(errno));
    return done ? 0 : 1;
}
