/*
 * Adds to the page view a slot that clears the print areas through the annotation manager and then
 * reloads pages; without a document or a manager it does nothing.
 */
#include "reader/frames/ofd/KWFixedDocViewScene.h"

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"

KWFixedDocViewScene::KWFixedDocViewScene(IKWMainWindow *window, IKWFixedChildFrame *, QWidget *parent)
    : KWDocViewScene(window, parent)
{
}

void KWFixedDocViewScene::clearPrintArea()
{
    IKWDocAnnotManager *annots = document() ? document()->annotManager() : nullptr;
    if (!annots)
        return;
    annots->clearPrintAreas();
    reloadPages(-1);
}
