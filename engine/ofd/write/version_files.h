// The file of a document's current version lists the parts that belong to it.
#ifndef ENGINE_OFD_WRITE_VERSION_FILES_H
#define ENGINE_OFD_WRITE_VERSION_FILES_H

#include "engine/ofd/package.h"

// After pages came or went: lists the parts that are new and drops those that are gone. Nothing happens where
// there are no versions.
void ofd_update_version_files(fz_context *ctx, ofd_document *doc);

#endif
