// PNG files as small as their pictures allow: few colours become a palette, and each row takes the filter
// that leaves least.
#include "engine/fitz/errors.h"
#include "engine/fitz/packed_image.h"
#include "engine/ofd/write/picture_file.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <libdeflate.h>
#include <vector>

namespace {

// Short name for the bytes that the rows, the chunks and the finished file are made of.
typedef unsigned char Byte;

// What becomes of the pixels before they are packed.
struct Rows {
    // `bits` is the depth of one channel, and `channels` counts the samples of a pixel, which is
    // one for palette indexes too.
    int width = 0, height = 0, channels = 0, bits = 8;
    // 0 is gray, 2 is RGB, 3 is a palette, and 4 is added for alpha.
    int type = 0;                  // as in the file
    std::vector<uint32_t> palette; // red, green, blue, alpha
    std::vector<Byte> bytes;       // each row behind its filter
    // The bytes of one row without its filter byte, rounded up to whole bytes: 10 pixels of one
    // channel and one bit take 17 / 8, so 2 bytes.
    size_t length() const { return (size_t(width) * channels * bits + 7) / 8; }
};

// Fitz keeps colours multiplied by their opacity and PNG wants them plain, so this divides, with
// rounding: a sample of 64 at opacity 128 gives (16320 + 64) / 128 = 128. Gray is repeated into
// red, green and blue.
uint32_t colorAt(const Byte *sample, int colors, bool alpha)
{
    const Byte opacity = alpha ? sample[colors] : 255;
    // All pixels that cannot be seen become one colour, which saves palette entries and packs
    // better. It also keeps the division below from a zero.
    if (opacity == 0)
        return 0;
    Byte rgb[3];
    for (int i = 0; i < 3; ++i) {
        const int value = sample[colors == 3 ? i : 0];
        rgb[i] = Byte(opacity == 255 ? value : std::min(255, (value * 255 + opacity / 2) / opacity));
    }
    return uint32_t(rgb[0]) << 24 | uint32_t(rgb[1]) << 16 | uint32_t(rgb[2]) << 8 | opacity;
}

// Most pixels of most pictures are like the one before, which is soon seen.
bool goesOn(const fz_pixmap *pixels, const Byte *sample, int x)
{
    // The first pixel of a row has nothing before it to compare with. The one byte is compared
    // first because it mostly settles the matter without a call.
    return x > 0 && *sample == sample[-pixels->n]
        && (pixels->n == 1 || !memcmp(sample, sample - pixels->n, pixels->n));
}

// The colours of a picture that has no more than 256, sorted; else none.
std::vector<uint32_t> paletteOf(const fz_pixmap *pixels, int colors)
{
    // Kept sorted while it grows, so that both this search and the one in putIndexes can halve it.
    std::vector<uint32_t> palette;
    for (int y = 0; y < pixels->h; ++y) {
        const Byte *sample = pixels->samples + ptrdiff_t(y) * pixels->stride;
        for (int x = 0; x < pixels->w; ++x, sample += pixels->n) {
            if (goesOn(pixels, sample, x))
                continue;
            const uint32_t color = colorAt(sample, colors, pixels->alpha);
            const auto place = std::lower_bound(palette.begin(), palette.end(), color);
            if (place == palette.end() || *place != color) {
                // A 257th colour ends the search at once, as an index has no more than eight bits.
                if (palette.size() == 256)
                    return {};
                palette.insert(place, color);
            }
        }
    }
    return palette;
}

// Every colour of the pixels must be in the palette, since the search takes the place it finds
// without checking it.
void putIndexes(const fz_pixmap *pixels, int colors, Rows *rows)
{
    const size_t count = rows->palette.size();
    // The least depth that PNG allows for so many colours: three need 2 bits, five already need 4.
    rows->bits = count <= 2 ? 1 : count <= 4 ? 2 : count <= 16 ? 4 : 8;
    rows->channels = 1;
    const size_t length = rows->length() + 1;
    // The zeros matter twice: indexes are put in by OR, and the filter byte before each row stays
    // 0, which is no filter.
    rows->bytes.assign(length * size_t(rows->height), 0);
    size_t index = 0;
    for (int y = 0; y < rows->height; ++y) {
        const Byte *sample = pixels->samples + ptrdiff_t(y) * pixels->stride;
        Byte *row = &rows->bytes[length * size_t(y) + 1];
        for (int x = 0; x < rows->width; ++x, sample += pixels->n) {
            // The index of the pixel before is used again while the colour stays. goesOn is false
            // at x = 0, so no row depends on the one above.
            if (!goesOn(pixels, sample, x))
                index = size_t(std::lower_bound(rows->palette.begin(), rows->palette.end(),
                                   colorAt(sample, colors, pixels->alpha))
                    - rows->palette.begin());
            const size_t bit = size_t(x) * size_t(rows->bits);
            // The first pixel takes the highest bits of a byte. With 2 bits, pixel 5 begins at bit
            // 10, which is byte 1, shifted left by 8 - 2 - 2 = 4.
            row[bit / 8] = Byte(row[bit / 8] | index << (8 - rows->bits - int(bit % 8)));
        }
    }
}

// For pictures that go without a palette: eight bits for each sample, with alpha last in the
// pixel.
void putSamples(const fz_pixmap *pixels, int colors, Rows *rows)
{
    const bool gray = colors == 1;
    rows->channels = colors + pixels->alpha;
    rows->type = (gray ? 0 : 2) + (pixels->alpha ? 4 : 0);
    const size_t length = rows->length();
    // `above` begins as zeros, which is what PNG takes to be the row over the first one.
    std::vector<Byte> row(length), above(length), trial(length + 1);
    rows->bytes.resize((length + 1) * size_t(rows->height));
    // kw_wants_filter is given no stride, so it is asked only where the rows lie without gaps and
    // are written as they are. Other pictures are filtered in any case.
    const bool filters = pixels->alpha || size_t(pixels->stride) != length
        || kw_wants_filter(pixels->samples, size_t(pixels->h), length, size_t(rows->channels));
    for (int y = 0; y < rows->height; ++y) {
        const Byte *sample = pixels->samples + ptrdiff_t(y) * pixels->stride;
        if (pixels->alpha) {
            for (int x = 0; x < rows->width; ++x, sample += pixels->n) {
                // For gray, the loop below takes only the red byte, which is the gray value.
                const uint32_t color = colorAt(sample, colors, true);
                Byte *at = &row[size_t(x * rows->channels)];
                for (int i = 0; i < colors; ++i)
                    *at++ = Byte(color >> (24 - 8 * i));
                *at = Byte(color);
            }
        } else {
            memcpy(row.data(), sample, length);
        }
        // Rows that are merely copied keep the 0 that `resize` put in front of them.
        Byte *const to = &rows->bytes[(length + 1) * size_t(y)];
        if (filters)
            kw_filter_row(row.data(), above.data(), length, size_t(rows->channels), to, trial.data());
        else
            memcpy(to + 1, row.data(), length);
        // This row becomes the one above the next, without copying; the old one is overwritten on
        // the next turn.
        row.swap(above);
    }
}

// A chunk is its length, a name of four letters, the bytes and a checksum. The length counts the
// bytes alone, while the checksum covers the name as well.
void putChunk(std::vector<Byte> *out, const char *name, const std::vector<Byte> &bytes)
{
    const auto putNumber = [out](size_t value) {
        for (int shift = 24; shift >= 0; shift -= 8)
            out->push_back(Byte(value >> shift));
    };
    putNumber(bytes.size());
    const size_t start = out->size();
    out->insert(out->end(), name, name + 4);
    out->insert(out->end(), bytes.begin(), bytes.end());
    putNumber(libdeflate_crc32(0, out->data() + start, out->size() - start));
}

// Answers nothing if there is no memory for the packer or if packing fails, for the length is then
// 0. fileOf and newFile hand this on until it becomes an error.
std::vector<Byte> pack(const std::vector<Byte> &bytes)
{
    libdeflate_compressor *packer = libdeflate_alloc_compressor(7);
    std::vector<Byte> packed;
    if (packer) {
        packed.resize(libdeflate_zlib_compress_bound(packer, bytes.size()));
        packed.resize(
            libdeflate_zlib_compress(packer, bytes.data(), bytes.size(), packed.data(), packed.size()));
    }
    libdeflate_free_compressor(packer);
    return packed;
}

std::vector<Byte> fileOf(const Rows &rows, bool alpha)
{
    std::vector<Byte> file = { 0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n' }, header;
    for (const int size : { rows.width, rows.height })
        for (int shift = 24; shift >= 0; shift -= 8)
            header.push_back(Byte(size >> shift));
    // The three zeros stand for deflate, the usual set of filters and no interlacing.
    header.insert(header.end(), { Byte(rows.bits), Byte(rows.type), 0, 0, 0 });
    putChunk(&file, "IHDR", header);
    if (!rows.palette.empty()) {
        std::vector<Byte> colorBytes, alphaBytes;
        for (const uint32_t color : rows.palette) {
            colorBytes.insert(colorBytes.end(), { Byte(color >> 24), Byte(color >> 16), Byte(color >> 8) });
            alphaBytes.push_back(Byte(color));
        }
        putChunk(&file, "PLTE", colorBytes);
        // The opacities go in the order of the palette, and PNG wants them after PLTE and before
        // IDAT.
        if (alpha)
            putChunk(&file, "tRNS", alphaBytes);
    }
    const std::vector<Byte> packed = pack(rows.bytes);
    if (packed.empty())
        return {};
    putChunk(&file, "IDAT", packed);
    putChunk(&file, "IEND", {});
    return file;
}

std::vector<Byte> fileOf(const fz_pixmap *pixels)
{
    const int colors = pixels->n - pixels->alpha;
    Rows rows;
    rows.width = pixels->w;
    rows.height = pixels->h;
    // None here means more than 256 colours. Above 16 grays an index would take 8 bits, as much as
    // the gray itself.
    rows.palette = paletteOf(pixels, colors);
    // A full gray scale needs no palette.
    if (rows.palette.empty() || (colors == 1 && !pixels->alpha && rows.palette.size() > 16)) {
        // fileOf writes a palette wherever there is one, so it has to go before samples are
        // written.
        rows.palette.clear();
        putSamples(pixels, colors, &rows);
    } else {
        // Sorted like any palette, with black at 0 and white at 1, which is also what gray of one
        // bit means. A page that is all white needs both entries: with white alone its index would
        // be 0, and it would come out black.
        const std::vector<uint32_t> blackAndWhite = { 0x000000ff, 0xffffffff };
        const bool isPlain = std::includes(
            blackAndWhite.begin(), blackAndWhite.end(), rows.palette.begin(), rows.palette.end());
        if (isPlain) // readers make three bytes of each pixel with a palette
            rows.palette = blackAndWhite;
        // The palette may be cleared only after this, since the indexes are looked up in it.
        putIndexes(pixels, colors, &rows);
        rows.type = isPlain ? 0 : 3;
        if (isPlain)
            rows.palette.clear();
    }
    return fileOf(rows, pixels->alpha);
}

// The rows of `bits` must follow each other at whole bytes without further padding. The type stays
// 0, so a set bit is white, and `resize` leaves each filter byte at 0.
std::vector<Byte> fileOfBits(const Byte *bits, int width, int height)
{
    Rows rows;
    rows.width = width;
    rows.height = height;
    rows.channels = rows.bits = 1;
    const size_t length = rows.length();
    rows.bytes.resize((length + 1) * size_t(height));
    for (size_t y = 0; y < size_t(height); ++y)
        memcpy(&rows.bytes[(length + 1) * y + 1], bits + length * y, length);
    return fileOf(rows, false);
}

// Runs `make()`.
template <class Make> fz_buffer *newFile(fz_context *ctx, const Make &make)
{
    // Errors of fitz jump past destructors, so the vector comes from kw_with_new instead of being
    // a local one. The buffer that is answered has its own copy of the bytes.
    return kw_with_new<std::vector<Byte>>(ctx, [&](std::vector<Byte> *file) {
        *file = make();
        if (file->empty())
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory for a picture");
        return fz_new_buffer_from_copied_data(ctx, file->data(), file->size());
    });
}

} // namespace

fz_buffer *ofd_new_png(fz_context *ctx, const fz_pixmap *pixels)
{
    return newFile(ctx, [=] { return fileOf(pixels); });
}

fz_buffer *ofd_new_png_of_bits(fz_context *ctx, const unsigned char *bits, int width, int height)
{
    return newFile(ctx, [=] { return fileOfBits(bits, width, height); });
}
