// How the ribbon and the panel look: they follow the document, the view, the tool, what the document permits
// and what the host allows.
#include "ui/window/KWFixedChildFrame.h"

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"

// `mask` holds bits of Controls and limits the work to what has changed. A call for a window that
// is not the current one is dropped and not remembered, so its ribbon stays as it was until a
// later call.
void KWFixedChildFrame::updateRibbons(int mask)
{
    if (!m_document || m_window->currentChildFrame() != this)
        return;
    KW_DEBUG(KWLogCommon, QStringLiteral("updateRibbons %1").arg(mask));
    if (!m_view->document()) // it refreshes everything once the document shows
        return;
    if (mask & Controls::Background)
        updatePageBackground();
    if (m_ribbon && mask & Controls::Tools)
        m_ribbon->showTool(m_currentTool);
    if (mask & (Controls::Rights | Controls::Saving))
        updatePermsBtn();
    if (m_ribbon && mask & Controls::Seals)
        m_ribbon->showHostSwitches();
    // The features get the whole mask and choose for themselves what concerns them.
    for (KWFrameFeature *feature : qAsConst(m_features))
        feature->updateControls(mask);
    // The tests above are met by a single bit, this one only by all of them. A partial refresh
    // thus leaves the bar and the panel as they are.
    if ((mask & Controls::All) == Controls::All)
        updateWindowParts();
}

void KWFixedChildFrame::updatePageBackground()
{
    const QColor colour(setting("PageBG").toString());
    const QString style = QStringLiteral("QMainWindow::separator{background:%1;width:3px;}")
                              .arg(colour.name());
    // An invalid QColor still has a name, "#000000", so without the first test a missing setting
    // would paint the separators black.
    if (colour.isValid() && style != styleSheet()) // every widget in the window is styled anew
        setStyleSheet(style);
}

// setExportEnabled() comes here without passing updateRibbons(), hence the test for a document.
// The panel must exist.
void KWFixedChildFrame::updatePermsBtn()
{
    if (!m_document)
        return;
    m_panel->setCustomTagExportEnabled(hasRight(KWRight::Exports));
    m_panel->setCustomTagImportEnabled(hasRight(KWRight::Edits) && setting("ImportEnable").toBool());
    if (m_ribbon) {
        m_ribbon->showRights();
        for (const char *id : { "ribb_menu_save", "quick_access_save" })
            m_ribbon->set(QLatin1String(id), QStringLiteral("enabled_modified"), m_document->isModified(),
                QStringLiteral("enabled"));
    }
}

void KWFixedChildFrame::updateWindowParts()
{
    if (m_ribbon)
        m_ribbon->showBar(!m_document->docHideToolbar());
    // The panel is shown when the document and the settings want it from the start, or when it has
    // been opened since. With a DefaultNaviIndex of -1 it stays hidden until m_panelOpen is true.
    // NavigatorVisible overrules both.
    const bool atFirst = !m_document->docHideWindowUI() && setting("DefaultNaviIndex") != -1;
    m_panel->setVisible(setting("NavigatorVisible").toBool() && (atFirst || m_panelOpen));
    setPanelOpen(m_panelOpen);
}

// Keeps m_panelOpen, the panel and the checked state of the button together, so change them
// through here. Without a panel the state does not change either.
void KWFixedChildFrame::setPanelOpen(bool open)
{
    if (!m_panel)
        return;
    m_panelOpen = open;
    m_panel->setPanelVisible(open);
    updateControlProp(QStringLiteral("ribb_btn_nav"), QStringLiteral("checked"), open);
}

void KWFixedChildFrame::triggeredNaviPanel()
{
    setPanelOpen(!m_panelOpen);
    // updateWindowParts() may have hidden the whole widget, and then opening the panel inside it
    // would show nothing. Closing does not hide the widget.
    if (m_panel && m_panelOpen)
        m_panel->show();
}

void KWFixedChildFrame::showNaviPanel(bool show)
{
    KW_INFO(KWLogCommand, QStringLiteral("showNaviPanel: %1").arg(show));
    setPanelOpen(show);
    // `show` opens or closes the panel; whether the widget is visible depends on the setting
    // alone, even when `show` is false.
    if (m_panel)
        m_panel->setVisible(setting("NavigatorVisible").toBool());
}

void KWFixedChildFrame::setTool(int mouseMode, int tool)
{
    if (!m_view)
        return;
    m_view->setMouseMode(mouseMode);
    // Remembered so that updateRibbons() can mark the tool again later.
    m_currentTool = tool;
    if (m_ribbon)
        m_ribbon->showTool(tool);
    m_view->layer<KWDocViewModAnnot>()->clearSelection();
}

void KWFixedChildFrame::onMoveaction() { setTool(HandTool, 0); }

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
    // Sets the export state from the rights, so it must come before the host's value, which it
    // would otherwise overwrite.
    updatePermsBtn();
    m_panel->setCustomTagExportEnabled(on);
}

void KWFixedChildFrame::setImportEnabled(bool on)
{
    KW_INFO(KWLogCommand, QStringLiteral("setImportEnabled: %1").arg(on));
    if (m_panel)
        m_panel->setCustomTagImportEnabled(on);
}
