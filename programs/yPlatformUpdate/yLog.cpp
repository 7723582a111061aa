#include "programs/yPlatformUpdate/yLog.h"

#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

static const qint64 MaxSize = 20 << 20;

yLog &yLog::instance()
{
    static yLog log;
    return log;
}

void yLog::init(const QString &path)
{
    const QFileInfo file(path);
    QDir().mkpath(file.path());
    if (file.size() >= MaxSize)
        QFile::remove(path);
    m_path = path;
}

// "bool UpdateManager::checkVersion(bool)" is "UpdateManager::checkVersion".
static QString shortName(const char *function)
{
    static const QRegularExpression name(QStringLiteral("((\\w+::)?~?\\w+)\\("));
    return name.match(QString::fromLatin1(function)).captured(1);
}

void yLog::write(const char *level, const char *function, int line, const QString &text)
{
    if (m_path.isEmpty())
        return;
    const int log = open(
        QFile::encodeName(m_path).constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (log < 0)
        return;
    // In one piece, since several updaters may run. What a server sent cannot pass for a record of its own.
    const QByteArray record = QStringLiteral("%1 [%2] %3 root - [%4:%5]%6\n")
                                  .arg(QDateTime::currentDateTime().toString(
                                      QStringLiteral("yyyy-MM-dd hh:mm:ss.zzz")))
                                  .arg(gettid())
                                  .arg(QLatin1String(level), shortName(function))
                                  .arg(line)
                                  .arg(QString(text).replace(QLatin1Char('\n'), QLatin1String("\n\t")))
                                  .toUtf8();
    if (::write(log, record.constData(), size_t(record.size())) < 0)
        perror("yplatform_update.log");
    close(log);
}
