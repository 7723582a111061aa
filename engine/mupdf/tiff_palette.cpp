// MuPDF takes a TIFF palette whose 16-bit values end in a zero byte for one of 8-bit values, and shows black.
// Many programs write such palettes: each value times 256. They get what it should have been, times 257.
// Can go once MuPDF takes a palette for one of 8-bit values only where all of them are below 256.
#include "engine/fitz/mupdf.h"

extern "C" {
fz_pixmap *__real_fz_load_tiff(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__wrap_fz_load_tiff(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *__real_fz_load_tiff_subimage(fz_context *ctx, const unsigned char *data, size_t size, int page);
fz_pixmap *__wrap_fz_load_tiff_subimage(fz_context *ctx, const unsigned char *data, size_t size, int page);
}

namespace {

struct Tiff {
    const unsigned char *data;
    size_t size;
    size_t number(size_t at, int bytes) const // 0 behind the end
    {
        size_t value = 0;
        for (int i = 0; i < bytes && at + size_t(bytes) <= size; ++i)
            value = value << 8 | data[data[0] == 'I' ? at + size_t(bytes - 1 - i) : at + size_t(i)];
        return value;
    }
};

struct Palette {
    size_t start, count; // 16-bit values
};

// The palette of a picture, or none.
Palette paletteAt(const Tiff &tiff, size_t directory)
{
    const size_t colorMap = 320;
    const size_t entries = tiff.number(directory, 2);
    for (size_t i = 0; i < entries; ++i) {
        const size_t entry = directory + 2 + i * 12;
        const Palette found = { tiff.number(entry + 8, 4), tiff.number(entry + 4, 4) };
        if (tiff.number(entry, 2) == colorMap && found.start < tiff.size
            && found.count <= (tiff.size - found.start) / 2)
            return found;
    }
    return { 0, 0 };
}

// Whether all values end in a zero byte, and one is more than nothing.
bool isCut(const Tiff &tiff, const Palette &palette)
{
    size_t all = 0;
    for (size_t i = 0; i < palette.count; ++i)
        all |= tiff.number(palette.start + 2 * i, 2);
    return all && !(all & 0xff);
}

// New bytes in which the palettes of all pictures are whole; null when they were.
unsigned char *mend(fz_context *ctx, const Tiff &tiff)
{
    const int mostPictures = 10000;
    unsigned char *copy = nullptr;
    size_t directory = tiff.number(4, 4);
    for (int i = 0; i < mostPictures && directory && directory < tiff.size; ++i) {
        const Palette palette = paletteAt(tiff, directory);
        if (isCut(tiff, palette)) {
            if (!copy) {
                copy = static_cast<unsigned char *>(fz_malloc(ctx, tiff.size));
                memcpy(copy, tiff.data, tiff.size);
            }
            for (unsigned char *at = copy + palette.start; at < copy + palette.start + 2 * palette.count;
                 at += 2)
                at[0] = at[1] = at[0] | at[1];
        }
        directory = tiff.number(directory + 2 + tiff.number(directory, 2) * 12, 4);
    }
    return copy;
}

template <class Load>
fz_pixmap *loadMended(fz_context *ctx, const unsigned char *data, size_t size, const Load &load)
{
    unsigned char *const mended = size > 8 ? mend(ctx, { data, size }) : nullptr;
    fz_pixmap *pixels = nullptr;
    fz_try(ctx) pixels = load(mended ? mended : data);
    fz_always(ctx) fz_free(ctx, mended);
    fz_catch(ctx) fz_rethrow(ctx);
    return pixels;
}

} // namespace

fz_pixmap *__wrap_fz_load_tiff(fz_context *ctx, const unsigned char *data, size_t size)
{
    return loadMended(
        ctx, data, size, [&](const unsigned char *bytes) { return __real_fz_load_tiff(ctx, bytes, size); });
}

fz_pixmap *__wrap_fz_load_tiff_subimage(fz_context *ctx, const unsigned char *data, size_t size, int page)
{
    return loadMended(ctx, data, size,
        [&](const unsigned char *bytes) { return __real_fz_load_tiff_subimage(ctx, bytes, size, page); });
}
