/*
 * Each line is put together from its level, its place in the source and its text, with logins and
 * queries cut out of web addresses, and then handed to the global manager's logger. The logger is
 * asked for anew at each call.
 */
#include "base/KWLog.h"

#include "base/IKWGlobalManager.h"
#include "base/ILog.h"

#include <QRegularExpression>

static ILog *logger() { return kwGlobal() ? kwGlobal()->log() : nullptr; }

// An address may hold a login, and in its query the right to open it.
static QString withoutSecrets(QString text)
{
    static const QRegularExpression login(QStringLiteral("(?i)(https?://)[^\\s/?]*@")),
        query(QStringLiteral("(?i)(https?:[^\\s?]*\\?)\\S+"));
    return text.contains(QLatin1String("http"), Qt::CaseInsensitive)
        ? text.replace(login, QStringLiteral("\\1")).replace(query, QStringLiteral("\\1"))
        : text;
}

QString kwLengthOf(const QString &text) { return QStringLiteral("(%1 characters)").arg(text.size()); }

static QString record(const char *level, const char *file, int line, const QString &text)
{
    const QString name = QString::fromUtf8(file).section(QLatin1Char('/'), -1);
    // The text is added after the arg() calls, so that a "%1" in it stays as written.
    return QStringLiteral("%1 [%2:%3]").arg(QLatin1String(level), name).arg(line) + withoutSecrets(text);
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
