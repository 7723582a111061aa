/*
 * Parts a name into its file and the choice in its query, and joins them again for another name or
 * for the real path.
 */
#include "document/model/KWDocName.h"

#include <QFileInfo>

#include "base/KWText.h"

static const QString docIndex = QStringLiteral("docIndex"), docVersion = QStringLiteral("docVersion");

QString plainDocName(const QString &name)
{
    // A file that exists under the whole name keeps it, even with a '?' in it.
    if (!isWebUrl(name) && QFileInfo::exists(name))
        return name;
    return withoutQueryItems(name, { docIndex, docVersion });
}

QString docNameAs(const QString &name, const QString &other, int version)
{
    QString index, chosen, choice;
    if (isWebUrl(name) || plainDocName(other) == other)
        return name;
    withoutQueryItems(other, { docIndex }, &index);
    withoutQueryItems(other, { docVersion }, &chosen);
    if (!chosen.isEmpty())
        choice = '&' + docVersion + '=' + (version < 0 ? chosen : QString::number(version));
    else if (index.toInt() == 0) // which shows without being chosen
        return plainDocName(name);
    // With "a.ofd?docIndex=2&docVersion=3" as `other`, "b.ofd" becomes
    // "b.ofd?docIndex=2&docVersion=3"; version 5 would replace the 3.
    return plainDocName(name) + '?' + docIndex + '=' + QString::number(index.toInt()) + choice;
}

QString realDocName(const QString &name)
{
    if (isWebUrl(name))
        return name;
    const QString path = plainDocName(name), real = QFileInfo(path).canonicalFilePath();
    // A missing file has no canonical path, so its name stays as given.
    return real.isEmpty() ? name : real + name.mid(path.size());
}
