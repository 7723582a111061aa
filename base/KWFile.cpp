#include "base/KWFile.h"

#include <QFile>
#include <QSaveFile>
#include <sys/stat.h>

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
