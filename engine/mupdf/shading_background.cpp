// A shading has a background only where it fills other shapes as a pattern. MuPDF paints that of every
// shading over all that is there, and that of a mesh only round the mesh. Can go once it leaves the one out
// and fills the whole shape with the other.
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(pdf_load_shading);
KW_REDIRECT(fz_fill_shade);

fz_shade *__wrap_pdf_load_shading(fz_context *ctx, pdf_document *doc, pdf_obj *dict)
{
    fz_shade *shade = __real_pdf_load_shading(ctx, doc, dict);
    if (!pdf_dict_get(ctx, dict, PDF_NAME(PatternType)))
        shade->use_background = 0;
    return shade;
}

static void fillClip(fz_context *ctx, fz_device *device, const fz_shade *shade, fz_color_params params)
{
    const fz_rect visible = fz_device_current_scissor(ctx, device);
    fz_path *all = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, all, visible.x0, visible.y0, visible.x1, visible.y1);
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
    if (shade->use_background && shade->type >= FZ_MESH_TYPE4 && alpha >= 1)
        fillClip(ctx, device, shade, params);
    __real_fz_fill_shade(ctx, device, shade, ctm, alpha, params);
}
