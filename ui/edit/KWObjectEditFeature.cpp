/*
 * Connects the edit scene with the frame around it. The two tool buttons set the mouse mode, and
 * the scene, added to the view as a layer, reports when an editor opens or closes; the ribbon tab
 * of that editor comes and goes with it. Saving and changes by others reach the scene through
 * signals, so an open edit ends in time.
 */
#include "ui/edit/KWObjectEditFeature.h"

#include "base/IKWGlobalManager.h"
#include "document/IKWDocument.h"
#include "ui/edit/KWFixedDocEditScene.h"
#include "ui/edit/ObjectEditor.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWFrameRibbon.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/view/KWDocViewScene.h"

KWControlTable KWObjectEditFeature::controls()
{
    // setTool() and isTool() must get the same number; 37 is used again when the text tool is
    // left.
    const auto tool = [this](int mouseMode, int number) {
        return control([=] { frame()->setTool(mouseMode, number); }).needs(KWRight::Edits).isTool(number);
    };
    return {
        { "ribb_edit_edittxt", tool(EditObjectTool, 37) },
        { "ribb_btn_insertText", tool(InsertTextTool, 38) },
    };
}

void KWObjectEditFeature::partsMade()
{
    m_scene = new KWFixedDocEditScene(view());
    view()->addLayer(m_scene);
    connect(m_scene, &KWFixedDocEditScene::editBegun, this, &KWObjectEditFeature::showTab);
    connect(m_scene, &KWFixedDocEditScene::editEnded, this, &KWObjectEditFeature::hideTab);
    connect(
        m_scene, &KWFixedDocEditScene::textToolLeft, this, [this] { frame()->setTool(EditObjectTool, 37); });
    // Whoever saves, the file has what was typed.
    for (auto before : { &IKWDocument::documentSaveBefore, &IKWDocument::documentSaveAsBefore })
        connect(document(), before, m_scene, [this] { m_scene->finish(); });
    connect(EditGate::instance(), &EditGate::changeComes, m_scene, &KWFixedDocEditScene::changeComes);
}

// The name must match the tab in the ribbon file: a ribbonName() of abc gives ribb_tab_abctab,
// read from ribbon_abc.xml.
static QString tabOf(const ObjectEditor *editor)
{
    return QStringLiteral("ribb_tab_%1tab").arg(editor->ribbonName());
}

void KWObjectEditFeature::showTab(ObjectEditor *editor)
{
    KWRibbonBar *bar = frame()->ribbonBar();
    if (!bar)
        return;
    m_tabBefore = bar->currentTab();
    frame()->ribbon()->generator()->appendTab(
        window()->globalManager()->qrcPath(QStringLiteral("ribbon/ribbon_%1.xml").arg(editor->ribbonName())));
    bar->setCurrentTab(tabOf(editor));
    // Only now do the controls of the new tab exist to be updated.
    frame()->updateRibbons(Controls::Tools | Controls::Rights | Controls::Seals);
}

void KWObjectEditFeature::hideTab(ObjectEditor *editor)
{
    KWRibbonBar *bar = frame()->ribbonBar();
    if (!bar)
        return;
    // Asked before the tab is removed; a user who has turned to another tab stays there.
    const bool seen = bar->currentTab() == tabOf(editor);
    bar->removeTab(tabOf(editor));
    if (seen)
        bar->setCurrentTab(m_tabBefore);
}
