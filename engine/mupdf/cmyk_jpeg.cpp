// JPEG files hold CMYK inverted. MuPDF knows it when it draws them, but not when it puts one into a PDF
// document as it is. Can go once pdf_add_image writes the array Decode itself.
#include "engine/fitz/mupdf.h"

extern "C" {
pdf_obj *__real_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image);
pdf_obj *__wrap_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image);
}

pdf_obj *__wrap_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    pdf_obj *added = __real_pdf_add_image(ctx, pdf, image);
    const fz_compressed_buffer *file = fz_compressed_image_buffer(ctx, image);
    if (!image->invert_cmyk_jpeg || image->n != 4 || !file || file->params.type != FZ_IMAGE_JPEG)
        return added;
    fz_try(ctx)
    {
        pdf_obj *decode = pdf_dict_put_array(ctx, added, PDF_NAME(Decode), 8);
        for (int i = 0; i < 8; ++i)
            pdf_array_push_int(ctx, decode, i % 2 ? 0 : 1);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}
