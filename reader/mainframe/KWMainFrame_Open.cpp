// How documents get into the main window.
#include "reader/mainframe/KWMainFrame.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <utility>

#include <QApplication>
#include <QEventLoop>
#include <QFileInfo>
#include <QStackedWidget>
#include <QThread>
#include <QTimer>

#include "base/IKWRecentFileManager.h"
#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "base/KWText.h"
#include "base/KWWaiting.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/DownloadDialog.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "reader/mainframe/OpeningPage.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWFramesManager.h"
#include "ui/signing/OpenProtection.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTools.h"

// isFull compares with "more than", so a window with 10 pages takes one more and refuses at 11:
// the home page and ten others.
static const int MaxPages = 10; // the home page is one
static const QString openFailed = QStringLiteral("文件打开失败");

// What went wrong, why, and with which file.
static QString failure(int status, const QString &name, const QString &reason = QString())
{
    static const QHash<int, const char *> reasons = {
        { IKWDocManager::UnknownFormat, "文件打开失败：不支持这种格式，或文件已损坏" },
        { IKWDocManager::NothingCame, "文件下载失败：服务器没有响应" },
        { IKWDocManager::TooLarge, "文件下载失败：文件过大，无法打开" },
        { IKWDocManager::NoFileName, "文件下载失败：服务器没有说明这是什么文件，可能需要先登录" },
        { IKWDocManager::CannotLoad, "文件打开失败：文件已损坏，或尺寸过大" },
        { IKWDocManager::NoSuchFile, "文件打开失败：文件不存在" },
    };
    const QFileInfo file(name);
    // A file that exists but cannot be read is told as such whatever the status says, since this
    // is tested first below.
    const bool locked = !isWebUrl(name) && file.exists() && !file.isReadable();
    // Most often a page on which to log in.
    const bool isOther = isWebUrl(name) && status == IKWDocManager::CannotLoad;
    // As archives from other systems leave them: Qt knows no name for such a file. Hosts send half a
    // character for each such byte, which counts as replaced here, too.
    const bool isGarbled = status == IKWDocManager::NoSuchFile
        && name.toUcs4().contains(QChar::ReplacementCharacter);
    // The order decides: missing permission, then the reason given for a download that brought
    // nothing, then a garbled name, then a web page in place of a document, and only then the
    // table. A status that the table lacks gets the plain text.
    const QString text = locked ? QStringLiteral("文件打开失败：没有读取权限")
        : status == IKWDocManager::NothingCame && !reason.isEmpty()
        ? QStringLiteral("文件下载失败：") + reason
        : isGarbled ? QStringLiteral("文件打开失败：文件名的编码无法识别，请先重命名文件")
        : isOther ? QStringLiteral("文件打开失败：服务器发来的不是完好的文档，可能需要先登录")
                  : QString::fromUtf8(reasons.value(status, "文件打开失败"));
    return text + QLatin1Char('\n') + withoutLogin(name);
}

// Returns false in every case, so that callers can report and fail in one statement. Without a
// title it is an error box; with one, as from tellFull, it is a mere notice.
bool KWMainFrame::tellFailure(const QString &text, const QString &title)
{
    KWMessageBox::showMessage(this, title.isEmpty() ? QStringLiteral("错误") : title, text, KWMessageBox::Ok,
        title.isEmpty() ? KWMessageBox::Error : KWMessageBox::Information);
    return false;
}

// Users may choose several, a host gets one.
QStringList KWMainFrame::askForFiles(bool several)
{
    // The filter is gathered from the frames, so a frame that supports "ofd" and "pdf" adds "*.ofd
    // *.pdf" to it.
    QStringList patterns;
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        for (const QString &suffix : info.frame->supportedSuffixes())
            patterns.append(QStringLiteral("*.") + suffix);
    }
    const auto askBy = [&](const auto &dialog) {
        return dialog(this, QStringLiteral("打开文件"), m_manager->lastOpenFilePath(),
            QStringLiteral("支持的文件(%1)").arg(patterns.join(QLatin1Char(' '))));
    };
    // The two dialogs return different types, hence the generic lambda. The single path is wrapped
    // in a list, so a cancelled choice may be a list with one empty string: test value(0), not the
    // list.
    const QStringList paths = several ? askBy(getOpenFileNames) : QStringList(askBy(getOpenFileName));
    if (!paths.value(0).isEmpty())
        m_manager->setLastOpenFilePath(QFileInfo(paths.first()).path());
    return paths;
}

// Returns only when the document is shown or has failed, which reload relies on when it takes the
// current frame for the new one.
bool KWMainFrame::openFile(const QString &path) { return openOne(path, true); }

// The common way for files and addresses: tidy the name, ask for one if it is empty, bring forward
// what is already open, else load it. With waits the result tells whether the document shows.
// Without it, true may only mean that a page stands in for a file still being read.
bool KWMainFrame::openOne(const QString &path, bool waits)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("openFile: %1").arg(path));
    QString name = path;
    const bool isAddress = name.startsWith(QLatin1String("www."), Qt::CaseInsensitive);
    if ((isAddress || name.contains(QLatin1Char('\\'))) && !isWebUrl(name)
        && !QFileInfo::exists(name)) { // a file's name may hold a backslash
        if (isAddress)
            name.prepend(QStringLiteral("http://"));
        else
            name.replace(QLatin1Char('\\'), QLatin1Char('/'));
    }
    if (name.isEmpty())
        name = askForFiles(false).value(0);
    if (name.isEmpty())
        return false;
    // An address is also looked up among documents open by another name. For files that comparison
    // comes later, in showOpened, once the opening knows which file it is.
    if (isWebUrl(name) ? showOpenDocument(name) : showFrame(name)) {
        // No answer means that the old tab has been closed and the file must be read again, so
        // control goes on below.
        if (const auto answer = answerOpen(name, waits))
            return *answer;
    }
    if (m_embedded && !isWebUrl(name) && QFileInfo(name).isRelative()) // its host has another current folder
        return tellFailure(QStringLiteral("文件打开失败：需要文件的完整路径\n%1").arg(name));
    return isWebUrl(name) ? openDocument(name, nullptr) : openFromDrive(name, waits);
}

// Decides what to do when the current frame already has the wanted name. A value is the final
// result for the caller; an empty optional tells it to go on and load the file. It must follow a
// successful showFrame, since it works on the current frame.
std::optional<bool> KWMainFrame::answerOpen(const QString &name, bool waits)
{
    if (const QPointer<OpeningPage> page = qobject_cast<OpeningPage *>(currentChildFrame())) {
        const QPointer<KWMainFrame> alive(this);
        // The file is still being read for an earlier request. That request removes its page when
        // it ends, so a waiting caller sits here until the page is destroyed and then looks
        // whether a frame of that name stands. The window itself may be gone by then, hence the
        // guard.
        QEventLoop loop;
        connect(page, &QObject::destroyed, &loop, &QEventLoop::quit);
        if (waits)
            loop.exec();
        return !waits || (alive && showFrame(name));
    }
    // A host that names a file means what stands in it, not what was written onto its pages since.
    IKWDocument *open = documentOf(currentChildFrame());
    if (isHostCalling() && open && open->isModified()) {
        tellHost(this,
            QStringLiteral("文件已经打开，其中有尚未保存的修改，关闭后才能重新打开\n%1")
                .arg(withoutLogin(name)));
        return false;
    }
    // In a host's window this is reached for an unchanged file only, where offerReload does
    // nothing.
    if (!m_embedded || showsItsFile(currentChildFrame())) {
        offerReload();
        return true;
    }
    if (!currentChildFrame()->closeTab()) // its changes would be lost
        return false;
    return {};
}

void KWMainFrame::openFiles(const QStringList &paths)
{
    // Paths are queued first and opened after, because opening runs event loops in which this
    // method can be called again. The inner call adds its paths and returns, and the outer loop
    // takes them in order.
    m_toOpen += paths;
    // The document behind a dialog stays the one that it is about: others wait for its end.
    if (m_opensFiles || QApplication::activeModalWidget())
        return;
    m_opensFiles = true; // calls that come meanwhile only add to the list
    while (!m_toOpen.isEmpty()) {
        const QString path = m_toOpen.takeFirst();
        // An empty path stands for a question to the user. The chosen files go in front of the
        // rest, in the place of the empty one.
        if (path.isEmpty())
            m_toOpen = askForFiles(true) + m_toOpen;
        else if (!openOne(path, false) && isFull())
            m_toOpen.clear(); // the user has been told once
    }
    m_opensFiles = false;
}

bool KWMainFrame::isFull() const { return m_pages->count() > MaxPages; }

// A stream that is open under this name is brought forward and the new content is not looked at.
// The mode is only logged.
bool KWMainFrame::openFileByStream(const QString &name, const QByteArray &content, int mode)
{
    KW_INFO(KWLogFileOperator,
        QStringLiteral("openFileByStream(%1,%2,%3)").arg(name).arg(content.size()).arg(mode));
    IKWDocManager *documents = m_manager->docManager();
    IKWDocument *open = documents ? documents->findStream(name) : nullptr;
    return (open && showFrame(open->filePath())) || openDocument(name, &content);
}

// The name is tried first, then the path of the document that the manager finds for it, which may
// differ.
bool KWMainFrame::showOpenDocument(const QString &name)
{
    IKWDocManager *documents = m_manager->docManager();
    IKWDocument *open = documents ? documents->findDocument(name) : nullptr; // perhaps by another name
    return showFrame(name) || (open && showFrame(open->filePath()));
}

// Needs a frame and a document manager, as neither is tested. The result may be null, for instance
// for a page whose document is not loaded yet.
IKWDocument *KWMainFrame::documentOf(IKWChildFrame *frame)
{
    return m_manager->docManager()->findDocument(frame->infoText(DocumentPath));
}

// Hosts write one paper after the other into the same file: who names it again means the new one.
bool KWMainFrame::showsItsFile(IKWChildFrame *frame)
{
    IKWDocument *document = documentOf(frame);
    return !document || document->foreignFile().isEmpty();
}

bool KWMainFrame::showFrame(const QString &name)
{
    IKWChildFrame *frame = findChildFrame(name);
    if (frame)
        tabs()->setCurrentItem(tabOf(frame));
    return frame;
}

bool KWMainFrame::tellFull()
{
    return tellFailure(QStringLiteral("打开的文档过多，请先关闭部分文档！"), QStringLiteral("提示"));
}

// Loads at once, from the given bytes or by download. Null content is allowed for web addresses
// only, since the other branch reads through the pointer. Files on a drive go through
// openFromDrive.
bool KWMainFrame::openDocument(const QString &name, const QByteArray *content)
{
    if (isFull())
        return tellFull();
    IKWDocManager *documents = m_manager->docManager();
    if (!documents)
        return tellFailure(openFailed);
    int status = IKWDocManager::UnknownFormat;
    IKWDocument *document = nullptr;
    if (!content && isWebUrl(name)) {
        // Must live while documents->open runs, and is asked afterwards whether the user
        // cancelled. In that case the signal goes out and no error is shown.
        DownloadDialog dialog(this, documents);
        document = documents->open(name, &status);
        if (!document && dialog.isCancelled()) {
            emit OnFileDownloadFinished(false);
            return false;
        }
    } else {
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        document = documents->openByStream(name, *content, &status);
        QGuiApplication::restoreOverrideCursor();
    }
    const bool shows = showDocument(name, document, status);
    // Only for a download that brought no document and that nothing else could open. The pointer
    // is merely compared here: showDocument may have closed the document.
    if (!document && !shows && !content)
        emit OnFileDownloadFinished(false);
    return shows;
}

// The user goes on meanwhile: a page with a way to stop it stands in the window once it takes long.
bool KWMainFrame::openFromDrive(const QString &name, bool waits)
{
    const int unnoticed = 300; // milliseconds; until then what the user does waits, too
    if (isFull())
        return tellFull();
    IKWDocManager *documents = m_manager->docManager();
    if (!documents)
        return tellFailure(openFailed);
    const std::shared_ptr<KWOpening> opening(documents->beginOpening(name));
    {
        const KWWaiting waiting;
        QEventLoop loop;
        connect(opening.get(), &KWOpening::done, &loop, &QEventLoop::quit);
        QTimer::singleShot(unnoticed, &loop, &QEventLoop::quit);
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        // Left by the end of the reading or by the timer, whichever comes first. Clicks, keys and
        // socket traffic are held back, so nothing of that kind can start another request in these
        // 300 milliseconds.
        loop.exec(QEventLoop::ExcludeUserInputEvents | QEventLoop::ExcludeSocketNotifiers);
        QGuiApplication::restoreOverrideCursor();
    }
    if (opening->isDone())
        return showOpened(name, opening, nullptr);
    const QPointer<OpeningPage> page = new OpeningPage(this, name, opening, waits);
    addChildFrame(page, true);
    if (!waits) {
        // Queued, so that showArrived runs from the event loop and not in the middle of the
        // signal.
        connect(opening.get(), &KWOpening::done, this, &KWMainFrame::showArrived, Qt::QueuedConnection);
        return true;
    }
    // From here on the user can do anything, even close this window. Page and window are therefore
    // held by QPointer and tested before they are used again.
    const QPointer<KWMainFrame> alive(this);
    QEventLoop loop;
    connect(opening.get(), &KWOpening::done, &loop, &QEventLoop::quit);
    connect(page, &QObject::destroyed, &loop, &QEventLoop::quit);
    loop.exec();
    // Either the page was closed or it has given up its opening: both count as cancelled.
    if (!page || !page->opening()) { // the user wants it no longer
        if (alive)
            tellHost(this, QStringLiteral("已取消打开\n%1").arg(name));
        return false;
    }
    // The user may have turned to another tab while the loop ran.
    tabs()->setCurrentItem(tabOf(page));
    return showOpened(name, page->takeOpening(), page);
}

// In the place of the pages that stand for them. The document behind a dialog stays the one that it is about.
void KWMainFrame::showArrived()
{
    for (int i = 0; i < tabs()->count() && !QApplication::activeModalWidget(); ++i) {
        const QPointer<OpeningPage> page = qobject_cast<OpeningPage *>(frameAt(i));
        // Awaited pages are left to openFromDrive, which is still in its loop for them. Pages
        // without an opening, or with one that has not ended, are passed over.
        if (!page || page->isAwaited() || !page->opening() || !page->opening()->isDone())
            continue;
        showOpened(page->infoText(DocumentPath), page->takeOpening(), page);
        i = -1; // the user may have been asked, and has closed others since
    }
}

// Turns a finished opening into a document in a tab. It first settles whether the file is open
// already: here under another name, or in another window, where the user is told that he can only
// read.
bool KWMainFrame::showOpened(
    const QString &name, const std::shared_ptr<KWOpening> &opening, const QPointer<OpeningPage> &page)
{
    IKWDocument *same = opening->sameFile();
    if (same && showFrame(same->filePath())) { // by another name
        // Before answerOpen, which would otherwise be able to meet the page of this very opening.
        dropPage(page);
        if (const auto answer = answerOpen(name, false))
            return *answer;
    }
    // Asked again, since answerOpen may just have closed the document that was the same file.
    const bool isHeld = opening->sameFile(); // by another window
    int status = IKWDocManager::UnknownFormat;
    IKWDocument *document = opening->take(&status);
    const QString notice = isHeld ? QStringLiteral("文件已在其他窗口中打开，这里只能阅读") : QString();
    const bool shows = showDocument(name, document, status, page);
    // The notice goes to the status line unless goesUnheard says that it would not be heard there.
    if (shows && !notice.isEmpty() && !goesUnheard(this, notice))
        showStatusTip(notice, this);
    return shows;
}

// Does nothing for a null page or one without a tab, so callers need not test. The page leaves the
// window first, then its tab.
void KWMainFrame::dropPage(const QPointer<OpeningPage> &page)
{
    if (KWTitleBarTabItem *tab = page ? tabOf(page) : nullptr) {
        removePage(page);
        tabs()->takeItem(tab);
    }
}

// The last step for all ways of opening. Without a document it looks for someone who can still
// deal with the name, and tells the failure if there is none. With one, it is decrypted if need be
// and offered to the frames. A document that ends up in no frame is closed here, so the caller
// must not use it after false.
bool KWMainFrame::showDocument(
    const QString &name, IKWDocument *document, int status, const QPointer<OpeningPage> &page)
{
    IKWDocManager *documents = m_manager->docManager();
    if (!document) {
        dropPage(page);
        // The order matters: each step runs only if the one before did not settle the matter. True
        // can thus also mean that the user has been asked about a missing file, and no error
        // follows.
        return (status == IKWDocManager::UnknownFormat && openWithPlugins(name))
            || (status == IKWDocManager::NoSuchFile && offerToForget(name))
            || tellFailure(failure(status, name, documents->lastReason()));
    }
    if (status == IKWDocManager::Encrypted && page) // so that the user sees what he is asked about
        tabs()->setCurrentItem(tabOf(page));
    if (status == IKWDocManager::Encrypted && !decrypt(document, name)) {
        dropPage(page);
        documents->close(document);
        return false;
    }
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        // While a frame creates its child, m_giving names the page whose place the child is to
        // take. The former value is put back after each try, so that an opening within another
        // does not lose it.
        const QPointer<IKWChildFrame> before = std::exchange(m_giving, page);
        const bool shows = info.frame->createChildFrame(document, false);
        m_giving = before;
        // The first frame that takes the document wins, and later ones are not asked.
        if (shows)
            return true;
    }
    dropPage(page);
    documents->close(document);
    return tellFailure(failure(IKWDocManager::UnknownFormat, name));
}

// True means that the user was asked, whatever he chose, so no error box follows. False leaves the
// report to the caller: in a host's window, or when the path is not in the recent list.
bool KWMainFrame::offerToForget(const QString &name)
{
    IKWRecentFileManager *recent = m_manager->recentFileManager();
    const QList<stRecentFile> files = recent->recentFiles();
    if (m_embedded || std::none_of(files.begin(), files.end(), [&](const stRecentFile &file) {
            return file.path == name;
        }))
        return false;
    if (KWMessageBox::ask(
            this, QStringLiteral("文件不存在或已被移动，是否从最近使用的文件中移除？\n%1").arg(name)))
        recent->removeRecentFile(name);
    return true;
}

bool KWMainFrame::openWithPlugins(const QString &path)
{
    for (const stFrameInfo &info : framesManager()->frames(this)) {
        if (info.frame->openPath(path))
            return true;
    }
    return false;
}

// Once the protection is opened, a document that has pages is ready, and one without is loaded
// from the path. On false the caller closes the document.
bool KWMainFrame::decrypt(IKWDocument *document, const QString &path)
{
    return openProtection(this, document)
        && (document->pageCount() > 0 || document->openLocalFile(path)
            || tellFailure(failure(IKWDocManager::CannotLoad, path)));
}

// A file that another program has written since is read again when the user likes, asked once a version.
void KWMainFrame::offerReload()
{
    // A mark on the frame while its file is being looked at, so that a second request does not
    // start another thread.
    static const char waits[] = "waitsForFile";
    const QPointer<IKWChildFrame> frame = currentChildFrame();
    if (!frame || m_embedded || frame->property(waits).toBool())
        return;
    // Its drive may answer no more: then this document alone is held up.
    frame->setProperty(waits, true);
    // The stamp itself is not used: the thread only takes the wait for a slow drive off the
    // window. The path is copied before it starts, so the thread does not touch the frame.
    QThread *look = QThread::create([file = frame->infoText(PlainFilePath)] { fileStamp(file); });
    // With this window as context the lambda runs in its thread. The frame may be closed by then,
    // or another may be current, and then no question is put.
    connect(look, &QThread::finished, this, [this, frame] {
        if (frame)
            frame->setProperty(waits, false);
        if (frame && frame == currentChildFrame())
            offerReloadOf(frame);
    });
    connect(look, &QThread::finished, look, &QObject::deleteLater);
    look->start();
}

void KWMainFrame::offerReloadOf(IKWChildFrame *changed)
{
    const int later = 100; // ms
    // Tries again from the start after 100 ms, with whichever frame is current then.
    if (waitsForWork(changed))
        return QTimer::singleShot(later, this, &KWMainFrame::offerReload);
    // box.exec() below runs an event loop in which both frame and document can disappear, so both
    // are tested after it.
    const QPointer<IKWChildFrame> frame = changed;
    IKWDocManager *documents = m_manager->docManager();
    const QPointer<IKWDocument> document = documents ? documents->findDocument(frame->infoText(DocumentPath))
                                                     : nullptr;
    if (QApplication::activeModalWidget() || !takeForeignFile(document))
        return;
    const QString question = document->isModified()
        ? QStringLiteral("文件已被其他程序或窗口修改。重新打开后，您尚未保存的修改将丢失。\n%1")
        : QStringLiteral("文件已被其他程序或窗口修改，是否重新打开？\n%1");
    KWMessageBox box(this, QStringLiteral("提示"), question.arg(frame->infoText(PlainFilePath)),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question);
    box.setButtonText(KWMessageBox::Yes, QStringLiteral("重新打开"));
    box.setButtonText(KWMessageBox::No, QStringLiteral("保留当前内容"));
    if (!document->isModified())
        box.setDefaultButton(KWMessageBox::Yes); // nothing is lost
    // With unsaved changes the default button is not set to reopening, so that a quick Enter is
    // not made to discard them.
    const bool reloads = box.exec() == KWMessageBox::Yes;
    if (!frame || !document)
        return;
    if (reloads)
        reload(frame, document);
    else if (qobject_cast<IKWFixedChildFrame *>(changed))
        document->changeDocStatus(true); // what is kept stands in no file any more: it can be saved
}

// How a view shows its document, to show another one in the same way.
static std::function<void(KWDocViewScene *)> looksOf(KWDocViewScene *view)
{
    const int page = view->firstVisiblePage(), layout = view->pageLayout(), zoomMode = view->zoomMode();
    const float zoom = view->document()->scale();
    const QPointF corner = view->viewportToPagePoint(page, QPointF());
    return [=](KWDocViewScene *other) {
        // Layout and zoom come before the place, because the corner is turned into pixels of the
        // new view. Only free zoom has a scale of its own to carry over.
        other->setPageLayout(layout);
        other->setZoomMode(zoomMode);
        if (zoomMode == FreeZoom)
            other->document()->setScale(zoom);
        // The new version may be shorter: from page 12 of a document that now has 8 pages the view
        // goes to page 8. Negative offsets become 0.
        const int there = qBound(1, page, other->document()->pageCount());
        const QPoint place = other->pagePointToPixels(there, corner).toPoint();
        other->gotoPage(there, qMax(0, place.x()), qMax(0, place.y()));
    };
}

// Looks first whether the new file can be read, and only then gives up the old tab. What is needed
// later, the name and the look of the view, is taken while the old document still exists.
void KWMainFrame::reload(IKWChildFrame *frame, IKWDocument *document)
{
    const QString name = document->filePath();
    IKWDocEncryptManager *protection = document->encryptManager(); // pictures have none
    // Stays 1 when the look at the file is left out, so only a look that found no pages counts as
    // damaged.
    int pages = 1;
    KWProgress progress;
    progress.inTab = true;
    // Writes to pages and progress by reference, which is why both are read only after doLongWork
    // has returned.
    const auto look = [&, file = frame->infoText(PlainFilePath)] {
        watchProgress(&progress);
        pages = m_manager->docManager()->filePageCount(file);
    };
    const QPointer<IKWChildFrame> alive(frame);
    if (protection && protection->docEncryptArea() == 0) // else nobody can tell yet
        doLongWork(frame, QStringLiteral("正在重新打开文件，请稍候…"), look, &progress);
    // The tab may have been closed during the work, or the user may have stopped it. In the second
    // case the old document stays as it is.
    if (!alive || progress.stopped)
        return;
    if (pages == 0) {
        tellFailure(failure(IKWDocManager::CannotLoad, name)); // what shows now is better than nothing
        return;
    }
    auto *before = qobject_cast<IKWFixedChildFrame *>(frame);
    std::function<void(KWDocViewScene *)> showAsBefore;
    if (before && before->getView() && before->getView()->document())
        showAsBefore = looksOf(before->getView());
    // The user has agreed to lose the changes, so the document no longer counts as modified when
    // its tab goes.
    document->changeDocStatus(false);
    // If the tab will not close, nothing is opened. After this line frame and document must not be
    // used.
    if (!tabs()->removeItem(tabOf(frame)) || !openFile(name))
        return;
    auto *after = qobject_cast<IKWFixedChildFrame *>(currentChildFrame());
    // The old look is applied when the new frame reports that it is open, not before. Its view is
    // the context, so the connection ends with it.
    if (after && showAsBefore)
        connect(after, &IKWChildFrame::OnOpen, after->getView(),
            [after, showAsBefore] { showAsBefore(after->getView()); });
}
