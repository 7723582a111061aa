/*
 * Keeps lists of stamps as XML files in the user's settings, with their pictures as PNG files
 * beside them. Every read parses the file afresh, and a change parses, edits and rewrites it whole
 * under a folder lock. Pictures are stored and removed apart from the list, so the caller has to
 * keep records and picture files in step.
 */
#include "ui/stamp/StampList.h"

#include <QDir>
#include <QDomDocument>
#include <QFileInfo>
#include <QUuid>
#include <QXmlStreamWriter>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "base/PictureFile.h"
#include "document/KWPng.h"

QString stampFolder(const QString &name)
{
    const QString place = QStringLiteral("stamp/") + name;
    const QDir folder(kwGlobal()->userConfigFile(place)), installed(kwGlobal()->configFile(place));
    // The installed files are copied only while the user has no such folder, so a stamp deleted
    // later does not come back.
    if (folder.exists())
        return folder.path();
    folder.mkpath(QStringLiteral("."));
    for (const QString &file : installed.entryList(QDir::Files))
        QFile::copy(installed.filePath(file), folder.filePath(file));
    return folder.path();
}

QString savePictureIn(const QString &folder, const QPixmap &picture)
{
    const QByteArray png = kwPng(picture);
    const QString name = QUuid::createUuid().toString() + QStringLiteral(".png");
    // The name is a fresh UUID, so saving the same picture twice gives two files.
    return !png.isEmpty() && replaceFile(folder + QLatin1Char('/') + name, png) ? name : QString();
}

StampList::StampList(const QString &file, const QString &root)
    : m_file(stampFolder(QFileInfo(file).path()) + QLatin1Char('/') + QFileInfo(file).fileName())
    , m_root(root)
{
}

// True also when there is no file yet.
bool StampList::parse(QList<StampRecord> *records) const
{
    QFile file(m_file);
    // A missing file must not count as damaged, or the first change() would try to set aside a
    // file that is not there.
    if (!file.exists())
        return true;
    QDomDocument document;
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(QString::fromUtf8(file.readAll())))
        return false;
    const QDomElement root = document.documentElement(), list = root.firstChildElement("files");
    if (root.tagName() != m_root || list.isNull())
        return false;
    // Tag names are not checked here; the attributes alone make up the record.
    for (QDomElement each = list.firstChildElement(); !each.isNull(); each = each.nextSiblingElement()) {
        StampRecord record;
        const QDomNamedNodeMap attributes = each.attributes();
        for (int i = 0; i < attributes.count(); ++i)
            record[attributes.item(i).nodeName()] = attributes.item(i).nodeValue();
        records->append(record);
    }
    return true;
}

QList<StampRecord> StampList::read() const
{
    QList<StampRecord> records;
    parse(&records);
    return records;
}

bool StampList::change(const std::function<void(QList<StampRecord> *)> &edit) const
{
    // Held until the return, so that reading, editing and writing are one step for others who take
    // this lock.
    const KWFolderLock lock(QFileInfo(m_file).path());
    QList<StampRecord> records;
    // After a damaged file is set aside, edit gets an empty list.
    if (!parse(&records) && !setAside(m_file))
        return false;
    edit(&records);
    QByteArray xml;
    QXmlStreamWriter writer(&xml);
    writer.setAutoFormatting(true);
    writer.writeStartDocument();
    writer.writeStartElement(m_root);
    writer.writeStartElement(QStringLiteral("files"));
    for (const StampRecord &record : qAsConst(records)) {
        writer.writeEmptyElement(QStringLiteral("files"));
        for (auto each = record.begin(); each != record.end(); ++each)
            writer.writeAttribute(each.key(), each.value());
    }
    writer.writeEndDocument();
    return replaceFile(m_file, xml);
}

static QString beside(const QString &file, const QString &name)
{
    // Only the last part of the name counts: "a/b.png" becomes "b.png" in the list's folder.
    return QFileInfo(file).path() + QLatin1Char('/') + QFileInfo(name).fileName();
}

bool StampList::hasPicture(const QString &name) const
{
    // An empty name would lead to the folder itself, which exists.
    return !name.isEmpty() && QFileInfo::exists(beside(m_file, name));
}

QPixmap StampList::picture(const QString &name) const
{
    return name.isEmpty() ? QPixmap() : QPixmap::fromImage(pictureInFile(beside(m_file, name)));
}

QString StampList::keepPicture(const QPixmap &picture) const
{
    return savePictureIn(QFileInfo(m_file).path(), picture);
}

void StampList::removePicture(const QString &name) const
{
    if (!name.isEmpty())
        QFile::remove(beside(m_file, name));
}
