#include "programs/yPlatformTools/RecentDocuments.h"

#include <QDateTime>
#include <QFileInfo>
#include <QXmlStreamReader>

#include "base/KWFile.h"
#include "base/KWText.h"

static const int limit = 20;

RecentDocuments::RecentDocuments(const QString &file)
    : m_file(file)
{
    read();
}

void RecentDocuments::read()
{
    m_entries.clear();
    QFile stored(m_file);
    if (!stored.open(QIODevice::ReadOnly))
        return;
    QXmlStreamReader xml(&stored);
    if (!xml.readNextStartElement() || xml.name() != QLatin1String("yMark"))
        return;
    while (!xml.atEnd()) {
        if (xml.readNext() != QXmlStreamReader::StartElement || xml.name() != QLatin1String("node"))
            continue;
        const QXmlStreamAttributes values = xml.attributes();
        append({ values.value(QLatin1String("filePath")).toString(),
            values.value(QLatin1String("openDateTime")).toString() });
    }
}

void RecentDocuments::append(const RecentDocument &document)
{
    for (const RecentDocument &known : qAsConst(m_entries)) {
        if (known.path == document.path)
            return;
    }
    if (!document.path.isEmpty() && m_entries.size() < limit)
        m_entries.append(document);
}

// On another display a tool of its own may have changed the list.
void RecentDocuments::change(const std::function<void()> &operation)
{
    const KWFolderLock lock(QFileInfo(m_file).path());
    read();
    operation();
    save();
}

void RecentDocuments::add(const QString &path)
{
    change([&] {
        const QVector<RecentDocument> older = m_entries;
        m_entries = { { QFileInfo(path).absoluteFilePath(), timeToText(QDateTime::currentDateTime()) } };
        for (const RecentDocument &document : older)
            append(document);
    });
}

void RecentDocuments::remove(const QString &path)
{
    const auto isIt = [&path](const RecentDocument &document) { return document.path == path; };
    change(
        [&] { m_entries.erase(std::remove_if(m_entries.begin(), m_entries.end(), isIt), m_entries.end()); });
}

void RecentDocuments::clear()
{
    change([this] { m_entries.clear(); });
}

void RecentDocuments::save() const
{
    QByteArray content;
    QXmlStreamWriter xml(&content);
    xml.setAutoFormatting(true);
    xml.writeStartDocument(QStringLiteral("1.0"), true);
    xml.writeStartElement(QStringLiteral("yMark"));
    xml.writeStartElement(QStringLiteral("history"));
    for (const RecentDocument &document : m_entries) {
        xml.writeEmptyElement(QStringLiteral("node"));
        xml.writeAttribute(QStringLiteral("filePath"), document.path);
        xml.writeAttribute(QStringLiteral("openDateTime"), document.time);
        xml.writeAttribute(QStringLiteral("file"), QFileInfo(document.path).fileName());
    }
    xml.writeEndDocument();
    replaceFile(m_file, content);
}
