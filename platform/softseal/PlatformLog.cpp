#include "platform/softseal/PlatformLog.h"

#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>

#include "base/KWPaths.h"

static const off_t MaxSize = 4 << 20; // then it becomes the old one

void writePlatformLog(const QByteArray &line)
{
    const QString folder = getUserDataPath() + QStringLiteral("/logs");
    const QByteArray path = QFile::encodeName(folder + QStringLiteral("/yPlatform.log"));
    QDir().mkpath(folder);
    struct stat info;
    if (stat(path.constData(), &info) == 0 && info.st_size > MaxSize)
        rename(path.constData(), (path + ".old").constData());
    const int log = open(path.constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (log < 0)
        return;
    // In one piece, since several programs write at once.
    const QByteArray time = QDateTime::currentDateTime().toString(Qt::ISODateWithMs).toLatin1();
    const QByteArray text = time + " [" + QByteArray::number(getpid()) + "] "
        + QByteArray(line).replace('\n', ' ').trimmed() + '\n';
    if (write(log, text.constData(), size_t(text.size())) < 0)
        perror("yPlatform.log");
    close(log);
}
