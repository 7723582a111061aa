/*
 * Compares rendered pictures pixel by pixel to tell whether content has vanished or two pictures
 * agree, and offers a device that spots any drawing other than opaque white. The comparisons count
 * suspicious pixels and answer only once there are enough of them, so that stray dots don't
 * decide. They use the same coordinates in all pictures, which must therefore be of one size and
 * begin each pixel with red, green and blue.
 */
#include "engine/fitz/covered.h"

#include "engine/fitz/paper.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static const unsigned char *pixelAt(const fz_pixmap *pixels, int x, int y)
{
    return pixels->samples + y * pixels->stride + x * pixels->n;
}

static int lightness(const unsigned char *pixel) { return pixel[0] + pixel[1] + pixel[2]; }

// The channel that differs most decides, and a difference of exactly `most` is no longer close.
static bool isClose(const unsigned char *a, const unsigned char *b, int most)
{
    return std::max({ std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2]) }) < most;
}

// Whether `is(x, y)` holds for any pixel around that one.
template <class Is> static bool anyAround(const fz_pixmap *pixels, int x, int y, int reach, const Is &is)
{
    for (int v = std::max(0, y - reach); v <= std::min(pixels->h - 1, y + reach); ++v)
        for (int u = std::max(0, x - reach); u <= std::min(pixels->w - 1, x + reach); ++u)
            if (is(u, v))
                return true;
    return false;
}

// Whether it holds for so many: a decimal point, of four, changes a sum.
template <class Is> static bool holds(const fz_pixmap *pixels, int fewest, const Is &is)
{
    // Stops after the row in which the number is reached, as more pixels can't change the answer.
    int count = 0;
    for (int y = 0; y < pixels->h && count < fewest; ++y)
        for (int x = 0; x < pixels->w; ++x)
            count += is(x, y);
    return count >= fewest;
}

bool kw_hides_content(const fz_pixmap *before, const fz_pixmap *after, const fz_pixmap *above, bool sheets)
{
    const int blank = 3 * 200, faint = 3 * 64, close = 64,
              margin = 6; // pixels: lines and letters are thinner
    // Where the page looks different from the upper layer alone, something from below still shows
    // through.
    const auto shines = [=](int x, int y) {
        return !isClose(pixelAt(after, x, y), pixelAt(above, x, y), close);
    };
    return holds(before, 12, [=](int x, int y) {
        const unsigned char *const was = pixelAt(before, x, y), *const is = pixelAt(after, x, y),
                                   *paper = was;
        // Only pixels that were darker than blank count as content, and only where the upper layer
        // alone explains what is seen now.
        if (lightness(was) >= blank || shines(x, y))
            return false;
        bool isAcross = false;
        // The callback answers false each time, so that the whole square is visited: it looks for
        // the lightest pixel as the paper, and for a spot nearby where the layer lets something
        // through or is nearly white itself.
        anyAround(before, x, y, margin, [&](int u, int v) {
            const unsigned char *const other = pixelAt(before, u, v);
            paper = lightness(other) > lightness(paper) ? other : paper;
            isAcross = isAcross || shines(u, v) || lightness(pixelAt(above, u, v)) > 3 * 250;
            return false;
        });
        // Either a sheet covers the whole surroundings, or the pixel has taken the colour of its
        // paper. A black letter on white that turns white rises from 0 to 765, well over the 192
        // asked for, and matches the paper.
        return (sheets && !isAcross)
            || (lightness(is) - lightness(was) >= faint && isClose(paper, is, close));
    });
}

// The other picture may be finer: its pixels lie a little beside those of the first.
bool kw_says_the_same(const fz_pixmap *a, const fz_pixmap *b, int difference)
{
    const int reach = 2;
    const auto lacks = [=](const fz_pixmap *pixels, int x, int y, const unsigned char *wanted) {
        return !anyAround(pixels, x, y, reach,
            [=](int u, int v) { return isClose(pixelAt(pixels, u, v), wanted, difference); });
    };
    // A pixel counts when its colour in either picture has no close match within 2 pixels in the
    // other. Looking both ways finds what was added as well as what is gone. Fewer than 4 such
    // pixels still mean the same.
    return !holds(a, 4, [=](int x, int y) {
        const unsigned char *const one = pixelAt(a, x, y), *const other = pixelAt(b, x, y);
        return memcmp(one, other, 3) && (lacks(b, x, y, one) || lacks(a, x, y, other));
    });
}

// Takes any further arguments, so that one template fits callbacks of different signatures.
template <class... Rest> static void note(fz_context *, fz_device *device, Rest...)
{
    reinterpret_cast<kw_white_device *>(device)->says = true;
}

static void lookAtInk(fz_context *ctx, fz_device *device, fz_colorspace *space, const float *ink, float alpha,
    fz_color_params params)
{
    const float white = 0.99f;
    float rgb[3] = {};
    fz_convert_color(ctx, space, ink, fz_device_rgb(ctx), rgb, nullptr, params);
    // All three components must be nearly 1, so a light yellow is noted like any other colour.
    if (alpha < white || *std::min_element(rgb, rgb + 3) < white)
        note(ctx, device);
}

fz_device *kw_new_white_device(fz_context *ctx)
{
    fz_device &device = fz_new_derived_device(ctx, kw_white_device)->super;
    device.fill_path = [](fz_context *c, fz_device *own, const fz_path *, int, fz_matrix,
                           fz_colorspace *space, const float *ink, float alpha,
                           fz_color_params params) { lookAtInk(c, own, space, ink, alpha, params); };
    device.stroke_path = [](fz_context *c, fz_device *own, const fz_path *, const fz_stroke_state *,
                             fz_matrix, fz_colorspace *space, const float *ink, float alpha,
                             fz_color_params params) { lookAtInk(c, own, space, ink, alpha, params); };
    // Text, shadings, images and masks are noted whatever their colour, since only the ink of
    // paths is looked at.
    device.fill_text = note;
    device.stroke_text = note;
    device.clip_text = note;
    device.clip_stroke_text = note;
    device.ignore_text = note;
    device.fill_shade = note;
    device.fill_image = note;
    device.fill_image_mask = note;
    device.clip_image_mask = note;
    device.begin_mask = note;
    // A normal group adds nothing by itself, as its contents reach the device anyway. Other blend
    // modes mix with what lies below instead of hiding it.
    device.begin_group = [](fz_context *c, fz_device *own, fz_rect, fz_colorspace *, int, int, int blend,
                             float) {
        if (blend != FZ_BLEND_NORMAL)
            note(c, own);
    };
    return &device;
}
