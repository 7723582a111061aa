// The tools on the pages of every OFD and PDF document, in the order of painting. The view itself knows none
// of them.
#include "ui/window/SharedLayers.h"

#include <QPointer>

#include "ui/annot/KWDocViewAnnot.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/KWDocViewRevise.h"
#include "ui/edit/KWDocViewObject.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/signing/OpenProtection.h"
#include "ui/signing/SealMarks.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/KWDocViewText.h"

void addSharedLayers(KWDocViewScene *view)
{
    // The first three layers are kept in variables because the connections below link them to each
    // other.
    auto *annots = new KWDocViewModAnnot(view);
    auto *drawing = new KWDocViewAnnot(view);
    auto *revisions = new KWDocViewRevise(view);
    view->addLayer(annots);
    view->addLayer(drawing);
    view->addLayer(revisions);
    view->addLayer(new KWDocViewObject(view));
    view->addLayer(new SealMarks(view));
    view->addLayer(new KWDocViewSignature(view));

    // The text layer is not added here, so the view must already hold one; with a null sender Qt
    // only warns and makes no connection.
    QObject::connect(
        view->layer<KWDocViewText>(), &KWDocViewText::marked, drawing, &KWDocViewAnnot::markText);
    QObject::connect(annots, &KWDocViewModAnnot::textWanted, drawing, &KWDocViewAnnot::editText);
    QObject::connect(annots, &KWDocViewModAnnot::selected, revisions, &KWDocViewRevise::selectByHandle);
    QObject::connect(view, &IKWDocViewScene::lockClicked, view, [alive = QPointer<KWDocViewScene>(view)] {
        // The view may be destroyed while openProtection runs, which turns the QPointer null, so
        // it is tested again before the reload. A false result leaves the pages as they are.
        if (openProtection(alive, alive->document()) && alive)
            alive->reloadPages(-1);
    });
}
