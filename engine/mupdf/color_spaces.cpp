// The colour spaces of PDF documents that MuPDF leaves out: those with a profile, calibrated ones, and the
// ink of all plates. Can go with color_profile.h.
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/loaded_image.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>

KW_REDIRECT(pdf_find_item);

namespace {

// Registration marks: as much light is left as ink is not there, whatever else the document says.
fz_colorspace *newAllInks(fz_context *ctx)
{
    // One ink over gray: 0.25 of it leaves 0.75 of light.
    fz_colorspace *space = fz_new_colorspace(ctx, FZ_COLORSPACE_SEPARATION, 0, 1, "All");
    space->u.separation.base = fz_keep_colorspace(ctx, fz_device_gray(ctx));
    space->u.separation.eval = [](fz_context *, void *, const float *ink, int, float *light, int) {
        *light = 1 - *ink;
    };
    // The function above needs no data, so there is nothing to free.
    space->u.separation.drop = [](fz_context *, void *) {};
    // Base, eval and drop are set before this step, which may throw, so that the space can be
    // dropped whole.
    fz_try(ctx) fz_colorspace_name_colorant(ctx, space, 0, "All");
    fz_catch(ctx)
    {
        fz_drop_colorspace(ctx, space);
        fz_rethrow(ctx);
    }
    return space;
}

// Null if the profile is of no use; errors while reading it are thrown on to __wrap_pdf_find_item.
// N must agree with the channels of the profile, and a missing one reads as 0.
fz_colorspace *newWithProfile(fz_context *ctx, pdf_obj *profile)
{
    fz_colorspace *space = nullptr;
    fz_buffer *icc = nullptr;
    fz_stream *stream = pdf_open_stream(ctx, profile);
    fz_var(icc);
    fz_try(ctx)
    {
        icc = fz_read_best(ctx, stream, 4096, nullptr, 0); // few bytes may unpack to many
        space = kw_new_profile_space(ctx, icc->data, icc->len, pdf_dict_get_int(ctx, profile, PDF_NAME(N)));
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, icc);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return space;
}

// All or nothing: with any other length the numbers stay as they were, so callers fill in the
// defaults first. What is no array has length 0.
bool readNumbers(fz_context *ctx, pdf_obj *from, double *numbers, int count)
{
    if (pdf_array_len(ctx, from) != count)
        return false;
    for (int i = 0; i < count; ++i)
        numbers[i] = pdf_array_get_real(ctx, from, i);
    return true;
}

fz_colorspace *newCalibrated(fz_context *ctx, pdf_obj *how, int components)
{
    // Gamma and matrix have defaults, the white point has none: it must be there with three values
    // above zero.
    double white[3], gamma[3] = { 1, 1, 1 }, matrix[9] = { 1, 0, 0, 0, 1, 0, 0, 0, 1 };
    pdf_obj *const powers = pdf_dict_get(ctx, how, PDF_NAME(Gamma));
    // Gray gives its gamma as one number, RGB as an array of three, which the next call reads.
    if (pdf_is_number(ctx, powers))
        std::fill_n(gamma, 3, double(pdf_to_real(ctx, powers)));
    readNumbers(ctx, powers, gamma, 3);
    readNumbers(ctx, pdf_dict_get(ctx, how, PDF_NAME(Matrix)), matrix, 9);
    if (!readNumbers(ctx, pdf_dict_get(ctx, how, PDF_NAME(WhitePoint)), white, 3) || white[0] <= 0
        || white[1] <= 0 || white[2] <= 0)
        return nullptr;
    return kw_new_calibrated_space(ctx, components, white, gamma, matrix);
}

// Null: MuPDF's own will do.
fz_colorspace *newSpace(fz_context *ctx, pdf_obj *array)
{
    // The second entry depends on the kind: a stream with the profile, a dictionary of calibrated
    // values, or the name of an ink.
    pdf_obj *const kind = pdf_array_get(ctx, array, 0), *const what = pdf_array_get(ctx, array, 1);
    if (pdf_name_eq(ctx, kind, PDF_NAME(ICCBased)) && pdf_is_stream(ctx, what))
        return newWithProfile(ctx, what);
    if (pdf_name_eq(ctx, kind, PDF_NAME(CalRGB)))
        return newCalibrated(ctx, what, 3);
    if (pdf_name_eq(ctx, kind, PDF_NAME(CalGray)))
        return newCalibrated(ctx, what, 1);
    if (pdf_name_eq(ctx, kind, PDF_NAME(Separation)) && !strcmp(pdf_to_name(ctx, what), "All"))
        return newAllInks(ctx);
    return nullptr;
}

} // namespace

// MuPDF stretches the samples to what they mean and then expects them as they were.
void kw_read_lab_samples(fz_context *ctx, pdf_obj *dict, fz_image *image)
{
    if (!fz_colorspace_is_lab(ctx, image->colorspace) || !fz_compressed_image_buffer(ctx, image))
        return;
    // Lightness goes from 0 to 100, a and b from -128 to 127. An array Decode replaces all six;
    // without one, the Range of the space replaces the last four.
    double meaning[6] = { 0, 100, -128, 127, -128, 127 };
    pdf_obj *const range = pdf_dict_get(
        ctx, pdf_array_get(ctx, pdf_dict_get(ctx, dict, PDF_NAME(ColorSpace)), 1), PDF_NAME(Range));
    if (!readNumbers(ctx, pdf_dict_get(ctx, dict, PDF_NAME(Decode)), meaning, 6))
        readNumbers(ctx, range, meaning + 2, 4);
    image->use_decode = 0;
    for (int i = 0; i < 6; ++i) {
        // Brings the meaning back to shares of a byte's range. A Range from -100 to 100 gives 28 /
        // 255 and 228 / 255, so decoding stays on; the defaults give exactly 0 and 1, and it stays
        // off.
        image->decode[i] = float(i < 2 ? meaning[i] / 100 : (meaning[i] + 128) / 255);
        image->use_decode |= image->decode[i] != float(i % 2);
    }
}

// MuPDF looks here before it makes a space.
void *__wrap_pdf_find_item(fz_context *ctx, fz_store_drop_fn *drop, pdf_obj *key)
{
    void *const found = __real_pdf_find_item(ctx, drop, key);
    // The store serves other things too: only a search for a colour space by an array goes on.
    if (found || drop != fz_drop_colorspace_imp || !pdf_is_array(ctx, key))
        return found;
    // The store tells items apart by their drop function as well, so spaces with a profile need
    // this second search. Without it they would be made anew each time.
    if (void *const made = __real_pdf_find_item(ctx, kw_drop_profile_space, key))
        return made;
    fz_colorspace *space = nullptr;
    fz_var(space);
    fz_try(ctx)
    {
        space = newSpace(ctx, key);
        // The size is an estimate by which the store decides what to throw out: 1 MiB for four
        // components, 4 KiB for others.
        if (space)
            pdf_store_item(ctx, key, space, space->n == 4 ? 1 << 20 : 1 << 12); // tables of inks are large
    }
    fz_catch(ctx)
    {
        fz_drop_colorspace(ctx, space);
        // Says that data has still to arrive. It must reach the caller, who can try again; a
        // warning here would settle for the wrong colours.
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        fz_warn(ctx, "colours are shown without their profile: %s", fz_caught_message(ctx));
        return nullptr;
    }
    // Null reads as not found, and MuPDF then makes the space in its own way.
    return space;
}
