// How documents get into the main window.
#include "reader/mainframe/KWMainFrame.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QStackedWidget>

#include "base/IKWOESManager.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/DownloadDialog.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "ui/signing/KWDecryptDlg.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWAbstractFrame.h"
#include "ui/window/IKWFramesManager.h"

static const int MaxPages = 10; // the home page is one
static const QString openFailed = QStringLiteral("文件打开失败");

bool KWMainFrame::tellFailure(const QString &text, const QString &title)
{
    KWMessageBox::showMessage(this, title.isEmpty() ? QStringLiteral("错误") : title, text, KWMessageBox::Ok,
        KWMessageBox::Warning);
    return false;
}

QString KWMainFrame::askForFile()
{
    QStringList patterns;
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        for (const QString &suffix : info.frame->supportedSuffixes())
            patterns.append(QStringLiteral("*.") + suffix);
    }
    const QString path = getOpenFileName(this, QStringLiteral("打开文件"), m_manager->lastOpenFilePath(),
        QStringLiteral("支持的文件(%1)").arg(patterns.join(QLatin1Char(' '))));
    if (!path.isEmpty())
        m_manager->setLastOpenFilePath(QFileInfo(path).path());
    return path;
}

bool KWMainFrame::openFile(const QString &path)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("openFile: %1").arg(withoutLogin(path)));
    QString name = path;
    if (!isWebUrl(name) && !QFileInfo::exists(name)) // a file's name may hold a backslash
        name.replace(QLatin1Char('\\'), QLatin1Char('/'));
    if (name.isEmpty())
        name = askForFile();
    return !name.isEmpty() && (showOpenDocument(name) || openDocument(name, nullptr));
}

void KWMainFrame::openFiles(const QStringList &paths)
{
    const bool running = !m_toOpen.isEmpty();
    m_toOpen += paths;
    while (!running && !m_toOpen.isEmpty()) {
        const QString path = m_toOpen.first(); // stays in the list: calls that come meanwhile only add to it
        const bool opened = openFile(path);
        m_toOpen.removeFirst();
        if (!opened && isFull())
            m_toOpen.clear(); // the user has been told once
    }
}

bool KWMainFrame::isFull() const { return m_pages->count() > MaxPages; }

bool KWMainFrame::openFileByStream(const QString &name, const QByteArray &content, int mode)
{
    KW_INFO(KWLogFileOperator,
        QStringLiteral("openFileByStream(%1,%2,%3)").arg(name).arg(content.size()).arg(mode));
    return showOpenDocument(name) || openDocument(name, &content);
}

bool KWMainFrame::showOpenDocument(const QString &name)
{
    IKWChildFrame *frame = findChildFrame(name);
    if (frame)
        tabs()->setCurrentItem(tabOf(frame));
    return frame;
}

bool KWMainFrame::openDocument(const QString &name, const QByteArray *content)
{
    if (isFull())
        return tellFailure(QStringLiteral("打开的文档过多，请先关闭部分文档！"), QStringLiteral("提示"));
    IKWDocManager *documents = m_manager->docManager();
    if (!documents)
        return tellFailure(openFailed);
    if (documents->findDocument(name)) // and its end is that window's affair
        return tellFailure(QStringLiteral("该文档已在其他窗口中打开"));

    int status = IKWDocManager::UnknownFormat;
    IKWDocument *document = nullptr;
    if (!content && isWebUrl(name)) {
        DownloadDialog dialog(this, documents);
        document = documents->open(name, &status);
        if (!document && dialog.isCancelled())
            return false;
    } else {
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        document = content ? documents->openByStream(name, *content, &status)
                           : documents->open(name, &status);
        QGuiApplication::restoreOverrideCursor();
    }
    if (status == IKWDocManager::UnknownFormat)
        return openWithPlugins(name) || tellFailure(openFailed);
    if (status == IKWDocManager::NothingCame || status == IKWDocManager::NoFileName)
        return tellFailure(QStringLiteral("文件下载失败"));
    if (!document)
        return tellFailure(openFailed);
    if (status == IKWDocManager::Encrypted && !decrypt(document, name)) {
        documents->close(document);
        return false;
    }
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        if (info.frame->createChildFrame(document, false))
            return true;
    }
    documents->close(document);
    return tellFailure(openFailed);
}

bool KWMainFrame::openWithPlugins(const QString &path)
{
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        if (info.frame->openPath(path))
            return true;
    }
    return false;
}

bool KWMainFrame::decrypt(IKWDocument *document, const QString &path)
{
    enum { ByMachine = 1, ByCertificate = 2 };
    const QString user = QStringLiteral("admin");
    IKWDocEncryptManager *protection = document->encryptManager();
    const int kind = protection ? protection->machineBindState(user) : 0;
    if (kind == ByMachine)
        return tellFailure(QStringLiteral("该文档只能在指定的机器上打开"));
    if (kind == ByCertificate) {
        stOESInfo *provider = m_manager->oesManager()->providerByName(QStringLiteral("Quorel"));
        if (!provider || !protection->openEncryptDoc(user, QString(), provider->oesEntries))
            return tellFailure(QStringLiteral("没有打开该文档所需的证书"));
    } else if (KWDecryptDlg(this, document).exec() != QDialog::Accepted) {
        return false;
    }
    return document->pageCount() > 0 || document->openLocalFile(path) || tellFailure(openFailed);
}
