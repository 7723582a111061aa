// Some programs fill with an ink that never prints, named None, and other readers leave it out. MuPDF shows
// what would stand in for it. Can go once it leaves such colours out.
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(fz_stroke_path);
KW_REDIRECT(fz_fill_text);
KW_REDIRECT(fz_stroke_text);
KW_REDIRECT(fz_fill_image);
KW_REDIRECT(fz_fill_image_mask);

void __wrap_fz_stroke_path(fz_context *ctx, fz_device *device, const fz_path *path,
    const fz_stroke_state *stroke, fz_matrix ctm, fz_colorspace *colorspace, const float *color, float alpha,
    fz_color_params params)
{
    if (!kw_is_no_ink(ctx, colorspace))
        __real_fz_stroke_path(ctx, device, path, stroke, ctm, colorspace, color, alpha, params);
}

// Words that nobody sees are still found.
void __wrap_fz_fill_text(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    if (kw_is_no_ink(ctx, colorspace))
        fz_ignore_text(ctx, device, text, ctm);
    else
        __real_fz_fill_text(ctx, device, text, ctm, colorspace, color, alpha, params);
}

void __wrap_fz_stroke_text(fz_context *ctx, fz_device *device, const fz_text *text,
    const fz_stroke_state *stroke, fz_matrix ctm, fz_colorspace *colorspace, const float *color, float alpha,
    fz_color_params params)
{
    if (kw_is_no_ink(ctx, colorspace))
        fz_ignore_text(ctx, device, text, ctm);
    else
        __real_fz_stroke_text(ctx, device, text, stroke, ctm, colorspace, color, alpha, params);
}

void __wrap_fz_fill_image(
    fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm, float alpha, fz_color_params params)
{
    if (!kw_is_no_ink(ctx, image->colorspace))
        __real_fz_fill_image(ctx, device, image, ctm, alpha, params);
}

void __wrap_fz_fill_image_mask(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    if (!kw_is_no_ink(ctx, colorspace))
        __real_fz_fill_image_mask(ctx, device, image, ctm, colorspace, color, alpha, params);
}
