#include "engine/ofd/write/picture_file.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/picture_profile.h"
#include "engine/fitz/seen_picture.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace {

// Samples mean what they say: no array turns them round, no colour is left out.
bool isPlain(const fz_image *image)
{
    return !image->use_decode && !image->use_colorkey && !image->imagemask;
}

// A file of its own that every reader shows in the right colours; null else.
const char *storedAs(fz_context *ctx, fz_image *image)
{
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    if (!stored || !isPlain(image))
        return nullptr;
    const auto colors = fz_colorspace_type(ctx, image->colorspace);
    const bool usual = (colors == FZ_COLORSPACE_GRAY || colors == FZ_COLORSPACE_RGB)
        && (fz_colorspace_is_device(ctx, image->colorspace)
            || kw_brings_profile(ctx, stored->buffer, image->colorspace));
    switch (stored->params.type) {
    case FZ_IMAGE_JPEG:
        return usual && stored->params.u.jpeg.color_transform != 0 ? "jpeg" : nullptr;
    case FZ_IMAGE_JPX:
        return usual ? "jp2" : nullptr;
    case FZ_IMAGE_PNG:
        return "png";
    case FZ_IMAGE_BMP:
        return "bmp";
    case FZ_IMAGE_GIF:
        return "gif";
    case FZ_IMAGE_TIFF:
        return "tiff";
    default:
        return nullptr;
    }
}

void put(fz_context *ctx, fz_buffer *out, std::initializer_list<int> values)
{
    for (const int value : values)
        fz_append_int16_le(ctx, out, value);
}

// A fax page keeps its bytes, too: a TIFF file is a head before them.
fz_buffer *newFaxFile(fz_context *ctx, const fz_image *image, const fz_compressed_buffer *stored)
{
    const auto &fax = stored->params.u.fax;
    const int entries = 8, start = 8 + 2 + 12 * entries + 4;
    const size_t length = stored->buffer->len;
    fz_buffer *file = fz_new_buffer(ctx, length + size_t(start));
    fz_try(ctx)
    {
        fz_append_data(ctx, file, "II*\0\10\0\0\0", 8);
        put(ctx, file, { entries });
        const int fields[entries][2] = { { 256, image->w }, { 257, image->h }, { 258, 1 }, { 259, 4 },
            { 262, fax.black_is_1 ? 1 : 0 }, { 273, start }, { 278, image->h }, { 279, int(length) } };
        for (const auto &field : fields) {
            put(ctx, file, { field[0], 4, 1, 0 });
            fz_append_int32_le(ctx, file, field[1]);
        }
        fz_append_int32_le(ctx, file, 0);
        fz_append_buffer(ctx, file, stored->buffer);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, file);
        fz_rethrow(ctx);
    }
    return file;
}

bool isFax(fz_context *ctx, fz_image *image)
{
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    if (!stored || stored->params.type != FZ_IMAGE_FAX || !isPlain(image) || image->bpc != 1 || image->n != 1
        || !fz_colorspace_is_device_gray(ctx, image->colorspace))
        return false;
    const auto &fax = stored->params.u.fax;
    return fax.k < 0 && !fax.encoded_byte_align && fax.columns == image->w;
}

// Packed, and no file: unpacked they are rows of samples.
bool holdsRows(int type)
{
    return type != FZ_IMAGE_UNKNOWN && (type < FZ_IMAGE_BMP || type == FZ_IMAGE_JBIG2);
}

// Small pictures are meant to show their squares, where readers would smooth them.
int enlargementOf(int width, int height)
{
    const int side = std::max(width, height);
    return side <= 32 ? std::min(256 / side, 16) : 1; // patterns repeat the smallest thousands of times
}

fz_pixmap *newEnlarged(fz_context *ctx, const fz_pixmap *pixels, int times)
{
    fz_pixmap *large = fz_new_pixmap(
        ctx, pixels->colorspace, pixels->w * times, pixels->h * times, nullptr, pixels->alpha);
    for (int y = 0; y < large->h; ++y) {
        const unsigned char *const from = pixels->samples + ptrdiff_t(y / times) * pixels->stride;
        unsigned char *to = large->samples + ptrdiff_t(y) * large->stride;
        for (int x = 0; x < large->w; ++x, to += large->n)
            memcpy(to, from + x / times * large->n, large->n);
    }
    return large;
}

// Scans in black and white have a bit for each pixel, and so has a PNG: none becomes a byte on its way. Null
// for other pictures, and where some rows are missing.
fz_buffer *newFileOfBits(fz_context *ctx, fz_image *image)
{
    fz_compressed_buffer *const stored = fz_compressed_image_buffer(ctx, image);
    if (!stored || !holdsRows(stored->params.type) || image->bpc != 1 || image->n != 1 || image->imagemask
        || image->use_colorkey || !fz_colorspace_is_device_gray(ctx, image->colorspace)
        || enlargementOf(image->w, image->h) > 1)
        return nullptr;
    const size_t length = size_t(image->w + 7) / 8 * size_t(image->h);
    const bool turned = image->use_decode && image->decode[0] > image->decode[1];
    return kw_with(ctx, fz_new_buffer(ctx, length), fz_drop_buffer, [=](fz_buffer *rows) {
        rows->len = kw_with(ctx, fz_open_image_decomp_stream_from_buffer(ctx, stored, nullptr),
            fz_drop_stream, [=](fz_stream *stream) { return fz_read(ctx, stream, rows->data, length); });
        for (size_t i = 0; turned && i < rows->len; ++i)
            rows->data[i] = static_cast<unsigned char>(~rows->data[i]);
        return rows->len < length ? nullptr : ofd_new_png_of_bits(ctx, rows->data, image->w, image->h);
    });
}

} // namespace

fz_pixmap *ofd_new_picture_pixels(fz_context *ctx, fz_image *image)
{
    fz_pixmap *pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr),
              *usual = nullptr;
    fz_colorspace *colors = pixels->n - pixels->alpha == 1 && fz_colorspace_is_gray(ctx, pixels->colorspace)
        ? fz_device_gray(ctx)
        : fz_device_rgb(ctx);
    if (!pixels->colorspace) { // of a mask
        fz_try(ctx)
        {
            usual = fz_new_pixmap(ctx, fz_device_gray(ctx), pixels->w, pixels->h, nullptr, 0);
            for (int y = 0; y < pixels->h; ++y)
                memcpy(usual->samples + ptrdiff_t(y) * usual->stride,
                    pixels->samples + ptrdiff_t(y) * pixels->stride, size_t(pixels->w));
        }
        fz_always(ctx) fz_drop_pixmap(ctx, pixels);
        fz_catch(ctx) fz_rethrow(ctx);
        return usual;
    }
    if (pixels->colorspace == colors && !pixels->s)
        return pixels;
    fz_try(ctx) usual = fz_convert_pixmap(ctx, pixels, colors, nullptr, nullptr, fz_default_color_params, 1);
    fz_always(ctx) fz_drop_pixmap(ctx, pixels);
    fz_catch(ctx) fz_rethrow(ctx);
    return usual;
}

// The same picture with other bytes: a JPEG, or its samples as they are. Its mask stays with the old one.
static fz_image *newWithBytes(fz_context *ctx, fz_image *image, fz_buffer *file, bool jpeg)
{
    fz_compressed_buffer *packed = nullptr;
    fz_var(packed);
    fz_try(ctx)
    {
        packed = fz_malloc_struct(ctx, fz_compressed_buffer);
        packed->params = fz_compressed_image_buffer(ctx, image)->params;
        if (!jpeg)
            packed->params.type = FZ_IMAGE_RAW;
        packed->buffer = fz_keep_buffer(ctx, file);
    }
    fz_always(ctx) fz_drop_buffer(ctx, file);
    fz_catch(ctx) fz_rethrow(ctx);
    fz_image *const made = fz_new_image_from_compressed_buffer(ctx, image->w, image->h, image->bpc,
        image->colorspace, image->xres, image->yres, image->interpolate, image->imagemask,
        image->use_decode ? image->decode : nullptr, image->use_colorkey ? image->colorkey : nullptr, packed,
        nullptr);
    made->invert_cmyk_jpeg = image->invert_cmyk_jpeg;
    return made;
}

static fz_image *newSeen(fz_context *ctx, fz_image *image, const kw_seen_parts &seen)
{
    fz_compressed_buffer *const stored = fz_compressed_image_buffer(ctx, image);
    const int type = stored ? stored->params.type : int(FZ_IMAGE_UNKNOWN);
    if (type == FZ_IMAGE_JPEG)
        if (fz_buffer *const jpeg = kw_new_seen_jpeg(ctx, stored->buffer, seen))
            return newWithBytes(ctx, image, jpeg, true);
    if (holdsRows(type)) {
        fz_buffer *const rows = kw_with(ctx, fz_open_image_decomp_stream_from_buffer(ctx, stored, nullptr),
            fz_drop_stream, [=](fz_stream *stream) { return fz_read_all(ctx, stream, 1 << 16); });
        kw_blank_unseen(rows->data, rows->len, image->w, image->h, seen);
        return newWithBytes(ctx, image, rows, false);
    }
    return kw_with(ctx, ofd_new_picture_pixels(ctx, image), fz_drop_pixmap, [&](fz_pixmap *pixels) {
        kw_blank_unseen(
            pixels->samples, size_t(pixels->h) * size_t(pixels->stride), pixels->w, pixels->h, seen);
        const char *suffix = nullptr;
        return kw_with(ctx, ofd_pack_picture(ctx, image, pixels, false, &suffix), fz_drop_buffer,
            [=](fz_buffer *file) { return fz_new_image_from_buffer(ctx, file); });
    });
}

fz_image *ofd_new_seen_picture(fz_context *ctx, fz_image *image, fz_rect part)
{
    return kw_with_new<kw_seen_parts>(ctx, [=](kw_seen_parts *seen) {
        seen->push_back(part);
        if (fz_is_empty_rect(part) || kw_is_seen_whole(image->w, image->h, *seen))
            return fz_keep_image(ctx, image);
        fz_image *const made = newSeen(ctx, image, *seen);
        fz_try(ctx)
        {
            if (image->mask)
                made->mask = ofd_new_seen_picture(ctx, image->mask, part);
        }
        fz_catch(ctx)
        {
            fz_drop_image(ctx, made);
            fz_rethrow(ctx);
        }
        return made;
    });
}

bool ofd_keeps_picture_bytes(fz_context *ctx, fz_image *image)
{
    return storedAs(ctx, image) || isFax(ctx, image);
}

fz_buffer *ofd_pack_picture(
    fz_context *ctx, fz_image *image, const fz_pixmap *pixels, bool lossy_pixels, const char **suffix)
{
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    const int type = stored ? stored->params.type : int(FZ_IMAGE_UNKNOWN);
    const bool lossy = type == FZ_IMAGE_JPEG || type == FZ_IMAGE_JPX || type == FZ_IMAGE_JXR
        || (!stored && lossy_pixels);
    const bool again = lossy && !pixels->alpha && pixels->w * pixels->h > 4096;
    *suffix = again ? "jpeg" : "png";
    return again ? ofd_new_jpeg(ctx, pixels) : ofd_new_png(ctx, pixels);
}

fz_buffer *ofd_without_camera_words(fz_context *ctx, fz_buffer *file)
{
    fz_buffer *plain = nullptr;
    fz_var(plain);
    fz_try(ctx) plain = kw_new_plain_photo(ctx, file);
    fz_catch(ctx) fz_warn(ctx, "a picture stays as it is: %s", fz_caught_message(ctx));
    if (!plain)
        return file;
    fz_drop_buffer(ctx, file);
    return plain;
}

fz_buffer *ofd_new_picture_file(fz_context *ctx, fz_image *image, bool lossy_pixels, const char **suffix)
{
    *suffix = storedAs(ctx, image);
    if (*suffix)
        if (fz_buffer *const plain = kw_new_plain_photo(ctx, fz_compressed_image_buffer(ctx, image)->buffer))
            return plain;
    if (isFax(ctx, image)) {
        *suffix = "tiff";
        return newFaxFile(ctx, image, fz_compressed_image_buffer(ctx, image));
    }
    *suffix = "png";
    if (fz_buffer *const bits = newFileOfBits(ctx, image))
        return bits;
    fz_pixmap *pixels = ofd_new_picture_pixels(ctx, image), *large = nullptr;
    fz_buffer *file = nullptr;
    fz_var(large);
    fz_var(file);
    fz_try(ctx)
    {
        const bool squares = fz_compressed_image_buffer(ctx, image) && !image->interpolate;
        const int times = squares ? enlargementOf(pixels->w, pixels->h) : 1;
        large = times > 1 ? newEnlarged(ctx, pixels, times) : fz_keep_pixmap(ctx, pixels);
        file = ofd_pack_picture(ctx, image, large, lossy_pixels, suffix);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, large);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return file;
}

fz_buffer *ofd_new_stencil_file(fz_context *ctx, fz_image *stencil, const unsigned char color[3])
{
    fz_pixmap *shape = fz_get_pixmap_from_image(ctx, stencil, nullptr, nullptr, nullptr, nullptr),
              *pixels = nullptr;
    fz_buffer *file = nullptr;
    fz_var(pixels);
    fz_var(file);
    fz_try(ctx)
    {
        const int times = enlargementOf(shape->w, shape->h);
        pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), shape->w * times, shape->h * times, nullptr, 1);
        for (int y = 0; y < pixels->h; ++y) {
            const unsigned char *from = shape->samples + ptrdiff_t(y / times) * shape->stride;
            unsigned char *to = pixels->samples + ptrdiff_t(y) * pixels->stride;
            for (int x = 0; x < pixels->w; ++x, to += 4) {
                const unsigned char alpha = from[x / times * shape->n];
                for (int i = 0; i < 3; ++i)
                    to[i] = (unsigned char)((color[i] * alpha + 127) / 255);
                to[3] = alpha;
            }
        }
        file = ofd_new_png(ctx, pixels);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixels);
        fz_drop_pixmap(ctx, shape);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return file;
}
