// New documents: blank, or made from files.
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>
#include <QPointer>
#include <QTemporaryDir>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/jobs/KWJobsFeature.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWTools.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/NewDocument.h"

static const QString errorTitle = QStringLiteral("错误");

// The blank document gets the type of the one in this window, so without one there is nothing to
// go by.
bool KWFixedChildFrame::newBlankFile()
{
    return m_document && newBlankDocument(m_window, m_document->docType());
}

// The new document lives in a folder of its own until it is saved.
bool KWFixedChildFrame::createFromFile()
{
    IKWGlobalManager *global = m_window->globalManager();
    if (!m_document || !global->docManager())
        return false;
    const QString source = getOpenFileName(this, QStringLiteral("打开文件"), global->lastOpenFilePath(),
        QStringLiteral("版式文档(*.pdf *.ofd)"));
    if (source.isEmpty())
        return false;
    // The window decides the type, not the source: a PDF chosen in an OFD window becomes an OFD.
    const QString suffix = isPdf() ? QStringLiteral("pdf") : QStringLiteral("ofd");
    // Removes itself with its content when the function returns, so every early return below also
    // clears away a half-made file.
    QTemporaryDir folder(draftFolder() + QStringLiteral("XXXXXX"));
    const QString target = folder.filePath(untitledName(m_window, suffix));
    // This window may be gone when the long work returns; no member may be touched before the
    // check.
    const QPointer<KWFixedChildFrame> alive(this);
    // Anything but 0 is a failure, also when the work ends without setting it.
    int code = -1;
    doLongWork(m_window, QStringLiteral("正在创建文档，请稍候"), [&] {
        code = global->docManager()->documentConvert(
            source, target, QFileInfo(source).suffix().toLower(), suffix, 1, QStringLiteral("*"), 0);
    });
    if (!alive)
        return false;
    if (code != 0) {
        tell(errorTitle, QStringLiteral("创建文件失败!\n") + source);
        return false;
    }
    if (!openUntitled(target))
        return false;
    folder.setAutoRemove(false); // the window that shows it removes it
    return true;
}

bool KWFixedChildFrame::createFromFiles() { return feature<KWJobsFeature>()->createFromFiles(); }

void KWFixedChildFrame::onMergeSuccess(const QString &path) { openUntitled(path); }

bool KWFixedChildFrame::openUntitled(const QString &path)
{
    if (!m_window->openFile(path))
        return false;
    // Opening may have listed the path, which is only a draft's.
    m_window->globalManager()->recentFileManager()->removeRecentFile(path);
    // Relies on openFile() having made the new window the current one. The temporary name set here
    // is what lets releaseDocument() find the draft and remove its folder.
    auto *frame = qobject_cast<IKWFixedChildFrame *>(m_window->currentChildFrame());
    if (IKWDocument *document = frame ? frame->getDoc() : nullptr) {
        document->setTemporaryName(QFileInfo(path).fileName(), path);
        document->changeDocStatus(true);
    }
    return true;
}

void KWFixedChildFrame::on_appmenu_openmenu_blankfile_clicked() { newBlankFile(); }
void KWFixedChildFrame::on_appmenu_openmenu_fromfile_clicked() { createFromFile(); }
