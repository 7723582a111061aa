#include "base/KWFile.h"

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
