/*
 * Opens an entry of the recent files, or, when its file is gone from the disk, asks whether the
 * entry should leave the list.
 */
#include "ui/frame/RecentFile.h"

#include <QFileInfo>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/KWText.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWMessageBox.h"

void openRecentFile(IKWMainWindow *window, const QString &path)
{
    // A query behind the name chooses a document and version of the package.
    const bool missing = !isWebUrl(path) && !QFileInfo::exists(path)
        && !QFileInfo::exists(path.section('?', 0, 0));
    // For "a.ofd?x" the full name was tried first, then "a.ofd", so a name that itself holds a
    // question mark is found, too.
    if (!missing) {
        window->openFile(path);
    } else if (KWMessageBox::ask(
                   window, QStringLiteral("文件不存在或已被移动，是否从列表中移除？\n%1").arg(path))) {
        window->globalManager()->recentFileManager()->removeRecentFile(path);
    }
}
