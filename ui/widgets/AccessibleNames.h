// Names for screen readers.
#ifndef UI_WIDGETS_ACCESSIBLENAMES_H
#define UI_WIDGETS_ACCESSIBLENAMES_H

#include "base/KWExport.h"

// Once at program start. Fields and buttons that show no text are called what their tips say, fields in
// dialogs what stands before them.
KW_EXPORT void installAccessibleNames();

#endif
