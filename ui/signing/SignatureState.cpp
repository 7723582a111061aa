#include "ui/signing/SignatureState.h"

#include "document/SealRecords.h"
#include "ui/widgets/KWTools.h"

QPixmap SignatureState::pixmap(int size, bool large) const
{
    return svgPixmap(themeFile(QString::fromLatin1(large ? largeIcon : icon)), size, size);
}

// Providers put a number and "_" before what they say.
static int numberOf(const QString &message, QString *words = nullptr)
{
    const int line = message.indexOf(QLatin1Char('_'));
    bool isNumber = false;
    const int number = message.left(line).toInt(&isNumber);
    if (words)
        *words = line > 0 && isNumber ? message.mid(line + 1) : message;
    return line > 0 && isNumber ? number : 0;
}

// Nothing speaks against it, but there is nobody here who could vouch for it.
static bool couldNotBeChecked(int status, const QString &message)
{
    const int number = status == 0 ? numberOf(message) : 0;
    return number == 12050 || number == 12051 || number == 12053;
}

const SignatureState &signatureState(int status, const QString &message)
{
    static const SignatureState notChecked = { "notverified.svg", "notverified.svg", "未验证", 0xFFF5F6F8,
        0xFF666666 };
    static const SignatureState unknown = { "invalid.svg", "sign_error.svg", "无法验证", 0xFFFDECEA,
        0xFFD93025 };
    static const SignatureState states[] = {
        { "invalid.svg", "sign_error.svg", "签章无效", 0xFFFDECEA, 0xFFD93025 },
        { "effective.svg", "sign_right.svg", "签章有效", 0xFFEEF8F1, 0xFF1E8E3E },
        { "waring.svg", "sign_warning.svg", "签章存疑", 0xFFFFF6E5, 0xFFB26A00 },
        { "invalid.svg", "sign_error.svg", "内容已被篡改", 0xFFFDECEA, 0xFFD93025 },
    };
    if (couldNotBeChecked(status, message))
        return unknown;
    return status >= 0 && status < 4 ? states[status] : notChecked;
}

QString reasonText(const stSignVerifyInfo &report)
{
    QString words;
    numberOf(report.message, &words);
    return words;
}

QString verdictText(const stSignVerifyInfo &report)
{
    const QString reason = reasonText(report);
    if (report.status == SignedContentChanged)
        return QStringLiteral("签章无效，受该签章保护的文档内容被篡改！");
    if (reason.isEmpty())
        return signatureState(report.status).name();
    const QString invalid = QStringLiteral("签章无效");
    const bool plain = !isWrong(report.status) || couldNotBeChecked(report.status, report.message)
        || reason.startsWith(invalid);
    return plain ? reason : QStringLiteral("%1，%2").arg(invalid, reason);
}
