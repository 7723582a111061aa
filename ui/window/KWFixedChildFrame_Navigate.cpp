// Pages, zoom, turning, tools and the menu's short ways.
#include "ui/window/KWFixedChildFrame.h"

#include <QDesktopServices>
#include <QKeyEvent>
#include <QUrl>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/ViewLayout.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWFindDialog.h"
#include "ui/window/KWFrameRibbon.h"

bool KWFixedChildFrame::jumpToPage(int page)
{
    if (!m_document)
        return false;
    m_view->gotoPage(qBound(1, page, qMax(1, m_document->pageCount())), -1, -1);
    return true;
}

void KWFixedChildFrame::triggeredHeadPage() { jumpToPage(1); }
void KWFixedChildFrame::triggeredTailPage() { jumpToPage(getPageCount()); }

void KWFixedChildFrame::triggeredFrontPage()
{
    if (m_view)
        m_view->turnPage(-1);
}

void KWFixedChildFrame::triggeredNextPage()
{
    if (m_view)
        m_view->turnPage(1);
}

void KWFixedChildFrame::onGotoAction()
{
    const QString text = controlProperty(QStringLiteral("ribb_btn_goto"), QStringLiteral("text")).toString();
    const int slash = text.indexOf(QLatin1Char('/'));
    const int page = (slash > 0 ? text.left(slash) : text).trimmed().toInt();
    if (m_document && qBound(1, page, getPageCount()) != m_view->currentPage())
        jumpToPage(page);
    updatePageBtn(); // shows the page that it is now
}

void KWFixedChildFrame::zoomTo(float zoom)
{
    if (!m_document)
        return;
    m_view->setZoomMode(4);
    m_document->setScale(withinZoomLimits(double(zoom)));
}

void KWFixedChildFrame::onScaleUp()
{
    if (m_document)
        zoomTo((m_document->scale() * 100 + 10) / 100);
}

void KWFixedChildFrame::onScaleDown()
{
    if (m_document)
        zoomTo((m_document->scale() * 100 - 10) / 100);
}

void KWFixedChildFrame::onScaleChange(const QString &controlId)
{
    const float zoom = m_document ? m_ribbon->typedZoom(controlId) : 0;
    if (zoom > 0 && qAbs(zoom - m_document->scale()) > 0.001f)
        zoomTo(zoom);
    else
        updateZoom(); // writes the number as it is shown
}

void KWFixedChildFrame::triggeredShowRate(int kind)
{
    if (m_document)
        m_view->setZoomMode(kind - 2);
}

void KWFixedChildFrame::triggeredShowMode(int layout)
{
    if (!m_view)
        return;
    m_view->setPageLayout(layout);
    updatePageLayoutButtons();
    updatePageBtn();
}

// Layouts come in pairs: even ones run on, the odd one after each shows page by page.
void KWFixedChildFrame::setLayoutPair(int continuous)
{
    if (m_view)
        triggeredShowMode(continuous + m_view->pageLayout() % 2);
}

void KWFixedChildFrame::triggeredLeftTurn()
{
    KW_INFO(KWLogCommand, QStringLiteral("左旋转"));
    if (m_document)
        m_document->setRotate(m_document->rotation() - 90);
}

void KWFixedChildFrame::triggeredRightTurn()
{
    KW_INFO(KWLogCommand, QStringLiteral("右旋转"));
    if (m_document)
        m_document->setRotate(m_document->rotation() + 90);
}

void KWFixedChildFrame::setPanelOpen(bool open)
{
    if (!m_panel)
        return;
    m_panelOpen = open;
    if (m_panel->isHidden() && open)
        m_panel->show();
    m_panel->setPanelVisible(open);
    updateControlProp(QStringLiteral("ribb_btn_nav"), QStringLiteral("checked"), open);
}

void KWFixedChildFrame::triggeredNaviPanel() { setPanelOpen(!m_panelOpen); }

void KWFixedChildFrame::showNaviPanel(bool show)
{
    KW_INFO(KWLogCommand, QStringLiteral("showNaviPanel: %1").arg(show));
    setPanelOpen(show);
    if (m_panel)
        m_panel->setVisible(setting("NavigatorVisible").toBool());
}

void KWFixedChildFrame::triggeredTextFind()
{
    if (!m_findDialog)
        m_findDialog = new KWFindDialog(m_window);
    // A full-screen view would cover a dialog that belongs to the window below it.
    QWidget *below = m_view && m_view->isFullScreenRead() ? static_cast<QWidget *>(m_view) : m_window;
    if (m_findDialog->parentWidget() != below)
        m_findDialog->setParent(below, m_findDialog->windowFlags());
    m_findDialog->show();
    QRect place = m_findDialog->geometry();
    place.moveCenter(below->mapToGlobal(below->rect().center()));
    m_findDialog->move(place.topLeft());
    m_findDialog->activateWindow();
}

// A full-screen view is a window of its own, which the shortcuts of this one do not reach.
bool KWFixedChildFrame::eventFilter(QObject *watched, QEvent *event)
{
    if (watched != m_view || event->type() != QEvent::KeyPress
        || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::Find))
        return IKWFixedChildFrame::eventFilter(watched, event);
    triggeredTextFind();
    return true;
}

void KWFixedChildFrame::switchFullScreenRead(int unused)
{
    if (m_view && m_document)
        m_view->switchFullScreenRead(unused);
}

bool KWFixedChildFrame::LockScreen()
{
    if (!m_view)
        return false;
    m_view->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    return m_view->lockView();
}

bool KWFixedChildFrame::UnLockScreen()
{
    if (!m_view)
        return false;
    m_view->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    m_view->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    return m_view->unlockView();
}

bool KWFixedChildFrame::isLockScreen() { return m_view && m_view->isViewLocked(); }

// The view's own page menu.
void KWFixedChildFrame::onRightContextMenu(int entry)
{
    using Frame = KWFixedChildFrame;
    static const QHash<int, std::function<void(Frame *)>> entries = {
        { 1, &Frame::onScaleUp },
        { 2, &Frame::onScaleDown },
        { 3, [](Frame *frame) { frame->triggeredShowMode(1); } },
        { 4, [](Frame *frame) { frame->triggeredShowMode(0); } },
        { 5, [](Frame *frame) { frame->triggeredShowRate(2); } },
        { 6, [](Frame *frame) { frame->triggeredShowRate(3); } },
        { 7, &Frame::triggeredRightTurn },
        { 8, &Frame::triggeredLeftTurn },
        { 9, [](Frame *frame) { frame->switchFullScreenRead(0); } },
        { 10, [](Frame *frame) { frame->m_view->exitFullScreenRead(); } },
    };
    const auto run = entries.value(entry);
    if (run && m_document)
        run(this);
}

void KWFixedChildFrame::setTool(int mouseMode, int tool)
{
    if (!m_view)
        return;
    m_view->setMouseMode(mouseMode);
    m_currentTool = tool;
    updateToolButtons();
    m_view->selectAnnotsByType(AnnotNone, false);
}

void KWFixedChildFrame::onMoveaction() { setTool(HandTool, 0); }
void KWFixedChildFrame::onSelectaction() { setTool(TextTool, 1); }

void KWFixedChildFrame::on_change_item_index() { m_window->nextTab(); }
void KWFixedChildFrame::on_appmenu_openmenu_blankfile_clicked() { newBlankFile(); }
void KWFixedChildFrame::on_appmenu_openmenu_fromfile_clicked() { createFromFile(); }
void KWFixedChildFrame::on_appmenu_openmenu_local_clicked() { m_window->invoke(QStringLiteral("openFile")); }
void KWFixedChildFrame::on_appmenu_openmenu_network_clicked()
{
    m_window->invoke(QStringLiteral("openCloud"));
}

void KWFixedChildFrame::on_appmenu_saveas_clicked()
{
    if (m_saveRight && setting("SaveEnable").toBool() && setting("SaveAsEnble").toBool())
        saveFileAs(QString());
}

void KWFixedChildFrame::on_appmenu_setting_clicked()
{
    IKWOESManager *manager = m_window->globalManager()->oesManager();
    manager->loadProviders();
    QStringList names;
    for (const stOESInfo *provider : manager->providers())
        names.append(provider->name);
    m_window->invoke(QStringLiteral("showAppSet"), { names });
}

void KWFixedChildFrame::on_appmenu_about_clicked() { m_window->invoke(QStringLiteral("ShowAboutDlg")); }
void KWFixedChildFrame::on_appmenu_thanks_clicked() { m_window->invoke(QStringLiteral("ShowThanksDlg")); }
void KWFixedChildFrame::on_appmenu_helpmenu_manual_clicked() { m_window->invoke(QStringLiteral("Help")); }

void KWFixedChildFrame::on_appmenu_fileAssoc_clicked()
{
    const QString programs = m_window->globalManager()->programPath();
    const bool pdf = m_document && m_document->docType() == 4;
    const bool done = registerFileAssociation(pdf ? QStringLiteral(".pdf") : QStringLiteral(".ofd"),
        pdf ? QStringLiteral("QuorelReader.PDFDoc") : QStringLiteral("QuorelReader.OFDDoc"),
        programs + (pdf ? QStringLiteral("/pdffile.ico") : QStringLiteral("/ofdfile.ico")),
        programs + QStringLiteral("/QuorelReader"));
    showStatusTip(done ? QStringLiteral("文件关联成功") : QStringLiteral("文件关联失败"), this);
}

void KWFixedChildFrame::on_appmenu_close_clicked() { closeTab(); }
void KWFixedChildFrame::on_appmenu_exit_clicked() { window()->close(); }
void KWFixedChildFrame::on_appmenu_historyfile_clicked(const QString &path) { m_window->openFile(path); }

void KWFixedChildFrame::openWebSite()
{
    const QString address = m_window->globalManager()->configManager()->value(
        QStringLiteral("Product"), QStringLiteral("WebSite"));
    if (!address.isEmpty())
        QDesktopServices::openUrl(QUrl(address));
}
