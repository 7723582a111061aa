// Writes a file anew without ever leaving a broken one: beside the old one, flushed to the disk, then renamed
// over it.
#ifndef ENGINE_FITZ_REPLACE_FILE_H
#define ENGINE_FITZ_REPLACE_FILE_H

#include "engine/fitz/mupdf.h"

typedef void kw_write_fn(fz_context *ctx, fz_output *out, void *user);
// `write` gives the new content; it may seek. When it or the disk fails, this raises and the old file is as
// it was. A link stays a link, and the file keeps its access rights.
void kw_replace_file(fz_context *ctx, const char *path, kw_write_fn *write, void *user);
void kw_replace_file_with(fz_context *ctx, const char *path, fz_buffer *content);
// For `write`: copies bytes of another open file, inside the kernel where it can.
void kw_write_from_file(fz_context *ctx, fz_output *out, int file, int64_t offset, size_t length);
// All of them, where the open file stands. False: `errno` says why not.
bool kw_write_bytes(int file, const void *data, size_t length);
// The same content as new bytes.
fz_buffer *kw_written_bytes(fz_context *ctx, kw_write_fn *write, void *user);
// In a file without a name, for what may be large. `size`: about how much it will be.
fz_stream *kw_written_file(fz_context *ctx, kw_write_fn *write, void *user, int64_t size);

#endif
