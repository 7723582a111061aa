// Shows colours as color_profile.h says, where MuPDF would guess. Can go with it.
#include "engine/fitz/share_work.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/undeclared.h"

#include <algorithm>
#include <atomic>

// Single colours come through the first of these calls, whole pixmaps through the second and
// groups of transparent objects through the third.
KW_REDIRECT(fz_lookup_fast_color_converter);
KW_REDIRECT(fz_convert_fast_pixmap_samples);
KW_REDIRECT(fz_begin_group);

namespace {

// Takes one colour by way of bytes and device RGB, so that it comes out like the pixels that
// showRow makes from the same space.
void convertOne(fz_context *ctx, kw_color_converter *converter, const float *from, float *to)
{
    const fz_colorspace *const space = converter->ss;
    const bool lab = space->type == FZ_COLORSPACE_LAB;
    // Four bytes are enough: spaces that get here have a profile of one, three or four components,
    // or are Lab or CMYK.
    unsigned char bytes[4], rgb[3];
    for (int i = 0; i < space->n; ++i) {
        // Lab comes as 0 to 100 for lightness and about -128 to 127 for the other two. So a
        // lightness of 100 becomes 255, and an a or b of 0 becomes 128.
        const float value = !lab ? from[i] * 255 : i == 0 ? from[i] * 2.55f : from[i] + 128;
        bytes[i] = (unsigned char)(std::clamp(value, 0.f, 255.f) + 0.5f);
    }
    // Compared after rounding: 0.001 of cyan still counts as none.
    const bool black = space->type == FZ_COLORSPACE_CMYK && !bytes[0] && !bytes[1] && !bytes[2]
        && bytes[3] == 255; // whatever a profile makes of it: letters are printed with dots else
    if (black)
        std::fill_n(rgb, 3, 0);
    else
        kw_pixels_shown_by(space)(space, bytes, rgb, 1);
    const float color[3] = { rgb[0] / 255.f, rgb[1] / 255.f, rgb[2] / 255.f };
    // The target may be gray or inks, so MuPDF's own converter takes the last step from RGB.
    __real_fz_lookup_fast_color_converter(ctx, fz_device_rgb(ctx), converter->ds)(ctx, converter, color, to);
}

// Colours of transparent pixels are stored weakened.
void showRow(const fz_pixmap *from, const unsigned char *row, const fz_pixmap *to, unsigned char *rgb)
{
    const fz_colorspace *const space = from->colorspace;
    const kw_show_pixels show = kw_pixels_shown_by(space);
    // Without alpha the row goes through in one call, which writes three bytes a pixel without
    // gaps. The target then must have no alpha either.
    if (!from->alpha) {
        show(space, row, rgb, size_t(from->w));
        return;
    }
    // Pieces of 256 pixels keep both buffers small and on the stack, whatever the width.
    const int some = 256, colors = space->n;
    unsigned char full[4 * some], shown[3 * some];
    for (int left = from->w; left > 0; left -= some) {
        const int count = std::min(left, some);
        for (int x = 0; x < count; ++x)
            for (int i = 0, alpha = row[x * from->n + colors]; i < colors; ++i) {
                const int weak = row[x * from->n + i];
                // Undoes the weakening before the profile sees the colour: 64 at alpha 128 becomes
                // (64 * 255 + 64) / 128 = 128. The limit catches a colour stored larger than its
                // alpha, and alpha 0 must not be divided by.
                full[x * colors + i] = (unsigned char)(alpha == 255 ? weak
                        : alpha ? std::min(255, (weak * 255 + alpha / 2) / alpha)
                                : 0);
            }
        show(space, full, shown, size_t(count));
        for (int x = 0; x < count; ++x, row += from->n, rgb += to->n) {
            // Alpha goes in first, since the next lines weaken the shown colours by it: 200 at
            // alpha 128 becomes 100.
            rgb[3] = row[colors];
            for (int i = 0; i < 3; ++i)
                rgb[i] = (unsigned char)((shown[x * 3 + i] * rgb[3] + 127) / 255);
        }
    }
}

// Photos have so many that several threads do it.
void showRows(const fz_pixmap *from, const fz_pixmap *to)
{
    const int step = 16;
    // Each fetch_add hands a band of 16 rows to one thread. No two write the same row, so no lock
    // is needed.
    std::atomic<int> next{ 0 };
    const auto show = [&] {
        for (int begin = next.fetch_add(step); begin < from->h; begin = next.fetch_add(step))
            for (int y = begin; y < std::min(begin + step, from->h); ++y)
                showRow(from, from->samples + y * from->stride, to, to->samples + y * to->stride);
    };
    const size_t share = 1 << 20, most = 4; // pixels, threads
    // 3000 by 2000 pixels make 5 shares, which are cut to 4, and 3 is passed on. Less than two
    // shares pass 0.
    kw_share_work(std::clamp<size_t>(size_t(from->w) * size_t(from->h) / share, 1, most) - 1, show, show);
}

} // namespace

kw_convert_color *__wrap_fz_lookup_fast_color_converter(
    fz_context *ctx, fz_colorspace *from, fz_colorspace *to)
{
    // Device inks that go to inks must keep their numbers, which a way through RGB would change. A
    // null source is caught by the first test, before its type is read.
    if (!kw_pixels_shown_by(from) || (to->type == from->type && fz_colorspace_is_device(ctx, from)))
        return __real_fz_lookup_fast_color_converter(ctx, from, to);
    return convertOne;
}

void __wrap_fz_convert_fast_pixmap_samples(
    fz_context *ctx, const fz_pixmap *from, fz_pixmap *to, int copySpots)
{
    const fz_colorspace *const target = to->colorspace;
    // showRow knows nothing of spot colours, and a pixmap without a colour space has nothing to
    // show. Both stay with MuPDF.
    if (!target || !kw_pixels_shown_by(from->colorspace) || from->s || to->s
        || (target->type == from->colorspace->type && fz_colorspace_is_device(ctx, from->colorspace))) {
        __real_fz_convert_fast_pixmap_samples(ctx, from, to, copySpots);
        return;
    }
    fz_pixmap *shown = to;
    fz_var(shown);
    fz_try(ctx)
    {
        // Rows are written straight into the target if it is device RGB and agrees on alpha. Else
        // they go to a pixmap between, which MuPDF then converts, for example to gray.
        if (target != fz_device_rgb(ctx) || to->alpha != from->alpha)
            shown = fz_new_pixmap(ctx, fz_device_rgb(ctx), from->w, from->h, nullptr, from->alpha);
        showRows(from, shown);
        if (shown != to)
            __real_fz_convert_fast_pixmap_samples(ctx, shown, to, copySpots);
    }
    fz_always(ctx)
    {
        // The caller's own pixmap must not be dropped here.
        if (shown != to)
            fz_drop_pixmap(ctx, shown);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Groups are mixed in the colours of the page below: there is no good way from light to ink and back. MuPDF
// draws a mask as transparent as what lies behind it, which then shows too little (ISO 32000-2, 11.6.5.2).
void __wrap_fz_begin_group(fz_context *ctx, fz_device *device, fz_rect area, fz_colorspace *space,
    int isolated, int knockout, int mode, float alpha)
{
    // Read before the real call, so that the last container is the one in which this group begins.
    const int outer = device->container_len - 1;
    const bool isMask = outer >= 0 && device->container[outer].type == fz_device_container_stack_is_mask;
    // Only a group directly inside a mask loses its alpha; one nested deeper finds another
    // container on top and keeps it.
    __real_fz_begin_group(ctx, device, area, kw_pixels_shown_by(space) ? nullptr : space, isolated, knockout,
        mode, isMask ? 1 : alpha);
}
