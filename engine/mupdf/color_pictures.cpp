// Photos of telephones and pictures of screens bring a profile along, by which all browsers show them. MuPDF
// leaves it out. Can go with color_profile.h.
#include "engine/fitz/picture_profile.h"
#include "engine/mupdf/color_profile.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(fz_new_image_from_buffer);

// Null tells the caller to keep the space that the picture already has. A broken profile ends in a
// warning and null, so the picture still shows.
fz_colorspace *kw_new_space_of_picture(
    fz_context *ctx, const unsigned char *file, size_t length, int components)
{
    fz_buffer *profile = nullptr;
    fz_colorspace *space = nullptr;
    fz_var(profile);
    fz_var(space);
    fz_try(ctx)
    {
        profile = kw_new_profile_of_picture(ctx, file, length);
        if (profile && profile->len)
            space = kw_new_profile_space(ctx, profile->data, profile->len, components);
    }
    fz_always(ctx) fz_drop_buffer(ctx, profile);
    fz_catch(ctx) fz_warn(ctx, "a picture is shown without its profile: %s", fz_caught_message(ctx));
    // A device's space means that the profile changes nothing to speak of. The reference taken for
    // it is given back.
    if (!space || !fz_colorspace_is_device(ctx, space))
        return space;
    fz_drop_colorspace(ctx, space);
    return nullptr;
}

fz_image *__wrap_fz_new_image_from_buffer(fz_context *ctx, fz_buffer *file)
{
    const size_t head = 8;
    // The format is told from the first eight bytes, so shorter files must not be looked at. Where
    // no scan comes back, MuPDF's reader has its turn.
    if (file->len > head && fz_recognize_image_format(ctx, file->data) == FZ_IMAGE_TIFF)
        if (fz_image *const fax = kw_new_scan_of_tiff(ctx, file->data, file->len, 0, false))
            return fax;
    fz_image *image = __real_fz_new_image_from_buffer(ctx, file);
    if (image->w <= 0 || image->h <= 0) { // more than an int
        // Has to come before the throw, which does not return.
        fz_drop_image(ctx, image);
        fz_throw(ctx, FZ_ERROR_GENERIC, "the picture is too large");
    }
    fz_colorspace *space = kw_new_space_of_picture(ctx, file->data, file->len, image->n);
    if (space) {
        // The image owns one reference to its space: the old one is given up, and the new one
        // passes to it without another keep.
        fz_drop_colorspace(ctx, image->colorspace);
        image->colorspace = space;
    }
    return image;
}

// Reads the picture through the function above, so that its space carries the profile. A picture
// that cannot be read counts as hiding nothing.
bool kw_profile_hides_words(fz_context *ctx, fz_buffer *file)
{
    fz_image *image = nullptr;
    fz_try(ctx) image = fz_new_image_from_buffer(ctx, file);
    fz_catch(ctx) fz_warn(ctx, "a picture cannot be read: %s", fz_caught_message(ctx));
    const bool hides = image && kw_hides_colors(image->colorspace);
    fz_drop_image(ctx, image);
    return hides;
}
