// MuPDF takes some TIFF pictures for noise: palettes whose values are no multiples of 257, differences
// between values of 16 bits or within tiles, tiles of single bits; and it refuses colours that are stored
// apart. libtiff reads these. Can go once MuPDF reads all pictures that libtiff's tools write, and looks at a
// file's size before it makes room for what a list is said to hold.
#include "engine/fitz/picture_profile.h"
#include "engine/fitz/tiff_file.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <iterator>

extern "C" {
fz_pixmap *__wrap_fz_load_tiff(fz_context *ctx, const unsigned char *data, size_t size);
void __real_fz_load_tiff_info(fz_context *ctx, const unsigned char *data, size_t size, int *width,
    int *height, int *xres, int *yres, fz_colorspace **colorspace);
void __wrap_fz_load_tiff_info(fz_context *ctx, const unsigned char *data, size_t size, int *width,
    int *height, int *xres, int *yres, fz_colorspace **colorspace);
}
KW_REDIRECT(fz_load_tiff_subimage);

namespace {

// A few bytes could else take gigabytes.
void checkLists(fz_context *ctx, const unsigned char *data, size_t size)
{
    static const size_t lists[] = { TIFFTAG_STRIPOFFSETS, TIFFTAG_STRIPBYTECOUNTS, TIFFTAG_COLORMAP,
        TIFFTAG_TILEOFFSETS, TIFFTAG_TILEBYTECOUNTS, TIFFTAG_JPEGTABLES, TIFFTAG_ICCPROFILE };
    const auto number = [&](size_t at, size_t bytes) { // 0 behind the end
        size_t value = 0;
        for (size_t i = 0; i < bytes && at + bytes <= size; ++i)
            value = value << 8 | data[*data == 'M' ? at + i : at + bytes - 1 - i];
        return value;
    };
    size_t left = size; // pictures may name each other in a circle
    for (size_t at = number(4, 4); at && left; at = number(at, 4)) {
        const size_t count = number(at, 2);
        left -= std::min(left, count + 1);
        at += 2;
        for (size_t i = 0; i < count; ++i, at += 12)
            if (number(at + 4, 4) > size
                && std::count(std::begin(lists), std::end(lists), number(at, 2)) != 0)
                fz_throw(ctx, FZ_ERROR_GENERIC, "a list of the TIFF picture is longer than its file");
    }
}

// Bytes of pixels that no packing makes of one. A row of a fax takes at least a bit.
int64_t mostOfByte(uint16_t packing, int64_t row)
{
    switch (packing) {
    case COMPRESSION_NONE:
        return 1;
    case COMPRESSION_PACKBITS:
        return 64;
    case COMPRESSION_CCITTRLE:
    case COMPRESSION_CCITTFAX3:
    case COMPRESSION_CCITTFAX4:
        return 8 * row;
    default:
        return 4096;
    }
}

// A file costs what it holds, not what it says.
void checkSize(fz_context *ctx, TIFF *file, size_t size)
{
    uint32_t width = 0, height = 0;
    uint16_t packing = COMPRESSION_NONE;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &packing);
    const int64_t row = std::max<int64_t>(TIFFScanlineSize64(file), 1),
                  slack = 4; // of files that are cut off
    if (row * height / mostOfByte(packing, row) > slack * int64_t(size))
        fz_throw(ctx, FZ_ERROR_GENERIC, "the TIFF picture is said to be %u x %u, which its data never fill",
            width, height);
}

bool isMisread(TIFF *file)
{
    uint16_t bits = 1, planes = PLANARCONFIG_CONTIG, colours = PHOTOMETRIC_MINISWHITE;
    TIFFGetFieldDefaulted(file, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(file, TIFFTAG_PLANARCONFIG, &planes);
    TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &colours);
    return TIFFIsTiled(file) || bits == 16 || planes == PLANARCONFIG_SEPARATE
        || colours == PHOTOMETRIC_PALETTE;
}

// What the picture needs of red, green, blue and alpha; the rest goes.
fz_pixmap *reduced(fz_context *ctx, fz_pixmap *pixels, bool gray, bool opaque)
{
    if (!opaque)
        return fz_keep_pixmap(ctx, pixels);
    fz_pixmap *const result = fz_new_pixmap(
        ctx, gray ? fz_device_gray(ctx) : fz_device_rgb(ctx), pixels->w, pixels->h, nullptr, 0);
    const unsigned char *from = pixels->samples;
    unsigned char *to = result->samples;
    for (size_t left = size_t(pixels->w) * size_t(pixels->h); left; --left, from += 4)
        for (int i = 0; i < result->n; ++i)
            *to++ = from[i];
    return result;
}

// Null: MuPDF shall read it.
fz_pixmap *readPicture(fz_context *ctx, TIFF *file)
{
    const uint32_t most = 1 << 28; // pixels
    TIFFRGBAImage image;
    char reason[1024];
    if (!isMisread(file) || !TIFFRGBAImageBegin(&image, file, 0, reason))
        return nullptr;
    fz_pixmap *all = nullptr, *result = nullptr;
    fz_var(all);
    fz_var(result);
    fz_try(ctx)
    {
        if (image.width && image.height && image.width <= most / image.height) {
            all = fz_new_pixmap(ctx, fz_device_rgb(ctx), int(image.width), int(image.height), nullptr, 1);
            fz_clear_pixmap(ctx, all);
            image.orientation = image.req_orientation = ORIENTATION_TOPLEFT; // as the rows are stored
            if (TIFFRGBAImageGet(
                    &image, reinterpret_cast<uint32_t *>(all->samples), image.width, image.height))
                result = reduced(ctx, all, image.photometric <= PHOTOMETRIC_MINISBLACK, !image.alpha);
        }
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, all);
        TIFFRGBAImageEnd(&image);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

void takeProfile(fz_context *ctx, TIFF *file, fz_pixmap *pixels)
{
    fz_buffer *profile = kw_new_profile_of_tiff(ctx, file);
    fz_colorspace *space = nullptr;
    fz_try(ctx) space = profile
        ? kw_new_profile_space(ctx, profile->data, profile->len, pixels->n - pixels->alpha)
        : nullptr;
    fz_always(ctx) fz_drop_buffer(ctx, profile);
    fz_catch(ctx) fz_rethrow(ctx);
    if (space) {
        fz_drop_colorspace(ctx, pixels->colorspace);
        pixels->colorspace = space;
    }
}

} // namespace

fz_pixmap *__wrap_fz_load_tiff_subimage(fz_context *ctx, const unsigned char *data, size_t size, int page)
{
    checkLists(ctx, data, size);
    TIFF *const file = kw_open_tiff(data, size, page);
    fz_pixmap *pixels = nullptr;
    fz_var(pixels);
    fz_try(ctx)
    {
        if (file)
            checkSize(ctx, file, size);
        pixels = file ? readPicture(ctx, file) : nullptr;
        if (!pixels)
            pixels = __real_fz_load_tiff_subimage(ctx, data, size, page);
        if (file)
            takeProfile(ctx, file, pixels);
    }
    fz_always(ctx)
    {
        if (file)
            TIFFClose(file);
    }
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, pixels);
        fz_rethrow(ctx);
    }
    return pixels;
}

fz_pixmap *__wrap_fz_load_tiff(fz_context *ctx, const unsigned char *data, size_t size)
{
    return __wrap_fz_load_tiff_subimage(ctx, data, size, 0);
}

void __wrap_fz_load_tiff_info(fz_context *ctx, const unsigned char *data, size_t size, int *width,
    int *height, int *xres, int *yres, fz_colorspace **colorspace)
{
    checkLists(ctx, data, size);
    __real_fz_load_tiff_info(ctx, data, size, width, height, xres, yres, colorspace);
}
