/*
 * Hands web addresses and embedded files to the desktop's own programs. Both ways first refuse
 * what is not permitted, then ask the user, and only then call QDesktopServices; a refusal or a
 * failure is told in a message box, while a No ends quietly.
 */
#include "ui/view/OpenOutside.h"

#include <QDesktopServices>
#include <QPointer>
#include <QUrl>
#include <QWidget>

#include "document/IKWDocument.h"
#include "ui/widgets/KWMessageBox.h"

static void tell(QWidget *parent, const QString &text)
{
    KWMessageBox::showMessage(parent, QStringLiteral("错误"), text, KWMessageBox::Ok, KWMessageBox::Error);
}

static bool agreed(QWidget *parent, const QString &question, const QString &what)
{
    // The parent may be destroyed while the question is open. A Yes counts only if it is still
    // there, as the callers go on to use it.
    const QPointer<QWidget> alive(parent);
    return KWMessageBox::showMessage(parent, QStringLiteral("提示"), question + QLatin1Char('\n') + what,
               KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question)
        == KWMessageBox::Yes
        && alive;
}

void openAddress(QWidget *parent, const QString &text)
{
    const bool isHost = text.startsWith(QLatin1String("www."), Qt::CaseInsensitive); // as people write it
    const QUrl address(isHost ? QStringLiteral("http://") + text : text, QUrl::TolerantMode);
    static const QStringList allowed = { "http", "https", "mailto" };
    // Text without a scheme, such as a relative path, has an empty one and is refused here too.
    if (!address.isValid() || !allowed.contains(address.scheme().toLower()))
        tell(parent, QStringLiteral("不支持打开该链接：\n%1").arg(text));
    else if (agreed(parent, QStringLiteral("是否打开以下链接？"), address.toDisplayString())
        && !QDesktopServices::openUrl(address))
        tell(parent, QStringLiteral("链接打开失败"));
}

void openFileOfDocument(
    QWidget *parent, IKWDocument *document, const QString &name, const std::function<QString()> &extract)
{
    if (!document->grants(KWRight::Exports)) {
        KWMessageBox::tell(parent, QStringLiteral("当前文档不允许导出，其中的文件不能用其他程序打开"));
        return;
    }
    static const QStringList documents = { "ofd", "pdf", "doc", "docx", "xls", "xlsx", "ppt", "pptx", "wps",
        "et", "dps", "odt", "ods", "odp", "rtf", "txt", "csv", "xml", "png", "jpg", "jpeg", "bmp", "gif",
        "tif", "tiff", "wav", "mp3", "ogg", "flac", "m4a", "mp4", "avi", "mkv", "mov", "wmv", "mpg", "mpeg",
        "webm", "zip" };
    // Only what follows the last dot counts: "report.pdf.exe" is judged as "exe" and refused.
    if (!name.isEmpty() && !documents.contains(name.section(QLatin1Char('.'), -1).toLower())) {
        tell(parent,
            QStringLiteral("出于安全考虑，不能打开该类型的文件：\n%1\n可以在“附件”中导出后查看。").arg(name));
        return;
    }
    if (!name.isEmpty() && !agreed(parent, QStringLiteral("是否打开以下文件？"), name))
        return;
    // Without a name neither the list nor the question applies; nothing is extracted and the user
    // is told of the failure.
    const QString path = name.isEmpty() ? QString() : extract();
    if (path.isEmpty() || !QDesktopServices::openUrl(QUrl::fromLocalFile(path)))
        tell(parent, QStringLiteral("文件打开失败"));
}
