// How the ribbon's controls look: they follow the document, the view, the tool, what the document permits and
// what the host allows.
#include "ui/window/KWFixedChildFrame.h"

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWFrameRibbon.h"

static const QString enabled = QStringLiteral("enabled"), checked = QStringLiteral("checked");
// Reasons for "enabled"; a control is enabled when none speaks against it.
static const QString byHost = QStringLiteral("enabled_if"), byDocument = QStringLiteral("enabled_perms"),
                     byTools = QStringLiteral("enabled_enableTool");

void KWFixedChildFrame::updateRibbons(int mask)
{
    if (!m_document || m_window->currentChildFrame() != this)
        return;
    KW_DEBUG(KWLogCommon, QStringLiteral("updateRibbons %1").arg(mask));
    if (!m_view->document()) // it refreshes everything once the document shows
        return;
    static const QPair<int, void (KWFixedChildFrame::*)()> updaters[] = {
        { 0x80, &KWFixedChildFrame::updatePageBackground },
        { 0x01, &KWFixedChildFrame::updateToolButtons },
        { 0x04, &KWFixedChildFrame::updateZoom },
        { 0x08, &KWFixedChildFrame::updatePageBtn },
        { 0x10, &KWFixedChildFrame::updatePageLayoutButtons },
        { 0x02, &KWFixedChildFrame::updateSaveButtons },
        { 0x20, &KWFixedChildFrame::updatePermsBtn },
        { 0x40, &KWFixedChildFrame::updateSealButtons },
    };
    for (const auto &updater : updaters) {
        if (mask & updater.first)
            (this->*updater.second)();
    }
    if ((mask & 0xffff) == 0xffff)
        updateWindowParts();
}

void KWFixedChildFrame::updatePageBackground()
{
    const QColor colour(setting("PageBG").toString());
    if (colour.isValid())
        setStyleSheet(QStringLiteral("QMainWindow::separator{background:%1;width:3px;}").arg(colour.name()));
}

void KWFixedChildFrame::updateToolButtons()
{
    static const QHash<QString, int> tools = {
        { "ribb_btn_move", 0 },
        { "ribb_btn_select", 1 },
        { "ribb_btn_annot_line", 2 },
        { "ribb_btn_annot_range", 3 },
        { "ribb_btn_annot_pen", 4 },
        { "ribb_btn_stamp_sign", 5 },
        { "ribb_btn_stamp_tlkey_sign", 5 },
        { "ribb_btn_stamp_ukey_sign", 5 },
        { "ribb_btn_stamp_cross_page_sign", 6 },
        { "ribb_btn_stamp_handwriting_sign", 7 },
        { "ribb_btn_stamp_tlscan_sign", 8 },
        { "ribb_btn_annot_high_light", 9 },
        { "ribb_btn_annot_free_text", 10 },
        { "ribb_btn_annot_under_line", 11 },
        { "ribb_btn_annot_squiggly_line", 12 },
        { "ribb_btn_annot_strikeout_line", 13 },
        { "ribb_btn_annot_circle", 14 },
        { "ribb_btn_annot_note_box", 15 },
        { "ribb_btn_annot_arrow", 16 },
        { "ribb_btn_annot_polygon", 17 },
        { "ribb_btn_annot_polyline", 18 },
        { "ribb_btn_annot_wacom", 19 },
        { "ribb_btn_annot_print_mask", 20 },
        { "ribb_btn_annot_display_mask", 21 },
        { "ribb_btn_annot_cloud", 22 },
        { "ribb_btn_annot_link", 23 },
        { "ribb_btn_stamp_chapter", 24 },
        { "ribb_btn_stamp_preseal", 25 },
        { "ribb_btn_stamp_stamp", 26 },
        { "ribb_btn_stamp_affix", 27 },
        { "ribb_btn_review_annotrevise", 28 },
        { "ribb_btn_review_deleterevise", 29 },
        { "ribb_btn_review_insertrevise", 30 },
        { "ribb_btn_review_replacerevise", 31 },
        { "ribb_btn_review_incspacerevise", 32 },
        { "ribb_btn_review_reducespacerevise", 33 },
        { "ribb_btn_review_moveforwardrevise", 34 },
        { "ribb_btn_review_movebackrevise", 35 },
        { "ribb_btn_review_moverevise", 36 },
        { "ribb_btn_annot_print_area", 42 },
    };
    const bool placesSeal = m_currentTool == 5
        || m_currentTool == 6; // hand or selection come back afterwards
    for (auto tool = tools.begin(); tool != tools.end(); ++tool) {
        if (placesSeal && tool.value() < 2)
            continue;
        updateControlProp(tool.key(), QStringLiteral("checkable"), true);
        updateControlProp(tool.key(), checked, tool.value() == m_currentTool);
    }
    const int mode = m_view->mouseMode();
    updateControlProp(QStringLiteral("ribb_edit_edittxt"), checked, mode == EditObjectTool);
    updateControlProp(QStringLiteral("ribb_btn_insertText"), checked, mode == InsertTextTool);
    updateControlProp(QStringLiteral("ribb_btn_addImage"), checked, mode == InsertPictureTool);
}

void KWFixedChildFrame::updateZoom()
{
    if (m_document && m_ribbon)
        m_ribbon->showZoom(m_document->scale(), m_view->zoomMode());
}

void KWFixedChildFrame::updatePageBtn()
{
    if (!m_document || !m_view->document())
        return;
    const int page = qMax(1, m_view->currentPage());
    m_ribbon->showPage(page, m_document->pageCount(), m_view->hasNextPage());
    m_panel->setCurrentPage(page);
}

void KWFixedChildFrame::updatePageLayoutButtons()
{
    if (!m_document)
        return;
    const int layout = m_view->pageLayout();
    updateControlProp(QStringLiteral("ribb_btn_page_continue"), checked, layout % 2 == 0);
    updateControlProp(QStringLiteral("ribb_btn_page_single"), checked, layout / 2 == 0);
    updateControlProp(QStringLiteral("ribb_btn_page_double"), checked, layout / 2 == 1);
    updateControlProp(QStringLiteral("ribb_btn_page_right"), checked, layout / 2 == 2);
    updateControlProp(
        QStringLiteral("ribb_btn_page_cover"), byDocument, m_document->coverImage(nullptr), enabled);
    updateControlProp(QStringLiteral("ribb_btn_page_cover"), checked, m_view->isCoverMode());
}

void KWFixedChildFrame::updateSaveButtons()
{
    KWRibbonBar *bar = ribbonBar();
    if (!m_document || !bar)
        return;
    const bool saves = setting("SaveEnable").toBool() && m_saveRight;
    const bool changed = saves && m_document->isModified();
    const bool copies = saves && setting("SaveAsEnble").toBool() && permission("PermsExport");
    updateToolEnabled(QStringLiteral("ribb_menu_save"), changed, bar->applicationMenu());
    updateToolEnabled(QStringLiteral("quick_access_save"), changed, bar->quickAccessBar());
    updateToolEnabled(QStringLiteral("ribb_menu_saveAs"), copies, bar->applicationMenu());
    updateToolEnabled(QStringLiteral("quick_access_saveas"), copies, bar->quickAccessBar());
}

void KWFixedChildFrame::updatePermsBtn()
{
    if (!m_document)
        return;
    const bool edits = permission("PermsEdit"), annotates = edits && permission("PermsAnnot");
    const bool signs = edits && permission("PermsSignature"), marks = edits && permission("PermsWatermark");
    const bool exports = permission("PermsExport") && setting("ExportEnable").toBool();
    const bool protects = !m_document->isCloudFile()
        && m_document->getDocProperty(QStringLiteral("PermsEdit"), -1, false).toBool();
    m_panel->setCustomTagExportEnabled(exports);
    m_panel->setCustomTagImportEnabled(edits && setting("ImportEnable").toBool());

    const QPair<bool, QStringList> groups[] = {
        { marks, { "ribb_btn_page_watermark", "ribb_btn_page_watermark_mng", "ribb_btn_handle_antifake" } },
        { annotates,
            { "ribb_btn_annot_line", "ribb_btn_annot_range", "ribb_btn_annot_pen", "ribb_btn_annot_circle",
                "ribb_btn_annot_arrow", "ribb_btn_annot_polygon", "ribb_btn_annot_polyline",
                "ribb_btn_annot_high_light", "ribb_btn_annot_free_text", "ribb_btn_annot_note_box",
                "ribb_btn_annot_under_line", "ribb_btn_annot_squiggly_line", "ribb_btn_annot_strikeout_line",
                "ribb_btn_annot_wacom", "ribb_btn_annot_cloud", "ribb_btn_annot_link",
                "ribb_btn_annot_print_mask", "ribb_btn_annot_display_mask", "ribb_btn_review_annotrevise",
                "ribb_btn_review_deleterevise", "ribb_btn_review_insertrevise",
                "ribb_btn_review_replacerevise", "ribb_btn_review_moverevise",
                "ribb_btn_review_incspacerevise", "ribb_btn_review_reducespacerevise",
                "ribb_btn_review_moveforwardrevise", "ribb_btn_review_movebackrevise",
                "ribb_btn_review_clearrevise" } },
        { edits,
            { "ribb_btn_movepage", "ribb_btn_copypage", "ribb_btn_exchange", "ribb_btn_page_insertempty",
                "ribb_btn_page_replacepage", "ribb_btn_page_insertfile", "ribb_btn_page_clippage",
                "ribb_btn_page_appendfile", "ribb_btn_page_deletepage", "ribb_btn_page_turnright_page",
                "ribb_btn_page_turnleft_page", "ribb_edit_edittxt", "ribb_btn_insertText",
                "ribb_btn_addImage" } },
        { signs,
            { "ribb_btn_stamp_sign", "ribb_btn_stamp_cross_page_sign", "ribb_btn_stamp_ukey_sign",
                "ribb_btn_stamp_handwriting_sign", "ribb_btn_stamp_tlscan_sign", "ribb_btn_stamp_tlkey_sign",
                "ribb_btn_stamp_chapter", "ribb_btn_stamp_preseal", "ribb_btn_stamp_stamp",
                "ribb_btn_stamp_affix" } },
        { protects, { "ribb_btn_stamp_encrypt", "ribb_menu_encrypt" } },
        { exports,
            { "ribb_btn_modify_OFD2PDF", "ribb_btn_modify_OFD2PNG", "ribb_btn_modify_PDF2OFD",
                "ribb_btn_modify_PDF2PNG", "ribb_btn_page_extractpage", "ribb_btn_modify_docmerge",
                "ribb_btn_modify_docsplit", "ribb_menu_export", "ribb_menu_exportImg" } },
    };
    for (const auto &group : groups) {
        for (const QString &id : group.second)
            updateControlProp(id, byDocument, group.first, enabled);
    }
    updateSaveButtons();
}

void KWFixedChildFrame::updateSealButtons()
{
    static const QPair<const char *, const char *> rows[] = {
        { "ribb_btn_stamp_sign", "SealSignEnable" },
        { "ribb_btn_stamp_ukey_sign", "SealSignEnable" },
        { "ribb_btn_stamp_handwriting_sign", "HandWriteSignEnable" },
        { "ribb_btn_stamp_cross_page_sign", "CrossSignEnable" },
        { "ribb_btn_stamp_tlscan_sign", "TlScanSignEnable" },
        { "ribb_btn_stamp_tlkey_sign", "TlKeySignEnable" },
        { "ribb_btn_stamp_batch_verify", "VerifySignEnable" },
        { "ribb_btn_stamp_chapter", "VerifySignEnable" },
        { "ribb_btn_stamp_preseal", "VerifySignEnable" },
        { "ribb_btn_stamp_stamp", "VerifySignEnable" },
        { "ribb_btn_stamp_affix", "VerifySignEnable" },
    };
    for (const auto &row : rows)
        updateControlProp(QLatin1String(row.first), byHost, setting(row.second), enabled);
}

void KWFixedChildFrame::updateWindowParts()
{
    if (KWRibbonBar *bar = ribbonBar()) {
        bar->setVisible(setting("ToolbarVisible").toBool() && !m_document->docHideToolbar());
        setMenuBarVisible(setting("MenuBarVisible").toBool());
        static const QPair<const char *, const char *> rows[] = {
            { "ribb_menu_open", "OpenEnable" },
            { "quick_access_open", "OpenEnable" },
            { "ribb_menu_print", "PrintEnable" },
            { "quick_access_print", "PrintEnable" },
            { "ribb_btn_print", "PrintEnable" },
            { "ribb_menu_exit", "ExitEnable" },
            { "ribb_menu_close", "CloseEnable" },
        };
        for (const auto &row : rows)
            updateControlProp(QLatin1String(row.first), byHost, setting(row.second), enabled);
    }
    const bool offersPanel = setting("NavigatorVisible").toBool();
    const bool atFirst = !m_document->docHideWindowUI() && setting("DefaultNaviIndex") != -1;
    m_panel->setVisible(offersPanel && (atFirst || m_panelOpen));
    m_panel->setPanelVisible(m_panelOpen);
    updateControlProp(QStringLiteral("ribb_btn_nav"), checked, m_panelOpen);
    updateControlProp(QStringLiteral("ribb_btn_nav"), byHost, offersPanel, enabled);
    const QVariantMap tools = setting("ToolEnabled").toMap();
    for (auto tool = tools.begin(); tool != tools.end(); ++tool)
        updateControlProp(tool.key(), byTools, tool.value().toInt() == 1, enabled);
}

void KWFixedChildFrame::setMenuBarVisible(bool visible)
{
    if (ribbonBar())
        ribbonBar()->setTabAreaVisible(visible);
}

void KWFixedChildFrame::setExportEnabled(bool on)
{
    KW_INFO(KWLogCommand, QStringLiteral("setExportEnabled: %1").arg(on));
    if (!m_panel)
        return;
    updatePermsBtn();
    m_panel->setCustomTagExportEnabled(on);
}

void KWFixedChildFrame::setImportEnabled(bool on)
{
    KW_INFO(KWLogCommand, QStringLiteral("setImportEnabled: %1").arg(on));
    if (m_panel)
        m_panel->setCustomTagImportEnabled(on);
}
