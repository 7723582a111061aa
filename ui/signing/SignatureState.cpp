/*
 * Turns the result of a check into what people see: icon, colours, a sentence and the signer's
 * name. signatureState() picks a row of a fixed table by the status number, and verdictText()
 * falls back on that row's name when the checker gave no message. The rows are static, so a
 * reference to one stays valid.
 */
#include "ui/signing/SignatureState.h"

#include "document/SealRecords.h"
#include "seal/format/yCertificate.h"
#include "ui/widgets/KWTools.h"

QPixmap SignatureState::pixmap(int size, bool large) const
{
    return svgPixmap(themeFile(QString::fromLatin1(large ? largeIcon : icon)), size, size);
}

const SignatureState &signatureState(int status)
{
    static const SignatureState notChecked = { "notverified.svg", "notverified.svg", "未验证", 0xFFF5F6F8,
        0xFF666666 };
    static const SignatureState states[] = {
        { "invalid.svg", "sign_error.svg", "签章无效", 0xFFFDECEA, 0xFFB3261E },
        { "effective.svg", "sign_right.svg", "签章有效", 0xFFEEF8F1, 0xFF137333 },
        { "waring.svg", "sign_warning.svg", "签章存疑", 0xFFFFF6E5, 0xFF8F5200 },
        { "invalid.svg", "sign_error.svg", "内容已被篡改", 0xFFFDECEA, 0xFFB3261E },
    };
    // The number is the row: 2 gives the doubtful one. Anything outside 0 to 3, such as the -1
    // that VerdictBar paints during a check, looks unchecked.
    return status >= 0 && status < 4 ? states[status] : notChecked;
}

// What people want to know first, then what is missing, and who can help. The checker's own words stand among
// the details.
static const QString unconfirmed = QStringLiteral(
    "签章后，受保护的内容未被修改。但本机不认识制章或发证的机构，无法确认是谁签的。"
    "如需确认，请联系印章管理员添加该机构的证书，然后重新验证。");

QString verdictText(const stSignVerifyInfo &report)
{
    const QString &reason = report.message;
    // Changed content goes before everything else, even before an unconfirmed signer.
    if (report.status == SignedContentChanged)
        return QStringLiteral("签章无效，受该签章保护的文档内容被篡改！");
    if (report.isUnconfirmed)
        return unconfirmed;
    if (reason.isEmpty())
        return signatureState(report.status).name();
    const QString invalid = QStringLiteral("签章无效");
    // Changed content has returned above, so only SignatureInvalid gets the prefix, unless the
    // message begins with it already. Both arguments go in at once, so a %1 within the message
    // stays as it is.
    return !isWrong(report.status) || reason.startsWith(invalid)
        ? reason
        : QStringLiteral("%1，%2").arg(invalid, reason);
}

QString signerOf(const stSignVerifyInfo &report)
{
    yCertificate certificate;
    return certificate.open(report.certData) ? QString::fromStdString(certificate.getSubjectName())
                                             : QString();
}
