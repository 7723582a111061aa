// A map that copies objects into another document knows as many of them as there were when it was first used,
// and refuses all that have come since. Can go once it grows.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_graft_mapped_object);

struct pdf_graft_map { // as pdf-graft.c of MuPDF 1.21.1 has it
    int refs, count;
    pdf_document *from, *to;
    int *copies;
};

pdf_obj *__wrap_pdf_graft_mapped_object(fz_context *ctx, pdf_graft_map *map, pdf_obj *object)
{
    const int count = map->from ? pdf_xref_len(ctx, map->from) : 0;
    if (count > map->count) {
        map->copies = fz_realloc_array(ctx, map->copies, size_t(count), int);
        std::fill(map->copies + map->count, map->copies + count, 0);
        map->count = count;
    }
    return __real_pdf_graft_mapped_object(ctx, map, object);
}
