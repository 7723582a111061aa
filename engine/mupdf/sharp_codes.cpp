// Programs store the codes that people scan with one pixel for each module. MuPDF blurs the pixels of PNG,
// GIF and BMP files when it enlarges them: those of small pictures in two colours stay sharp, as all do in
// PDF files. Of an animation it shows all frames at once. And a few bytes announce a picture that fills the
// memory. Can go once MuPDF can be told so with a picture of these kinds, and looks at its size and its time.
#include "engine/mupdf/color_profile.h"

#include <algorithm>
#include <cstring>

extern "C" {
fz_pixmap *__real_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__real_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__real_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size);
using PictureInfo = void(fz_context *ctx, const unsigned char *data, size_t size, int *width, int *height,
    int *xres, int *yres, fz_colorspace **colorspace);
PictureInfo fz_load_png_info, fz_load_gif_info, fz_load_bmp_info;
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

using Load = fz_pixmap *(fz_context *ctx, const unsigned char *data, size_t size);

fz_pixmap *load(fz_context *ctx, const unsigned char *data, size_t size, PictureInfo *tell, Load *read)
{
    // Pixels; a plan of A0 at 600 dpi has half of them. Those of GIF files take several bytes each. From one
    // byte no packing makes more than 8256.
    const int64_t most = std::min<int64_t>(
        tell == fz_load_gif_info ? 1 << 28 : 1 << 30, (int64_t(size) + 1024) * 8256);
    int width = 0, height = 0, xres = 0, yres = 0;
    fz_colorspace *colours = nullptr;
    tell(ctx, data, size, &width, &height, &xres, &yres, &colours);
    fz_drop_colorspace(ctx, colours);
    if (width <= 0 || height <= 0 || int64_t(width) * height > most) // below 0: more than fit an int
        fz_throw(ctx, FZ_ERROR_GENERIC, "the picture is too large: %d x %d", width, height);

    fz_pixmap *const picture = read(ctx, data, size);
    if (fz_colorspace *space = kw_new_space_of_picture(ctx, data, size, picture->n - picture->alpha)) {
        fz_drop_colorspace(ctx, picture->colorspace);
        picture->colorspace = space;
    }
    const int largestCode = 200; // pixels a side
    if (picture->w <= largestCode && picture->h <= largestCode && hasTwoColors(picture))
        picture->flags &= ~FZ_PIXMAP_FLAG_INTERPOLATE;
    return picture;
}

// Where the first frame of an animation ends, of which MuPDF lays all over each other, or a file that lacks
// the mark of its end, which it refuses; 0 for all others. Without a delay, frames are parts of one picture.
size_t firstFrame(const unsigned char *data, size_t size)
{
    const auto colours = [&](size_t flags) {
        return data[flags] & 0x80 ? size_t(6) << (data[flags] & 7) : 0;
    };
    size_t at = 13 + (size > 13 ? colours(10) : 0);
    bool waits = false;
    while (at + 10 < size && (data[at] == 0x21 || data[at] == 0x2c)) {
        const bool isFrame = data[at] == 0x2c;
        if (!isFrame && data[at + 1] == 0xf9)
            waits = data[at + 4] || data[at + 5];
        at += isFrame ? 11 + colours(at + 9) : 2;
        while (at < size && data[at])
            at += 1 + data[at];
        ++at;
        if (isFrame)
            return at == size || (waits && at < size && data[at] != ';') ? at : 0;
    }
    return 0;
}

} // namespace

fz_pixmap *__wrap_fz_load_png(fz_context *ctx, const unsigned char *data, size_t size)
{
    return load(ctx, data, size, fz_load_png_info, __real_fz_load_png);
}

fz_pixmap *__wrap_fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size)
{
    const size_t first = firstFrame(data, size), length = first ? first : size;
    const bool isOld = size > 6 && !memcmp(data, "GIF87a", 6); // to MuPDF, comments are an error there
    if (!first && !isOld)
        return load(ctx, data, size, fz_load_gif_info, __real_fz_load_gif);
    const auto still = static_cast<unsigned char *>(fz_malloc(ctx, length + 1));
    memcpy(still, data, length);
    still[length] = ';'; // the end of a GIF file
    still[4] = '9';
    fz_pixmap *picture = nullptr;
    fz_var(picture);
    fz_try(ctx) picture = load(ctx, still, length + 1, fz_load_gif_info, __real_fz_load_gif);
    fz_always(ctx) fz_free(ctx, still);
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}

fz_pixmap *__wrap_fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size)
{
    const auto number = [=](size_t at) {
        return at + 4 > size ? 0
                             : data[at] | data[at + 1] << 8 | data[at + 2] << 16 | size_t(data[at + 3]) << 24;
    };
    const size_t pixels = 10, head = 14, bits = 28, packing = 30, masks = 54;
    if (number(pixels) >= size) // MuPDF makes them up
        fz_throw(ctx, FZ_ERROR_GENERIC, "the BMP picture ends before its pixels");
    // Masks count where the packing says so, else there may be anything.
    static const unsigned char usual[] = { 0, 0x7c, 0, 0, 0xe0, 3, 0, 0, 0x1f, 0, 0, 0 };
    if (number(head) < 52 || data[bits] != 16 || number(packing) || masks + sizeof usual > size)
        return load(ctx, data, size, fz_load_bmp_info, __real_fz_load_bmp);
    const auto plain = static_cast<unsigned char *>(fz_malloc(ctx, size));
    memcpy(plain, data, size);
    memcpy(plain + masks, usual, sizeof usual);
    fz_pixmap *picture = nullptr;
    fz_var(picture);
    fz_try(ctx) picture = load(ctx, plain, size, fz_load_bmp_info, __real_fz_load_bmp);
    fz_always(ctx) fz_free(ctx, plain);
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}
