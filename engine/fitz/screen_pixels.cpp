#include "engine/fitz/screen_pixels.h"

#include <algorithm>

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace {

size_t countOf(const fz_pixmap *picture) { return size_t(picture->w) * size_t(picture->h); }

#ifdef __x86_64__
// Four pixels at once; answers how many are done. It reads a little further than these, so the last are left.
__attribute__((target("ssse3"))) size_t spreadMany(
    const unsigned char *from, unsigned char *to, size_t count, bool reversed)
{
    const __m128i order = reversed ? _mm_setr_epi8(2, 1, 0, -1, 5, 4, 3, -1, 8, 7, 6, -1, 11, 10, 9, -1)
                                   : _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    const __m128i opaque = _mm_set1_epi32(int(0xff000000));
    size_t done = 0;
#pragma GCC unroll 4 // else it depends on where the loop happens to lie in memory how fast it is
    for (; done + 8 <= count; done += 4) {
        const __m128i pixels = _mm_loadu_si128(reinterpret_cast<const __m128i *>(from + 3 * done));
        _mm_storeu_si128(reinterpret_cast<__m128i *>(to + 4 * done),
            _mm_or_si128(_mm_shuffle_epi8(pixels, order), opaque));
    }
    return done;
}
#endif

} // namespace

fz_pixmap *kw_new_canvas(fz_context *ctx, fz_pixmap *picture)
{
    fz_pixmap *canvas = fz_new_pixmap_with_data(ctx, fz_device_rgb(ctx), picture->w, picture->h, nullptr, 0,
        3 * picture->w, picture->samples + countOf(picture));
    canvas->x = picture->x;
    canvas->y = picture->y;
    fz_clear_pixmap_with_value(ctx, canvas, 0xff);
    return canvas;
}

void kw_spread_canvas(fz_context *ctx, fz_pixmap *picture)
{
    const size_t count = countOf(picture);
    const bool reversed = picture->colorspace == fz_device_bgr(ctx);
    const unsigned char *from = picture->samples + count;
    unsigned char *to = picture->samples;
    size_t done = 0;
#ifdef __x86_64__
    if (__builtin_cpu_supports("ssse3"))
        done = spreadMany(from, to, count, reversed);
#endif
    for (from += 3 * done, to += 4 * done; done < count; ++done, from += 3, to += 4) {
        const unsigned char pixel[3] = { from[0], from[1], from[2] }; // the last ones overlap
        to[0] = pixel[reversed ? 2 : 0];
        to[1] = pixel[1];
        to[2] = pixel[reversed ? 0 : 2];
        to[3] = 0xff;
    }
}
