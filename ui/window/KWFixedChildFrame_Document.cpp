// The life of the document in its window: bound, downloaded, shown, changed, closed.
#include "ui/window/KWFixedChildFrame.h"

#include <utility>

#include <QDate>
#include <QDir>
#include <QKeyEvent>
#include <QShortcut>
#include <QVBoxLayout>

#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/NewDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/panel/KWDocPropDecrypt.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/window/NaviViews.h"
#include "ui/window/SharedLayers.h"

static const QString errorTitle = QStringLiteral("错误");

bool KWFixedChildFrame::loadFile(const QString &path)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("loadFile: %1").arg(path));
    IKWDocManager *documents = m_window->globalManager()->docManager();
    // While this is set, settleChanges() refuses to close the tab, so the window stays until
    // open() has returned.
    m_opening = true;
    IKWDocument *document = documents && !m_document ? documents->open(path, nullptr) : nullptr;
    m_opening = false;
    if (!setDocument(document)) {
        isWebUrl(path) ? onOpenURLError() : onOpenError();
        return false;
    }
    return true;
}

// Binds the document in a fixed order: the parts need m_document, and the features come last
// because they use the view and the document's signals. A null document or a second one is refused
// before anything changes.
bool KWFixedChildFrame::setDocument(IKWDocument *document)
{
    if (!document || m_document)
        return false;
    m_document = document;
    createParts();
    connectDocument();
    for (KWFrameFeature *feature : qAsConst(m_features))
        feature->partsMade();
    // A cloud document can be bound while it is still being downloaded. The mark then covers the
    // window until onDocLoadFinished() deletes it.
    if (!isComplete()) {
        m_busyMark = new KWBusyMark(QStringLiteral("正在加载中，请耐心等待"), this);
        m_busyMark->setGeometry(rect());
        connect(m_busyMark, &KWBusyMark::cancelBtnClicked, this, &KWFixedChildFrame::closeTab,
            Qt::QueuedConnection);
        m_busyMark->show();
    }
    // Later, so that the tab is there and current when the document first shows.
    QMetaObject::invokeMethod(this, &KWFixedChildFrame::onDocLoadFinished, Qt::QueuedConnection);
    return true;
}

void KWFixedChildFrame::createParts()
{
    updatePageBackground(); // while the window is empty
    loadRibbonBar();

    m_view = new KWDocViewScene(m_window, centralWidget());
    addSharedLayers(m_view);
    m_centre->addWidget(m_view);
    if (m_ribbon)
        m_ribbon->setView(m_view);
    connect(new QShortcut(Qt::Key_Escape, this), &QShortcut::activated, m_view, [this] { giveUpTool(); });
    connect(m_view, &IKWDocViewScene::SignFinished, this, &KWFixedChildFrame::onMoveaction);
    connect(m_view, &IKWDocViewScene::annotFinished, this, &KWFixedChildFrame::onMoveaction);

    m_panel = createNaviPanel(m_view);
    m_panel->setAllowedAreas(Qt::LeftDockWidgetArea);
    m_panel->setFeatures(QDockWidget::NoDockWidgetFeatures);
    addDockWidget(Qt::LeftDockWidgetArea, m_panel);
    // -1 starts with the panel closed. -2 counts as open here, until applyViewPreferences()
    // settles it by what the document asks.
    const int first = setting("DefaultNaviIndex").toInt();
    m_panel->setCurrentIndex(first);
    m_panelOpen = first != -1;
    connect(m_panel, &KWNaviPanel::closePanel, this, &KWFixedChildFrame::triggeredNaviPanel);
    connect(m_panel, &KWNaviPanel::openPanel, this, &KWFixedChildFrame::triggeredNaviPanel);
}

// Whatever part of the window has the keys: else the next click would set the seal.
void KWFixedChildFrame::giveUpTool()
{
    m_view->setFocus();
    // Sent straight to the view, because the shortcut has taken the key press that would otherwise
    // have reached it.
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(m_view, &escape);
}

KWNaviPanel *KWFixedChildFrame::createNaviPanel(IKWDocViewScene *view) { return newNaviPanel(view, this); }

void KWFixedChildFrame::connectDocument()
{
    IKWDocument *document = m_document;
    connect(document, &IKWDocument::docModified, this, &KWFixedChildFrame::onDocContentChanged);
    connect(document, &IKWDocument::documentSaveBefore, this, &IKWChildFrame::OnSave);
    connect(document, &IKWDocument::documentSave, this, &IKWChildFrame::OnSaveDone);
    connect(document, &IKWDocument::documentSaveAsBefore, this, &IKWChildFrame::OnSaveAs);
    connect(document, &IKWDocument::documentSaveAs, this, &IKWChildFrame::OnSaveAsDone);
    connect(document, &IKWDocument::openURLError, this, &KWFixedChildFrame::onOpenURLError);
    connect(document, &IKWDocument::downloadCloudFileFinished, this, &KWFixedChildFrame::onDocLoadFinished);
    connect(document, &IKWDocument::openCloudFileFinished, this, &KWFixedChildFrame::onDocLoadFinished);
    // documentSave has two receivers, and Qt calls them in the order of connection: OnSaveDone
    // comes first, then sendToOrigin().
    connect(document, &IKWDocument::documentSave, this, &KWFixedChildFrame::sendToOrigin);
    connect(document, &IKWDocument::uploadURLError, this,
        [this] { tellUploadError(m_document ? m_document->lastError() : QString()); });
    connect(document, &IKWDocument::uploadURLFinished, this, &KWFixedChildFrame::onUploadURLFinished);
    // Work that the document starts itself thus gets the same guard against closing as the
    // window's own. The function holds this window, so releaseDocument() has to take it back.
    document->setWorkRunner([this](const QString &text, const auto &work, KWProgress *progress) {
        workInTab(text, work, progress);
    });
    if (IKWDocEncryptManager *protection = document->encryptManager())
        connect(protection, &IKWDocEncryptManager::decryptFinished, this, &KWFixedChildFrame::updatePermsBtn);
}

// The tab stays as long as it takes. A drive that answers no more holds up this document alone; with a
// progress the user is asked, or stops it, whatever he looks at. Closing the tab stops what holds up that alone.
void KWFixedChildFrame::workInTab(
    const QString &text, const std::function<void()> &work, KWProgress *progress)
{
    const QPointer<KWFixedChildFrame> alive(this);
    // Calls can nest. The earlier values are kept here and put back at the end, so m_saving stays
    // set until the outermost work is done.
    const bool before = std::exchange(m_saving, true), inTab = progress && progress->inTab;
    KWProgress *const outer = std::exchange(m_stoppable, inTab ? progress : nullptr);
    // The parent decides what is held up: the main window for work with a progress that is not
    // bound to the tab, this tab for all other work.
    doLongWork(progress && !inTab ? static_cast<QWidget *>(m_window) : this, text, work, progress);
    if (!alive)
        return;
    m_saving = before;
    m_stoppable = outer;
    // Makes up for a close that settleChanges() put off. Queued, so that the callers of this work
    // have returned before the tab goes.
    if (std::exchange(m_closesThen, false))
        QMetaObject::invokeMethod(this, &KWFixedChildFrame::closeTab, Qt::QueuedConnection);
    // An outer work is still running, so the question about giving up stays open.
    if (m_saving)
        return;
    m_givenUp = false;
    if (m_giveUpQuestion) { // he wants the window to close, and now it can
        // reject() runs the handler from askToGiveUp() at once. It finds m_saving false, gives
        // nothing up and tells the main window that the tab stays. The close queued below then
        // starts afresh.
        m_giveUpQuestion->reject();
        QMetaObject::invokeMethod(m_window, &QWidget::close, Qt::QueuedConnection);
    }
}

bool KWFixedChildFrame::isComplete() const
{
    return m_document && (!m_document->isCloudFile() || m_document->isDownloadCloudFileFinished());
}

// Called by the queued call of setDocument(), by two signals of a cloud document and after an
// accepted password. It must therefore bear coming too early, which isComplete() catches, and
// coming again when the view already has the document.
void KWFixedChildFrame::onDocLoadFinished()
{
    if (!isComplete())
        return;
    if (m_view->document()) { // it showed before its end came, and only now may be changed
        updateRibbons(Controls::All);
        m_panel->refreshPanel();
        return;
    }
    // Null for a document that was complete from the start, and then this does nothing. The
    // QPointer is null afterwards.
    delete m_busyMark;
    if (!checkValidPeriod())
        return;
    m_view->setDocument(m_document);
    // 150 gives a scale of 1.5; 0 or less leaves the scale alone. The zoom mode and the document's
    // own wishes follow and may replace it.
    if (const int percent = setting("ZoomPercent").toInt(); percent > 0)
        m_document->setScale(float(percent) / 100);
    m_view->setPageLayout(setting("PageLayout").toInt());
    m_view->setZoomMode(setting("ZoomMode").toInt());
    applyViewPreferences();
    // All these ask the document, so they do it before it is busy with drawing.
    updateRibbons(Controls::All);
    m_view->runOpenActions();
    for (KWFrameFeature *feature : qAsConst(m_features))
        feature->documentShown();
    m_view->renderVisiblePages();
    m_panel->refreshPanel();
    m_view->setFocus();
    // Comes after the view is filled and the features are told, so a host that reacts finds the
    // document shown.
    emit OnOpen();
    if (m_document->isCloudFile())
        emit OnFileDownloadFinished(true);
}

// A document may be read on certain days only, but for who knows its permission password. Else its window
// closes, however the notice is dismissed.
bool KWFixedChildFrame::checkValidPeriod()
{
    if (m_document->isInPeriod())
        return true;
    const KWValidPeriod period = m_document->validPeriod();
    const QString format = QStringLiteral("yyyy-MM-dd");
    const int none = 2;
    // The button for entering a password is offered only when this check does not answer none.
    // Otherwise the notice can only lead to closing.
    const bool opens = m_document->checkDocPassword(QString()) != none;
    auto *notice = new KWMessageBox(m_window, QStringLiteral("提示"),
        QStringLiteral("请在有效期内(%1~%2)阅读此文件！")
            .arg(period.first.toString(format), period.last.toString(format)),
        KWMessageBox::Yes | (opens ? KWMessageBox::No : 0), KWMessageBox::Information);
    notice->setButtonText(KWMessageBox::Yes, QStringLiteral("确认"));
    notice->setButtonText(KWMessageBox::No, QStringLiteral("输入权限口令"));
    // Connected before ask(), which may not return until the notice has been answered.
    connect(notice, &QDialog::finished, this, [this, notice] {
        if (notice->clickedButton() == KWMessageBox::No && m_document)
            openOutsidePeriod();
        else
            closeTab();
    });
    ask(notice);
    // Also false when ask() has waited and the right password was given: onDocLoadFinished() has
    // then run from within, and the outer call has nothing left to do.
    return false;
}

void KWFixedChildFrame::openOutsidePeriod()
{
    auto *question = new KWDocPropDecrypt(m_window, m_document);
    connect(question, &QDialog::finished, this, [this](int result) {
        if (result == QDialog::Accepted && m_document)
            onDocLoadFinished();
        else
            closeTab();
    });
    ask(question);
}

// The host decides whether the caller waits for the answer.
void KWFixedChildFrame::ask(KWDialog *question)
{
    // The dialogs delete themselves, so whoever keeps one longer must hold it in a QPointer.
    question->setAttribute(Qt::WA_DeleteOnClose);
    if (m_window->invoke(QStringLiteral("getModalType")).toInt()) {
        question->exec();
    } else {
        question->setModal(true);
        question->show();
    }
}

// How the document asks to be shown, on top of what the user prefers.
void KWFixedChildFrame::applyViewPreferences()
{
    const int mode = m_document->getDocPageMode();
    if (setting("DefaultNaviIndex").toInt() == -2) { // the panel as the document asks
        // Indexed by the page mode the document asks for: mode 2 opens view 0, while modes 0 and 1
        // and whatever lies outside 0 to 7 give -1 and leave the panel closed.
        static const int views[] = { -1, -1, 0, 1, 3, 5, 9, 2 };
        const int view = mode >= 0 && mode < 8 ? views[mode] : -1;
        m_panelOpen = view >= 0;
        if (view >= 0)
            m_panel->setCurrentIndex(view);
    }
    if (m_document->docHideWindowUI()) // whatever view it or a host would have
        m_panelOpen = false;
    // One continuous column is what a document without a wish reports: the user's own choice stays.
    static const int layouts[] = { OnePage, -1, TwoPages, TwoPagesContinuous, TwoPagesRight,
        TwoPagesRightContinuous };
    // Entry 1 is the -1 that keeps the user's layout, as does any number outside 0 to 5. A 2 gives
    // TwoPages.
    const int layout = m_document->getDocPageLayout();
    if (layout >= 0 && layout < 6 && layouts[layout] >= 0)
        m_view->setPageLayout(layouts[layout]);
    const int zoomMode = m_document->getDocZoomMode();
    // A factor of 0.01 or less is taken as no wish, and the user's zoom stays.
    if (zoomMode == DocZoomByFactor && m_document->getDocZoom() > 0.01f) {
        m_view->setZoomMode(FreeZoom);
        m_document->setScale(m_document->getDocZoom());
    } else if (zoomMode >= DocFitHeight && zoomMode <= DocFitPage) {
        // Every mode in the range that is neither height nor width ends as FitPage.
        m_view->setZoomMode(zoomMode == DocFitHeight ? FitHeight
                : zoomMode == DocFitWidth            ? FitWidth
                                                     : FitPage);
    }
    if (mode == DocFullScreen && !m_view->isFullScreenRead())
        m_view->switchFullScreenRead();
}

void KWFixedChildFrame::onDocContentChanged()
{
    updatePermsBtn();
    if (m_panel)
        m_panel->refreshThumbnails();
    emit OnModifyChange(); // the tab takes its mark from the document
}

void KWFixedChildFrame::onOpenError()
{
    // Without a document the path is empty, and trimmed() drops the line break that would be left.
    tell(errorTitle, QStringLiteral("文件打开失败\n%1").arg(GetFilePath()).trimmed(), m_window);
    closeTab();
}

void KWFixedChildFrame::onOpenURLError()
{
    const QString reason = m_window->globalManager()->docManager()->lastReason();
    tell(errorTitle,
        QStringLiteral("文件下载失败%1\n%2")
            .arg(reason.isEmpty() ? reason : QStringLiteral("：") + reason, withoutLogin(GetFilePath()))
            .trimmed(),
        m_window);
    emit OnFileDownloadFinished(false);
    // When loadFile() got no document, the tab is not closed here; the caller learns of it by the
    // answer false.
    if (m_document)
        closeTab();
}

bool KWFixedChildFrame::close()
{
    if (m_document)
        KW_INFO(KWLogFileOperator, QStringLiteral("close: %1").arg(m_document->filePath()));
    // A question still open keeps the purpose it was asked for: after mayClose() its answer must
    // not release the document.
    if (!m_closeQuestion)
        m_onlyAsked = false;
    const bool changed = m_document && m_document->isModified();
    if (!settleChanges())
        return false;
    // It had changes before settleChanges() and has none now, so it was saved on the way. OnClose
    // is not emitted then.
    const bool savedUnasked = changed && !m_document->isModified();
    // Noted before releaseDocument() clears the pointer; a window that had no document emits no
    // OnClose either.
    const bool open = m_document;
    releaseDocument();
    if (open && !savedUnasked)
        emit OnClose();
    return true;
}

// Only asks. The document stays open whatever the answer, and an answer from an earlier round no
// longer counts.
bool KWFixedChildFrame::mayClose()
{
    m_onlyAsked = true;
    m_isSettled = false;
    return settleChanges();
}

// Shared by close() and mayClose(). True means that nothing stands against closing now. False
// means not now: as long as this window lives, the main window hears more through
// onChildFrameClosed(), at once or when a question is answered.
bool KWFixedChildFrame::settleChanges()
{
    // The wish to close is also the signal to stop for work that can be stopped.
    if (m_stoppable)
        m_stoppable->stopped = true;
    if (m_saving && m_onlyAsked) {
        askToGiveUp();
        return false;
    }
    if (m_opening || m_saving) {
        // Only work that can be stopped closes the tab by itself afterwards, in workInTab(). For
        // other work the user is told to wait and has to close again.
        m_closesThen = m_stoppable;
        if (!m_onlyAsked && !m_stoppable)
            showStatusTip(
                QStringLiteral("正在处理文件，完成后才能关闭。磁盘没有响应时，可以关闭整个窗口。"), m_window);
        m_window->onChildFrameClosed(this, false);
        return false;
    }
    if (!m_document)
        return true;
    // There is still something to save, so the question that is open remains the right one and no
    // second is asked.
    if (m_closeQuestion && m_document->isModified() && m_saveRight && setting("SaveEnable").toBool()) {
        m_closeQuestion->raise();
        return false;
    }
    if (const QPointer<KWMessageBox> question = m_closeQuestion) { // a host has saved or given them up since
        // Cleared first: close() makes the dialog emit finished, and onCloseFile() ignores that
        // once the pointer is null.
        m_closeQuestion = nullptr;
        question->close();
    }
    // Before isModified() is asked, so that an annotation still being typed counts as a change.
    // The function it returns lets the typing go on if the user cancels.
    const auto typing = m_view->finishAnnotDrawing();
    if (!setting("SaveEnable").toBool())
        return true;
    const QPointer<KWFixedChildFrame> alive(this);
    if (!m_document->isModified() || !m_saveRight) {
        // Nothing to save, but a feature may still object. It is not asked when the user has
        // already settled the matter or a host is calling. Its question may outlast this window,
        // hence the check of alive.
        const bool closes = m_isSettled || isHostCalling() || featuresLet(&KWFrameFeature::mayClose);
        if (!closes && alive)
            m_window->onChildFrameClosed(this, false);
        return closes;
    }
    // What has no place of its own asks for a file when it is saved: the user may want none.
    const bool hasPlace = !m_document->isTemporary()
        && (!m_document->isCloudFile() || m_creationFlag || !m_saveUrl.isEmpty());
    if (!setting("SaveDocBeforeClose").toBool() || !hasPlace) {
        askBeforeClosing(typing);
        return false;
    }
    const bool mayCancel = !m_document->foreignFile().isEmpty(); // then saving asks by itself
    // An answer of true is not enough: the window closes only when no change is left.
    if (save() && !m_document->isModified())
        return true;
    if (!alive)
        return false;
    if (m_document && !mayCancel) // its place is gone or closed: nobody has to keep the window for that
        askBeforeClosing();
    else
        m_window->onChildFrameClosed(this, false);
    return false;
}

// The window closes by itself when the work is done. A drive that answers no more holds nobody here.
void KWFixedChildFrame::askToGiveUp()
{
    // One question at a time; asking again brings it to the front.
    if (m_giveUpQuestion)
        return m_giveUpQuestion->raise();
    const int givesUp = KWMessageBox::Yes, cancel = KWMessageBox::Cancel;
    m_giveUpQuestion = new KWMessageBox(this, QStringLiteral("提示"),
        QStringLiteral("正在处理文件\"%1\"，完成后窗口将关闭。\n如果磁盘或服务器没有响应，可以不再等待，"
                       "尚未保存的修改将丢失。")
            .arg(tab() ? tab()->text() : currentFileName()),
        givesUp | cancel, KWMessageBox::Warning);
    m_giveUpQuestion->setButtonText(givesUp, QStringLiteral("不再等待"));
    m_giveUpQuestion->setButtonText(cancel, QStringLiteral("取消"));
    connect(m_giveUpQuestion, &QDialog::finished, this, [this, question = m_giveUpQuestion] {
        // m_saving is looked at when the answer comes. If the work has ended meanwhile, there is
        // nothing to give up and the answer is false.
        m_givenUp = m_saving && question && question->clickedButton() == KWMessageBox::Yes;
        m_giveUpQuestion = nullptr;
        m_window->onChildFrameClosed(this, m_givenUp);
    });
    ask(m_giveUpQuestion);
}

void KWFixedChildFrame::askBeforeClosing(const std::function<void()> &typing)
{
    if (KWTitleBarTabItem *item = tab()) // so that the user sees what the question is about
        m_window->titleBar()->navigationBar()->setCurrentItem(item);
    const int save = KWMessageBox::Yes, discard = KWMessageBox::No, cancel = KWMessageBox::Cancel;
    m_closeQuestion = new KWMessageBox(this, QStringLiteral("提示"),
        QStringLiteral("是否保存对文件\"%1\"的修改?").arg(tab() ? tab()->text() : currentFileName()),
        save | discard | cancel, KWMessageBox::Question);
    m_closeQuestion->setButtonText(save, QStringLiteral("保存"));
    m_closeQuestion->setButtonText(discard, QStringLiteral("不保存"));
    m_closeQuestion->setButtonText(cancel, QStringLiteral("取消"));
    connect(m_closeQuestion, &QDialog::finished, this, &KWFixedChildFrame::onCloseFile);
    // Runs after onCloseFile(), which was connected first and has cleared m_closeQuestion, hence
    // the copy. With m_view as its context it does not run once the view is gone. A dialog that
    // vanished counts as save, so typing goes on only after a cancel.
    connect(m_closeQuestion, &QDialog::finished, m_view, [this, typing, question = m_closeQuestion] {
        const int answer = question ? question->clickedButton() : save;
        if (typing && m_document && answer != save && answer != discard)
            m_view->goOn(typing);
    });
    ask(m_closeQuestion);
}

void KWFixedChildFrame::onCloseFile()
{
    // Drops the answer of a question that settleChanges() has withdrawn, or that comes when the
    // document is gone.
    if (!m_closeQuestion || sender() != m_closeQuestion || !m_document)
        return;
    const int answer = m_closeQuestion->clickedButton();
    m_closeQuestion = nullptr;
    m_closing = true;
    // A save that fails or is given up keeps the window and the changes.
    const bool closes = answer == KWMessageBox::No
        || (answer == KWMessageBox::Yes && save() && !m_document->isModified());
    m_closing = false;
    m_isSettled = closes;
    // After mayClose() the answer is only passed on, and releasing is left to close().
    if (closes && !m_onlyAsked) {
        releaseDocument();
        emit OnClose();
    }
    m_window->onChildFrameClosed(this, closes);
}

// A document that was made from files and never saved leaves its folder behind.
static void removeDraft(const QFileInfo &draft)
{
    // The path is empty for a document that is not temporary. The prefix keeps the removal to
    // folders under draftFolder(), since the whole folder goes, not the file alone.
    if (!draft.filePath().isEmpty() && draft.path().startsWith(draftFolder()))
        QDir(draft.path()).removeRecursively();
}

// Lets go from the outside in: features first, while the document can still be asked, then
// signals, view and panel, and the document manager last. A second call does nothing.
void KWFixedChildFrame::releaseDocument()
{
    if (!m_document)
        return;
    for (KWFrameFeature *feature : qAsConst(m_features))
        feature->documentEnds();
    disconnect(m_document, nullptr, this, nullptr);
    // The runner holds this window and must not be called after it.
    m_document->setWorkRunner(nullptr);
    if (m_view->isFullScreenRead())
        m_view->exitFullScreenRead();
    m_view->setDocument(nullptr);
    m_panel->releaseDocument();
    IKWDocument *document = m_document;
    // Cleared before close(), so that whatever this sets off finds a window without a document.
    m_document = nullptr;
    // The path is read while the document exists, but the folder is removed only after the
    // document has been closed.
    const QFileInfo draft(document->isTemporary() ? document->localFilePath() : QString());
    if (IKWDocManager *documents = kwGlobal()->docManager())
        documents->close(document);
    removeDraft(draft);
}
