// What MuPDF leaves to do when it puts a picture into a PDF document. Can go once pdf_add_image does it
// itself.
#include "engine/mupdf/added_image.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/packed_image.h"
#include "engine/fitz/seen_picture.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// A picture handed to pdf_add_image comes to __wrap_pdf_add_image at the end, which answers with
// an object it still has or lets addPacked make one. addPacked picks one of three ways: a JPEG
// with a colour profile keeps its bytes and gets the profile, what has other colours or is cut off
// is drawn into device RGB first, and the rest goes to MuPDF unchanged. The dictionary and stream
// that come out are then changed in place: inverted CMYK, colours under transparency, palette and
// deflating, photo data. The order matters, since the steps that look at pixels pass over a stream
// that already has a Filter.
KW_REDIRECT(pdf_add_image);

// JPEG files hold CMYK inverted. MuPDF knows it when it draws them, but not here.
static void invertCmyk(fz_context *ctx, fz_image *image, pdf_obj *added)
{
    const fz_compressed_buffer *file = fz_compressed_image_buffer(ctx, image);
    if (!image->invert_cmyk_jpeg || image->n != 4 || !file || file->params.type != FZ_IMAGE_JPEG)
        return;
    pdf_obj *decode = pdf_dict_put_array(ctx, added, PDF_NAME(Decode), 8);
    // Gives 1 0 1 0 1 0 1 0: each of the four components runs from 1 down to 0, so a sample of 255
    // reads as no ink.
    for (int i = 0; i < 8; ++i)
        pdf_array_push_int(ctx, decode, i % 2 ? 0 : 1);
}

namespace {

struct Pixels {
    const unsigned char *data;
    size_t rows, length; // of a row
    size_t step;         // bytes of a pixel; 0: it has less than one, or cannot be told
};

// Measures rows by the bytes that are there, not by the colour space: 120 bytes for 10 by 4 pixels
// of 8 bits give a length of 30 and a step of 3, while 8 bytes of 1-bit pixels give a length of 2
// and a step of 0. The result borrows the buffer's data and must not outlive it.
Pixels pixelsOf(fz_context *ctx, pdf_obj *added, const fz_buffer *bytes)
{
    // At least 1 each, because both are divisors below and a missing entry reads as 0.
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
    // The two spare rows lie behind the real ones. The last stays all zero from fz_calloc, which
    // is what PNG's filters take for the row above the first.
    unsigned char *const trial = rows + pixels.rows * (length + 1), *const nothing = trial + length + 1;
    fz_try(ctx)
    {
        for (size_t i = 0; i < pixels.rows; ++i) {
            const unsigned char *row = pixels.data + i * length;
            // The row above is taken from the unfiltered pixels, as a reader will have restored it
            // by then. Each result is one byte longer than its row, for the filter's number.
            kw_filter_row(
                row, i ? row - length : nothing, length, pixels.step, rows + i * (length + 1), trial);
        }
        packed = kw_new_deflated(ctx, rows, pixels.rows * (length + 1));
    }
    fz_always(ctx) fz_free(ctx, rows);
    fz_catch(ctx) fz_rethrow(ctx);
    return packed;
}

// Up to 256 colours and their numbers.
struct Palette {
    unsigned char colors[256][3];
    int count;
    // An open hash table in which 0 marks a free place, so a Palette must start zeroed. At most
    // 256 of the 1024 places are ever taken, so a search always meets a free one and ends.
    short places[1024]; // by colour: one more than its number

    // -1: there are more.
    int numberOf(const unsigned char *color)
    {
        // The product wraps at 32 bits and the shift leaves its upper 10, a place from 0 to 1023.
        unsigned place = (color[0] * 31u + color[1] * 7u + color[2]) * 2654435761u >> 22;
        for (; places[place]; place = (place + 1) % 1024)
            if (!memcmp(colors[places[place] - 1], color, 3))
                return places[place] - 1;
        // Asked only after the search, so a full palette still finds the colours it knows.
        if (count == 256)
            return -1;
        memcpy(colors[count], color, 3);
        // The first colour is stored as 1 and answered as number 0.
        places[place] = short(++count);
        return count - 1;
    }
};

// A number for each pixel, or 0 and 1 for black and white where it is gray. False for more colours.
bool readNumbers(const Pixels &pixels, Palette *palette, unsigned char *numbers)
{
    // Divides by step, so the caller must have made sure that it is not 0; newWithPalette lets
    // only 1 and 3 through.
    const size_t count = pixels.rows * pixels.length / pixels.step;
    for (size_t i = 0; i < count; ++i) {
        const unsigned char *const pixel = pixels.data + i * pixels.step;
        if (pixels.step == 1 && *pixel > 0 && *pixel < 255)
            return false;
        // Gray is 0 or 255 here, whose lowest bit is 0 or 1, and the palette stays empty. A
        // coloured pixel equal to the one before takes over its number without a search, which is
        // quick in even areas.
        const int number = pixels.step == 1     ? *pixel & 1
            : i && !memcmp(pixel, pixel - 3, 3) ? numbers[i - 1]
                                                : palette->numberOf(pixel);
        if (number < 0)
            return false;
        numbers[i] = static_cast<unsigned char>(number);
    }
    return true;
}

// Each row starts on a new byte, as PDF wants it: 10 pixels of 2 bits are 20 bits and take 3
// bytes. The widths used, 1, 2, 4 and 8, divide 8, so no number lies across two bytes.
fz_buffer *newBits(fz_context *ctx, const unsigned char *numbers, size_t rows, size_t width, int bits)
{
    const size_t length = (width * size_t(bits) + 7) / 8;
    fz_buffer *packed = fz_new_buffer(ctx, rows * length);
    packed->len = rows * length;
    // The numbers are put in with OR, so the bytes must start as 0.
    memset(packed->data, 0, packed->len);
    for (size_t y = 0; y < rows; ++y)
        for (size_t x = 0; x < width; ++x) {
            const size_t bit = x * size_t(bits);
            // The first pixel has the highest bits. With 2 bits, pixel 5 starts at bit 10: byte 1,
            // shifted left by 8 - 2 - 2 = 4.
            packed->data[y * length + bit / 8] |= static_cast<unsigned char>(
                numbers[y * width + x] << (8 - bits - int(bit % 8)));
        }
    return packed;
}

// Scans have one bit for a pixel, drawings few colours; MuPDF spreads both to 8 bits for each component. Null
// when it has more colours.
fz_buffer *newWithPalette(fz_context *ctx, pdf_obj *added, const fz_buffer *bytes)
{
    const Pixels pixels = pixelsOf(ctx, added, bytes);
    pdf_obj *const colors = pdf_dict_get(ctx, added, PDF_NAME(ColorSpace));
    const bool gray = pixels.step == 1 && pdf_name_eq(ctx, colors, PDF_NAME(DeviceGray));
    // Decode and Mask speak of sample values, which would mean something else once the samples are
    // numbers in a palette.
    if ((!gray && !(pixels.step == 3 && pdf_name_eq(ctx, colors, PDF_NAME(DeviceRGB))))
        || pdf_dict_get(ctx, added, PDF_NAME(Decode)) || pdf_dict_get(ctx, added, PDF_NAME(Mask)))
        return nullptr;
    const size_t width = pixels.length / pixels.step;
    unsigned char *numbers = nullptr;
    fz_buffer *packed = nullptr;
    Palette palette = {};
    fz_var(numbers);
    fz_var(packed);
    fz_try(ctx)
    {
        numbers = static_cast<unsigned char *>(fz_malloc(ctx, pixels.rows * width));
        if (readNumbers(pixels, &palette, numbers)) {
            // Five colours take 4 bits, since 4 would be the most for 2. Gray has a count of 0 and
            // so gets 1 bit.
            const int bits = palette.count <= 2 ? 1 : palette.count <= 4 ? 2 : palette.count <= 16 ? 4 : 8;
            packed = newBits(ctx, numbers, pixels.rows, width, bits);
            // From here the dictionary describes the new bytes and no longer those in the stream,
            // so the caller must store what is returned. DeviceGray can stay for gray: at 1 bit, 0
            // is black and 1 is white.
            pdf_dict_put_int(ctx, added, PDF_NAME(BitsPerComponent), bits);
            if (!gray) {
                pdf_obj *indexed = pdf_dict_put_array(ctx, added, PDF_NAME(ColorSpace), 4);
                pdf_array_push(ctx, indexed, PDF_NAME(Indexed));
                pdf_array_push(ctx, indexed, PDF_NAME(DeviceRGB));
                // Indexed wants the highest number, not how many there are.
                pdf_array_push_int(ctx, indexed, palette.count - 1);
                pdf_array_push_string(
                    ctx, indexed, reinterpret_cast<const char *>(palette.colors), size_t(palette.count) * 3);
            }
        }
    }
    fz_always(ctx) fz_free(ctx, numbers);
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, packed);
        fz_rethrow(ctx);
    }
    return packed;
}

// Where nothing is seen MuPDF leaves black, which readers that make the picture smaller mix into what is
// beside it: there the colour before goes on.
void spreadColors(fz_context *ctx, pdf_obj *added)
{
    pdf_obj *const mask = pdf_dict_get(ctx, added, PDF_NAME(SMask));
    if (!mask || pdf_dict_get(ctx, added, PDF_NAME(Filter)) || pdf_dict_get(ctx, mask, PDF_NAME(Filter)))
        return;
    fz_buffer *bytes = nullptr, *opacity = nullptr; // the document's own
    fz_var(bytes);
    fz_var(opacity);
    fz_try(ctx)
    {
        bytes = pdf_load_raw_stream(ctx, added);
        opacity = pdf_load_raw_stream(ctx, mask);
        const Pixels colors = pixelsOf(ctx, added, bytes), seen = pixelsOf(ctx, mask, opacity);
        const size_t step = colors.step, width = step ? colors.length / step : 0;
        const unsigned char white[4] = { 255, 255, 255, 255 }, *last = white;
        // With a step of 0 the width is 0 and nothing is done; more than 4 bytes would not fit
        // into white, with which the first pixels are filled if they are unseen.
        for (size_t i = 0; i < width * colors.rows && step <= sizeof white && seen.rows == colors.rows; ++i) {
            const unsigned char *const row = seen.data + i / width * seen.length;
            const size_t x = i % width;
            // This writes straight into the stream's buffer, so no update of the stream follows.
            unsigned char *const color = bytes->data + i * step;
            // A mask of 8 bits has a byte for each pixel, one of 1 bit the highest bit first:
            // pixel 10 is 0x20 in byte 1. Only a value of 0 counts as unseen; faint pixels keep
            // their colour.
            if (!(seen.step ? row[x] : row[x / 8] & 0x80 >> x % 8))
                memcpy(color, last, step);
            // Right for both cases, as an unseen pixel now holds the copied colour: red, unseen,
            // unseen, blue becomes red, red, red, blue.
            last = color;
        }
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_buffer(ctx, opacity);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Unpacked pixels would stay in memory until the document is written, those of all its pictures at once.
void pack(fz_context *ctx, pdf_document *pdf, pdf_obj *added)
{
    // Also lets a null object pass, as addPacked hands over the SMask without asking whether there
    // is one. What has a Filter, such as a JPEG, stays as it is.
    if (!pdf_is_stream(ctx, added) || pdf_dict_get(ctx, added, PDF_NAME(Filter)))
        return;
    fz_buffer *bytes = pdf_load_raw_stream(ctx, added), *packed = nullptr;
    fz_var(packed);
    fz_var(bytes);
    fz_try(ctx)
    {
        if (fz_buffer *fewer = newWithPalette(ctx, added, bytes)) {
            fz_drop_buffer(ctx, bytes);
            bytes = fewer;
        }
        // Measured anew, since a palette changes both the bytes and BitsPerComponent. Numbers of
        // less than 8 bits give a step of 0 and are deflated without a filter.
        const Pixels pixels = pixelsOf(ctx, added, bytes);
        const bool filter = pixels.step >= 1 && pixels.step <= 4
            && kw_wants_filter(pixels.data, pixels.rows, pixels.length, pixels.step);
        packed = newPacked(ctx, pixels, filter);
        pdf_dict_put(ctx, added, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        if (filter) {
            pdf_obj *how = pdf_dict_put_dict(ctx, added, PDF_NAME(DecodeParms), 3);
            pdf_dict_put_int(ctx, how, PDF_NAME(Predictor), 15); // each row names its own
            pdf_dict_put_int(ctx, how, PDF_NAME(Colors), int64_t(pixels.step));
            pdf_dict_put_int(ctx, how, PDF_NAME(Columns), int64_t(pixels.length / pixels.step));
        }
        // The 1 says that the bytes are packed already, in the way that Filter and DecodeParms
        // have just been set to.
        pdf_update_stream(ctx, pdf, added, packed, 1);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_buffer(ctx, packed);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// MuPDF writes pixels as they are and names a device's colours, or knows no name for theirs.
bool hasOtherColors(fz_context *ctx, fz_colorspace *space)
{
    // A palette is judged by the colours it holds. Without a colour space, as in a stencil, the
    // answer is no.
    if (fz_colorspace_is_indexed(ctx, space))
        space = space->u.indexed.base;
    return space && (!fz_colorspace_is_device(ctx, space) || fz_colorspace_is_lab(ctx, space));
}

// A photo keeps its bytes.
bool isPhotoWithProfile(fz_context *ctx, fz_image *image)
{
    const fz_compressed_buffer *const file = fz_compressed_image_buffer(ctx, image);
    return file && file->params.type == FZ_IMAGE_JPEG && kw_profile_of(image->colorspace);
}

// Lets MuPDF add the JPEG as it is, then puts an ICCBased space with the deflated profile in place
// of the ColorSpace it wrote. The caller owns the result.
pdf_obj *addWithProfile(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    const fz_buffer *const profile = kw_profile_of(image->colorspace);
    pdf_obj *added = __real_pdf_add_image(ctx, pdf, image), *head = nullptr;
    fz_buffer *packed = nullptr;
    fz_var(head);
    fz_var(packed);
    fz_try(ctx)
    {
        packed = kw_new_deflated(ctx, profile->data, profile->len);
        head = pdf_new_dict(ctx, pdf, 2);
        // A reader needs the number of components to use the profile, and it must fit the samples
        // of the image.
        pdf_dict_put_int(ctx, head, PDF_NAME(N), image->n);
        pdf_dict_put(ctx, head, PDF_NAME(Filter), PDF_NAME(FlateDecode));
        pdf_obj *const space = pdf_dict_put_array(ctx, added, PDF_NAME(ColorSpace), 2);
        pdf_array_push(ctx, space, PDF_NAME(ICCBased));
        pdf_array_push_drop(ctx, space, pdf_add_stream(ctx, pdf, packed, head, 1));
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, head);
        fz_drop_buffer(ctx, packed);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}

fz_image *newInDeviceColors(fz_context *ctx, fz_image *image)
{
    fz_pixmap *pixels = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr),
              *shown = nullptr;
    fz_image *result = nullptr;
    fz_var(shown);
    fz_try(ctx)
    {
        shown = fz_convert_pixmap(
            ctx, pixels, fz_device_rgb(ctx), nullptr, nullptr, fz_default_color_params, 1);
        // The conversion keeps the alpha of the pixels, and a mask that is an image of its own is
        // passed on beside them.
        result = fz_new_image_from_pixmap(ctx, shown, image->mask);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, shown);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

pdf_obj *addInDeviceColors(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    return kw_with(ctx, newInDeviceColors(ctx, image), fz_drop_image,
        [=](fz_image *shown) { return __real_pdf_add_image(ctx, pdf, shown); });
}

// Of what is packed by rows that end where they are damaged, or lacks some, each reader makes something else.
bool isCutOff(fz_context *ctx, const fz_image *image)
{
    fz_compressed_buffer *const file = fz_compressed_image_buffer(ctx, const_cast<fz_image *>(image));
    if (!file || image->imagemask || file->params.type == FZ_IMAGE_JPEG || file->params.type == FZ_IMAGE_JPX)
        return false;
    // Bytes that the whole picture must unpack to, with rows rounded up: 10 pixels of 3 components
    // at 1 bit are 30 bits, so 4 bytes a row.
    const size_t length = (size_t(image->w) * image->n * image->bpc + 7) / 8 * size_t(image->h);
    const int predictor = file->params.type == FZ_IMAGE_FLATE ? file->params.u.flate.predictor : 0;
    // The two cheap questions come first, because the last one unpacks the whole picture to count
    // its bytes. Fax data with a k of 0 or more is Group 3, and predictors from 3 to 9 are neither
    // TIFF's nor PNG's.
    return (file->params.type == FZ_IMAGE_FAX && file->params.u.fax.k >= 0)
        || (predictor > 2 && predictor < 10)
        || kw_with(ctx, fz_open_image_decomp_stream_from_buffer(ctx, file, nullptr), fz_drop_stream,
            [=](fz_stream *samples) { return fz_skip(ctx, samples, length) < length; });
}

// Borrowed: who sets it keeps the list alive until it is set to null, and empties it with
// kw_drop_added_images.
thread_local kw_added_images *added_images = nullptr;

pdf_obj *addPacked(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    const bool photo = isPhotoWithProfile(ctx, image);
    // The photo is asked for first, because a space with a profile may count as other colours too
    // and would cost the JPEG its own bytes.
    const bool converted = !photo && (hasOtherColors(ctx, image->colorspace) || isCutOff(ctx, image));
    pdf_obj *added = photo ? addWithProfile(ctx, pdf, image)
        : converted        ? addInDeviceColors(ctx, pdf, image)
                           : __real_pdf_add_image(ctx, pdf, image);
    fz_try(ctx)
    {
        // A converted picture was decoded into RGB, so the Decode meant for the JPEG's samples
        // would not fit it.
        if (!converted)
            invertCmyk(ctx, image, added);
        // A mask that is an image of its own can have other measures, while spreadColors goes
        // through colours and opacity pixel by pixel. It must come before pack, which gives both a
        // Filter.
        if (!image->mask)
            spreadColors(ctx, added);
        pack(ctx, pdf, added);
        pack(ctx, pdf, pdf_dict_get(ctx, added, PDF_NAME(SMask)));
        kw_pdf_make_plain(ctx, pdf, added);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}

} // namespace

static bool isPhoto(fz_context *ctx, pdf_obj *filter)
{
    return pdf_name_eq(ctx, filter, PDF_NAME(DCTDecode)) || pdf_name_eq(ctx, filter, PDF_NAME(JPXDecode));
}

// Answers a single name for a lone filter, whether it stands by itself or in a list of one. Of
// [FlateDecode DCTDecode] it undoes the first, stores the bare JPEG and leaves DCTDecode, so
// asking can change the document. Other longer lists come back whole, and null means unpacked.
pdf_obj *kw_pdf_filter_of(fz_context *ctx, pdf_document *pdf, pdf_obj *picture)
{
    pdf_obj *const filter = pdf_dict_get(ctx, picture, PDF_NAME(Filter));
    const int last = pdf_array_len(ctx, filter) - 1;
    pdf_obj *const own = pdf_array_get(ctx, filter, last);
    if (last > 0 && isPhoto(ctx, own)) {
        kw_with(ctx, pdf_load_compressed_stream(ctx, pdf, pdf_to_num(ctx, picture), 0),
            fz_drop_compressed_buffer,
            [=](fz_compressed_buffer *file) { pdf_update_stream(ctx, pdf, picture, file->buffer, 1); });
        // DecodeParms runs beside the list of filters, so only the entry at the photo's place
        // still applies.
        pdf_obj *const how = pdf_array_get(ctx, pdf_dict_get(ctx, picture, PDF_NAME(DecodeParms)), last);
        if (pdf_is_dict(ctx, how))
            pdf_dict_put(ctx, picture, PDF_NAME(DecodeParms), how);
        else
            pdf_dict_del(ctx, picture, PDF_NAME(DecodeParms));
        pdf_dict_put(ctx, picture, PDF_NAME(Filter), own);
        // The list that held own has just been replaced, so the answer is read from the dictionary
        // that holds it now.
        return pdf_dict_get(ctx, picture, PDF_NAME(Filter));
    }
    return last == 0 ? own : filter;
}

void kw_pdf_make_plain(fz_context *ctx, pdf_document *pdf, pdf_obj *picture)
{
    // The question also unwraps a photo that was packed twice, so the raw stream below is the
    // photo file itself.
    if (!isPhoto(ctx, kw_pdf_filter_of(ctx, pdf, picture)))
        return;
    kw_with(ctx, pdf_load_raw_stream(ctx, picture), fz_drop_buffer, [=](fz_buffer *file) {
        kw_with(ctx, kw_new_plain_photo(ctx, file), fz_drop_buffer, [=](fz_buffer *plain) {
            // Null or the same buffer means that there is nothing to write. Both buffers are
            // dropped afterwards, so kw_new_plain_photo must answer with a reference of its own
            // even for the same one.
            if (plain && plain != file)
                pdf_update_stream(ctx, pdf, picture, plain, 1);
        });
    });
}

void kw_use_added_images(kw_added_images *images) { added_images = images; }

// Gives back both references of each entry and clears it, so the list can be used or dropped
// again. Unused entries are null, which both drops accept.
void kw_drop_added_images(fz_context *ctx, kw_added_images *images)
{
    for (auto &one : images->last) {
        fz_drop_image(ctx, one.image);
        pdf_drop_obj(ctx, one.object);
        one = {};
    }
}

pdf_obj *__wrap_pdf_add_image(fz_context *ctx, pdf_document *pdf, fz_image *image)
{
    if (!added_images)
        return addPacked(ctx, pdf, image);
    // Comparing addresses is enough, because the list holds a reference and the address cannot go
    // to another image meanwhile. The document is not compared, so a list belongs to one document.
    for (const auto &one : added_images->last)
        if (one.image == image && pdf_is_stream(ctx, one.object)) // else it gave way to the same one
            return pdf_keep_obj(ctx, one.object);
    pdf_obj *const added = addPacked(ctx, pdf, image);
    // A ring of eight: the ninth picture has 8 % 8 = 0 and takes the place of the first. It is
    // made before anything is dropped, so the list stays as it was if that fails.
    auto &oldest = added_images->last[added_images->next++ % std::size(added_images->last)];
    fz_drop_image(ctx, oldest.image);
    pdf_drop_obj(ctx, oldest.object);
    // The list takes references of its own, and the one from addPacked goes to the caller.
    oldest = { fz_keep_image(ctx, image), pdf_keep_obj(ctx, added) };
    return added;
}
