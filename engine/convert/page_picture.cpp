/*
 * Draws a page and writes it into a new buffer as a picture file. `kw_page_picture` owns buffer
 * and output, `putPage` chooses the colours and draws, and `putPixels` chooses the writer by the
 * name of the format. SVG skips the pixels: its device writes to the output directly. A name that
 * none of the comparisons knows ends as a JPEG in RGB.
 */
#include "engine/convert/page_picture.h"

#include "engine/fitz/screen_device.h"
#include "engine/fitz/util.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/pdf/masks.h"

#include <cstring>

namespace {

// Of ink or none.
void putDots(fz_context *ctx, fz_output *out, fz_pixmap *pixels)
{
    // Null stands for the default halftone. `putPage` gives one channel for "pbm" and four for
    // "pkm", so the count decides which file it is.
    fz_bitmap *dots = fz_new_bitmap_from_pixmap(ctx, pixels, nullptr);
    fz_try(ctx)(pixels->n == 1 ? fz_write_bitmap_as_pbm : fz_write_bitmap_as_pkm)(ctx, out, dots);
    fz_always(ctx) fz_drop_bitmap(ctx, dots);
    fz_catch(ctx) fz_rethrow(ctx);
}

void putPixels(fz_context *ctx, fz_output *out, fz_pixmap *pixels, const char *format)
{
    if (!strcmp(format, "png"))
        return fz_write_pixmap_as_png(ctx, out, pixels);
    if (!strcmp(format, "pnm"))
        return fz_write_pixmap_as_pnm(ctx, out, pixels);
    if (!strcmp(format, "pam"))
        return fz_write_pixmap_as_pam(ctx, out, pixels);
    if (!strcmp(format, "pbm") || !strcmp(format, "pkm"))
        return putDots(ctx, out, pixels);
    fz_buffer *jpeg = ofd_new_jpeg(ctx, pixels);
    fz_try(ctx) fz_write_buffer(ctx, out, jpeg);
    fz_always(ctx) fz_drop_buffer(ctx, jpeg);
    fz_catch(ctx) fz_rethrow(ctx);
}

void putPage(fz_context *ctx, fz_output *out, fz_page *page, const char *format, float zoom)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    fz_pixmap *pixels = nullptr;
    fz_device *device = nullptr;
    fz_var(pixels);
    fz_var(device);
    fz_try(ctx)
    {
        if (!strcmp(format, "svg")) {
            const float width = bounds.x1 - bounds.x0, height = bounds.y1 - bounds.y0;
            device = fz_new_svg_device(ctx, out, width, height, FZ_SVG_TEXT_AS_PATH, 1);
            // The page's corner may lie anywhere; this moves it to 0, 0, where the picture begins.
            kw_run_page_out(ctx, page, device, fz_translate(-bounds.x0, -bounds.y0));
            fz_close_device(ctx, device);
        } else {
            const bool gray = !strcmp(format, "gray");
            fz_colorspace *colors = gray || !strcmp(format, "pbm") ? fz_device_gray(ctx)
                : !strcmp(format, "pkm")                           ? fz_device_cmyk(ctx)
                                                                   : fz_device_rgb(ctx);
            const fz_matrix matrix = fz_scale(zoom, zoom);
            pixels = fz_new_pixmap_with_bbox(
                ctx, colors, kw_picture_box(ctx, fz_transform_rect(bounds, matrix)), nullptr, 0);
            // White paper. The pixmap has no alpha and comes unfilled, so whatever the page leaves
            // blank would be chance bytes.
            fz_clear_pixmap_with_value(ctx, pixels, 0xff);
            // The scale against 96 dpi: at 96 dpi `zoom` is 1.333 and this gives 1, at 192 dpi it
            // gives 2.
            device = kw_new_screen_device(ctx, pixels, zoom * 72 / 96);
            kw_run_page_out(ctx, page, device, matrix);
            // Before the pixels are used, as a device may hold work back until it is closed.
            fz_close_device(ctx, device);
            // Back to dpi. The half rounds, or 150 dpi could come out as 149 after the division by
            // 72.
            fz_set_pixmap_resolution(ctx, pixels, int(zoom * 72 + 0.5f), int(zoom * 72 + 0.5f));
            // "gray" is only a choice of colours; as a file it is a pnm.
            putPixels(ctx, out, pixels, gray ? "pnm" : format);
        }
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, device);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

fz_buffer *kw_page_picture(fz_context *ctx, fz_page *page, const char *format, float dpi)
{
    fz_buffer *picture = fz_new_buffer(ctx, 1 << 14);
    fz_output *out = nullptr;
    fz_var(out);
    fz_try(ctx)
    {
        out = fz_new_output_with_buffer(ctx, picture);
        putPage(ctx, out, page, format, dpi / 72);
        // Writes out what is still held back; without it the end of the file could be missing from
        // the buffer.
        fz_close_output(ctx, out);
    }
    fz_always(ctx) fz_drop_output(ctx, out);
    fz_catch(ctx)
    {
        // Only on failure; otherwise the buffer belongs to the caller.
        fz_drop_buffer(ctx, picture);
        fz_rethrow(ctx);
    }
    return picture;
}
