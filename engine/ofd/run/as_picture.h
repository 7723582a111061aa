// MuPDF's PDF device clips to no line, and knows neither shadings nor masks (RUN_PLAIN_DEVICE). What needs
// them is drawn as a picture there.
#ifndef ENGINE_OFD_RUN_AS_PICTURE_H
#define ENGINE_OFD_RUN_AS_PICTURE_H

#include "engine/fitz/covered.h"
#include "engine/fitz/packed_image.h"
#include "engine/ofd/run/context.h"

#include <algorithm>

inline bool ofd_needs_picture(const ofd_document *doc) { return doc->run_flags & RUN_PLAIN_DEVICE; }

// What draw() touches of the current clip: many objects have the whole page as their Boundary.
template <class Draw>
fz_rect ofd_drawn_area(fz_context *ctx, ofd_document *doc, ofd_run_context *run, const Draw &draw)
{
    fz_device *const device = run->dev;
    const int flags = doc->run_flags;
    fz_rect drawn = fz_empty_rect;
    fz_var(drawn);
    fz_try(ctx)
    {
        drawn = kw_drawn_box(ctx, ofd_state(run)->clip, [&](fz_device *box, fz_matrix) {
            run->dev = box;
            doc->run_flags &= ~RUN_PLAIN_DEVICE;
            draw();
        });
    }
    fz_always(ctx)
    {
        run->dev = device;
        doc->run_flags = flags;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return drawn;
}

// Runs draw() for a picture of the area (device units), where everything can be drawn, and puts it there.
template <class Draw>
void ofd_draw_as_picture(
    fz_context *ctx, ofd_document *doc, ofd_run_context *run, fz_rect area, float alpha, const Draw &draw)
{
    const float finest = 300.0f / 72, largest = 2000; // pixels a unit, pixels a side
    const float width = area.x1 - area.x0, height = area.y1 - area.y0;
    if (!(width > 0 && height > 0))
        return;
    const float scale = std::min(finest, largest / std::max(width, height));
    fz_device *const device = run->dev;
    const int flags = doc->run_flags;
    fz_pixmap *pixels = nullptr;
    fz_image *image = nullptr;
    fz_var(pixels);
    fz_var(image);
    fz_try(ctx)
    {
        pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), std::max(1, int(width * scale)),
            std::max(1, int(height * scale)), nullptr, 1);
        fz_clear_pixmap(ctx, pixels);
        const fz_matrix place = fz_make_matrix(width, 0, 0, height, area.x0, area.y0);
        run->dev = fz_new_draw_device(
            ctx, fz_concat(fz_invert_matrix(place), fz_scale(float(pixels->w), float(pixels->h))), pixels);
        doc->run_flags &= ~RUN_PLAIN_DEVICE;
        draw();
        fz_close_device(ctx, run->dev);
        image = kw_new_packed_image(ctx, pixels);
        fz_fill_image(ctx, device, image, place, alpha, fz_default_color_params);
    }
    fz_always(ctx)
    {
        if (run->dev != device)
            fz_drop_device(ctx, run->dev);
        run->dev = device;
        doc->run_flags = flags;
        fz_drop_image(ctx, image);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

#endif
