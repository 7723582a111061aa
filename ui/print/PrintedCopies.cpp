/*
 * Keeps count of the copies made of documents that grant a limited number. Each document has a
 * hashed key, and its total is kept both in memory and, where there is a settings file, on disk;
 * the larger of the two holds. The table in memory has no lock, so calls belong on one thread.
 */
#include "ui/print/PrintedCopies.h"

#include <QCryptographicHash>
#include <QHash>
#include <QSettings>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocument.h"

static QString keyOf(IKWDocument *document)
{
    const QByteArray id = document->getDocProperty(QStringLiteral("DocID")).toString().toUtf8();
    const QByteArray known = !id.isEmpty() ? id
        : document->isTemporary()          ? document->urlContent() // its name says nothing
                                           : document->filePath().toUtf8();
    // Hex digits alone, because QSettings would take a slash in a path for a group.
    return QString::fromLatin1(QCryptographicHash::hash(known, QCryptographicHash::Sha256).toHex());
}

static QHash<QString, int> countedHere; // while no settings can be written

static QString file()
{
    return kwGlobal() ? kwGlobal()->userConfigFile(QStringLiteral("printed.ini")) : QString();
}

static int printedCopies(IKWDocument *document)
{
    const QString key = keyOf(document);
    const int here = countedHere.value(key);
    return file().isEmpty() ? here : qMax(here, QSettings(file(), QSettings::IniFormat).value(key).toInt());
}

int copiesLeft(IKWDocument *document)
{
    const int allowed = document->grantedCopies();
    // With 3 granted and 5 counted this is 0, as a negative result would mean no limit.
    return allowed < 0 ? -1 : qMax(0, allowed - printedCopies(document));
}

void countCopies(IKWDocument *document, int copies)
{
    if (document->grantedCopies() < 0)
        return;
    // Stores a total, not a step: 2 in memory and 4 in the file with one more copy give 5 in both.
    const int printed = printedCopies(document) + copies;
    countedHere[keyOf(document)] = printed;
    if (!file().isEmpty())
        QSettings(file(), QSettings::IniFormat).setValue(keyOf(document), printed);
}
