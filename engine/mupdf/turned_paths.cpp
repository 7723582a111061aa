// fz_transform_path writes behind its buffer where it turns rectangles, level and upright lines: it enlarges
// the one for coordinates when that is large enough (drawings of XPS files with a RenderTransform, say). Can
// go once MuPDF compares the other way round.
#include "engine/fitz/letter_shape.h"
#include "engine/mupdf/redirect.h"

#include <cstdint>
#include <utility>

KW_REDIRECT(fz_transform_path);

struct fz_path { // as path.c of MuPDF 1.21.1 has it
    int8_t refs;
    uint8_t packed;
    int commandCount, commandLimit;
    unsigned char *commands;
    int numberCount, numberLimit;
    float *numbers;
    fz_point current, begin;
};

void __wrap_fz_transform_path(fz_context *ctx, fz_path *path, fz_matrix matrix)
{
    fz_path *turned = fz_new_path(ctx);
    fz_try(ctx)
    {
        kw_append_path(ctx, turned, path, matrix);
        std::swap(turned->refs, path->refs); // that of the handle stays
        std::swap(*turned, *path);
    }
    fz_always(ctx) fz_drop_path(ctx, turned);
    fz_catch(ctx) fz_rethrow(ctx);
}
