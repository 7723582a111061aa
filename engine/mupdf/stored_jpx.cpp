// Lets the JPEG 2000 pictures of a PDF document keep their bytes, so that other files take them over without
// loss. Can go once MuPDF does, as with all other kinds of pictures.
//
// Some JPEG 2000 pictures hold their opacity without a word of it, which MuPDF takes for black ink. And it
// goes by that opacity where a PDF document does not ask for it. Can go once it counts the colours, and asks.
//
// Programs give a JPEG another size or other colours than it has. MuPDF goes by theirs, and shears the
// picture or fills it up with black. Can go once MuPDF asks the picture.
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
#include <cstring>

KW_REDIRECT(pdf_load_image);
KW_REDIRECT(opj_decode);

static thread_local bool keeping = false;

static thread_local bool isOpaque = false;  // as the document says
static thread_local bool isIndexed = false; // its samples are numbers of colours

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
    if (isOpaque && picture->numcomps > 1 && picture->comps[picture->numcomps - 1].alpha)
        opj_image_data_free(picture->comps[--picture->numcomps].data);
    std::for_each(picture->comps, picture->comps + picture->numcomps, makeBytes);
    return OPJ_TRUE;
}

kw_photo kw_read_photo(fz_context *ctx, const fz_buffer *file)
{
    const unsigned char head[] = { 0xff, 0x4f, 0xff, 0x51 }; // of JPEG 2000: its size follows
    const size_t length = 42;
    kw_photo photo;
    if (!file->len)
        return photo;
    if (const auto at = static_cast<const unsigned char *>(memmem(file->data, file->len, head, sizeof head));
        at && size_t(file->data + file->len - at) >= length) {
        const auto number = [=](int place) {
            return at[place] << 24 | at[place + 1] << 16 | at[place + 2] << 8 | at[place + 3];
        };
        return { number(8) - number(16), number(12) - number(20), number(38) & 0xffff };
    }
    int xres = 0, yres = 0;
    fz_colorspace *colors = nullptr;
    uint8_t orientation = 0;
    fz_var(colors);
    fz_var(photo);
    fz_try(ctx)
    {
        fz_load_jpeg_info(
            ctx, file->data, file->len, &photo.width, &photo.height, &xres, &yres, &colors, &orientation);
        photo.colours = fz_colorspace_n(ctx, colors);
        photo.guesses = kw_guessed_colours;
    }
    fz_always(ctx) fz_drop_colorspace(ctx, colors);
    fz_catch(ctx) fz_warn(ctx, "the size of a picture is unknown: %s", fz_caught_message(ctx));
    return photo;
}

// Where the document says otherwise.
static void goByFile(fz_context *ctx, fz_image *image, const fz_buffer *file)
{
    const kw_photo photo = kw_read_photo(ctx, file);
    if (photo.width <= 0 || photo.height <= 0)
        return;
    image->w = photo.width;
    image->h = photo.height;
    if (image->imagemask || (photo.colours == image->n && image->bpc == 8))
        return;
    fz_drop_colorspace(ctx, image->colorspace);
    image->colorspace = fz_keep_colorspace(ctx,
        photo.colours == 1       ? fz_device_gray(ctx)
            : photo.colours == 3 ? fz_device_rgb(ctx)
                                 : fz_device_cmyk(ctx));
    image->n = static_cast<uint8_t>(photo.colours);
    image->bpc = 8;
    image->use_decode = image->use_colorkey = 0;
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
        goByFile(ctx, image, own->buffer);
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
            if (kw_read_photo(ctx, bytes->buffer).colours
                > image->n) // it has an opacity that nobody asks for
                fz_throw(ctx, FZ_ERROR_GENERIC, "it shows more than the document does");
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
