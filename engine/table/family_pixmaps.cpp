// Pixmaps: their pixels, PNG files and the mosaic.
#include "engine/fitz/replace_file.h"
#include "engine/table/guard.h"

#include <algorithm>

namespace {

bool isOpaque(const fz_pixmap *pixmap)
{
    for (int y = 0; y < pixmap->h; ++y) {
        const unsigned char *row = pixmap->samples + y * pixmap->stride;
        unsigned char all = 0xff;
        for (int x = 0; x < pixmap->w; ++x)
            all &= row[4 * x + 3];
        if (all != 0xff)
            return false;
    }
    return true;
}

// A new pixmap in R G B order, with alpha only where something shines through: a file without is written in
// two thirds of the time.
fz_pixmap *toRgb(fz_context *ctx, fz_pixmap *pixmap)
{
    fz_colorspace *rgb = fz_device_rgb(ctx);
    if (pixmap->n != 4 || !pixmap->alpha || !isOpaque(pixmap))
        return fz_convert_pixmap(ctx, pixmap, rgb, nullptr, nullptr, fz_default_color_params, 1);
    fz_pixmap *result = fz_new_pixmap(ctx, rgb, pixmap->w, pixmap->h, nullptr, 0);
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

fz_buffer *toPng(fz_context *ctx, fz_pixmap *pixmap)
{
    fz_pixmap *rgb = toRgb(ctx, pixmap);
    fz_buffer *png = nullptr;
    fz_var(png);
    fz_try(ctx) png = fz_new_buffer_from_pixmap_as_png(ctx, rgb, fz_default_color_params);
    fz_always(ctx) fz_drop_pixmap(ctx, rgb);
    fz_catch(ctx) fz_rethrow(ctx);
    return png;
}

// Replaces each square of the area by its mean colour; alpha stays.
void pixelate(fz_pixmap *pixmap, fz_irect area, int block)
{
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
                const auto mean = (unsigned char)(sum / (uint64_t(right - left) * (bottom - top)));
                for (int y = top; y < bottom; ++y) {
                    for (int x = left; x < right; ++x)
                        sample(x, y) = mean;
                }
            }
        }
    }
}

} // namespace

int kwpw_pixmap_get_width(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->w : 0; }
int kwpw_pixmap_get_height(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->h : 0; }
int kwpw_pixmap_get_components(kwpw_pixmap *pixmap) { return pixmap ? kwpw_pixels(pixmap)->n : 0; }
const unsigned char *kwpw_pixmap_get_samples(kwpw_pixmap *pixmap)
{
    return pixmap ? kwpw_pixels(pixmap)->samples : nullptr;
}

kwpw_result kwpw_drop_pixmap(kwpw_document *doc, kwpw_pixmap *pixmap)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    fz_drop_pixmap(doc->ctx, kwpw_pixels(pixmap));
    return KWPW_OK;
}

kwpw_result kwpw_pixmap_save_png(kwpw_document *doc, kwpw_pixmap *pixmap, const char *path)
{
    if (!doc || !pixmap || !path)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_buffer *png = toPng(ctx, kwpw_pixels(pixmap));
        fz_try(ctx) kw_replace_file_with(ctx, path, png);
        fz_always(ctx) fz_drop_buffer(ctx, png);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

kwpw_result kwpw_pixmap_to_png(kwpw_document *doc, kwpw_pixmap *pixmap, void **data, int *length)
{
    if (data)
        *data = nullptr;
    if (length)
        *length = 0;
    if (!doc || !pixmap || !data || !length)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__,
        [&](fz_context *ctx) { *length = kwpw_hand_out(ctx, toPng(ctx, kwpw_pixels(pixmap)), data); });
}

kwpw_result kwpw_pixmap_mosaic(
    kwpw_document *doc, kwpw_pixmap *pixmap, const int *rect, int block, kwpw_pixmap **out)
{
    if (out)
        *out = nullptr;
    if (!doc || !pixmap || block < 1 || !out)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_pixmap *rgb = toRgb(ctx, kwpw_pixels(pixmap));
        fz_irect area = fz_make_irect(0, 0, rgb->w, rgb->h);
        if (rect)
            area = fz_intersect_irect(area, fz_make_irect(rect[0], rect[1], rect[2], rect[3]));
        pixelate(rgb, area, std::min(block, std::max(rgb->w, rgb->h)));
        *out = kwpw_handle(rgb);
    });
}
