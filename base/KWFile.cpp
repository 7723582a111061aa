/*
 * Replaces, locks and reads files. New content goes to a second file that is renamed over the
 * first, and mayReplace() is asked before, since renaming ignores the old file's own write
 * permission. replaceVersion() joins the pieces: under a KWFileLock it compares fileStamp() with
 * what the caller last saw, lets the caller write and remembers the new stamp. The locks come from
 * flock() and bind only those who take them too.
 */
#include "base/KWFile.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QSaveFile>

// Flushing first shows a failure of the buffered rest, such as a full disk; then commit() isn't
// reached and the old file stays.
bool commitWhole(QSaveFile *file) { return file->flush() && file->commit(); }

// Renaming asks the folder alone.
static bool mayReplace(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    return faccessat(AT_FDCWD, name.constData(), W_OK, AT_EACCESS) == 0 || errno == ENOENT;
}

bool replaceFile(const QString &path, const QByteArray &content, QString *error)
{
    QSaveFile file(path);
    const QFileInfo there(path);
    const bool isOther = there.exists() && !there.isFile(); // a pipe or a device is nothing to replace
    if (isOther || !mayReplace(path)) {
        if (error)
            *error = QString::fromLocal8Bit(strerror(!isOther ? EACCES : there.isDir() ? EISDIR : EINVAL));
        return false;
    }
    const bool done = file.open(QIODevice::WriteOnly) && file.write(content) == content.size()
        && commitWhole(&file);
    if (!done && error)
        *error = file.errorString();
    return done;
}

// Who shares the old file with others shares the new one, too. Access lists come from the folder.
static void keepMode(int file, const QByteArray &old)
{
    struct stat info;
    if (stat(old.constData(), &info) != 0
        || getxattr(old.constData(), "system.posix_acl_access", nullptr, 0) > 0)
        return;
    const bool isSameGroup = fchown(file, uid_t(-1), info.st_gid) == 0;
    // Where the group can't be kept, its bits are dropped, so that another group gains nothing:
    // 0664 becomes 0604.
    fchmod(file, info.st_mode & (isSameGroup ? 0777 : 0707));
}

bool replaceFileBy(const QString &path, const QString &newFile)
{
    const QByteArray name = QFile::encodeName(newFile);
    const int file = open(name.constData(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return false;
    const bool whole = fsync(file) == 0 && mayReplace(path); // else a power cut could leave neither
    if (whole)
        keepMode(file, QFile::encodeName(path));
    close(file);
    // rename() works only within one file system; when it fails, newFile is still there.
    return whole && rename(name.constData(), QFile::encodeName(path).constData()) == 0;
}

bool setAside(const QString &path)
{
    QString aside = path + QStringLiteral(".broken");
    // a.xml becomes a.xml.broken, or a.xml.broken2 and so on where that is taken.
    for (int i = 2; QFile::exists(aside); ++i)
        aside = QStringLiteral("%1.broken%2").arg(path).arg(i);
    return QFile::rename(path, aside);
}

QString freeFile(const QString &path, const QString &addition, int first)
{
    const QFileInfo file(path);
    const QString suffix = file.suffix().isEmpty() ? QString() : QLatin1Char('.') + file.suffix();
    QString name = path;
    // With the addition " (%1)" and first 2, a taken /d/a.tar.gz gives /d/a.tar (2).gz. The
    // addition needs its %1, or a taken name would be tried forever.
    for (int number = first; QFileInfo::exists(name); ++number)
        name = file.path() + QLatin1Char('/') + file.completeBaseName() + addition.arg(number) + suffix;
    return name;
}

QByteArray fileContent(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QByteArray readSmallFile(const QString &path, qint64 limit)
{
    QFile file(path);
    // A file above the limit gives the same empty result as one that can't be opened.
    return file.open(QIODevice::ReadOnly) && file.size() <= limit ? file.read(file.size()) : QByteArray();
}

void closeFolder(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    struct stat info;
    // Changes only a folder of this user that grants something to others: 0755 becomes 0700.
    if (stat(name.constData(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == getuid()
        && (info.st_mode & 077))
        chmod(name.constData(), 0700);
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

KWFileLock::KWFileLock(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    const int longest = 10000, pause = 20; // milliseconds
    for (int waited = 0;; waited += pause) {
        m_file = open(name.constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
        m_isTaken = m_file >= 0 && flock(m_file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
        struct stat locked, now;
        // Files here are replaced by renaming, so the lock may sit on an old inode that the path
        // no longer names. It would guard nothing then, and the new file has to be opened and
        // locked instead.
        const bool isReplaced = m_file >= 0 && fstat(m_file, &locked) == 0
            && stat(name.constData(), &now) == 0
            && (locked.st_ino != now.st_ino || locked.st_dev != now.st_dev);
        // A missing file ends the wait at once, without a lock and with m_isTaken false. One that
        // others still hold after 500 pauses leaves it true.
        if ((!m_isTaken && !isReplaced) || waited >= longest)
            return;
        close(m_file);
        usleep(pause * 1000);
    }
}

KWFileLock::~KWFileLock()
{
    if (m_file >= 0)
        close(m_file);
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

QByteArray replaceVersion(const QString &path, const QByteArray &version, const std::function<void()> &write)
{
    static std::mutex mutex;
    static QHash<QString, QByteArray> own; // what this process has written, perhaps while the caller waited
    const KWFileLock lock(path);
    const QByteArray now = fileStamp(path);
    {
        const std::lock_guard<std::mutex> guard(mutex);
        // Refused when another holds the file, or when its stamp is neither the one the caller saw
        // nor the one this process wrote last. A file missing both times has two empty stamps, so
        // write() may create it.
        if (lock.isTaken() || (now != version && now != own.value(path)))
            return {};
    }
    // The mutex is free meanwhile, so a long write() doesn't hold up other paths; the file lock
    // stays.
    write();
    const QByteArray written = fileStamp(path);
    const std::lock_guard<std::mutex> guard(mutex);
    return own[path] = written;
}
