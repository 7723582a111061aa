/*
 * Brings drawn pixels into RGB order, writes them as PNG, and coarsens an area in place. The PNG
 * is made from the RGB pixmap, which is temporary there.
 */
#include "engine/convert/pixels.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/util.h"

#include <algorithm>

fz_pixmap *kw_to_rgb(fz_context *ctx, fz_pixmap *pixmap)
{
    fz_colorspace *rgb = fz_device_rgb(ctx);
    // `n` counts alpha too, so this lets through three colours with an alpha that is full
    // everywhere. All else is converted, with alpha kept.
    if (pixmap->n != 4 || !pixmap->alpha || !kw_is_opaque(pixmap))
        return fz_convert_pixmap(ctx, pixmap, rgb, nullptr, nullptr, fz_default_color_params, 1);
    fz_pixmap *result = fz_new_pixmap(ctx, rgb, pixmap->w, pixmap->h, nullptr, 0);
    // Where red lies: at 2 in BGR, which puts blue at 2 - 2 = 0, and at 0 in RGB, with blue at 2.
    const int red = pixmap->colorspace == fz_device_bgr(ctx) ? 2 : 0;
    for (int y = 0; y < pixmap->h; ++y) {
        const unsigned char *from = pixmap->samples + y * pixmap->stride;
        unsigned char *to = result->samples + y * result->stride;
        for (int x = 0; x < pixmap->w; ++x, from += 4, to += 3) {
            to[0] = from[red];
            to[1] = from[1];
            to[2] = from[2 - red];
        }
    }
    return result;
}

fz_buffer *kw_to_png(fz_context *ctx, fz_pixmap *pixmap)
{
    return kw_with(ctx, kw_to_rgb(ctx, pixmap), fz_drop_pixmap,
        [=](fz_pixmap *rgb) { return fz_new_buffer_from_pixmap_as_png(ctx, rgb, fz_default_color_params); });
}

void kw_pixelate(fz_pixmap *pixmap, fz_irect area, int block)
{
    // `block` must be above 0, or the loop would stand still. Blocks at the edge are cut: 10
    // pixels in blocks of 4 give 4, 4 and 2.
    for (int top = area.y0; top < area.y1; top += block) {
        const int bottom = std::min(top + block, area.y1);
        for (int left = area.x0; left < area.x1; left += block) {
            const int right = std::min(left + block, area.x1);
            for (int channel = 0; channel < 3; ++channel) {
                const auto sample = [&](int x, int y) -> unsigned char & {
                    return pixmap->samples[y * pixmap->stride + ptrdiff_t(x) * pixmap->n + channel];
                };
                uint64_t sum = 0;
                for (int y = top; y < bottom; ++y) {
                    for (int x = left; x < right; ++x)
                        sum += sample(x, y);
                }
                // Divides by the pixels really there, so cut blocks keep their brightness. It
                // rounds down: 10 and 13 give 11.
                const auto mean = (unsigned char)(sum / (uint64_t(right - left) * (bottom - top)));
                for (int y = top; y < bottom; ++y) {
                    for (int x = left; x < right; ++x)
                        sample(x, y) = mean;
                }
            }
        }
    }
}
