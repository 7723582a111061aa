/*
 * Recognises a query at the end of a path, cuts docIndex and docVersion out of it or words them
 * for the user. Both functions rely on queryStart(), so they agree on which "?" belongs to the
 * name.
 */
#include "ui/frame/DocumentAddress.h"

#include <QStringList>
#include <QUrlQuery>

static int queryStart(const QString &address)
{
    const int start = address.lastIndexOf(QLatin1Char('?'));
    if (start < 0)
        return -1;
    const QUrlQuery query(address.mid(start + 1));
    return query.hasQueryItem("docIndex") || query.hasQueryItem("docVersion") ? start : -1;
}

QString withoutDocQuery(const QString &address)
{
    // "a.ofd?docIndex=0&x=1" becomes "a.ofd?x=1"; with docIndex alone the "?" goes as well.
    const int start = queryStart(address);
    if (start < 0)
        return address;
    QStringList rest;
    for (const QString &item : address.mid(start + 1).split(QLatin1Char('&'), Qt::SkipEmptyParts)) {
        if (!item.startsWith(QLatin1String("docIndex=")) && !item.startsWith(QLatin1String("docVersion=")))
            rest.append(item);
    }
    return address.left(start)
        + (rest.isEmpty() ? QString() : QLatin1Char('?') + rest.join(QLatin1Char('&')));
}

QString docSuffixText(const QString &address)
{
    const int start = queryStart(address);
    const QUrlQuery query(start < 0 ? QString() : address.mid(start + 1));
    QString text;
    // docIndex counts from 0 and the user from 1: docIndex=0 reads "(文档:1)".
    if (query.hasQueryItem("docIndex"))
        text += QStringLiteral("(文档:%1)").arg(query.queryItemValue("docIndex").toInt() + 1);
    if (query.hasQueryItem("docVersion"))
        text += QStringLiteral("(版本:%1)").arg(query.queryItemValue("docVersion"));
    return text;
}
