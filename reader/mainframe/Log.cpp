/*
 * Filters messages by category and appends each as one XML line to the file of the day. info and
 * debug differ just in the list they ask; both end in write, which builds the record first and
 * then does its file work under the mutex. The file is opened with the first record and again when
 * the date in its name changes, and old files are removed at that point.
 */
#include "reader/mainframe/Log.h"

#include <QDateTime>
#include <QDir>

#include "base/KWText.h"

Log::Categories::Categories(const QString &list)
    : all(list.trimmed() == QLatin1String("all"))
{
    // "1, 3,x" gives 1 and 3, as parts that are no numbers are skipped. For "all" the list stays
    // empty and the flag decides.
    for (const QString &number : list.split(QLatin1Char(','), Qt::SkipEmptyParts)) {
        bool valid = false;
        const int category = number.trimmed().toInt(&valid);
        if (valid)
            numbers.append(category);
    }
}

Log::Log(
    const QString &folder, const QString &infoCategories, const QString &debugCategories, QObject *parent)
    : ILog(parent)
    , m_folder(folder)
    , m_user(QDir(QDir::homePath()).dirName())
    , m_info(infoCategories)
    , m_debug(debugCategories)
{
}

QString Log::filePath()
{
    return m_folder
        + QStringLiteral("/quorelreader_%1.log").arg(timeToText(QDateTime::currentDateTime(), "yyyyMMdd"));
}

// Each day has a file of its own, and nobody else removes them.
static void removeOldLogs(const QFileInfo &today)
{
    const int daysKept = 30;
    // With year, month and day in the name, text order is date order. On 31 March the oldest file
    // kept is that of 1 March.
    const QString oldest = QStringLiteral("quorelreader_%1.log")
                               .arg(timeToText(QDateTime::currentDateTime().addDays(-daysKept), "yyyyMMdd"));
    QDir folder = today.dir();
    for (const QString &name :
        folder.entryList({ QStringLiteral("quorelreader_????????.log") }, QDir::Files)) {
        if (name < oldest)
            folder.remove(name);
    }
}

void Log::info(int category, const QString &text)
{
    if (m_info.has(category))
        write(text);
}

void Log::debug(int category, const QString &text)
{
    if (m_debug.has(category))
        write(text);
}

void Log::write(const QString &text)
{
    const QString time = timeToText(QDateTime::currentDateTime(), "yyyy-MM-dd hh:mm:ss:zzz");
    // A record stays one line, whatever a document's name or text holds.
    QString escaped = text.toHtmlEscaped();
    // Line ends at the close of the text are dropped, those inside become references: "a\nb\n" is
    // written as a&#10;b. This comes after the escaping, which would otherwise turn the & of the
    // references into &amp;.
    while (escaped.endsWith(QLatin1Char('\n')))
        escaped.chop(1);
    escaped.replace(QLatin1Char('\n'), QLatin1String("&#10;"))
        .replace(QLatin1Char('\r'), QLatin1String("&#13;"));
    for (QChar &character : escaped) {
        // XML 1.0 does not allow the other control characters, not even as references.
        if (character < QLatin1Char(' ') && character != QLatin1Char('\t'))
            character = QChar::ReplacementCharacter;
    }
    // The text is joined on with + and not passed through arg, so a "%1" in it stays as it is.
    const QString record = QStringLiteral("<event username=\"%1\" time=\"%2\"><parameter>")
                               .arg(m_user.toHtmlEscaped(), time)
        + escaped + QStringLiteral("</parameter></event>\n");

    const QMutexLocker lock(&m_mutex);
    const QString path = filePath();
    // True for the first record, after midnight, and after an open that failed, so the next record
    // tries again. The record at hand is dropped on failure.
    if (m_file.fileName() != path || !m_file.isOpen()) {
        m_file.close();
        m_file.setFileName(path);
        if (!m_file.open(QIODevice::WriteOnly | QIODevice::Append | QIODevice::Unbuffered))
            return;
        m_file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
        removeOldLogs(QFileInfo(path));
    }
    m_file.write(record.toUtf8()); // at once: a record of another reader never falls into it
}
