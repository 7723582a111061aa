/*
 * Turns pixmaps into images whose samples lie deflated in memory, in the row layout of PNG.
 * kw_new_packed_image brings the pixels to gray, RGB or BGR, then has pack() make a gray image of
 * the opacity, which becomes the mask of a second one with the colours. Both go the same way: rows
 * are copied out, have the row above subtracted and are deflated. kw_filter_row and
 * kw_wants_filter stand apart: they choose a filter for each row and measure whether filtering
 * pays.
 */
#include "engine/fitz/packed_image.h"

#include "engine/fitz/util.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <libdeflate.h>
#include <vector>

namespace {

// Rows as PNG has them: a byte that says how the row is told, and the row.
struct Rows {
    unsigned char *data;
    size_t length; // of a row, without that byte
    // Of all rows with their leading bytes: 4 rows of 10 gray pixels make 4 * 11 = 44.
    size_t size;
};

const unsigned char likeTheRowAbove = 2;

void copyOpacity(const fz_pixmap *pixmap, const Rows &rows)
{
    unsigned char *to = rows.data;
    for (int y = 0; y < pixmap->h; ++y) {
        const unsigned char *from = pixmap->samples + y * pixmap->stride + pixmap->n - 1;
        *to++ = likeTheRowAbove;
        for (int x = 0; x < pixmap->w; ++x, from += pixmap->n)
            *to++ = *from;
    }
}

// As they were before their opacity weakened them. Where nothing is seen the colour beside it goes on:
// readers that smooth the picture mix it into the edge.
void copyColors(const fz_pixmap *pixmap, bool reversed, const Rows &rows)
{
    const int colors = pixmap->n - 1;
    unsigned char *to = rows.data;
    for (int y = 0; y < pixmap->h; ++y) {
        const unsigned char *from = pixmap->samples + y * pixmap->stride;
        // White again in each row, so transparent pixels at its left end take no colour from the
        // row before.
        unsigned char color[3] = { 255, 255, 255 };
        *to++ = likeTheRowAbove;
        for (int x = 0; x < pixmap->w; ++x, from += pixmap->n) {
            const int opacity = from[colors];
            for (int i = 0; i < colors; ++i) {
                // Colours are stored multiplied by their opacity. Dividing undoes that, rounded:
                // 64 at opacity 128 gives (64 * 255 + 64) / 128 = 128. At 0 the last colour stays.
                // BGR is read backwards, so the rows are RGB.
                if (opacity > 0)
                    color[i] = (unsigned char)std::min(
                        255, (from[reversed ? colors - 1 - i : i] * 255 + opacity / 2) / opacity);
                *to++ = color[i];
            }
        }
    }
}

void subtractRowsAbove(const Rows &rows)
{
    // From the last row up, since each needs the one above as it was before its own subtraction.
    // The first row stays as it is: PNG takes the row above it as zeros. Differences wrap at 256:
    // 3 below 5 becomes 254.
    for (unsigned char *row = rows.data + rows.size - rows.length; row > rows.data + 1;
         row -= rows.length + 1) {
        const unsigned char *const above = row - rows.length - 1;
        for (size_t i = 0; i < rows.length; ++i)
            row[i] = (unsigned char)(row[i] - above[i]);
    }
}

fz_image *pack(fz_context *ctx, const fz_pixmap *pixmap, bool opacity, fz_image *mask)
{
    const int colors = opacity ? 1 : pixmap->n - 1;
    const size_t length = size_t(pixmap->w) * size_t(colors), size = (length + 1) * size_t(pixmap->h);
    const Rows rows = { static_cast<unsigned char *>(fz_malloc(ctx, size)), length, size };
    fz_compressed_buffer *packed = nullptr;
    fz_image *image = nullptr;
    fz_var(packed);
    fz_try(ctx)
    {
        if (opacity)
            copyOpacity(pixmap, rows);
        else
            copyColors(pixmap, pixmap->colorspace == fz_device_bgr(ctx), rows);
        subtractRowsAbove(rows);
        packed = fz_malloc_struct(ctx, fz_compressed_buffer);
        packed->params.type = FZ_IMAGE_FLATE;
        packed->params.u.flate.columns = pixmap->w;
        packed->params.u.flate.colors = colors;
        packed->params.u.flate.bpc = 8;
        // Gives 12, PDF's number for PNG rows that are told by the row above.
        packed->params.u.flate.predictor = 10 + likeTheRowAbove;
        packed->buffer = kw_new_deflated(ctx, rows.data, rows.size);
        // The image takes over the buffer, even when making it fails. So `packed` is cleared
        // before the call, or the cleanup would drop it twice.
        fz_compressed_buffer *taken = packed;
        packed = nullptr;
        image = fz_new_image_from_compressed_buffer(ctx, pixmap->w, pixmap->h, 8,
            colors == 1 ? fz_device_gray(ctx) : fz_device_rgb(ctx), 96, 96, 0, 0, nullptr, nullptr, taken,
            mask);
    }
    fz_always(ctx)
    {
        fz_drop_compressed_buffer(ctx, packed);
        fz_free(ctx, rows.data);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return image;
}

} // namespace

// Whichever of left (a), above (b) and corner (c) is nearest to a + b - c; ties go to a, then b.
// The distance to a shortens to |b - c|, that to b to |a - c|. For 10, 20 and 12 they are 8, 2 and
// 6, so the guess is 20.
static int paeth(int a, int b, int c)
{
    const int pa = abs(b - c), pb = abs(a - c), pc = abs(a + b - 2 * c), nearer = pb <= pc ? b : c;
    return pa <= std::min(pb, pc) ? a : nearer;
}

// Tries each filter and keeps the one whose bytes are nearest to zero.
void kw_filter_row(const unsigned char *row, const unsigned char *above, size_t length, size_t step,
    unsigned char *out, unsigned char *trial)
{
    long least = -1;
    const auto tryOut = [=, &least](int filter, const auto &guess) { // from what is left, above and between
        long sum = 0;
        const auto put = [=, &sum](size_t i, int guessed) {
            // The sum takes the byte as signed: 254 counts as 2, since it is a small step down.
            trial[i + 1] = (unsigned char)(row[i] - guessed);
            sum += abs(int(static_cast<signed char>(trial[i + 1])));
        };
        trial[0] = (unsigned char)filter;
        for (size_t i = 0; i < std::min(step, length); ++i)
            put(i, guess(0, above[i], 0));
        for (size_t i = step; i < length; ++i)
            put(i, guess(row[i - step], above[i], above[i - step]));
        // On a tie the filter that was tried first stays in `out`.
        if (least < 0 || sum < least) {
            least = sum;
            memcpy(out, trial, length + 1);
        }
    };
    tryOut(0, [](int, int, int) { return 0; });
    tryOut(1, [](int left, int, int) { return left; });
    tryOut(2, [](int, int up, int) { return up; });
    tryOut(4, [](int left, int up, int corner) { return paeth(left, up, corner); }); // 3 is hardly ever best
}

bool kw_wants_filter(const unsigned char *data, size_t rows, size_t length, size_t step)
{
    const size_t count = std::min<size_t>(rows, 32);
    // Of 100 rows these are 34 to 65. The first of them is filtered as if zeros were above it.
    data += (rows - count) / 2 * length;
    std::vector<unsigned char> filtered(count * (length + 1)), trial(length + 1), nothing(length);
    for (size_t i = 0; i < count; ++i)
        kw_filter_row(data + i * length, i ? data + (i - 1) * length : nothing.data(), length, step,
            &filtered[i * (length + 1)], trial.data());
    libdeflate_compressor *const deflater = libdeflate_alloc_compressor(6);
    // Enough for the plain bytes, too: they are fewer, without a filter byte for each row.
    std::vector<unsigned char> packed(
        deflater ? libdeflate_zlib_compress_bound(deflater, filtered.size()) : 0);
    const auto sizeOf = [&](const unsigned char *bytes, size_t size) {
        return libdeflate_zlib_compress(deflater, bytes, size, packed.data(), packed.size());
    };
    // Without a compressor the answer is no, and neither size is measured.
    const bool wants = deflater && sizeOf(filtered.data(), filtered.size()) < sizeOf(data, count * length);
    libdeflate_free_compressor(deflater);
    return wants;
}

fz_buffer *kw_new_deflated(fz_context *ctx, const unsigned char *data, size_t length)
{
    libdeflate_compressor *deflater = libdeflate_alloc_compressor(6);
    unsigned char *packed = nullptr;
    fz_buffer *result = nullptr;
    // fz_try rests on setjmp: without this, the cleanup after an error might see an old value of
    // the pointer.
    fz_var(packed);
    fz_try(ctx)
    {
        if (!deflater)
            fz_throw(ctx, FZ_ERROR_MEMORY, "no memory for a picture");
        const size_t room = libdeflate_zlib_compress_bound(deflater, length);
        packed = static_cast<unsigned char *>(fz_malloc(ctx, room));
        const size_t written = libdeflate_zlib_compress(deflater, data, length, packed, room);
        result = fz_new_buffer_from_copied_data(ctx, packed, written); // the room was for the worst case
    }
    fz_always(ctx)
    {
        fz_free(ctx, packed);
        libdeflate_free_compressor(deflater);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

fz_image *kw_new_packed_image(fz_context *ctx, fz_pixmap *pixmap)
{
    fz_colorspace *const colors = pixmap->colorspace;
    fz_pixmap *shown = nullptr;
    fz_image *mask = nullptr, *image = nullptr;
    fz_var(shown);
    fz_var(mask);
    fz_try(ctx)
    {
        const bool usual = !colors || colors == fz_device_gray(ctx) || colors == fz_device_rgb(ctx)
            || colors == fz_device_bgr(ctx);
        // Either way this is a reference of its own, so one drop below suits both. Other colour
        // spaces, such as CMYK, become RGB, as pack() labels its images gray or RGB.
        shown = usual ? fz_keep_pixmap(ctx, pixmap)
                      : fz_convert_pixmap(
                          ctx, pixmap, fz_device_rgb(ctx), nullptr, nullptr, fz_default_color_params, 1);
        mask = kw_is_opaque(shown) ? nullptr : pack(ctx, shown, true, nullptr);
        image = pack(ctx, shown, false, mask);
    }
    fz_always(ctx)
    {
        fz_drop_image(ctx, mask);
        fz_drop_pixmap(ctx, shown);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return image;
}
