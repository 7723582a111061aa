// What the controls of the ribbon do.
#include "ui/window/KWFixedChildFrame.h"

#include <QApplication>
#include <QKeyEvent>

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/FixedFrameUILoad.h"
#include "ui/window/IKWAbstractFrame.h"
#include "ui/window/IKWFramesManager.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWFrameRibbon.h"

using Frame = KWFixedChildFrame;

const KWRibbonActions &KWFixedChildFrame::ribbonActions()
{
    const auto zoomBox = [](const char *id) {
        return [id](Frame *frame) { frame->onScaleChange(QLatin1String(id)); };
    };
    const auto rate = [](int kind) { return [kind](Frame *frame) { frame->triggeredShowRate(kind); }; };
    const auto layout = [](int pair) { return [pair](Frame *frame) { frame->setLayoutPair(pair); }; };

    static const KWRibbonActions actions = {
        { "ribb_btn_move", { &Frame::onMoveaction } },
        { "ribb_btn_select", { &Frame::onSelectaction } },
        { "ribb_btn_nav", { &Frame::triggeredNaviPanel } },

        { "ribb_btn_zoom", { zoomBox("ribb_btn_zoom"), "editingFinished()|currentIndexChanged(int)" } },
        { "ribb_btn_page_zoom",
            { zoomBox("ribb_btn_page_zoom"), "editingFinished()|currentIndexChanged(int)" } },
        { "ribb_btn_zoomout", { &Frame::onScaleDown } },
        { "ribb_btn_zoomin", { &Frame::onScaleUp } },
        { "ribb_btn_page_zoomout", { &Frame::onScaleDown } },
        { "ribb_btn_page_zoomin", { &Frame::onScaleUp } },
        { "ribb_btn_actual", { rate(2) } },
        { "ribb_btn_width", { rate(3) } },
        { "ribb_btn_height", { rate(4) } },
        { "ribb_btn_wh", { rate(5) } },
        { "ribb_btn_page_actual", { rate(2) } },
        { "ribb_btn_page_width", { rate(3) } },
        { "ribb_btn_page_height", { rate(4) } },
        { "ribb_btn_page_wh", { rate(5) } },

        { "ribb_btn_first", { &Frame::triggeredHeadPage } },
        { "ribb_btn_pre", { &Frame::triggeredFrontPage } },
        { "ribb_btn_next", { &Frame::triggeredNextPage } },
        { "ribb_btn_last", { &Frame::triggeredTailPage } },
        { "ribb_btn_goto", { &Frame::onGotoAction, "editingFinished()" } },
        { "ribb_btn_page_single", { layout(0) } },
        { "ribb_btn_page_double", { layout(2) } },
        { "ribb_btn_page_right", { layout(4) } },
        { "ribb_btn_page_continue", { [](Frame *frame) {
             if (frame->m_view)
                 frame->triggeredShowMode(frame->m_view->pageLayout() ^ 1);
         } } },
        { "ribb_btn_page_fm", { [](Frame *frame) { frame->triggeredShowMode(4); } } },
        { "ribb_btn_page_cover", { [](Frame *frame) {
             if (frame->m_view)
                 frame->m_view->setCoverMode(!frame->m_view->isCoverMode());
             frame->updatePageLayoutButtons();
         } } },
        { "ribb_btn_page_turnleft", { &Frame::triggeredLeftTurn } },
        { "ribb_btn_page_turnright", { &Frame::triggeredRightTurn } },

        { "ribb_btn_textfind", { &Frame::triggeredTextFind } },
        { "ribb_btn_fullscreen",
            { [](Frame *frame) { frame->switchFullScreenRead(frame->setting("FullScreen").toInt()); } } },

        { "ribb_btn_page_watermark_mng", { &Frame::triggeredWatermarkMngDialog } },

        { "quick_access_open", { &Frame::on_appmenu_openmenu_local_clicked } },
        { "quick_access_save", { &Frame::on_appmenu_save_clicked } },
        { "quick_access_saveas", { &Frame::on_appmenu_saveas_clicked } },
        { "ribb_menu_open", { &Frame::on_appmenu_openmenu_local_clicked } },
        { "ribb_menu_popup_open_local", { &Frame::on_appmenu_openmenu_local_clicked } },
        { "ribb_menu_popup_open_network", { &Frame::on_appmenu_openmenu_network_clicked } },
        { "ribb_menu_popup_new_blankfile", { &Frame::on_appmenu_openmenu_blankfile_clicked } },
        { "ribb_menu_popup_new_fromfile", { &Frame::on_appmenu_openmenu_fromfile_clicked } },
        { "ribb_menu_close", { &Frame::on_appmenu_close_clicked } },
        { "ribb_menu_save", { &Frame::on_appmenu_save_clicked } },
        { "ribb_menu_saveAs", { &Frame::on_appmenu_saveas_clicked } },
        { "ribb_menu_setting", { &Frame::on_appmenu_setting_clicked } },
        { "ribb_menu_help_about", { &Frame::on_appmenu_about_clicked } },
        { "ribb_menu_popup_help_manual", { &Frame::on_appmenu_helpmenu_manual_clicked } },
        { "ribb_menu_popup_help_website", { &Frame::openWebSite } },
        { "ribb_menu_popup_help_thanks", { &Frame::on_appmenu_thanks_clicked } },
        { "ribb_menu_popup_help_fileAssico", { &Frame::on_appmenu_fileAssoc_clicked } },
        { "ribb_menu_exit", { &Frame::on_appmenu_exit_clicked } },
    };
    return actions;
}

const KWRibbonAction *KWFixedChildFrame::ribbonAction(const QString &id)
{
    const auto found = ribbonActions().constFind(id);
    return found == ribbonActions().constEnd() ? nullptr : &*found;
}

void KWFixedChildFrame::onRibbonControlEvent(
    QObject *control, const QString &signal, const QList<void *> &args)
{
    const QString id = control ? control->objectName() : QString();
    if (signal == QLatin1String("clicked()"))
        KW_INFO(KWLogCommand, QStringLiteral("onRibbonControlEvent: %1").arg(id));
    if (id == QLatin1String("ribb_menu_recentFile")) {
        if (!args.isEmpty())
            on_appmenu_historyfile_clicked(*static_cast<QString *>(args.first()));
        return;
    }
    const KWRibbonAction *action = ribbonAction(id);
    if (!action || !QString::fromLatin1(action->signal).split(QLatin1Char('|')).contains(signal))
        return;
    // Keys belong to the page again once a box has its value, else the next "page down" changes the zoom.
    // What stands in another box is taken before a button acts.
    const bool button = signal == QLatin1String("clicked()");
    if (button)
        leaveRibbon(ribbonBar());
    action->run(this);
    if (!button)
        leaveRibbon(qobject_cast<QWidget *>(control));
}

void KWFixedChildFrame::leaveRibbon(const QWidget *part)
{
    const QWidget *focus = QApplication::focusWidget();
    if (m_view && part && focus && part->isAncestorOf(focus))
        m_view->setFocus();
}

void KWFixedChildFrame::keyPressEvent(QKeyEvent *event)
{
    const bool inRibbon = ribbonBar() && ribbonBar()->isAncestorOf(QApplication::focusWidget());
    if (event->key() != Qt::Key_Escape || !inRibbon) {
        IKWFixedChildFrame::keyPressEvent(event);
        return;
    }
    updatePageBtn(); // what was typed and not entered goes
    updateZoom();
    leaveRibbon(ribbonBar());
}

// The same things by short names, for hosts.
void KWFixedChildFrame::ribbonControlAction(const QString &name)
{
    static const QHash<QString, QString> ids = {
        { "print", "quick_access_print" },
        { "fullscreen", "ribb_btn_fullscreen" },
        { "textfind", "ribb_btn_textfind" },
        { "extractpage", "ribb_btn_page_extractpage" },
        { "clippage", "ribb_btn_page_clippage" },
        { "docmerge", "ribb_btn_modify_docmerge" },
        { "docsplit", "ribb_btn_modify_docsplit" },
        { "compareofd", "ribb_btn_modify_compareofd" },
        { "antifake", "ribb_btn_handle_antifake" },
        { "watermark", "ribb_btn_page_watermark" },
        { "clearwatermark", "ribb_btn_page_watermark" },
    };
    const KWRibbonAction *action = ribbonAction(ids.value(name));
    if (action)
        action->run(this);
}

KWRibbonBar *KWFixedChildFrame::ribbonBar() { return m_ribbon ? m_ribbon->bar() : nullptr; }

KWRibbonGeneratorUI *KWFixedChildFrame::createRibbonGenerator()
{
    return new FixedFrameUILoad(m_window, this);
}

KWRibbonBar *KWFixedChildFrame::loadRibbonBar()
{
    KW_INFO(KWLogCommon, QStringLiteral("loadRibbonBar"));
    if (m_ribbon)
        delete m_ribbon->generator(); // and all of the old ribbon
    KWRibbonGeneratorUI *generator = createRibbonGenerator();
    m_ribbon = new KWFrameRibbon(
        generator, m_window, [](const QString &id) { return ribbonActions().contains(id); });
    connect(generator, &KWRibbonGeneratorUI::createControl, this, &KWFixedChildFrame::onCreateControl);
    connect(generator, &KWRibbonGeneratorUI::controlSignal, this, &KWFixedChildFrame::onRibbonControlEvent);
    KWRibbonBar *bar = m_ribbon->load(
        m_document && m_document->docType() == 4 ? QStringLiteral("pdf") : QStringLiteral("ofd"));
    if (bar)
        addToolBar(bar);
    return bar;
}

void KWFixedChildFrame::onCreateControl(const QString &name, const QString &kind)
{
    if (kind != QLatin1String("WKRibbonControlButton"))
        return;
    for (const stFrameInfo &info : m_window->framesManager()->frames(m_window))
        info.frame->createRibbonControl(name, ribbonBar(), this);
}

void KWFixedChildFrame::updateControlProp(
    const QString &id, const QString &key, const QVariant &value, const QString &property)
{
    if (m_ribbon)
        m_ribbon->set(id, key, value, property);
}

QVariant KWFixedChildFrame::controlProperty(const QString &id, const QString &property)
{
    return m_ribbon ? m_ribbon->value(id, property) : QVariant();
}

void KWFixedChildFrame::updateToolEnabled(const QString &id, bool enabled, QObject *root)
{
    if (m_ribbon)
        m_ribbon->setEnabled(id, enabled, root);
}

void KWFixedChildFrame::selectRibbinPage(const QString &name)
{
    static const QHash<QString, QString> tabs = {
        { "tab_start", "ribb_tab_start" },
        { "tab_page", "ribbon_tab_page" },
        { "tab_annot", "ribbon_tab_annot" },
        { "tab_stamp", "ribb_tab_stamp" },
        { "tab_review", "ribbon_tab_review" },
        { "tab_handle", "ribb_tab_handle" },
        { "tab_edit", "ribb_tab_edit" },
    };
    if (ribbonBar())
        ribbonBar()->setCurrentTab(tabs.value(name));
}
