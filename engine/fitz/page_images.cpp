/*
 * Collects the pictures that a recorded page draws, sorted by whether a mask touches them, and
 * turns single ones into files. The page is played to a device that paints nothing; its callbacks
 * end in note(), which picks a list and keeps a reference. Lists can gather several pages until
 * kw_drop_page_images releases them.
 */
#include "engine/fitz/page_images.h"

#include <algorithm>
#include <cstring>

namespace {

struct image_device {
    // Has to come first: callbacks get a pointer to this and cast it to the whole.
    fz_device super;
    kw_page_images *images;
    const std::vector<fz_rect> *masks;
};

// It may have been read again.
bool isSame(fz_context *ctx, fz_image *one, fz_image *other)
{
    // Null for a picture that is not held compressed; such a one matches nothing but itself.
    const fz_compressed_buffer *const a = fz_compressed_image_buffer(ctx, one),
                                      *const b = fz_compressed_image_buffer(ctx, other);
    return one == other
        || (a && b && one->w == other->w && one->h == other->h && a->buffer->len == b->buffer->len
            && !memcmp(a->buffer->data, b->buffer->data, a->buffer->len));
}

void note(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm)
{
    const image_device *const own = reinterpret_cast<image_device *>(device);
    // The upright box around the picture, so a turned one may count as covered where a mask
    // touches an empty corner.
    const fz_rect place = fz_transform_rect(fz_unit_rect, ctm);
    const auto isIn = [=](const std::vector<fz_image *> &list) {
        return std::any_of(
            list.begin(), list.end(), [=](fz_image *other) { return isSame(ctx, image, other); });
    };
    const bool covered = std::any_of(own->masks->begin(), own->masks->end(),
        [=](const fz_rect &mask) { return !fz_is_empty_rect(fz_intersect_rect(mask, place)); });
    // A picture that was shown before and is covered now enters the second list and stays in the
    // first, so being in `shown` does not prove that no mask touches it.
    if (!isIn(own->images->covered) && (covered || !isIn(own->images->shown)))
        (covered ? own->images->covered : own->images->shown).push_back(fz_keep_image(ctx, image));
}

void fillImage(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm, float, fz_color_params)
{
    note(ctx, device, image, ctm);
}

void fillMask(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm, fz_colorspace *,
    const float *, float, fz_color_params)
{
    note(ctx, device, image, ctm);
}

} // namespace

void kw_list_page_images(
    fz_context *ctx, fz_display_list *page, const std::vector<fz_rect> &masks, kw_page_images *images)
{
    image_device *device = fz_new_derived_device(ctx, image_device);
    device->images = images;
    device->masks = &masks;
    device->super.fill_image = fillImage;
    device->super.fill_image_mask = fillMask;
    fz_try(ctx)
    {
        // The identity keeps places in points of the page, like the masks. After an error the
        // lists still hold what was noted, for the caller to drop.
        fz_run_display_list(ctx, page, &device->super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &device->super);
    }
    fz_always(ctx) fz_drop_device(ctx, &device->super);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_drop_page_images(fz_context *ctx, kw_page_images *images)
{
    for (const auto *list : { &images->covered, &images->shown })
        for (fz_image *image : *list)
            fz_drop_image(ctx, image);
    *images = {};
}

fz_buffer *kw_image_to_file(fz_context *ctx, fz_image *image, const char **suffix)
{
    static const struct {
        int type;
        const char *suffix;
    } files[] = { { FZ_IMAGE_JPEG, "jpg" }, { FZ_IMAGE_PNG, "png" }, { FZ_IMAGE_JPX, "jp2" },
        { FZ_IMAGE_GIF, "gif" }, { FZ_IMAGE_BMP, "bmp" }, { FZ_IMAGE_TIFF, "tif" }, { FZ_IMAGE_JXR, "jxr" },
        { FZ_IMAGE_PNM, "pnm" } };
    fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    for (const auto &file : files) {
        if (stored && stored->params.type == file.type) {
            *suffix = file.suffix;
            // One more reference: the caller drops the result, as it does a new PNG.
            return fz_keep_buffer(ctx, stored->buffer);
        }
    }
    *suffix = "png";
    return fz_new_buffer_from_image_as_png(ctx, image, fz_default_color_params);
}
