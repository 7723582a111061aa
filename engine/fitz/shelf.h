// Bytes that are finished long before the file is written that they belong to. They wait on the disk, so that
// a document which is being made may be larger than the memory.
#ifndef ENGINE_FITZ_SHELF_H
#define ENGINE_FITZ_SHELF_H

#include "engine/fitz/replace_file.h"

struct kw_shelf;

kw_shelf *kw_new_shelf(); // takes no room before something lies there
// All buffers that lie there must have been dropped before.
void kw_drop_shelf(kw_shelf *shelf);

// The same bytes, which nobody can change any more. Null where the disk has no room for them.
fz_buffer *kw_lay_on_shelf(fz_context *ctx, kw_shelf *shelf, const fz_buffer *bytes);
// Has `write` fill `out`, mostly with what lies there: what was read for it does not stay in memory.
void kw_write_from_shelf(fz_context *ctx, kw_shelf *shelf, fz_output *out, kw_write_fn *write, void *user);

#endif
