/*
 * Sets up the window of a PDF document with two features: PdfFeature, defined here, and
 * DisplayMaskFeature. PdfFeature offers the command GotoBookMark, which looks for an outline entry
 * by its title and performs that entry's actions in the view. It also adds a view layer that lets
 * the arrow keys turn a seal before it is placed.
 */
#include "reader/frames/pdf/PdfChildFrame.h"

#include "document/IKWDocActionManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocument.h"
#include "reader/frames/pdf/DisplayMaskFeature.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/ViewLayer.h"
#include "ui/window/NaviViews.h"

static IKWDocOutline *findEntry(IKWDocOutline *above, const QString &title)
{
    for (int i = 0; above && i < above->childCount(); ++i) {
        IKWDocOutline *entry = above->child(i);
        // The search goes depth first. An entry with another title is replaced by what is found
        // below it, so null here means going on with the next sibling. If A holds a B and another
        // B follows A, the one inside A is found.
        if (entry && entry->title() != title)
            entry = findEntry(entry, title);
        if (entry)
            return entry;
    }
    return nullptr;
}

// What other programs call the bookmarks of a PDF document is its outline.
static int goToBookmark(IKWFixedChildFrame *frame, const QString &name)
{
    IKWDocOutlineManager *outline = frame->getDoc() ? frame->getDoc()->outlineManager() : nullptr;
    IKWDocOutline *entry = outline ? findEntry(outline->root(), name) : nullptr;
    if (!entry)
        return 0;
    // An entry may lead to several actions, performed in the order given. The answer is 1 once the
    // entry is found, even if it has no action.
    for (const stActionInfo &action : frame->getDoc()->actionManager()->getOulineAction(entry))
        frame->getView()->performAction(action);
    return 1;
}

namespace {

class SealTurning : public ViewLayer { // the arrow keys turn the seal that is about to be placed
public:
    using ViewLayer::ViewLayer;

    QVector<int> mouseModes() const override { return { SealTool }; }
    bool keyPress(QKeyEvent *event) override
    {
        if ((event->key() != Qt::Key_Left && event->key() != Qt::Key_Right)
            || event->modifiers() & (Qt::ControlModifier | Qt::ShiftModifier)) // these move it
            return false;
        seal()->rotate(event->key() == Qt::Key_Left ? -90 : 90);
        view()->setMouseMode(SealTool); // shows it turned
        return true;
    }
    void leave() override { seal()->setUpright(); } // the next one

private:
    // Looked up at each use instead of being kept, so the view must have its signature layer
    // whenever the seal tool is in use.
    KWDocViewSignature *seal() const { return view()->layer<KWDocViewSignature>(); }
};

class PdfFeature : public KWFrameFeature { // what is different in PDF documents
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override
    {
        return { { "GotoBookMark", command(KWRight::None, frame(), &goToBookmark) } };
    }

    void partsMade() override
    {
        view()->addLayer(new SealTurning(view()));
        view()->setZoomTitle("页面缩放");
    }
    void updateControls(int parts) override
    {
        // Ties the export menu to the right to edit, under a property name of its own; updates
        // that do not concern rights are ignored.
        if (parts & Controls::Rights)
            frame()->updateControlProp(QStringLiteral("ribb_menu_export"), QStringLiteral("enabled_edits"),
                frame()->hasRight(KWRight::Edits), QStringLiteral("enabled"));
    }
};

} // namespace

PdfChildFrame::PdfChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWFixedChildFrame(window, creationFlag)
{
    addFeature(new PdfFeature(this));
    addFeature(new DisplayMaskFeature(this));
}

KWNaviPanel *PdfChildFrame::createNaviPanel(IKWDocViewScene *view)
{
    // What PDF documents have of the views.
    return newNaviPanel(view, this, { 0, 1, 4, 6, 9 });
}
