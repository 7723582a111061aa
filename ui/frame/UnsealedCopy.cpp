/*
 * Asks the user before a copy is written that drops what restricts or signs the original. Both
 * questions gather the losses as sentences and show them in one dialog; with nothing to lose they
 * answer true without asking.
 */
#include "ui/frame/UnsealedCopy.h"

#include <QFileInfo>
#include <QStringList>

#include "base/KWText.h"
#include "document/IKWDocument.h"
#include "ui/widgets/KWMessageBox.h"

bool changesFormat(IKWDocument *document, const QString &path)
{
    const QString ending = QFileInfo(path).suffix().toLower();
    // The ending must be the suffix of the format found for the name and differ from the
    // document's own: for an OFD document "a.PDF" is a change, "a.ofd" is not.
    const KWDocFormat &format = docFormat(docKindOfName(path));
    return !isWebUrl(path) && !isPictureKind(format.kind) && ending == QLatin1String(format.suffix)
        && ending != QLatin1String(document->format().suffix);
}

bool acceptsUnsealedCopy(QWidget *parent, IKWDocument *document, const QString &path, const QString &without)
{
    const bool changes = changesFormat(document, path);
    // Counted only if the copy would lose the signatures: in another format, or where the caller
    // names such a copy.
    const int seals = changes || !without.isEmpty() ? document->signatureCount() : 0;
    const QString copy = changes ? QStringLiteral("转换为 %1 的副本").arg(QFileInfo(path).suffix().toUpper())
                                 : without;
    // An invalid date stands for no limit and leaves the second sentence out.
    const QDate last = changes && docKindOfName(path) == PdfDocument ? document->validPeriod().last : QDate();
    QStringList lost;
    if (seals > 0)
        lost.append(QStringLiteral("文档有 %1 个签章。%2不再有签章：只留下图样，不受保护，也无法验证。")
                        .arg(QString::number(seals), copy));
    if (last.isValid())
        lost.append(QStringLiteral("文档只能阅读到 %1。%2没有期限，以后仍能打开。")
                        .arg(last.toString(QStringLiteral("yyyy-MM-dd")), copy));
    return lost.isEmpty()
        || KWMessageBox::ask(parent, lost.join(QLatin1Char('\n')) + QStringLiteral("\n是否继续？"));
}

bool acceptsFreePages(QWidget *parent, const QString &forbidden, const QDate &last, const QString &copy)
{
    QStringList bans;
    if (!forbidden.isEmpty())
        bans.append(QStringLiteral("不允许") + forbidden);
    if (last.isValid())
        bans.append(QStringLiteral("只能阅读到 ") + last.toString(QStringLiteral("yyyy-MM-dd")));
    return bans.isEmpty()
        || KWMessageBox::ask(parent,
            QStringLiteral("原文档%1。%2没有这样的限制。\n是否继续？")
                .arg(bans.join(QStringLiteral("，")), copy));
}
