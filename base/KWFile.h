// Writing files so that nothing is lost, and reading those that others may have made.
#ifndef BASE_KWFILE_H
#define BASE_KWFILE_H

#include <functional>

#include <QByteArray>
#include <QString>

#include "base/KWExport.h"

class QSaveFile;

// The content as a whole file under this name, or the old file stays and `error` says why.
KW_EXPORT bool replaceFile(const QString &path, const QByteArray &content, QString *error = nullptr);
// The same with what another file beside it holds, which goes. That file stays when this fails.
KW_EXPORT bool replaceFileBy(const QString &path, const QString &newFile);
// Keeps a damaged file under a name of its own, so that a new one can take its place.
KW_EXPORT bool setAside(const QString &path);
// The path itself, or "a_1.pdf" and so on when there is a file "a.pdf".
KW_EXPORT QString freeFile(
    const QString &path, const QString &addition = QStringLiteral("_%1"), int first = 1);
// Ends what was written to `file`. QSaveFile::commit() alone replaces the old file also when the last bytes
// did not fit on the disk.
KW_EXPORT bool commitWhole(QSaveFile *file);
KW_EXPORT QByteArray fileContent(const QString &path); // empty when it cannot be read
// The same of a file from outside: empty when it is larger than honest ones, too.
KW_EXPORT QByteArray readSmallFile(const QString &path, qint64 limit = 1 << 20);
// Nobody but its owner enters this user's folder any more.
KW_EXPORT void closeFolder(const QString &path);

// While it lives, no other of these locks the folder, in this or another program. For changes that begin with
// reading what is there.
class KW_EXPORT KWFolderLock {
public:
    explicit KWFolderLock(const QString &folder); // made when missing
    ~KWFolderLock();
    KWFolderLock(const KWFolderLock &) = delete;
    KWFolderLock &operator=(const KWFolderLock &) = delete;

private:
    int m_folder;
};
// The same for one file that others may share: whoever replaces it locks it, and holds up nobody who writes
// beside it.
class KW_EXPORT KWFileLock {
public:
    explicit KWFileLock(const QString &path);
    ~KWFileLock();
    KWFileLock(const KWFileLock &) = delete;
    KWFileLock &operator=(const KWFileLock &) = delete;
    bool isTaken() const { return m_isTaken; } // by another one that did not end soon

private:
    int m_file = -1;
    bool m_isTaken = false;
};
// Differs once somebody has written or replaced the file; empty when there is none.
KW_EXPORT QByteArray fileStamp(const QString &path);
// Has `write` replace this version of the file, and none that another program has brought since. Answers the
// new version; empty: it was overtaken, or another program holds the file, and nothing was written.
KW_EXPORT QByteArray replaceVersion(
    const QString &path, const QByteArray &version, const std::function<void()> &write);

#endif
