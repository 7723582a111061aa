#include "base/KWLog.h"

#include "base/IKWGlobalManager.h"
#include "base/ILog.h"

static ILog *logger() { return kwGlobal() ? kwGlobal()->log() : nullptr; }

static QString record(const char *level, const char *file, int line, const QString &text)
{
    const QString name = QString::fromUtf8(file).section(QLatin1Char('/'), -1);
    return QStringLiteral("%1 [%2:%3]").arg(QLatin1String(level), name).arg(line) + text;
}

void kwLogInfo(const char *file, int line, int category, const QString &text)
{
    if (ILog *log = logger())
        log->info(category, record("Info", file, line, text));
}

void kwLogDebug(const char *file, int line, int category, const QString &text)
{
    if (ILog *log = logger())
        log->debug(category, record("Debug", file, line, text));
}
