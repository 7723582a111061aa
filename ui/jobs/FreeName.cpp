/*
 * Finds, names and removes series of numbered files by matching the names in a folder against a
 * pattern made from one path.
 */
#include "ui/jobs/FreeName.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

static QString named(const QFileInfo &file, const QString &addition)
{
    return QStringLiteral("%1/%2%3.%4").arg(file.path(), file.completeBaseName(), addition, file.suffix());
}

static QStringList seriesOf(const QFileInfo &file, bool withPlain = true)
{
    // For "a.png" this matches "a_1.png" and "a_12.png", and "a.png" itself where withPlain makes
    // the number optional. Escaping keeps dots in the name literal.
    const QRegularExpression member(
        QStringLiteral("^%1(_\\d+)%2\\.%3$")
            .arg(QRegularExpression::escape(file.completeBaseName()),
                withPlain ? QStringLiteral("?") : QString(), QRegularExpression::escape(file.suffix())));
    return QDir(file.path()).entryList(QDir::Files).filter(member);
}

QString freeSeries(const QString &path, bool withPlain)
{
    QString name = path;
    // Tries "a-2.png", then "a-3.png", each made from the original path so that additions do not
    // pile up.
    for (int number = 2; !seriesOf(QFileInfo(name), withPlain).isEmpty(); ++number)
        name = named(QFileInfo(path), QStringLiteral("-%1").arg(number));
    return name;
}

void removeSeries(const QString &path)
{
    const QFileInfo file(path);
    for (const QString &name : seriesOf(file))
        QFile::remove(file.path() + QLatin1Char('/') + name);
}
