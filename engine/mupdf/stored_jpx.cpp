// Lets the JPEG 2000 pictures of a PDF document keep their bytes, so that other files take them over without
// loss. Can go once MuPDF does, as with all other kinds of pictures.
//
// Programs give a JPEG another size than it has. MuPDF goes by theirs, and shears the picture or fills it up
// with black. Can go once MuPDF asks the picture.
#include "engine/mupdf/stored_jpx.h"

#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/undeclared.h"

KW_REDIRECT(pdf_load_image);

static thread_local bool keeping = false;

void kw_keep_jpx_bytes(bool keep) { keeping = keep; }

// The file alone says how the picture looks.
static bool isPlain(fz_context *ctx, pdf_obj *dict, const fz_image *image)
{
    pdf_obj *filter = pdf_dict_get(ctx, dict, PDF_NAME(Filter));
    if (pdf_array_len(ctx, filter) == 1)
        filter = pdf_array_get(ctx, filter, 0);
    const auto colors = fz_colorspace_type(ctx, image->colorspace);
    return pdf_name_eq(ctx, filter, PDF_NAME(JPXDecode)) && !pdf_dict_get(ctx, dict, PDF_NAME(Decode))
        && !pdf_dict_get_int(ctx, dict, PDF_NAME(SMaskInData)) && !image->imagemask
        && (colors == FZ_COLORSPACE_GRAY || colors == FZ_COLORSPACE_RGB);
}

static void takeOwnSize(fz_context *ctx, fz_image *image)
{
    const fz_compressed_buffer *const bytes = fz_compressed_image_buffer(ctx, image);
    if (!bytes || bytes->params.type != FZ_IMAGE_JPEG)
        return;
    int width = 0, height = 0, xres = 0, yres = 0;
    fz_colorspace *colors = nullptr;
    uint8_t orientation = 0;
    fz_var(colors);
    fz_try(ctx)
    {
        fz_load_jpeg_info(ctx, bytes->buffer->data, bytes->buffer->len, &width, &height, &xres, &yres,
            &colors, &orientation);
        if (width > 0 && height > 0) {
            image->w = width;
            image->h = height;
        }
    }
    fz_always(ctx) fz_drop_colorspace(ctx, colors);
    fz_catch(ctx) fz_warn(ctx, "the size of a picture is unknown: %s", fz_caught_message(ctx));
}

fz_image *__wrap_pdf_load_image(fz_context *ctx, pdf_document *doc, pdf_obj *dict)
{
    fz_image *image = __real_pdf_load_image(ctx, doc, dict), *stored = nullptr;
    fz_compressed_buffer *bytes = nullptr;
    fz_var(stored);
    fz_var(bytes);
    takeOwnSize(ctx, image);
    if (!keeping || fz_compressed_image_buffer(ctx, image))
        return image;
    fz_try(ctx)
    {
        if (isPlain(ctx, dict, image)) {
            bytes = fz_malloc_struct(ctx, fz_compressed_buffer);
            bytes->params.type = FZ_IMAGE_JPX;
            bytes->buffer = pdf_load_raw_stream(ctx, dict);
            fz_compressed_buffer *const given = bytes;
            bytes = nullptr; // also an error takes it over
            stored = fz_new_image_from_compressed_buffer(ctx, image->w, image->h, 8, image->colorspace,
                image->xres, image->yres, image->interpolate, 0, nullptr, nullptr, given, image->mask);
        }
    }
    fz_catch(ctx)
    {
        fz_drop_compressed_buffer(ctx, bytes);
        fz_warn(ctx, "a picture is packed anew: %s", fz_caught_message(ctx));
    }
    if (!stored)
        return image;
    fz_drop_image(ctx, image);
    return stored;
}
