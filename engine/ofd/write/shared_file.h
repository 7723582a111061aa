// A package may hold several documents and versions of them, each open and saved in a window of its own.
// Saving one of them must not bring back the old state of the others.
#ifndef ENGINE_OFD_WRITE_SHARED_FILE_H
#define ENGINE_OFD_WRITE_SHARED_FILE_H

#include "engine/ofd/package.h"

// Before the package is saved over its own file: when another window has saved other parts of it since, goes
// on from that file. The document itself stays as it is here. Nothing happens when it is overtaken: the last
// one saved counts, so whoever saves asks before.
void ofd_take_up_saved_file(fz_context *ctx, ofd_document *doc);
// Somebody has written the document's file since, and what differs there cannot stand beside what this
// document shows and what was changed here.
bool ofd_is_overtaken(fz_context *ctx, ofd_document *doc);

#endif
