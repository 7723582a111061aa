#include "engine/fitz/page_images.h"

#include <algorithm>

namespace {

struct image_device {
    fz_device super;
    std::vector<fz_image *> *images;
    const std::vector<fz_rect> *masks;
};

void note(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm)
{
    std::vector<fz_image *> &images = *reinterpret_cast<image_device *>(device)->images;
    const fz_rect place = fz_transform_rect(fz_unit_rect, ctm);
    for (const fz_rect &mask : *reinterpret_cast<image_device *>(device)->masks)
        if (!fz_is_empty_rect(fz_intersect_rect(mask, place)))
            return;
    if (std::find(images.begin(), images.end(), image) == images.end())
        images.push_back(fz_keep_image(ctx, image));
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

void kw_list_page_images(fz_context *ctx, fz_display_list *page, const std::vector<fz_rect> &masks,
    std::vector<fz_image *> *images)
{
    image_device *device = fz_new_derived_device(ctx, image_device);
    device->images = images;
    device->masks = &masks;
    device->super.fill_image = fillImage;
    device->super.fill_image_mask = fillMask;
    fz_try(ctx)
    {
        fz_run_display_list(ctx, page, &device->super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &device->super);
    }
    fz_always(ctx) fz_drop_device(ctx, &device->super);
    fz_catch(ctx) fz_rethrow(ctx);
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
            return fz_keep_buffer(ctx, stored->buffer);
        }
    }
    *suffix = "png";
    return fz_new_buffer_from_image_as_png(ctx, image, fz_default_color_params);
}
