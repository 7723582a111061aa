// Asked before every change that a user makes to annotations.
#ifndef UI_ANNOT_ANNOTGATE_H
#define UI_ANNOT_ANNOTGATE_H

#include <QPointer>

#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/window/EditGate.h"

// False: refused, or the document has gone meanwhile, perhaps with the view. Touch nothing then.
inline bool mayAnnotate(IKWDocViewScene *view)
{
    const QPointer<IKWDocViewScene> alive(view);
    const QPointer<IKWDocument> asked(view->document());
    return asked && mayEdit(view->mainWindow(), asked, "PermsAnnot") && alive && asked
        && asked == view->document();
}

#endif
