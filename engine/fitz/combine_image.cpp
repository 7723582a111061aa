/*
 * Makes an image that holds on to a picture and its mask and joins them only when MuPDF asks for
 * pixels. Then getPixmap() picks a size that memory can bear, and combine() decodes both, converts
 * them to RGB and gray, scales them to that size and merges them into one RGBA pixmap. Errors on
 * that way end as a warning, and the picture is decoded alone instead.
 */
#include "engine/fitz/combine_image.h"

#include "engine/mupdf/undeclared.h"

#include <algorithm>
#include <cmath>

namespace {

// MuPDF knows only super, and the callbacks cast its pointer back, so super must stay the first
// member. The other two are references of its own, released in dropImage().
struct MaskedImage {
    fz_image super;
    fz_image *image, *mask;
};

// Both put the new pixels in the place of the old ones, which stay there when that fails.
void convert(fz_context *ctx, fz_pixmap **pixels, fz_colorspace *space)
{
    // Pixels without a colour space, such as a mask of mere alpha, stay as they are. The old
    // pixmap is dropped only after the new one is in place, so that combine() can drop whatever
    // the pointer holds when an error is raised.
    fz_pixmap *const from = *pixels;
    if (!from->colorspace || from->colorspace == space)
        return;
    *pixels = fz_convert_pixmap(ctx, from, space, nullptr, nullptr, fz_default_color_params, 1);
    fz_drop_pixmap(ctx, from);
}

void scale(fz_context *ctx, fz_pixmap **pixels, int width, int height)
{
    fz_pixmap *const from = *pixels;
    if (from->w == width && from->h == height)
        return;
    fz_pixmap *const to = fz_scale_pixmap(ctx, from, 0, 0, float(width), float(height), nullptr);
    // The scaler can answer null without raising. Raising here keeps join() from reading a null
    // pixmap.
    if (!to)
        fz_throw(ctx, FZ_ERROR_GENERIC, "cannot combine image with mask !");
    *pixels = to;
    fz_drop_pixmap(ctx, from);
}

// All three must have the same width and height. The colours are stored multiplied by alpha, as
// MuPDF expects: an opaque 200 under a mask of 128 becomes 100 with alpha 128.
void join(const fz_pixmap *color, const fz_pixmap *mask, fz_pixmap *out)
{
    for (int y = 0; y < out->h; ++y) {
        const unsigned char *c = color->samples + y * color->stride;
        const unsigned char *m = mask->samples + y * mask->stride;
        unsigned char *o = out->samples + y * out->stride;
        for (int x = 0; x < out->w; ++x, o += 4, c += color->n, m += mask->n) {
            // A mask without colours is its alpha; a gray one with alpha counts for both.
            int alpha = m[0];
            if (mask->n == 2)
                alpha = m[0] * m[1] / 255;
            if (color->alpha)
                alpha = alpha * c[color->n - 1] / 255;
            for (int i = 0; i < 3; ++i)
                o[i] = (unsigned char)(c[i] * alpha / 255);
            o[3] = (unsigned char)alpha;
        }
    }
}

// `halved` times smaller than the picture: a wide one and a tall mask, both small, can ask for more than any
// memory holds.
fz_pixmap *combine(fz_context *ctx, MaskedImage *masked, int halved)
{
    fz_pixmap *color = nullptr, *mask = nullptr, *out = nullptr;
    // Without fz_var, values set inside fz_try could be lost when an error jumps out, and the
    // wrong pointers would be dropped.
    fz_var(color);
    fz_var(mask);
    fz_var(out);
    fz_try(ctx)
    {
        const int width = std::max(1, masked->super.w >> halved),
                  height = std::max(1, masked->super.h >> halved);
        color = fz_get_pixmap_from_image(ctx, masked->image, nullptr, nullptr, nullptr, nullptr);
        convert(ctx, &color, fz_device_rgb(ctx));
        mask = fz_get_pixmap_from_image(ctx, masked->mask, nullptr, nullptr, nullptr, nullptr);
        convert(ctx, &mask, fz_device_gray(ctx));
        // convert() passes over pixels without a colour space, but join() reads three colours from
        // each pixel.
        if (color->n - color->alpha != 3)
            fz_throw(ctx, FZ_ERROR_GENERIC, "cannot combine image with mask !");
        scale(ctx, &color, width, height);
        scale(ctx, &mask, width, height);
        out = fz_new_pixmap(ctx, fz_device_rgb(ctx), width, height, nullptr, 1);
        join(color, mask, out);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, color);
        fz_drop_pixmap(ctx, mask);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "[kw_combine_image] to parse image and mask catch error %s", fz_caught_message(ctx));
        out = nullptr;
    }
    return out;
}

// Each halving quarters the number of pixels. A picture of 10000 by 1 with a mask of 1 by 10000
// asks for 100 million; 25 million is still above 1 << 24, 6.25 million is not, so the answer is 2
// and the result 2500 by 2500.
int halvings(const MaskedImage *masked)
{
    const auto pixels = [](const fz_image &image) { return double(image.w) * image.h; };
    const double enough = std::max({ double(1 << 24), pixels(*masked->image), pixels(*masked->mask) });
    int halved = 0;
    while (std::ldexp(pixels(masked->super), -2 * halved) > enough)
        ++halved;
    return halved;
}

fz_pixmap *getPixmap(fz_context *ctx, fz_image *image, fz_irect *area, int, int, int *smaller)
{
    if (area) // of what was asked for, all is answered
        *area = fz_make_irect(0, 0, image->w, image->h);
    MaskedImage *masked = reinterpret_cast<MaskedImage *>(image);
    const int halved = halvings(masked);
    fz_pixmap *pixels = combine(ctx, masked, halved);
    // The caller shrinks the answer by what is left here. If it wanted 3 halvings and 2 are done,
    // 1 remains. When combine() failed, nothing was halved and the number stays.
    if (pixels && smaller)
        *smaller = std::max(0, *smaller - halved); // what is left to do
    return pixels ? pixels : fz_get_pixmap_from_image(ctx, masked->image, nullptr, nullptr, nullptr, nullptr);
}

size_t getSize(fz_context *ctx, fz_image *image)
{
    const MaskedImage *masked = reinterpret_cast<MaskedImage *>(image);
    return sizeof(MaskedImage) + fz_image_size(ctx, masked->image) + fz_image_size(ctx, masked->mask);
}

void dropImage(fz_context *ctx, fz_image *image)
{
    MaskedImage *masked = reinterpret_cast<MaskedImage *>(image);
    fz_drop_image(ctx, masked->image);
    fz_drop_image(ctx, masked->mask);
}

} // namespace

fz_image *kw_new_masked_image(fz_context *ctx, fz_image *image, fz_image *mask)
{
    const int width = std::max(image->w, mask->w), height = std::max(image->h, mask->h);
    int xres, yres;
    fz_image_resolution(image, &xres, &yres);
    // The mask is not handed to MuPDF, which would otherwise apply it a second time. References
    // are taken only after this call, so if it raises there is nothing to give back.
    MaskedImage *masked = fz_new_derived_image(ctx, width, height, 8, fz_device_rgb(ctx), xres, yres, 0, 0,
        nullptr, nullptr, nullptr, MaskedImage, getPixmap, getSize, dropImage);
    masked->image = fz_keep_image(ctx, image);
    masked->mask = fz_keep_image(ctx, mask);
    return &masked->super;
}

fz_image *kw_combine_image(fz_context *ctx, fz_image *image)
{
    if (!image || !image->mask)
        return image;
    fz_image *combined = image;
    fz_var(combined);
    // If this raises, combined still holds the given image, which is then the answer.
    fz_try(ctx) combined = kw_new_masked_image(ctx, image, image->mask);
    fz_catch(ctx) fz_warn(
        ctx, "[kw_combine_image] new combined image from pixmap catch error %s", fz_caught_message(ctx));
    return combined;
}
