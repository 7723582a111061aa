// A shading has a background only where it fills other shapes as a pattern. MuPDF paints that of every
// shading over all that is there, and that of a mesh only round the mesh; where it is see-through, behind the
// end of its pixels. Can go once it leaves the one out and fills the whole shape with the other.
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/time_limit.h"

KW_REDIRECT(pdf_load_shading);
KW_REDIRECT(fz_fill_shade);

fz_shade *__wrap_pdf_load_shading(fz_context *ctx, pdf_document *doc, pdf_obj *dict)
{
    fz_shade *shade = __real_pdf_load_shading(ctx, doc, dict);
    if (!pdf_dict_get(ctx, dict, PDF_NAME(PatternType)))
        shade->use_background = 0;
    return shade;
}

static void fillGround(
    fz_context *ctx, fz_device *device, const fz_shade *shade, fz_rect area, fz_color_params params)
{
    fz_path *all = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, all, area.x0, area.y0, area.x1, area.y1);
        fz_fill_path(ctx, device, all, 0, fz_identity, shade->colorspace, shade->background, 1, params);
    }
    fz_always(ctx) fz_drop_path(ctx, all);
    fz_catch(ctx) fz_rethrow(ctx);
}

void __wrap_fz_fill_shade(
    fz_context *ctx, fz_device *device, fz_shade *shade, fz_matrix ctm, float alpha, fz_color_params params)
{
    if (kw_is_no_ink(ctx, shade->colorspace))
        return;
    kw_spend(ctx, 32);
    if (!shade->use_background) {
        __real_fz_fill_shade(ctx, device, shade, ctm, alpha, params);
        return;
    }
    const fz_rect box = fz_transform_rect(shade->bbox, fz_concat(shade->matrix, ctm)),
                  area = fz_intersect_rect(box, fz_device_current_scissor(ctx, device));
    if (fz_is_empty_rect(area))
        return;
    if (alpha < 1)
        fz_begin_group(ctx, device, area, nullptr, 1, 0, FZ_BLEND_NORMAL, alpha);
    if (shade->type != FZ_LINEAR && shade->type != FZ_RADIAL)
        fillGround(ctx, device, shade, area, params);
    __real_fz_fill_shade(ctx, device, shade, ctm, 1, params);
    if (alpha < 1)
        fz_end_group(ctx, device);
}
