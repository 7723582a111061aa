#include "base/KWFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QSaveFile>

bool commitWhole(QSaveFile *file) { return file->flush() && file->commit(); }

bool replaceFile(const QString &path, const QByteArray &content, QString *error)
{
    QSaveFile file(path);
    const bool done = file.open(QIODevice::WriteOnly) && file.write(content) == content.size()
        && commitWhole(&file);
    if (!done && error)
        *error = file.errorString();
    return done;
}

KWFolderLock::KWFolderLock(const QString &folder)
{
    QDir().mkpath(folder);
    m_folder = open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    while (m_folder >= 0 && flock(m_folder, LOCK_EX) != 0 && errno == EINTR) { }
}

KWFolderLock::~KWFolderLock()
{
    if (m_folder >= 0)
        close(m_folder);
}

QByteArray fileStamp(const QString &path)
{
    struct stat file;
    if (path.isEmpty() || stat(QFile::encodeName(path).constData(), &file) != 0)
        return {};
    QByteArray stamp;
    for (qint64 part : { qint64(file.st_dev), qint64(file.st_ino), qint64(file.st_size),
             qint64(file.st_mtim.tv_sec), qint64(file.st_mtim.tv_nsec) })
        stamp += QByteArray::number(part) + ' ';
    return stamp;
}
