#include "document/model/KWDocName.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QUrl>

#include "base/KWText.h"

// Removes the query's items of these keys; value gets the last one's.
static QString withoutItems(const QString &name, const QStringList &keys, QString *value = nullptr)
{
    // A file's own name may hold a "?" too, an address has none before its query.
    const int mark = isWebUrl(name) ? name.indexOf(QLatin1Char('?')) : name.lastIndexOf(QLatin1Char('?'));
    if (mark < 0)
        return name;
    QStringList kept;
    for (const QString &item : name.mid(mark + 1).split(QLatin1Char('&'), Qt::SkipEmptyParts)) {
        if (!keys.contains(item.section(QLatin1Char('='), 0, 0)))
            kept.append(item);
        else if (value)
            *value = item.section(QLatin1Char('='), 1);
    }
    return name.left(mark) + (kept.isEmpty() ? QString() : QLatin1Char('?') + kept.join(QLatin1Char('&')));
}

QString plainDocName(const QString &name)
{
    if (!isWebUrl(name) && QFileInfo::exists(name))
        return name;
    return withoutItems(name, { QStringLiteral("docIndex"), QStringLiteral("docVersion") });
}

QString realDocName(const QString &name)
{
    if (isWebUrl(name))
        return name;
    const QString path = plainDocName(name), real = QFileInfo(path).canonicalFilePath();
    return real.isEmpty() ? name : real + name.mid(path.size());
}

static const QString s_header = QStringLiteral("header");

QList<QPair<QString, QString>> takeHeaders(QString *address)
{
    QString text;
    *address = withoutItems(*address, { s_header }, &text);
    QList<QPair<QString, QString>> headers;
    for (const QString &part : text.split(QLatin1Char(';'))) {
        const QString header = QUrl::fromPercentEncoding(part.toUtf8());
        const int comma = header.indexOf(QLatin1Char(','));
        if (comma > 0 && !header.contains(QRegularExpression(QStringLiteral("[\\r\\n]"))))
            headers.append({ header.left(comma), header.mid(comma + 1) });
    }
    return headers;
}
