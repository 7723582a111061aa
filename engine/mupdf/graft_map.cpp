/*
 * Lengthens a map's list of copies to the number of objects its source has now.
 */
#include "engine/mupdf/graft_map.h"

#include <algorithm>

struct pdf_graft_map { // as pdf-graft.c of MuPDF 1.21.1 has it
    int refs, count;
    pdf_document *from, *to;
    int *copies;
};

void kw_grow_graft_map(fz_context *ctx, pdf_graft_map *map)
{
    const int count = map->from ? pdf_xref_len(ctx, map->from) : 0;
    if (count <= map->count)
        return;
    map->copies = fz_realloc_array(ctx, map->copies, size_t(count), int);
    // The added places come unset: growing from 10 to 14 clears 10 to 13.
    std::fill(map->copies + map->count, map->copies + count, 0);
    map->count = count;
}
