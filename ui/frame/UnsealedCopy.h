// A copy in another format keeps the pictures of seals and loses the signatures.
#ifndef UI_FRAME_UNSEALEDCOPY_H
#define UI_FRAME_UNSEALEDCOPY_H

#include "base/KWExport.h"

class IKWDocument;
class QString;
class QWidget;

// Whether the ending of the name asks for another kind of document.
KW_EXPORT bool changesFormat(IKWDocument *document, const QString &path);
// Before a user has the document written to that file, or some of its pages. False: he would rather not.
KW_EXPORT bool acceptsUnsealedCopy(
    QWidget *parent, IKWDocument *document, const QString &path, bool partly = false);

#endif
