#include "engine/fitz/coarse_picture.h"

#include "engine/fitz/errors.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

// How many times each pixel has to stand there, so that the error stays below a half.
static int timesFor(float length, int count)
{
    const float steps = 65536, most = 1 << 20;
    return count < 2 ? 1 : int(std::min(2 * length * length / steps / float(count), most)) + 1;
}

fz_image *kw_new_steady_picture(fz_context *ctx, fz_image *picture, fz_matrix to_device)
{
    const int64_t small = 1 << 16, most = 1 << 22; // pixels
    if (int64_t(picture->w) * picture->h > small)
        return fz_keep_image(ctx, picture);
    int64_t across = timesFor(std::hypot(to_device.a, to_device.b), picture->w),
            down = timesFor(std::hypot(to_device.c, to_device.d), picture->h);
    if (across == 1 && down == 1)
        return fz_keep_image(ctx, picture);
    while (picture->w * across * picture->h * down > most)
        (across > down ? across : down) /= 2;
    return kw_with(ctx, fz_get_pixmap_from_image(ctx, picture, nullptr, nullptr, nullptr, nullptr),
        fz_drop_pixmap, [=](fz_pixmap *from) {
            fz_pixmap *const made = fz_new_pixmap(ctx, from->colorspace, from->w * int(across),
                from->h * int(down), from->seps, from->alpha);
            made->flags &= ~FZ_PIXMAP_FLAG_INTERPOLATE;
            made->flags |= from->flags & FZ_PIXMAP_FLAG_INTERPOLATE;
            for (int y = 0; y < made->h; ++y) {
                unsigned char *to = made->samples + y * made->stride;
                const unsigned char *pixel = from->samples + y / down * from->stride;
                for (int x = 0; x < made->w; ++x, to += made->n)
                    memcpy(to, pixel + x / across * from->n, from->n);
            }
            return kw_with(ctx, made, fz_drop_pixmap,
                [=](fz_pixmap *pixels) { return fz_new_image_from_pixmap(ctx, pixels, picture->mask); });
        });
}
