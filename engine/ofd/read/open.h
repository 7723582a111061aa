// Opening, creating and releasing an OFD package.
#ifndef ENGINE_OFD_READ_OPEN_H
#define ENGINE_OFD_READ_OPEN_H

#include "engine/ofd/package.h"

// Openers answer a new reference (drop it with fz_drop_document) or raise.
// A name that contains "/OFD.xml" opens the folder before it, an unpacked package.
ofd_document *ofd_open_document(fz_context *ctx, const char *file);
size_t ofd_unpacked_folder_length(const char *file); // of the folder's name; 0 for other files
ofd_document *ofd_open_document_from_folder(fz_context *ctx, const char *folder);
// progressive: the stream is still being filled; the package is read by ofd_load_package later.
ofd_document *ofd_open_document_with_stream(fz_context *ctx, fz_stream *stream, int progressive);
ofd_document *ofd_open_document_with_buffer(fz_context *ctx, fz_buffer *package);
// A new package in memory with one empty page of that size in points, A4 when null or empty.
ofd_document *ofd_new_document(fz_context *ctx, const fz_rect *page);

// Reads OFD.xml and activates the first body. A protected package stays without bodies.
void ofd_load_package(fz_context *ctx, ofd_document *doc);
// For a package that is still arriving: reads it as far as it is there. Raises OFD_ERROR_TRY_LATER when that
// is too little.
void ofd_url_load_document(fz_context *ctx, ofd_document *doc);
// Lists the parts of it that have come in since.
void ofd_take_arrived(fz_context *ctx, ofd_document *doc);

// Null for documents of other kinds.
ofd_document *ofd_document_from_fz_document(fz_document *doc);

int ofd_count_pages(fz_context *ctx, ofd_document *doc);
int ofd_lookup_metadata(fz_context *ctx, ofd_document *doc, const char *key, char *out, int size);

#endif
