// Sheets to draw on where it matters what is seen.
#ifndef ENGINE_FITZ_PAPER_H
#define ENGINE_FITZ_PAPER_H

#include "engine/fitz/errors.h"
#include "engine/fitz/fine_device.h"

#include <algorithm>
#include <cmath>

inline fz_pixmap *kw_new_paper(fz_context *ctx, int width, int height)
{
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), width, height, nullptr, 0);
    fz_clear_pixmap_with_value(ctx, pixels, 0xff);
    return pixels;
}

// Runs `draw(device)`, closes the device and drops it.
template <class Draw> void kw_draw_and_drop(fz_context *ctx, fz_device *device, const Draw &draw)
{
    kw_with(ctx, device, fz_drop_device, [&](fz_device *own) {
        draw(own);
        fz_close_device(ctx, own);
    });
}

template <class Draw> void kw_draw_on(fz_context *ctx, fz_pixmap *pixels, const Draw &draw)
{
    kw_draw_and_drop(ctx, kw_new_fine_device(ctx, pixels), draw);
}

// What `draw(device, matrix)` shows in the box, as a picture that is fine enough for printers. The rest of it
// is transparent.
template <class Draw> fz_image *kw_new_drawn_image(fz_context *ctx, fz_rect box, const Draw &draw)
{
    const float finest = 8, longest = 2400, least = 1; // pixels a point, and of a side
    const float side = std::max({ box.x1 - box.x0, box.y1 - box.y0, least }),
                scale = std::min(finest, longest / side);
    const fz_irect size = fz_round_rect(fz_transform_rect(box, fz_scale(scale, scale)));
    return kw_with(ctx, fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), size, nullptr, 1), fz_drop_pixmap,
        [&](fz_pixmap *pixels) {
            fz_clear_pixmap(ctx, pixels);
            kw_draw_on(ctx, pixels, [&](fz_device *device) { draw(device, fz_scale(scale, scale)); });
            return fz_new_image_from_pixmap(ctx, pixels, nullptr);
        });
}

// From a box of a page to pixels, with its corner at 0, 0.
inline fz_matrix kw_paper_matrix(fz_rect box, float side, int *width, int *height)
{
    const float w = box.x1 - box.x0, h = box.y1 - box.y0, scale = side / std::max(w, h);
    *width = std::max(1, int(std::lround(w * scale)));
    *height = std::max(1, int(std::lround(h * scale)));
    return fz_concat(fz_translate(-box.x0, -box.y0), fz_scale(float(*width) / w, float(*height) / h));
}

// What `use(pixels)` says once `draw(device)` has been on them too. They are dropped.
template <class Draw, class Use>
auto kw_with_drawn(fz_context *ctx, fz_pixmap *pixels, const Draw &draw, const Use &use)
{
    return kw_with(ctx, pixels, fz_drop_pixmap, [&](fz_pixmap *paper) {
        kw_draw_on(ctx, paper, draw);
        return use(paper);
    });
}

// The same of a box on white paper with so many pixels on its longer side, by `draw(device, matrix)` and
// `use(pixels, matrix)`.
template <class Draw, class Use>
auto kw_on_paper(fz_context *ctx, fz_rect box, float side, const Draw &draw, const Use &use)
{
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(box, side, &width, &height);
    return kw_with_drawn(
        ctx, kw_new_paper(ctx, width, height), [&](fz_device *device) { draw(device, matrix); },
        [&](fz_pixmap *pixels) { return use(pixels, matrix); });
}

// Pixels that were dark and are light now: something covers them.
inline int kw_count_hidden(const fz_pixmap *before, const fz_pixmap *after)
{
    int count = 0;
    for (int y = 0; y < before->h; ++y)
        for (int x = 0; x < before->w; ++x) {
            const unsigned char *a = before->samples + y * before->stride + x * 3,
                                *b = after->samples + y * after->stride + x * 3;
            const int dark = a[0] + a[1] + a[2], now = b[0] + b[1] + b[2];
            count += dark < 3 * 160 && now - dark > 3 * 64; // grey letters, too
        }
    return count;
}

#endif
