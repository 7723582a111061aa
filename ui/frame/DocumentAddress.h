// "?docIndex=0&docVersion=1" at the end of a path chooses a document and a version of a package; any other
// "?" belongs to the name.
#ifndef UI_FRAME_DOCUMENTADDRESS_H
#define UI_FRAME_DOCUMENTADDRESS_H

#include <QString>

#include "base/KWExport.h"

KW_EXPORT QString withoutDocQuery(const QString &address);
// The same for the user: "(文档:%1)" with docIndex + 1, then "(版本:%1)"; each only when the address has it.
KW_EXPORT QString docSuffixText(const QString &address);

#endif
