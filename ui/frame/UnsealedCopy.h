// A copy in another format keeps the pictures of seals and loses the signatures, perhaps the period in which
// the document may be read.
#ifndef UI_FRAME_UNSEALEDCOPY_H
#define UI_FRAME_UNSEALEDCOPY_H

#include <QDate>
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

// The same before a PDF file gets pages that may not be annotated or printed, or only be read until that day:
// there nobody keeps to that. `forbidden` says it in words, or is empty; `copy` what gets them.
KW_EXPORT bool acceptsFreePages(
    QWidget *parent, const QString &forbidden, const QDate &last, const QString &copy);

#endif
