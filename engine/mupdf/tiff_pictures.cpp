// MuPDF takes some TIFF pictures for noise: palettes whose values are no multiples of 257, differences
// between values of 16 bits or within tiles, tiles of single bits; and it refuses colours that are stored
// apart. libtiff reads these. Can go once MuPDF reads all pictures that libtiff's tools write, and looks at a
// file's size before it makes room for what a list is said to hold.
#include "engine/fitz/picture_profile.h"
#include "engine/fitz/tiff_file.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/stored_jpx.h"

#include <algorithm>
#include <iterator>

extern "C" {
// No __real_ twin is declared, since the wrapper below never calls one: it asks the wrapped
// subimage loader for picture 0.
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
    // Only the counts of these tags are held against the file's size; an oversized count of
    // another tag passes.
    static const size_t lists[] = { TIFFTAG_STRIPOFFSETS, TIFFTAG_STRIPBYTECOUNTS, TIFFTAG_COLORMAP,
        TIFFTAG_TILEOFFSETS, TIFFTAG_TILEBYTECOUNTS, TIFFTAG_JPEGTABLES, TIFFTAG_ICCPROFILE };
    const auto number = [&](size_t at, size_t bytes) { // 0 behind the end
        // 'M' files have the high byte first, others the low one: in an 'I' file the bytes 01 00
        // are read from the back, 00 then 01, and give 1. An empty file fails the range test
        // before *data is read.
        size_t value = 0;
        for (size_t i = 0; i < bytes && at + bytes <= size; ++i)
            value = value << 8 | data[*data == 'M' ? at + i : at + bytes - 1 - i];
        return value;
    };
    size_t left = size; // pictures may name each other in a circle
    // The inner loop leaves "at" behind the last entry, where the offset of the next picture
    // stands. Each picture takes its entries plus one from "left", so with 100 bytes a circle
    // through one picture of 9 entries ends after 10 rounds.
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
    // PackBits repeats a byte up to 128 times from two bytes, so 64 for each. A fax byte has 8
    // bits and so at most 8 rows: with rows of 216 bytes that is 1728.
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
    // A missing size stays 0 and passes this test; newScan and readPicture turn such a picture
    // down themselves.
    uint32_t width = 0, height = 0;
    uint16_t packing = COMPRESSION_NONE;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &packing);
    // At least 1, because for a fax the row becomes part of the divisor below.
    const int64_t row = std::max<int64_t>(TIFFScanlineSize64(file), 1),
                  slack = 4; // of files that are cut off
    // An unpacked picture of 800 x 100 single bits has rows of 100 bytes, 10000 in all. In a file
    // of 1000 bytes that is more than 4 * 1000, and is refused. For a fax the row cancels out,
    // which leaves height / 8 against the same bound.
    if (row * height / mostOfByte(packing, row) > slack * int64_t(size))
        fz_throw(ctx, FZ_ERROR_GENERIC, "the TIFF picture is said to be %u x %u, which its data never fill",
            width, height);
}

bool isScan(TIFF *file)
{
    // TIFFGetField leaves the variable alone where the tag is missing. PALETTE is above
    // MINISBLACK, so a picture that doesn't name its colours is no scan.
    uint16_t bits = 1, samples = 1, colours = PHOTOMETRIC_PALETTE;
    uint32_t length = 0;
    void *profile = nullptr;
    TIFFGetFieldDefaulted(file, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(file, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &colours);
    // A picture with a profile is left out, because newScan gives its image plain device gray.
    return bits == 1 && samples == 1 && colours <= PHOTOMETRIC_MINISBLACK && !TIFFIsTiled(file)
        && !TIFFGetField(file, TIFFTAG_ICCPROFILE, &length, &profile);
}

// Packed as PDF documents have it. Null where it is not, or in pieces.
fz_buffer *newFax(fz_context *ctx, TIFF *file, const unsigned char *data, size_t size)
{
    uint16_t packing = COMPRESSION_NONE, order = FILLORDER_MSB2LSB;
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &packing);
    TIFFGetFieldDefaulted(file, TIFFTAG_FILLORDER, &order);
    // The bytes are handed on unchanged, so they must be one run of group 4 codes. Each strip
    // starts its coding anew, so several can't simply be joined.
    if (packing != COMPRESSION_CCITTFAX4 || order != FILLORDER_MSB2LSB || TIFFNumberOfStrips(file) != 1)
        return nullptr;
    const uint64_t begin = TIFFGetStrileOffset(file, 0), length = TIFFGetStrileByteCount(file, 0);
    // "begin" is compared first, so that size - begin can't wrap around; adding the two numbers
    // from the file could.
    return begin < size && length && length <= size - begin
        ? fz_new_buffer_from_copied_data(ctx, data + begin, length)
        : nullptr;
}

// Its rows, of which the bits that are set are white. Null where some cannot be read.
fz_buffer *newRows(fz_context *ctx, TIFF *file, int height, bool whiteIsSet)
{
    const size_t row = size_t(TIFFScanlineSize64(file)), all = row * size_t(height);
    fz_buffer *const rows = fz_new_buffer(ctx, all);
    // libtiff writes straight into the buffer, so its length is moved on by hand. Each read may
    // fill only what is left, however long the strip claims to be.
    for (uint32_t i = 0; i < TIFFNumberOfStrips(file) && rows->len < all; ++i) {
        const tmsize_t count = TIFFReadEncodedStrip(
            file, i, rows->data + rows->len, tmsize_t(all - rows->len));
        if (count <= 0)
            break;
        rows->len += size_t(count);
    }
    if (rows->len < all) {
        fz_drop_buffer(ctx, rows);
        return nullptr;
    }
    // One-bit gray takes 1 for white. Where set bits are black, 0xF0 becomes 0x0F.
    for (size_t i = 0; i < all && !whiteIsSet; ++i)
        rows->data[i] = static_cast<unsigned char>(~rows->data[i]);
    return rows;
}

fz_image *newScan(fz_context *ctx, TIFF *file, const unsigned char *data, size_t size, bool unpacks)
{
    checkSize(ctx, file, size);
    uint16_t colours = PHOTOMETRIC_MINISWHITE;
    int width = 0, height = 0;
    TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &colours);
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
    // Only pictures of more pixels than this bound stay packed. Sizes beyond the range of int
    // arrive as negative numbers and are turned down here, too.
    if (width <= 0 || height <= 0 || int64_t(width) * height <= kw_most_whole_pixels)
        return nullptr;
    const bool whiteIsSet = colours == PHOTOMETRIC_MINISBLACK;
    // Without "unpacks" only a fax that can be passed on as it is makes a scan.
    fz_buffer *const fax = newFax(ctx, file, data, size),
                     *const bytes = fax || !unpacks ? fax : newRows(ctx, file, height, whiteIsSet);
    if (!bytes)
        return nullptr;
    fz_compressed_buffer *packed = nullptr;
    fz_try(ctx) packed = fz_malloc_struct(ctx, fz_compressed_buffer);
    // Until "packed" has the buffer, nobody else would drop it.
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_rethrow(ctx);
    }
    packed->buffer = bytes;
    packed->params.type = fax ? FZ_IMAGE_FAX : FZ_IMAGE_RAW;
    // The -1 stands for group 4. Where set bits are white, pixels coded as black must come out as
    // 1, hence the flag.
    if (fax)
        packed->params.u.fax = { width, height, -1, 0, 0, 1, whiteIsSet, 0 };
    return fz_new_image_from_compressed_buffer(
        ctx, width, height, 1, fz_device_gray(ctx), 96, 96, 0, 0, nullptr, nullptr, packed, nullptr);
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
    // The caller drops its own reference in any case, so the same pixmap needs a second one.
    if (!opaque)
        return fz_keep_pixmap(ctx, pixels);
    fz_pixmap *const result = fz_new_pixmap(
        ctx, gray ? fz_device_gray(ctx) : fz_device_rgb(ctx), pixels->w, pixels->h, nullptr, 0);
    const unsigned char *from = pixels->samples;
    unsigned char *to = result->samples;
    // Four bytes are read for each pixel, but only one or three kept. Gray pictures have equal
    // red, green and blue, so 10 10 10 255 becomes 10.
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
    // TIFFRGBAImageEnd may only follow a successful begin, so this return stands before the
    // fz_try.
    if (!isMisread(file) || !TIFFRGBAImageBegin(&image, file, 0, reason))
        return nullptr;
    fz_pixmap *all = nullptr, *result = nullptr;
    fz_var(all);
    fz_var(result);
    fz_try(ctx)
    {
        // Dividing avoids an overflow: at a height of 20000 the width may be 13421 at most. Four
        // bytes a pixel make 1 GiB the limit.
        if (image.width && image.height && image.width <= most / image.height) {
            all = fz_new_pixmap(ctx, fz_device_rgb(ctx), int(image.width), int(image.height), nullptr, 1);
            // Pixels that libtiff leaves unwritten are then blank instead of old memory.
            fz_clear_pixmap(ctx, all);
            image.orientation = image.req_orientation = ORIENTATION_TOPLEFT; // as the rows are stored
            // libtiff puts red into the lowest byte of each number, so on a little-endian machine
            // the bytes lie as red, green, blue, alpha, just as the pixmap has them.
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
    // The samples stay as they are and only their meaning changes. The pixmap takes over the
    // reference to the new space; without one it keeps its device space.
    if (space) {
        fz_drop_colorspace(ctx, pixels->colorspace);
        pixels->colorspace = space;
    }
}

} // namespace

fz_image *kw_new_scan_of_tiff(
    fz_context *ctx, const unsigned char *data, size_t size, int picture, bool unpacks)
{
    checkLists(ctx, data, size);
    TIFF *const file = kw_open_tiff(data, size, picture);
    fz_image *scan = nullptr;
    fz_var(scan);
    fz_try(ctx)
    {
        if (file && isScan(file))
            scan = newScan(ctx, file, data, size, unpacks);
    }
    fz_always(ctx)
    {
        if (file)
            TIFFClose(file);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return scan;
}

fz_pixmap *__wrap_fz_load_tiff_subimage(fz_context *ctx, const unsigned char *data, size_t size, int page)
{
    checkLists(ctx, data, size);
    TIFF *const file = kw_open_tiff(data, size, page);
    fz_pixmap *pixels = nullptr;
    fz_var(pixels);
    fz_try(ctx)
    {
        // This must come before either reader makes room for pixels.
        if (file)
            checkSize(ctx, file, size);
        pixels = file ? readPicture(ctx, file) : nullptr;
        if (!pixels)
            pixels = __real_fz_load_tiff_subimage(ctx, data, size, page);
        // The profile is put on whichever reader made the pixels. If this throws, they exist
        // already, so fz_catch has to drop them.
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
    // No pixels are made here, so the lists are checked but not the size.
    checkLists(ctx, data, size);
    __real_fz_load_tiff_info(ctx, data, size, width, height, xres, yres, colorspace);
}
