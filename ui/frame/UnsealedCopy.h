// A copy in another format keeps the pictures of seals and loses the signatures, perhaps the period in which
// the document may be read.
#ifndef UI_FRAME_UNSEALEDCOPY_H
#define UI_FRAME_UNSEALEDCOPY_H

#include <QString>

#include "base/KWExport.h"

class IKWDocument;
class QWidget;

// Whether the ending of the name asks for another kind of document.
KW_EXPORT bool changesFormat(IKWDocument *document, const QString &path);
// Before a user has the document written to that file. False: he would rather not.
// without: what the copy is called that loses the signatures in the same format, too.
KW_EXPORT bool acceptsUnsealedCopy(
    QWidget *parent, IKWDocument *document, const QString &path, const QString &without = QString());

#endif
