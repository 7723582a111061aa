// A map that copies objects into another document knows as many of them as there were when it was first used,
// and refuses all that have come since.
#ifndef ENGINE_MUPDF_GRAFT_MAP_H
#define ENGINE_MUPDF_GRAFT_MAP_H

#include "engine/fitz/mupdf.h"

// Lets it know the rest. Can go once the map does so by itself.
void kw_grow_graft_map(fz_context *ctx, pdf_graft_map *map);

#endif
