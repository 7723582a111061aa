// What MuPDF leaves to do when it puts a picture into a PDF document. Can go once pdf_add_image does it
// itself.
#include "engine/fitz/packed_image.h"

extern "C" {
pdf_obj *__real_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image);
pdf_obj *__wrap_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image);
}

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

// Unpacked pixels would stay in memory until the document is written, those of all its pictures at once.
static void pack(fz_context *ctx, pdf_document *pdf, pdf_obj *added)
{
    if (!pdf_is_stream(ctx, added) || pdf_dict_get(ctx, added, PDF_NAME(Filter)))
        return;
    fz_buffer *pixels = pdf_load_raw_stream(ctx, added), *packed = nullptr;
    fz_var(packed);
    fz_try(ctx)
    {
        unsigned char *data = nullptr;
        const size_t length = fz_buffer_storage(ctx, pixels, &data);
        packed = kw_new_deflated(ctx, data, length);
        pdf_dict_put(ctx, added, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        pdf_update_stream(ctx, pdf, added, packed, 1);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, pixels);
        fz_drop_buffer(ctx, packed);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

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
