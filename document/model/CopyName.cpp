/*
 * Gives a copy the fixed masked name if the document has masks, on paper or on display as asked;
 * without document or annotation manager the given name stays.
 */
#include "document/CopyName.h"

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"

QString maskedCopyName() { return QStringLiteral("带遮罩的副本"); }

QString copyName(IKWDocument *document, const QString &name, bool paper)
{
    IKWDocAnnotManager *const annots = document ? document->annotManager() : nullptr;
    const bool isMasked = annots && (paper ? annots->hasMasks() : annots->hasDisplayMasks());
    return isMasked ? maskedCopyName() : name;
}
