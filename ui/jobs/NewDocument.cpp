/*
 * Makes documents that exist only in memory and supplies the names and folder paths for new ones.
 * newBlankDocument() asks for kind and size, has the manager create the document and offers it to
 * one frame after another until one shows it. If none does, the document is closed again.
 */
#include "ui/jobs/NewDocument.h"

#include <QDir>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/ProcessFolder.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWFramesManager.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/KWNewBlankFileDlg.h"
#include "ui/widgets/KWMessageBox.h"

QString untitledName(IKWMainWindow *window, const QString &suffix)
{
    // While a window shows "无标题.ofd", the next name is "无标题1.ofd", then "无标题2.ofd". Only open
    // windows are looked at, not files on disk.
    QString name = QStringLiteral("无标题.") + suffix;
    for (int number = 1; window->findChildFrame(name); ++number)
        name = QStringLiteral("无标题%1.%2").arg(number).arg(suffix);
    return name;
}

QString draftFolder() { return processPath(QStringLiteral("new-")); }

bool newBlankDocument(IKWMainWindow *window, int kind)
{
    IKWDocManager *documents = window->globalManager()->docManager();
    KWNewBlankFileDlg dialog(window, kind);
    // Without a manager the dialog is not even shown.
    if (!documents || dialog.exec() != QDialog::Accepted)
        return false;
    IKWDocument *document = documents->newDocument(dialog.docKind(), dialog.pageSize());
    if (!document) {
        KWMessageBox::showMessage(window, QStringLiteral("错误"), QStringLiteral("创建文件失败!"),
            KWMessageBox::Ok, KWMessageBox::Error);
        return false;
    }
    // The suffix follows the kind chosen in the dialog, which may differ from `kind`.
    const QString name = untitledName(window, QLatin1String(docFormat(dialog.docKind()).suffix));
    // Set before a frame gets the document; the path is empty because there is no file.
    document->setTemporaryName(name, QString());
    for (const stFrameInfo &info : window->framesManager()->frames(window)) {
        if (info.frame->createChildFrame(document, false)) {
            window->globalManager()->recentFileManager()->removeRecentFile(name);
            document->changeDocStatus(true);
            return true;
        }
    }
    // No frame has taken it, so it must be closed here.
    documents->close(document);
    return false;
}
