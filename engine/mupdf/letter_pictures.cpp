// Letters that are little pictures, as old typesetters and printer drivers write them. MuPDF enlarges each
// one to whole pixels, so that on the screen they are fat and run into one another. Can go once a device for
// such letters leaves them where they stand.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <atomic>
#include <utility>

KW_REDIRECT(fz_new_draw_device_type3);
KW_REDIRECT(fz_gridfit_matrix);

namespace {

std::atomic<decltype(fz_device::fill_image_mask)> fillImageMask; // MuPDF's own
thread_local bool drawsLetter = false;

void drawLetter(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const bool outside = std::exchange(drawsLetter, true);
    fz_try(ctx) fillImageMask.load()(ctx, device, image, matrix, colorspace, color, alpha, params);
    fz_always(ctx) drawsLetter = outside;
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

fz_device *__wrap_fz_new_draw_device_type3(fz_context *ctx, fz_matrix transform, fz_pixmap *letter)
{
    fz_device *const device = __real_fz_new_draw_device_type3(ctx, transform, letter);
    fillImageMask = device->fill_image_mask;
    device->fill_image_mask = drawLetter;
    return device;
}

fz_matrix __wrap_fz_gridfit_matrix(int asTiled, fz_matrix matrix)
{
    return drawsLetter ? matrix : __real_fz_gridfit_matrix(asTiled, matrix);
}
