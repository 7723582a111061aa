// The ribbon of the window, and what its controls do beside those of the features.
#include "ui/window/KWFixedChildFrame.h"

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWFramesManager.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/FixedFrameUILoad.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"

// Both ways to save and both ways to save a copy share one control, so the right they need is
// stated once for the button and the menu entry. The keys go to the menu entries alone, and each
// shortcut therefore stands in the table only once.
KWControlTable KWFixedChildFrame::ownControls()
{
    const KWControl saves = control([this] { save(); }).needs(KWRight::Saves);
    // The empty name makes saveFileAs() ask the user for the target; a name given here would go
    // past the dialog.
    const KWControl copies = control([this] { saveFileAs(QString()); }).needs(KWRight::SavesCopies);
    return {
        { "quick_access_save", saves },
        { "ribb_menu_save", saves.byKeys("Ctrl+S") },
        { "quick_access_saveas", copies },
        { "ribb_menu_saveAs", copies.byKeys("Ctrl+Shift+S") },
        { "ribb_btn_nav",
            control(this, &KWFixedChildFrame::triggeredNaviPanel).switchedBy("NavigatorVisible") },
    };
}

// The same things by short names, for hosts. Nothing when it was done; false when it was not: the document or
// the host forbids it, the user cancelled it, or nothing stands behind it.
QVariant KWFixedChildFrame::ribbonControlAction(const QString &name)
{
    // The prefixes follow no rule, so an id cannot be built from the short name and a new one
    // needs its own entry. "print" leads to a click on "quick_access_print".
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
        { "clearwatermark", "ribb_btn_page_watermark_mng" },
    };
    // A click that succeeds gives an invalid QVariant, and a failed one or a window without a
    // ribbon gives QVariant(false). A name missing from the table reaches click() as an empty id.
    return m_ribbon && m_ribbon->click(ids.value(name)) ? QVariant() : QVariant(false);
}

KWFrameRibbon *KWFixedChildFrame::ribbon() { return m_ribbon; }
KWRibbonBar *KWFixedChildFrame::ribbonBar() { return m_ribbon ? m_ribbon->bar() : nullptr; }

KWRibbonGeneratorUI *KWFixedChildFrame::createRibbonGenerator()
{
    return new FixedFrameUILoad(m_window, this);
}

// May run again for a window that already has a ribbon. The order matters: the old generator goes
// first, then the new ribbon learns the view, and only then is it loaded.
KWRibbonBar *KWFixedChildFrame::loadRibbonBar()
{
    KW_INFO(KWLogCommon, QStringLiteral("loadRibbonBar"));
    // The ribbon is a child of its generator, so m_ribbon must not be used from here until the new
    // one is assigned.
    if (m_ribbon)
        delete m_ribbon->generator(); // and all of the old ribbon
    KWRibbonGeneratorUI *generator = createRibbonGenerator();
    collectRows();
    m_ribbon = new KWFrameRibbon(
        generator, m_window, this, m_controls, [this](KWRight right) { return hasRight(right); });
    if (m_view)
        m_ribbon->setView(m_view);
    // Has to be connected before load(), because the controls are announced while the ribbon is
    // being built.
    connect(generator, &KWRibbonGeneratorUI::createControl, this, &KWFixedChildFrame::onCreateControl);
    KWRibbonBar *bar = m_ribbon->load(suffix());
    if (bar)
        addToolBar(bar);
    if (m_view) // a host wants another one: it shows what the old one did
        updateRibbons(Controls::All);
    return bar;
}

void KWFixedChildFrame::onCreateControl(const QString &name, const QString &kind)
{
    // The kind is compared letter by letter, and it begins with WK, not KW. Controls of other
    // kinds are not passed on to the frames.
    if (kind != QLatin1String("WKRibbonControlButton"))
        return;
    for (const stFrameInfo &info : m_window->framesManager()->frames(m_window))
        info.frame->createRibbonControl(name, ribbonBar(), this);
}

// With a `property`, `key` names one condition for it, as "enabled_modified" does for "enabled";
// without one, `key` is the property itself. Before a ribbon is loaded the value is dropped, not
// kept for later.
void KWFixedChildFrame::updateControlProp(
    const QString &id, const QString &key, const QVariant &value, const QString &property)
{
    if (m_ribbon)
        m_ribbon->set(id, key, value, property);
}

void KWFixedChildFrame::updateToolEnabled(const QString &id, bool enabled, QObject *root)
{
    if (m_ribbon)
        m_ribbon->setEnabled(id, enabled, root);
}

void KWFixedChildFrame::selectRibbinPage(const QString &name)
{
    // Some ids begin with "ribb_" and others with "ribbon_", so they have to be listed:
    // "tab_start" is "ribb_tab_start", but "tab_page" is "ribbon_tab_page".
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
