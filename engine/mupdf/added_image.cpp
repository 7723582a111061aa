// What MuPDF leaves to do when it puts a picture into a PDF document. Can go once pdf_add_image does it
// itself.
#include "engine/fitz/packed_image.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_add_image);

// JPEG files hold CMYK inverted. MuPDF knows it when it draws them, but not here.
static void invertCmyk(fz_context *ctx, fz_image *image, pdf_obj *added)
{
    const fz_compressed_buffer *file = fz_compressed_image_buffer(ctx, image);
    if (!image->invert_cmyk_jpeg || image->n != 4 || !file || file->params.type != FZ_IMAGE_JPEG)
        return;
    pdf_obj *decode = pdf_dict_put_array(ctx, added, PDF_NAME(Decode), 8);
    for (int i = 0; i < 8; ++i)
        pdf_array_push_int(ctx, decode, i % 2 ? 0 : 1);
}

namespace {

struct Pixels {
    const unsigned char *data;
    size_t rows, length; // of a row
    size_t step;         // bytes of a pixel; 0: it has less than one, or cannot be told
};

Pixels pixelsOf(fz_context *ctx, pdf_obj *added, const fz_buffer *bytes)
{
    const size_t width = size_t(std::max(pdf_dict_get_int(ctx, added, PDF_NAME(Width)), 1)),
                 height = size_t(std::max(pdf_dict_get_int(ctx, added, PDF_NAME(Height)), 1));
    const bool whole = pdf_dict_get_int(ctx, added, PDF_NAME(BitsPerComponent)) == 8
        && bytes->len % (width * height) == 0;
    return { bytes->data, height, bytes->len / height, whole ? bytes->len / width / height : 0 };
}

// Deflates the pixels, or what PNG's filters leave of them.
fz_buffer *newPacked(fz_context *ctx, const Pixels &pixels, bool filter)
{
    if (!filter)
        return kw_new_deflated(ctx, pixels.data, pixels.rows * pixels.length);
    const size_t length = pixels.length;
    fz_buffer *packed = nullptr;
    // The rows, room to try filters in, and what stands above the first one.
    unsigned char *rows = static_cast<unsigned char *>(fz_calloc(ctx, pixels.rows + 2, length + 1));
    unsigned char *const trial = rows + pixels.rows * (length + 1), *const nothing = trial + length + 1;
    fz_try(ctx)
    {
        for (size_t i = 0; i < pixels.rows; ++i) {
            const unsigned char *row = pixels.data + i * length;
            kw_filter_row(
                row, i ? row - length : nothing, length, pixels.step, rows + i * (length + 1), trial);
        }
        packed = kw_new_deflated(ctx, rows, pixels.rows * (length + 1));
    }
    fz_always(ctx) fz_free(ctx, rows);
    fz_catch(ctx) fz_rethrow(ctx);
    return packed;
}

// Photos pack better with filters, drawings without: some rows from the middle tell.
bool wantsFilter(fz_context *ctx, const Pixels &pixels)
{
    if (pixels.step < 1 || pixels.step > 4)
        return false;
    Pixels some = pixels;
    some.rows = std::min<size_t>(pixels.rows, 32);
    some.data += (pixels.rows - some.rows) / 2 * pixels.length;
    size_t lengths[2];
    for (const bool filter : { false, true }) {
        fz_buffer *packed = newPacked(ctx, some, filter);
        lengths[filter] = packed->len;
        fz_drop_buffer(ctx, packed);
    }
    return lengths[true] < lengths[false];
}

// Unpacked pixels would stay in memory until the document is written, those of all its pictures at once.
void pack(fz_context *ctx, pdf_document *pdf, pdf_obj *added)
{
    if (!pdf_is_stream(ctx, added) || pdf_dict_get(ctx, added, PDF_NAME(Filter)))
        return;
    fz_buffer *bytes = pdf_load_raw_stream(ctx, added), *packed = nullptr;
    fz_var(packed);
    fz_try(ctx)
    {
        const Pixels pixels = pixelsOf(ctx, added, bytes);
        const bool filter = wantsFilter(ctx, pixels);
        packed = newPacked(ctx, pixels, filter);
        pdf_dict_put(ctx, added, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        if (filter) {
            pdf_obj *how = pdf_dict_put_dict(ctx, added, PDF_NAME(DecodeParms), 3);
            pdf_dict_put_int(ctx, how, PDF_NAME(Predictor), 15); // each row names its own
            pdf_dict_put_int(ctx, how, PDF_NAME(Colors), int64_t(pixels.step));
            pdf_dict_put_int(ctx, how, PDF_NAME(Columns), int64_t(pixels.length / pixels.step));
        }
        pdf_update_stream(ctx, pdf, added, packed, 1);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_buffer(ctx, packed);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

pdf_obj *__wrap_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    pdf_obj *added = __real_pdf_add_image(ctx, pdf, image);
    fz_try(ctx)
    {
        invertCmyk(ctx, image, added);
        pack(ctx, pdf, added);
        pack(ctx, pdf, pdf_dict_get(ctx, added, PDF_NAME(SMask)));
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}
