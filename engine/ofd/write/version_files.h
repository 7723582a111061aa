// The file of a document's current version lists the parts that belong to it.
#ifndef ENGINE_OFD_WRITE_VERSION_FILES_H
#define ENGINE_OFD_WRITE_VERSION_FILES_H

#include "engine/ofd/package.h"

// Whether another version may show the same parts.
bool ofd_has_other_versions(const ofd_document *doc);
// The parts that other versions and other documents of the package show, as the archive has them. Holds until
// the next call.
const std::unordered_set<std::string> &ofd_shown_by_others(fz_context *ctx, ofd_document *doc);
// Has the document go on in a new version with lists of its own. The one before keeps its bytes, and can
// still be opened. 0 or an error code.
int ofd_add_version(fz_context *ctx, ofd_document *doc);
// After pages came or went: lists the parts that are new and drops those that are gone, together with one
// that only others still use. Nothing happens where there are no versions.
void ofd_update_version_files(fz_context *ctx, ofd_document *doc, const std::string &unused = "");
// Before the document is signed or saved: what it has changed of parts that other versions show, too, gets
// names of its own. Where a seal forbids that, the parts stay shared.
void ofd_part_versions(fz_context *ctx, ofd_document *doc);

#endif
