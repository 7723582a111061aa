#ifndef ENGINE_MUPDF_SHRUNK_STORE_H
#define ENGINE_MUPDF_SHRUNK_STORE_H

#include "engine/fitz/mupdf.h"

// As fz_shrink_store, which looks at the whole store again for each thing that it drops: a minute for a map
// with tens of thousands of patterns. Can go once that takes no longer than this.
void kw_shrink_store(fz_context *ctx, unsigned percent);

#endif
