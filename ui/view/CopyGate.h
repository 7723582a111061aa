// The one gate before what a user copies or drags out of a window that shows a document.
#ifndef UI_VIEW_COPYGATE_H
#define UI_VIEW_COPYGATE_H

#include "base/KWExport.h"

class QString;

// From the first view on: fields, lists and labels copy by themselves and ask no document, so what came from
// one that may not be exported is taken back before another program can have it. Dialogs tell of the program,
// of files and of people; one that shows what stands in the document has the property "copiesFreely" set to
// false. Within the window and such dialogs it is true for what the document has no say in: a field that
// began empty holds the user's own text.
void watchCopies();

// Copies what the document has no say in, such as the name of its file.
KW_EXPORT void copyFreely(const QString &text);

#endif
