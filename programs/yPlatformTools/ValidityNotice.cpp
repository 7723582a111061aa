#include "programs/yPlatformTools/ValidityNotice.h"

static QString renewal(const QString &address)
{
    const QString link = QStringLiteral("请点击此<a href=\"%1\" style=\"color:#3B86F5;text-decoration:none\">"
                                        "「证书续期」</a>更新证书有效期");
    return address.isEmpty() ? QString() : link.arg(address.toHtmlEscaped());
}

bool isValidForLong(
    const QDateTime &from, const QDateTime &to, const QDateTime &now, const ValidityRules &rules)
{
    return now >= from && now <= to && now.daysTo(to) > rules.warnedDays;
}

QString validityNotice(
    const QDateTime &from, const QDateTime &to, const QDateTime &now, const ValidityRules &rules)
{
    if (now > to)
        return QStringLiteral("您的证书已过期。") + renewal(rules.renewalAddress);
    if (now < from)
        return QStringLiteral("您的证书尚未生效。");
    const QString text = QStringLiteral("您的证书到期时间剩余 %1 天。");
    const qint64 days = qMax(now.daysTo(to), qint64(1));
    if (isValidForLong(from, to, now, rules))
        return text.arg(days);
    return text.arg(QStringLiteral("<span style=\"color:red\">%1</span>").arg(days))
        + renewal(rules.renewalAddress);
}
