// A package may hold several documents, each open and saved in a window of its own. Saving one of them must
// not bring back the old state of the others.
#ifndef ENGINE_OFD_WRITE_SHARED_FILE_H
#define ENGINE_OFD_WRITE_SHARED_FILE_H

#include "engine/ofd/package.h"

// Before the package is saved over its own file: when another window has saved other documents of it since,
// goes on from that file. The document itself stays as it is here; when the other window has changed it, too,
// nothing happens, and the last one saved counts.
void ofd_take_up_saved_file(fz_context *ctx, ofd_document *doc);

#endif
