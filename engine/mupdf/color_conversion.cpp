// Shows colours as color_profile.h says, where MuPDF would guess. Can go with it.
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/undeclared.h"

#include <algorithm>

KW_REDIRECT(fz_lookup_fast_color_converter);
KW_REDIRECT(fz_convert_fast_pixmap_samples);
KW_REDIRECT(fz_begin_group);

namespace {

void convertOne(fz_context *ctx, kw_color_converter *converter, const float *from, float *to)
{
    const fz_colorspace *const space = converter->ss;
    const bool lab = space->type == FZ_COLORSPACE_LAB;
    unsigned char bytes[4], rgb[3];
    for (int i = 0; i < space->n; ++i) {
        const float value = !lab ? from[i] * 255 : i == 0 ? from[i] * 2.55f : from[i] + 128;
        bytes[i] = (unsigned char)(std::clamp(value, 0.f, 255.f) + 0.5f);
    }
    const bool black = space->type == FZ_COLORSPACE_CMYK && !bytes[0] && !bytes[1] && !bytes[2]
        && bytes[3] == 255; // whatever a profile makes of it: letters are printed with dots else
    if (black)
        std::fill_n(rgb, 3, 0);
    else
        kw_pixels_shown_by(space)(space, bytes, rgb, 1);
    const float color[3] = { rgb[0] / 255.f, rgb[1] / 255.f, rgb[2] / 255.f };
    __real_fz_lookup_fast_color_converter(ctx, fz_device_rgb(ctx), converter->ds)(ctx, converter, color, to);
}

// Colours of transparent pixels are stored weakened.
void showRow(const fz_pixmap *from, const unsigned char *row, const fz_pixmap *to, unsigned char *rgb)
{
    const fz_colorspace *const space = from->colorspace;
    const kw_show_pixels show = kw_pixels_shown_by(space);
    if (!from->alpha) {
        show(space, row, rgb, size_t(from->w));
        return;
    }
    for (int x = 0; x < from->w; ++x, row += from->n, rgb += to->n) {
        unsigned char full[4];
        const int alpha = row[space->n];
        for (int i = 0; i < space->n; ++i)
            full[i] = (unsigned char)(alpha ? std::min(255, (row[i] * 255 + alpha / 2) / alpha) : 0);
        show(space, full, rgb, 1);
        for (int i = 0; i < 3; ++i)
            rgb[i] = (unsigned char)((rgb[i] * alpha + 127) / 255);
        rgb[3] = (unsigned char)alpha;
    }
}

} // namespace

kw_convert_color *__wrap_fz_lookup_fast_color_converter(
    fz_context *ctx, fz_colorspace *from, fz_colorspace *to)
{
    if (!kw_pixels_shown_by(from) || (to->type == from->type && fz_colorspace_is_device(ctx, from)))
        return __real_fz_lookup_fast_color_converter(ctx, from, to);
    return convertOne;
}

void __wrap_fz_convert_fast_pixmap_samples(
    fz_context *ctx, const fz_pixmap *from, fz_pixmap *to, int copySpots)
{
    const fz_colorspace *const target = to->colorspace;
    if (!target || !kw_pixels_shown_by(from->colorspace) || from->s || to->s
        || (target->type == from->colorspace->type && fz_colorspace_is_device(ctx, from->colorspace))) {
        __real_fz_convert_fast_pixmap_samples(ctx, from, to, copySpots);
        return;
    }
    fz_pixmap *shown = to;
    fz_var(shown);
    fz_try(ctx)
    {
        if (target != fz_device_rgb(ctx) || to->alpha != from->alpha)
            shown = fz_new_pixmap(ctx, fz_device_rgb(ctx), from->w, from->h, nullptr, from->alpha);
        for (int y = 0; y < from->h; ++y)
            showRow(from, from->samples + y * from->stride, shown, shown->samples + y * shown->stride);
        if (shown != to)
            __real_fz_convert_fast_pixmap_samples(ctx, shown, to, copySpots);
    }
    fz_always(ctx)
    {
        if (shown != to)
            fz_drop_pixmap(ctx, shown);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Groups are mixed in the colours of the page below: there is no good way from light to ink and back.
void __wrap_fz_begin_group(fz_context *ctx, fz_device *device, fz_rect area, fz_colorspace *space,
    int isolated, int knockout, int mode, float alpha)
{
    __real_fz_begin_group(
        ctx, device, area, kw_pixels_shown_by(space) ? nullptr : space, isolated, knockout, mode, alpha);
}
