/*
 * Keeps the list of recently used documents in an XML file, newest first. Nothing is held in
 * memory: each change reads the whole file, alters the list and writes it back under a lock on the
 * folder, so that several running readers can share it. The signals go out after the lock is
 * released.
 */
#include "reader/mainframe/KWRecentFileManager.h"

#include <algorithm>

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QXmlStreamReader>
#include <QXmlStreamWriter>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWText.h"

// Applies to reading and to adding.
static const int MaxFiles = 20;

KWRecentFileManager::KWRecentFileManager(const QString &file, QObject *parent)
    : IKWRecentFileManager(parent)
    , m_file(file)
{
}

// A missing, unreadable or empty file gives an empty list, not an error. Reading takes no lock
// itself; the methods that change the list hold one around it.
QList<stRecentFile> KWRecentFileManager::recentFiles()
{
    QList<stRecentFile> files;
    QFile file(m_file);
    if (!file.open(QIODevice::ReadOnly) || file.size() == 0)
        return files;
    QXmlStreamReader xml(&file);
    while (!xml.atEnd() && files.size() < MaxFiles) {
        if (xml.readNext() != QXmlStreamReader::StartElement || xml.name() != QLatin1String("doc"))
            continue;
        const QXmlStreamAttributes doc = xml.attributes();
        // Filled by position: name, path, suffix, time. The attribute names must match those that
        // save writes.
        files.append({ doc.value("name").toString(), doc.value("path").toString(),
            doc.value("suffix").toString(), doc.value("time").toString() });
    }
    if (xml.hasError()) { // what could be read goes on; the next change would write over the rest
        KW_INFO(KWLogCommon, QStringLiteral("%1: %2").arg(m_file, xml.errorString()));
        // QFile::copy does not overwrite, so an earlier copy has to go first.
        QFile::remove(m_file + QStringLiteral(".broken"));
        file.copy(m_file + QStringLiteral(".broken"));
    }
    return files;
}

// Builds the text in memory and hands it over whole, so a failed XML step leaves the old file
// untouched. Failure is only logged: callers are not told. Call it with the folder lock held.
void KWRecentFileManager::save(const QList<stRecentFile> &files)
{
    QByteArray text;
    QXmlStreamWriter xml(&text);
    xml.setAutoFormatting(true);
    xml.writeStartDocument();
    xml.writeStartElement(QStringLiteral("historydocs"));
    for (const stRecentFile &entry : files) {
        xml.writeEmptyElement(QStringLiteral("doc"));
        xml.writeAttribute(QStringLiteral("name"), entry.name);
        xml.writeAttribute(QStringLiteral("path"), entry.path);
        xml.writeAttribute(QStringLiteral("suffix"), entry.suffix);
        xml.writeAttribute(QStringLiteral("time"), entry.time);
    }
    xml.writeEndDocument();
    if (xml.hasError() || !replaceFile(m_file, text))
        KW_INFO(KWLogCommon, QStringLiteral("cannot write %1").arg(m_file));
}

void KWRecentFileManager::addRecentFile(const QString &name, const QString &address, const QString &suffix)
{
    // The list and the signal both get the address without its login.
    const QString path = withoutLogin(address);
    {
        const KWFolderLock lock(QFileInfo(m_file).path()); // what another reader adds stays
        QList<stRecentFile> files = recentFiles();
        const auto same = [&](const stRecentFile &entry) {
            // Entries are the same by path. With no path, as for a document that has none, the
            // name decides.
            return path.isEmpty() ? entry.name == name : entry.path == path;
        };
        files.erase(std::remove_if(files.begin(), files.end(), same), files.end());
        // The old entry was removed above, so a document opened again moves to the top and does
        // not appear twice.
        files.prepend({ name, path, suffix, timeToText(QDateTime::currentDateTime()) });
        // With 20 entries a new document makes 21, and the last, the oldest, is dropped.
        save(files.mid(0, MaxFiles));
    }
    emit recentFileAdd(path);
}

void KWRecentFileManager::removeRecentFile(const QString &nameOrPath)
{
    {
        const KWFolderLock lock(QFileInfo(m_file).path());
        QList<stRecentFile> files = recentFiles();
        const auto same = [&](const stRecentFile &entry) {
            return entry.name == nameOrPath || entry.path == nameOrPath;
        };
        // Removes each entry whose name or path fits, so a bare name can take out several. The
        // signal follows even if none did.
        files.erase(std::remove_if(files.begin(), files.end(), same), files.end());
        save(files);
    }
    emit recentFileRemove(nameOrPath);
}
