// Some programs append to a package of several documents and leave the old content in the file, where anybody
// can read it. The comment of such a file says so.
#ifndef ENGINE_OFD_WRITE_OLD_CONTENT_H
#define ENGINE_OFD_WRITE_OLD_CONTENT_H

#include "engine/ofd/package.h"

// Whoever opens a package for a user begins here and ends before the document is dropped. When the last one
// in this process ends, a file that is marked so is written anew with what its directory lists.
void ofd_begin_use(ofd_document *doc);
void ofd_end_use(fz_context *ctx, ofd_document *doc);

#endif
