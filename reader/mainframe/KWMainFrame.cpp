#include "reader/mainframe/KWMainFrame.h"

#include <utility>

#include <QCloseEvent>
#include <QDesktopServices>
#include <QEventLoop>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QScreen>
#include <QSessionManager>
#include <QStackedWidget>
#include <QTimer>
#include <QUrl>
#include <QVBoxLayout>

#include "base/IKWConfigManager.h"
#include "base/KWText.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "reader/mainframe/KWHomePage.h"
#include "reader/mainframe/KWSetting.h"
#include "reader/mainframe/WindowBorder.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/view/CopyGate.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"

enum TabMenuFlag { CopyName = 8, CopyPath = 16, OpenFolder = 32 };

KWMainFrame::KWMainFrame(KWGlobalManager *manager, QWidget *parent, bool embedded)
    : IKWMainWindow(parent)
    , m_manager(manager)
    , m_setting(new KWSetting(manager->setting(), this))
    , m_titleBar(new KWTitleBar(this))
    , m_pages(new QStackedWidget(this))
    , m_embedded(embedded)
{
    manager->setEmbedded(embedded);
    manager->windowOpened(this);
    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(0);
    layout->addWidget(m_titleBar);
    layout->addWidget(m_pages, 1);
    connect(tabs(), &KWNavigationBar::currentChanged, this, &KWMainFrame::onCurrentTab);
    connect(tabs(), &KWNavigationBar::tabRemovedChanged, this, &KWMainFrame::onTabRemoved);
    connect(tabs(), &KWNavigationBar::tabMenuRequested, this, &KWMainFrame::showTabMenu);
    setAcceptDrops(true);

    if (embedded) {
        layout->setContentsMargins(0, 0, 0, 0);
        m_titleBar->hide();
        m_setting->setValue(QStringLiteral("RibbonXml"), QVariantMap()); // its host decides
    } else {
        layout->setContentsMargins(1, 1, 1, 1); // the window's outline
        setWindowFlags(
            Qt::Window | Qt::FramelessWindowHint | Qt::WindowSystemMenuHint | Qt::WindowMinMaxButtonsHint);
        setWindowIcon(svgPixmap(themeFile(QStringLiteral("home/product.svg")), 64, 64));
        QGuiApplication::setFallbackSessionManagementEnabled(false); // it takes a question for a refusal
        connect(qApp, &QGuiApplication::commitDataRequest, this, &KWMainFrame::endSession);
        // The next login would bring a window without the documents.
        connect(qApp, &QGuiApplication::saveStateRequest, this,
            [](QSessionManager &session) { session.setRestartHint(QSessionManager::RestartNever); });
        new WindowBorder(this);
        const QRect room = QGuiApplication::primaryScreen()->availableGeometry();
        const QSize least(dpiScaled(600), dpiScaled(560)); // two stand side by side
        setMinimumSize(room.size().boundedTo(least));
        QRect place(QPoint(), room.size().boundedTo({ dpiScaled(1280), dpiScaled(800) }));
        place.moveCenter(room.center());
        setGeometry(place);
        restoreGeometry(manager->userValue(QStringLiteral("geometry")).toByteArray());
        if (!isMaximized()) // the screen may have been larger
            setGeometry(keptWithin(geometry(), screen()->availableGeometry()));
        onScreenResized(this, [this, least](const QRect &now) {
            setMinimumSize(now.size().boundedTo(least));
            if (!isMaximized() && !isFullScreen())
                setGeometry(keptWithin(geometry(), now));
        });
    }

    m_home = new KWHomePage(this);
    m_pages->addWidget(m_home);
    KWTitleBarTabItem *home = tabs()->addItem(m_home, QStringLiteral("首页"), QString());
    home->setClosable(false);
    home->setVisible(!embedded);
    m_home->loadFramePlugins();
    tabs()->setCurrentItem(home);
}

KWMainFrame::~KWMainFrame()
{
    dropDocuments(); // they still ask this window for things
    m_manager->windowClosed(this);
}

KWNavigationBar *KWMainFrame::tabs() const { return m_titleBar->navigationBar(); }

KWTitleBarTabItem *KWMainFrame::tabOf(IKWChildFrame *frame) const { return tabs()->findItem(frame); }

IKWChildFrame *KWMainFrame::frameAt(int index) const
{
    KWTitleBarTabItem *tab = tabs()->itemAt(index);
    return tab ? qobject_cast<IKWChildFrame *>(tab->frame()) : nullptr;
}

IKWGlobalManager *KWMainFrame::globalManager() { return m_manager; }
IKWFramesManager *KWMainFrame::framesManager() { return m_manager->framesManager(); }
IKWSetting *KWMainFrame::setting() { return m_setting; }
IKWChildFrame *KWMainFrame::homePage() { return m_home; }
QWidget *KWMainFrame::pageArea() { return m_pages; }

void KWMainFrame::addChildFrame(IKWChildFrame *frame, bool show)
{
    if (!frame || tabOf(frame))
        return;
    m_pages->addWidget(frame);
    const QPointer<IKWChildFrame> before = std::exchange(m_giving, nullptr);
    KWTitleBarTabItem *tab = before ? tabOf(before) : nullptr;
    if (tab) {
        tab->setFrame(frame);
        tab->setTips(frame->infoText(TabTip));
        if (tab->isCurrent())
            m_pages->setCurrentWidget(frame);
        removePage(before);
    } else {
        tab = tabs()->addItem(frame, frame->infoText(TabCaption), frame->infoText(TabTip));
    }
    nameTabs();
    for (auto changed : { &IKWChildFrame::OnModifyChange, &IKWChildFrame::OnSaveDone,
             &IKWChildFrame::OnSaveAsDone, &IKWChildFrame::OnOpen })
        connect(frame, changed, this, [this, frame] { refreshTab(frame); });
    connect(frame, &IKWChildFrame::OnModifyChange, this, [this, frame] { m_settled.remove(frame); });
    if (show && !before)
        tabs()->setCurrentItem(tab);
    // By then the window that was just added is ready for it.
    QMetaObject::invokeMethod(
        this, [this] { onCurrentTab(-1); }, Qt::QueuedConnection);
}

bool KWMainFrame::addTabFlags(IKWChildFrame *frame, int flags)
{
    KWTitleBarTabItem *tab = tabOf(frame);
    if (tab)
        tab->addFlags(flags);
    return tab;
}

IKWChildFrame *KWMainFrame::findChildFrame(const QString &name)
{
    for (const FrameText kind : { DocumentPath, BareFileName }) {
        for (int i = 0; i < tabs()->count(); ++i) {
            IKWChildFrame *frame = frameAt(i);
            if (frame && frame != m_home && !name.isEmpty() && frame->infoText(kind) == name)
                return frame;
        }
    }
    return nullptr;
}

IKWChildFrame *KWMainFrame::currentChildFrame()
{
    KWTitleBarTabItem *tab = tabs()->currentItem();
    auto *frame = tab ? qobject_cast<IKWChildFrame *>(tab->frame()) : nullptr;
    return frame == m_home ? nullptr : frame;
}

void KWMainFrame::nextTab(bool backward)
{
    const int count = tabs()->count();
    int current = 0;
    while (current < count && tabs()->itemAt(current) != tabs()->currentItem())
        ++current;
    for (int step = 1; step <= count; ++step) {
        const int next = (current + (backward ? count - step : step)) % count;
        if (frameAt(next) != m_home)
            return tabs()->setCurrentItem(tabs()->itemAt(next));
    }
}

void KWMainFrame::setTitle(const QString &text)
{
    setWindowTitle(!text.isEmpty() ? text
                                   : m_manager->configManager()->value(QStringLiteral("Product"),
                                       QStringLiteral("Name"), QStringLiteral("岫云办公套件")));
}

// No focus proxy does this: Tab would stop at it, and never leave the document.
static QWidget *pagesOf(IKWChildFrame *frame)
{
    auto *window = qobject_cast<IKWFixedChildFrame *>(frame);
    QWidget *pages = window ? window->getView() : frame->centralWidget();
    return pages ? pages : frame;
}

void KWMainFrame::onCurrentTab(int)
{
    KWTitleBarTabItem *tab = tabs()->currentItem();
    auto *frame = tab ? qobject_cast<IKWChildFrame *>(tab->frame()) : nullptr;
    if (!frame)
        return;
    m_pages->setCurrentWidget(frame);
    // Who had the keys may be gone, such as a field that was open in this tab, or the tab that he has closed.
    // Then he goes on with what he was typing here.
    const QWidget *keys = focusWidget();
    if (!keys || !keys->isVisible() || (frame != m_home && !frame->isAncestorOf(keys))) {
        QWidget *left = frame->focusWidget();
        (left && left->isVisible() && left->isEnabled() ? left : pagesOf(frame))->setFocus();
    }
    frame->invoke(QStringLiteral("updateRibbons"), {});
    nameTabs();
    QMetaObject::invokeMethod(this, &KWMainFrame::offerReload, Qt::QueuedConnection);
}

// Of documents with the same name or title each one says what tells it apart: the wrong one is soon sealed.
void KWMainFrame::nameTabs()
{
    QList<QPair<QString, QString>> files;
    for (int i = 0; i < tabs()->count(); ++i)
        files.append({ frameAt(i)->infoText(TabCaption), frameAt(i)->infoText(PlainFilePath) });
    const QStringList names = namesApart(files);
    for (int i = 0; i < tabs()->count(); ++i) {
        if (frameAt(i) != m_home)
            tabs()->itemAt(i)->setText(names[i]);
        if (tabs()->itemAt(i) == tabs()->currentItem())
            setTitle(names[i]);
    }
}

void KWMainFrame::refreshTab(IKWChildFrame *frame)
{
    KWTitleBarTabItem *tab = tabOf(frame);
    if (!tab)
        return;
    nameTabs();
    tab->setTips(frame->infoText(TabTip));
    tab->setModified(frame->invoke(QStringLiteral("DocumentModified"), {}).toBool());
}

void KWMainFrame::updateCurrentFrame()
{
    if (IKWChildFrame *frame = currentChildFrame())
        frame->invoke(QStringLiteral("updateRibbons"), {});
}

void KWMainFrame::showTabMenu(int index, const QPoint &pos)
{
    const QPointer<IKWChildFrame> frame = frameAt(index);
    if (!frame || frame == m_home)
        return;
    QMenu *menu = newMenu(this);
    const QAction *close = menu->addAction(QStringLiteral("关闭"));
    const QAction *closeOthers = menu->addAction(QStringLiteral("关闭其他"));
    const int flags = frame->tabMenuFlags();
    const auto addFor = [&](int flag, const QString &text) {
        return flags & flag ? menu->addAction(text) : nullptr;
    };
    if (flags & (CopyName | CopyPath | OpenFolder))
        menu->addSeparator();
    const QAction *copyName = addFor(CopyName, QStringLiteral("复制文件名"));
    const QAction *copyPath = addFor(CopyPath, QStringLiteral("复制文件路径"));
    const QAction *openFolder = addFor(OpenFolder, QStringLiteral("打开所在文件夹"));

    connect(menu, &QMenu::triggered, this, [=](const QAction *chosen) {
        if (!frame)
            return;
        if (chosen == close) {
            tabs()->removeItem(tabOf(frame));
        } else if (chosen == closeOthers) {
            for (int i = tabs()->count() - 1; i >= 0; --i) {
                if (frameAt(i) != frame && frameAt(i) != m_home)
                    tabs()->removeItem(tabs()->itemAt(i));
            }
        } else if (chosen == copyName) {
            copyFreely(frame->infoText(BareFileName));
        } else if (chosen == copyPath) {
            copyFreely(frame->infoText(PlainFilePath));
        } else if (chosen == openFolder) {
            QDesktopServices::openUrl(QUrl::fromLocalFile(QFileInfo(frame->infoText(PlainFilePath)).path()));
        }
    });
    menu->popup(pos);
}

void KWMainFrame::onTabRemoved(int index, bool &remove)
{
    IKWChildFrame *frame = frameAt(index);
    remove = frame && frame != m_home && frame->close();
    if (remove)
        removePage(frame);
}

void KWMainFrame::removePage(IKWChildFrame *frame)
{
    m_settled.remove(frame);
    // Else they go to whatever comes next, such as a button of another document.
    if (QWidget *keys = focusWidget(); keys && frame->isAncestorOf(keys))
        keys->clearFocus();
    m_pages->removeWidget(frame);
    frame->hide();
    frame->deleteLater();
}

void KWMainFrame::onChildFrameClosed(IKWChildFrame *frame, bool closed)
{
    const bool windowCloses = m_closingWaitsFor && m_closingWaitsFor == frame;
    if (!closed) {
        if (windowCloses)
            m_closingWaitsFor = nullptr;
        return;
    }
    if (windowCloses) {
        m_settled.insert(frame);
        QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
        return;
    }
    // The call may come from inside the frame's close().
    const QPointer<IKWChildFrame> waiting(frame);
    const auto remove = [this, waiting] {
        KWTitleBarTabItem *tab = waiting ? tabOf(waiting) : nullptr;
        if (tab) {
            removePage(waiting);
            tabs()->takeItem(tab);
        }
    };
    QMetaObject::invokeMethod(this, remove, Qt::QueuedConnection);
}

IKWChildFrame *KWMainFrame::unsettledFrame() const
{
    for (int i = tabs()->count() - 1; i >= 0; --i) {
        IKWChildFrame *frame = frameAt(i);
        if (frame && frame != m_home && !m_settled.contains(frame))
            return frame;
    }
    return nullptr;
}

// No document closes before the last question has its answer: it may be that the user wants to stay.
void KWMainFrame::closeEvent(QCloseEvent *event)
{
    if (!m_closingWaitsFor)
        m_settled.clear();
    while (IKWChildFrame *frame = unsettledFrame()) {
        m_closingWaitsFor = frame; // set first: the answer may come at once
        if (!frame->mayClose()) {
            event->ignore();
            return;
        }
        m_settled.insert(m_closingWaitsFor); // null when it went meanwhile
    }
    m_closingWaitsFor = nullptr;
    for (int i = tabs()->count() - 1; i >= 0; --i) {
        IKWChildFrame *frame = frameAt(i);
        if (!frame || frame == m_home || frame->isGivenUp())
            continue;
        auto *window = qobject_cast<IKWFixedChildFrame *>(frame);
        if (window && window->getDoc())
            window->getDoc()->changeDocStatus(false); // the user has given up what is still unsaved
        if (!tabs()->removeItem(tabs()->itemAt(i))) {
            event->ignore();
            return;
        }
    }
    if (!m_embedded)
        m_manager->setUserValue(QStringLiteral("geometry"), saveGeometry());
    event->accept();
}

// The desktop logs out. It waits while the user is asked about unsaved changes, and goes on with his answer.
void KWMainFrame::endSession(QSessionManager &session)
{
    bool isChanged = false;
    for (int i = 0; i < tabs()->count(); ++i)
        isChanged |= frameAt(i) != m_home
            && frameAt(i)->invoke(QStringLiteral("DocumentModified"), {}).toBool();
    if (isChanged && !session.allowsInteraction())
        return; // who ends it has decided that
    const QPointer<KWMainFrame> alive(this);
    QEventLoop answered;
    QTimer look;
    connect(&look, &QTimer::timeout, &answered, [&] {
        if (!alive || !m_closingWaitsFor)
            answered.quit();
    });
    look.start(50);
    if (!close() && m_closingWaitsFor)
        answered.exec();
    if (alive && isVisible())
        session.cancel();
    else
        session.release();
}

void KWMainFrame::dropDocuments()
{
    for (int i = tabs()->count() - 1; i >= 0; --i) {
        IKWChildFrame *frame = frameAt(i);
        if (!frame || frame == m_home)
            continue;
        m_pages->removeWidget(frame);
        tabs()->takeItem(tabs()->itemAt(i));
        delete frame;
    }
}

bool KWMainFrame::event(QEvent *event)
{
    if (event->type() == QEvent::WindowActivate)
        QMetaObject::invokeMethod(this, &KWMainFrame::offerReload, Qt::QueuedConnection);
    if (event->type() == QEvent::WindowUnblocked) // a dialog has ended
        QMetaObject::invokeMethod(
            this,
            [this] {
                showArrived();
                openFiles({});
            },
            Qt::QueuedConnection);
    if (event->type() == QEvent::WindowStateChange && !m_embedded) {
        const int outline = isMaximized() || isFullScreen() ? 0 : 1;
        layout()->setContentsMargins(outline, outline, outline, outline);
    }
    return IKWMainWindow::event(event);
}

void KWMainFrame::paintEvent(QPaintEvent *) { QPainter(this).fillRect(rect(), QColor(0xB8, 0xBF, 0xCB)); }

void KWMainFrame::setDropEnabled(bool on) { setAcceptDrops(on); }

// Whoever is told that his files were moved may delete them.
static void acceptAsCopy(QDropEvent *event)
{
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void KWMainFrame::dragEnterEvent(QDragEnterEvent *event)
{
    auto *frame = qobject_cast<IKWFixedChildFrame *>(currentChildFrame());
    if (!offersMenu(this, frame ? frame->ribbonBar() : nullptr))
        return;
    for (const QUrl &url : event->mimeData()->urls()) {
        if (url.isLocalFile())
            return acceptAsCopy(event);
    }
}

void KWMainFrame::dropEvent(QDropEvent *event)
{
    acceptAsCopy(event);
    QStringList paths;
    for (const QUrl &url : event->mimeData()->urls()) {
        if (url.isLocalFile())
            paths.append(url.toLocalFile());
    }
    // Whoever drags waits until this returns: open afterwards.
    QMetaObject::invokeMethod(
        this, [this, paths] { openFiles(paths); }, Qt::QueuedConnection);
}
