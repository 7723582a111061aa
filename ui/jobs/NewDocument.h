// Documents that have no file yet.
#ifndef UI_JOBS_NEWDOCUMENT_H
#define UI_JOBS_NEWDOCUMENT_H

#include <QString>

#include "base/KWExport.h"

class IKWMainWindow;

// Asks for kind and size of a blank document and shows it in a window of its own; `kind` is offered first.
KW_EXPORT bool newBlankDocument(IKWMainWindow *window, int kind);
// "无标题.ofd", or with a number while another one bears that name.
KW_EXPORT QString untitledName(IKWMainWindow *window, const QString &suffix);
// One that was made of files lives in a folder of its own until it is saved. The begin of such folders'
// paths.
KW_EXPORT QString draftFolder();

#endif
