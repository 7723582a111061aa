#include "base/ProcessFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QTemporaryDir>

#include "base/KWFile.h"

static const QString s_name = QStringLiteral("/quorelreader-process-");

namespace {

struct LockedFolder { // as long as the process lives
    const QTemporaryDir folder{ QDir::tempPath() + s_name + QStringLiteral("XXXXXX") };
    const KWFolderLock lock{ folder.path() };
};

} // namespace

QString processPath(const QString &name)
{
    static const LockedFolder own;
    return (own.folder.isValid() ? own.folder.path() : QDir::tempPath()) + QLatin1Char('/') + name;
}

void removeLeftFolders()
{
    const qint64 soonLocked = 60; // seconds
    const QDateTime now = QDateTime::currentDateTime();
    const QDir all(QDir::tempPath());
    for (const QFileInfo &folder : all.entryInfoList({ s_name.mid(1) + QLatin1Char('*') }, QDir::Dirs)) {
        if (folder.ownerId() != getuid() || folder.lastModified().secsTo(now) < soonLocked)
            continue;
        const int file = open(QFile::encodeName(folder.filePath()).constData(),
            O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0)
            QDir(folder.filePath()).removeRecursively();
        if (file >= 0)
            close(file);
    }
}
