// The corners of marked text stand in the file as they go round it, from below the text's beginning (ISO
// 32000-2, 12.5.6.10), or line by line, as most programs write them. MuPDF reads the latter alone, and draws
// loops over text whose corners go round. Can go once it reads both.
#include "engine/mupdf/marked_places.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_array_get_real);

__thread const pdf_obj *kw_pdf_marked_places = nullptr;

// Which corner of the file stands at the upper left, upper right, lower left and lower right.
static const int *orderOf(const fz_point corners[4])
{
    static const int lineByLine[] = { 0, 1, 2, 3 }, fromBelow[] = { 3, 2, 0, 1 },
                     fromAbove[] = { 0, 1, 3, 2 };
    const fz_point *const c = corners;
    if ((c[1].x - c[0].x) * (c[3].x - c[2].x) + (c[1].y - c[0].y) * (c[3].y - c[2].y) >= 0)
        return lineByLine;
    const float around = (c[2].x - c[0].x) * (c[3].y - c[1].y) - (c[2].y - c[0].y) * (c[3].x - c[1].x);
    return around > 0 ? fromBelow : fromAbove;
}

float __wrap_pdf_array_get_real(fz_context *ctx, pdf_obj *array, int i)
{
    const int first = i & ~7;
    if (!array || array != kw_pdf_marked_places || i < 0 || first + 8 > pdf_array_len(ctx, array))
        return __real_pdf_array_get_real(ctx, array, i);
    fz_point corners[4];
    for (int k = 0; k < 4; ++k)
        corners[k] = { __real_pdf_array_get_real(ctx, array, first + 2 * k),
            __real_pdf_array_get_real(ctx, array, first + 2 * k + 1) };
    const fz_point corner = corners[orderOf(corners)[(i - first) / 2]];
    return i & 1 ? corner.y : corner.x;
}
