#ifndef DOCUMENT_COPYNAME_H
#define DOCUMENT_COPYNAME_H

#include <QString>

#include "base/KWExport.h"

class IKWDocument;

KW_EXPORT QString maskedCopyName();
// What a copy for others is called, which would bear `name`: that may say what is masked. `paper`: masks for
// paper alone cover, too.
KW_EXPORT QString copyName(IKWDocument *document, const QString &name, bool paper = false);

#endif
