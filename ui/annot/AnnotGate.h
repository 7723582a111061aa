// Asked before every change that a user makes on the pages.
#ifndef UI_ANNOT_ANNOTGATE_H
#define UI_ANNOT_ANNOTGATE_H

#include <QPointer>

#include "document/AnnotRecords.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/view/IKWDocViewScene.h"

// False: refused, or the document has gone meanwhile, perhaps with the view. Touch nothing then.
inline bool mayChange(IKWDocViewScene *view, KWRight right = KWRight::Edits, bool isKept = true)
{
    const QPointer<IKWDocViewScene> alive(view);
    const QPointer<IKWDocument> asked(view->document());
    return asked && mayEdit(view->mainWindow(), asked, right, isKept) && alive && asked
        && asked == view->document();
}

inline bool mayAnnotate(IKWDocViewScene *view) { return mayChange(view, KWRight::Annotates); }

// Print areas are never in the document, and masks on the screen serve a copy.
inline bool mayDraw(IKWDocViewScene *view, int annotType)
{
    return annotType == AnnotPrintArea || mayChange(view, KWRight::Annotates, annotType != AnnotDisplayMask);
}

#endif
