// Writes packages. Parts that nobody changed are copied with their compressed bytes.
#ifndef ENGINE_OFD_WRITE_SAVE_H
#define ENGINE_OFD_WRITE_SAVE_H

#include "engine/ofd/package.h"

// These answer 0 or an error code, after which the old file and the document are as before.
int ofd_save_document(fz_context *ctx, ofd_document *doc);                      // over its own file
int ofd_save_document_as(fz_context *ctx, ofd_document *doc, const char *path); // and goes on with that file
int ofd_save_copy(
    fz_context *ctx, ofd_document *doc, const char *path); // the document keeps its file and changes
fz_buffer *ofd_write_document_to_buffer(fz_context *ctx, ofd_document *doc); // null on failure
// The same document again, from what would be written. It may raise.
ofd_document *ofd_open_written_copy(fz_context *ctx, ofd_document *doc);

// A copy whose parts stand in the order in which showing the pages needs them, so that a reader who downloads
// it sees the first pages early: begin, run the pages one by one with a mark behind each, save, end.
void ofd_begin_sorted(ofd_document *doc);
void ofd_zip_sorted_entry(ofd_document *doc);                             // the mark behind a page
int kw_save_sorted(fz_context *ctx, ofd_document *doc, const char *path); // 0 or an error code
void ofd_end_sorted(ofd_document *doc);

#endif
