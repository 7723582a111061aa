// Lets the JPEG 2000 pictures of a PDF document keep their bytes, so that other files take them over without
// loss. Can go once MuPDF does, as with all other kinds of pictures.
//
// Some JPEG 2000 pictures hold their opacity without a word of it, which MuPDF takes for black ink. And it
// goes by that opacity where a PDF document does not ask for it. Can go once it counts the colours, and asks.
//
// Programs give a JPEG another size than it has. MuPDF goes by theirs, and shears the picture or fills it up
// with black. Can go once MuPDF asks the picture.
//
// Scans may have one bit for a pixel. MuPDF fills up such samples with zeros, which makes white paper half
// gray. Can go once its white is white.
//
// For a picture that cannot be loaded MuPDF gives up all that its page shows behind it. Can go once it leaves
// out the picture alone, as all others do.
#include "engine/mupdf/stored_jpx.h"

#include "engine/mupdf/loaded_image.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/undeclared.h"

#include <openjpeg.h>

#include <algorithm>

KW_REDIRECT(pdf_load_image);
KW_REDIRECT(opj_decode);

static thread_local bool keeping = false;

static thread_local bool isOpaque = false;   // as the document says
static thread_local bool isIndexed = false;  // its samples are numbers of colours
static thread_local bool hasOpacity = false; // the picture that was decoded last

void kw_keep_jpx_bytes(bool keep) { keeping = keep; }

// The file alone says how the picture looks.
static bool isPlain(fz_context *ctx, pdf_obj *dict, const fz_image *image)
{
    pdf_obj *filter = pdf_dict_get(ctx, dict, PDF_NAME(Filter));
    if (pdf_array_len(ctx, filter) == 1)
        filter = pdf_array_get(ctx, filter, 0);
    const auto colors = fz_colorspace_type(ctx, image->colorspace);
    return pdf_name_eq(ctx, filter, PDF_NAME(JPXDecode)) && !pdf_dict_get(ctx, dict, PDF_NAME(Decode))
        && !pdf_dict_get_int(ctx, dict, PDF_NAME(SMaskInData)) && !hasOpacity && !image->imagemask
        && (colors == FZ_COLORSPACE_GRAY || colors == FZ_COLORSPACE_RGB)
        && fz_colorspace_is_device(ctx, image->colorspace);
}

static void makeBytes(opj_image_comp_t &part)
{
    if (!part.data || !part.prec || part.prec >= 8)
        return;
    const int top = (1 << part.prec) - 1, lowest = part.sgnd ? -(1 << (part.prec - 1)) : 0;
    const size_t count = size_t(part.w) * part.h;
    for (size_t i = 0; i < count; ++i) {
        const int sample = std::clamp(part.data[i] - lowest, 0, top);
        part.data[i] = isIndexed ? sample : sample * 255 / top;
    }
    part.prec = 8;
    part.sgnd = 0;
}

OPJ_BOOL __wrap_opj_decode(opj_codec_t *codec, opj_stream_t *stream, opj_image_t *picture)
{
    if (!__real_opj_decode(codec, stream, picture))
        return OPJ_FALSE;
    const bool gray = picture->color_space == OPJ_CLRSPC_GRAY;
    const bool rgb = picture->color_space == OPJ_CLRSPC_SRGB || picture->color_space == OPJ_CLRSPC_SYCC;
    const OPJ_UINT32 colors = gray ? 1 : rgb ? 3 : picture->numcomps;
    if (picture->numcomps == colors + 1)
        picture->comps[colors].alpha = 1;
    hasOpacity = picture->numcomps > 1 && picture->comps[picture->numcomps - 1].alpha;
    if (hasOpacity && isOpaque)
        opj_image_data_free(picture->comps[--picture->numcomps].data);
    std::for_each(picture->comps, picture->comps + picture->numcomps, makeBytes);
    return OPJ_TRUE;
}

bool kw_read_jpeg_size(fz_context *ctx, const fz_buffer *file, int *width, int *height)
{
    int own[2] = {}, xres = 0, yres = 0;
    fz_colorspace *colors = nullptr;
    uint8_t orientation = 0;
    fz_var(colors);
    fz_try(ctx)
        fz_load_jpeg_info(ctx, file->data, file->len, &own[0], &own[1], &xres, &yres, &colors, &orientation);
    fz_always(ctx) fz_drop_colorspace(ctx, colors);
    fz_catch(ctx) fz_warn(ctx, "the size of a picture is unknown: %s", fz_caught_message(ctx));
    if (own[0] <= 0 || own[1] <= 0)
        return false;
    *width = own[0];
    *height = own[1];
    return true;
}

fz_image *__wrap_pdf_load_image(fz_context *ctx, pdf_document *doc, pdf_obj *dict)
{
    if (!pdf_is_jpx_image(ctx, dict)
        && (pdf_dict_get_int(ctx, dict, PDF_NAME(Width)) <= 0
            || pdf_dict_get_int(ctx, dict, PDF_NAME(Height)) <= 0))
        fz_throw(ctx, FZ_ERROR_MINOR, "a picture without a size is left out");
    fz_image *image = nullptr, *stored = nullptr;
    fz_compressed_buffer *bytes = nullptr;
    fz_var(image);
    isOpaque = !pdf_dict_get_int(ctx, dict, PDF_NAME(SMaskInData));
    hasOpacity = false;
    pdf_obj *const colors = pdf_dict_get(ctx, dict, PDF_NAME(ColorSpace));
    isIndexed = pdf_name_eq(ctx, pdf_array_get(ctx, colors, 0), PDF_NAME(Indexed));
    fz_try(ctx) image = __real_pdf_load_image(ctx, doc, dict);
    fz_always(ctx) isOpaque = isIndexed = false;
    fz_catch(ctx)
    {
        if (fz_caught(ctx) != FZ_ERROR_GENERIC && fz_caught(ctx) != FZ_ERROR_SYNTAX)
            fz_rethrow(ctx);
        fz_warn(ctx, "a picture cannot be loaded: %s", fz_caught_message(ctx));
        fz_throw(ctx, FZ_ERROR_MINOR, "a picture is left out");
    }
    fz_var(stored);
    fz_var(bytes);
    if (const fz_compressed_buffer *const own = fz_compressed_image_buffer(ctx, image);
        own && own->params.type == FZ_IMAGE_JPEG)
        kw_read_jpeg_size(ctx, own->buffer, &image->w, &image->h);
    kw_read_lab_samples(ctx, dict, image);
    kw_cut_out_color(ctx, image);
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
