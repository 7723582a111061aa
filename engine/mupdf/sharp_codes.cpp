// Programs store the codes that people scan with one pixel for each module. MuPDF blurs the pixels of PNG,
// GIF and BMP files when it enlarges them: those of small pictures in two colours stay sharp, as all do in
// PDF files. Can go once MuPDF can be told so with a picture of these kinds.
#include "engine/fitz/mupdf.h"

#include <cstring>

extern "C" {
fz_pixmap *__real_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__real_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__real_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size);
}

namespace {

bool hasTwoColors(const fz_pixmap *picture)
{
    const unsigned char *const first = picture->samples, *second = nullptr;
    for (int y = 0; y < picture->h; ++y)
        for (int x = 0; x < picture->w; ++x) {
            const unsigned char *const pixel = first + ptrdiff_t(y) * picture->stride + x * picture->n;
            if (!memcmp(pixel, first, picture->n))
                continue;
            if (!second)
                second = pixel;
            if (memcmp(pixel, second, picture->n))
                return false;
        }
    return second;
}

fz_pixmap *sharpen(fz_pixmap *picture)
{
    const int largestCode = 200; // pixels a side
    if (picture->w <= largestCode && picture->h <= largestCode && hasTwoColors(picture))
        picture->flags &= ~FZ_PIXMAP_FLAG_INTERPOLATE;
    return picture;
}

} // namespace

fz_pixmap *__wrap_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size)
{
    return sharpen(__real_fz_load_png(ctx, data, size));
}

fz_pixmap *__wrap_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size)
{
    return sharpen(__real_fz_load_gif(ctx, data, size));
}

fz_pixmap *__wrap_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size)
{
    return sharpen(__real_fz_load_bmp(ctx, data, size));
}
