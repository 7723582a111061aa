// Where the data of a picture ends early MuPDF shows black, and other readers the paper. Can go once it
// leaves the rest white, and tells when that is all, and knows how wide a part of a turned picture is.
//
// For small sizes MuPDF takes the low frequencies of a JPEG alone, which may say another amount than its
// pixels.
#include "engine/fitz/lost_pictures.h"

#include "engine/mupdf/faxes.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/stored_jpx.h"
#include "engine/mupdf/time_limit.h"

#include <cmath>
#include <cstring>

KW_REDIRECT(fz_get_pixmap_from_image);
KW_REDIRECT(fz_open_image_decomp_stream_from_buffer);

namespace {

thread_local fz_image *decoded = nullptr;

// The picture's data, and then white without end, if anybody knows which colour that is.
struct WholeData {
    fz_stream *data;
    int64_t wanted; // bytes of all its pixels
    bool has_white;
    unsigned char white[1024];
};

int next(fz_context *ctx, fz_stream *stream, size_t most)
{
    const auto whole = static_cast<WholeData *>(stream->state);
    kw_spend(ctx, 32);
    const size_t count = fz_available(ctx, whole->data, most);
    if (!count && !whole->has_white)
        return EOF;
    whole->wanted -= int64_t(count);
    unsigned char *const begin = count ? whole->data->rp : whole->white;
    stream->rp = begin;
    stream->wp = begin + (count ? count : sizeof whole->white);
    if (count)
        whole->data->rp = whole->data->wp;
    stream->pos += stream->wp - begin;
    return *stream->rp++;
}

// What is packed has its sum behind the last pixel, and with a wrong bit often more pixels.
void readToItsEnd(fz_context *ctx, fz_stream *data)
{
    const size_t piece = 1 << 12;
    fz_try(ctx) while (fz_available(ctx, data, piece)) data->rp = data->wp;
    fz_catch(ctx) fz_warn(ctx, "the end of a picture cannot be read: %s", fz_caught_message(ctx));
}

void drop(fz_context *ctx, void *state)
{
    const auto whole = static_cast<WholeData *>(state);
    if (whole->wanted <= 0) // else only a part of the picture was asked for
        readToItsEnd(ctx, whole->data);
    fz_drop_stream(ctx, whole->data);
    fz_free(ctx, whole);
}

int64_t sizeOf(const fz_image *image)
{
    return (int64_t(image->w) * image->n * image->bpc + 7) / 8 * image->h;
}

fz_stream *newWhole(fz_context *ctx, fz_stream *data, int64_t wanted, int white)
{
    WholeData *whole = nullptr;
    fz_var(whole);
    fz_try(ctx) whole = fz_malloc_struct(ctx, WholeData);
    fz_catch(ctx)
    {
        fz_drop_stream(ctx, data);
        fz_rethrow(ctx);
    }
    whole->data = data;
    whole->wanted = wanted;
    whole->has_white = white >= 0;
    memset(whole->white, white, sizeof whole->white);
    return fz_new_stream(ctx, whole, next, drop);
}

} // namespace

fz_pixmap *__wrap_fz_get_pixmap_from_image(
    fz_context *ctx, fz_image *image, const fz_irect *part, fz_matrix *ctm, int *width, int *height)
{
    // Of a photo without a byte MuPDF reads the first ones.
    if (const fz_compressed_buffer *const packed = fz_compressed_image_buffer(ctx, image);
        packed && !packed->buffer->data)
        fz_throw(ctx, FZ_ERROR_GENERIC, "nothing of the picture can be read");
    fz_image *const before = decoded;
    fz_pixmap *pixels = nullptr;
    fz_var(pixels);
    decoded = image;
    fz_try(ctx) pixels = __real_fz_get_pixmap_from_image(ctx, image, part, ctm, width, height);
    fz_always(ctx) decoded = before;
    fz_catch(ctx) fz_rethrow(ctx);
    // Of a part of a turned picture MuPDF mistakes the sides, and leaves pixels out where it should mix them.
    if (ctm && width && height) {
        *width = int(std::hypot(ctm->a, ctm->b));
        *height = int(std::hypot(ctm->c, ctm->d));
    }
    return pixels;
}

fz_stream *__wrap_fz_open_image_decomp_stream_from_buffer(
    fz_context *ctx, fz_compressed_buffer *buffer, int *l2factor)
{
    if (!decoded || fz_compressed_image_buffer(ctx, decoded) != buffer)
        return __real_fz_open_image_decomp_stream_from_buffer(ctx, buffer, l2factor);
    int whole = 0;
    const bool isWhole = buffer->params.type == FZ_IMAGE_JPEG
        && int64_t(decoded->w) * decoded->h <= kw_most_whole_pixels;
    fz_stream *data = buffer->params.type == FZ_IMAGE_FAX
        ? kw_open_fax(ctx, buffer, decoded->h, kw_refuses_lost_pictures)
        : __real_fz_open_image_decomp_stream_from_buffer(ctx, buffer, isWhole ? &whole : l2factor);
    if (kw_refuses_lost_pictures && buffer->params.type != FZ_IMAGE_RAW && !fz_available(ctx, data, 1)) {
        fz_drop_stream(ctx, data);
        fz_throw(ctx, FZ_ERROR_GENERIC, "nothing of the picture can be read");
    }
    const int64_t wanted = buffer->params.type == FZ_IMAGE_FLATE || buffer->params.type == FZ_IMAGE_FAX
        ? sizeOf(decoded)
        : INT64_MAX;
    if (fz_colorspace_is_indexed(ctx, decoded->colorspace)) // nobody knows which one is white
        return newWhole(ctx, data, wanted, -1);
    const bool ink = fz_colorspace_is_subtractive(ctx, decoded->colorspace);
    const bool turned = decoded->use_decode && decoded->decode[0] > decoded->decode[1];
    return newWhole(ctx, data, wanted, ink == turned ? 255 : 0);
}
