/*
 * Names attachments and writes extracted data to a temporary folder that belongs to this process.
 * Both functions pass names through safeFileName; where that leaves nothing, the first takes a
 * general name and the second writes no file.
 */
#include "document/model/KWExtractedFile.h"

#include <QFileInfo>
#include <QTemporaryDir>

#include "base/KWFile.h"
#include "base/KWText.h"
#include "base/ProcessFolder.h"
#include "document/model/KWEngine.h"

QString attachmentFileName(kwpw_document *document, kwpw_attachment *attachment)
{
    QString name = safeFileName(takeText(kwEngine()->attachment_get_name(document, attachment)));
    if (name.isEmpty()) // such as "..": it is there, and users may want to remove it
        name = QStringLiteral("附件");
    const QString format = takeText(kwEngine()->attachment_get_format(document, attachment));
    // The format is added unless the name ends in it, whatever the case: "a.PDF" with "pdf" stays,
    // "a.v2" becomes "a.v2.pdf".
    if (format.isEmpty() || QFileInfo(name).suffix().compare(format, Qt::CaseInsensitive) == 0)
        return name;
    return safeFileName(name + QLatin1Char('.') + format);
}

QString writeExtractedFile(const QString &name, const QByteArray &data)
{
    // Made on the first call, and removed with its files when statics are destroyed at exit.
    static const QTemporaryDir own(processPath());
    const QString safe = safeFileName(name);
    if (safe.isEmpty() || data.isEmpty() || !own.isValid())
        return QString();
    const QString folder = own.path() + QLatin1Char('/');
    const QFileInfo parts(safe);
    const QString suffix = parts.suffix().isEmpty() ? QString() : QLatin1Char('.') + parts.suffix();
    QString path = folder + safe;
    // exists() follows links and is false for one whose target is gone, so links are asked for
    // separately.
    for (int number = 1; QFileInfo::exists(path) || QFileInfo(path).isSymLink(); ++number) {
        QFile there(path);
        if (there.size() == data.size() && there.open(QIODevice::ReadOnly) && there.readAll() == data)
            return path; // written before
        // Only the last suffix is split off: "a.tar.gz" becomes "a.tar(1).gz".
        path = QStringLiteral("%1%2(%3)%4").arg(folder, parts.completeBaseName()).arg(number).arg(suffix);
    }
    // Nobody shall work on what will go.
    return replaceFile(path, data) && QFile::setPermissions(path, QFile::ReadOwner) ? path : QString();
}
