// Parts of a page as pictures, also those that blend with what lies below.
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"

#include <algorithm>
#include <cmath>

// Draws parts of a page into RGBA pixmaps and hands them on as pictures. Content with no backdrop
// goes through ofd_write_picture, which needs one pixmap only. For blending, a backdrop first
// gathers drawing in a display list. drawHeard turns that list into pixels whenever they must be
// current, before a blended group or at either end of an isolated one. ofd_write_blended then
// compares the visible page before and after the group and writes the difference. Isolated groups
// stack a fresh backdrop on the current one through `below`, so begin and end must pair up.
static const float dpiOfBlending = 300, mostPixels = 16e6f;

namespace {

// Pixels of the area, which grows to whole ones.
fz_pixmap *newPixels(fz_context *ctx, fz_rect *area, float dpi, float *scale)
{
    // Square millimetres, so the scale is in pixels per millimetre. An A4 page has 62370, which
    // would allow 16 per millimetre, so 300 dpi (11.8) holds. At 1000 by 1000 mm the pixel limit
    // wins and gives 4.
    const float size = (area->x1 - area->x0) * (area->y1 - area->y0);
    *scale = std::min(dpi / 25.4f, std::sqrt(mostPixels / std::max(size, 1e-6f)));
    // Rounds outwards to whole pixels. The area is then computed back from the box, so that the
    // picture is placed exactly where its pixels were drawn.
    const fz_irect box = fz_irect_from_rect(fz_transform_rect(*area, fz_scale(*scale, *scale)));
    *area = fz_transform_rect(fz_rect_from_irect(box), fz_scale(1 / *scale, 1 / *scale));
    fz_pixmap *pixels = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
    fz_clear_pixmap(ctx, pixels);
    return pixels;
}

void putPicture(fz_context *ctx, ofd_page_device *device, const fz_pixmap *pixels, fz_rect area, float alpha)
{
    // Nothing of it may show.
    if (const int id = ofd_png_id(ctx, device->resources, pixels))
        ofd_write_image(ctx, device, id, 0,
            fz_make_matrix(area.x1 - area.x0, 0, 0, area.y1 - area.y0, area.x0, area.y0), alpha);
}

} // namespace

void ofd_write_picture(fz_context *ctx, ofd_page_device *device, fz_rect area, float dpi,
    void (*draw)(fz_context *ctx, fz_device *to, const void *what), const void *what, float alpha)
{
    if (fz_is_empty_rect(area))
        return;
    float scale = 1;
    fz_pixmap *pixels = newPixels(ctx, &area, dpi, &scale);
    fz_device *to = nullptr;
    // Set within fz_try and read in fz_always, so it must survive the longjmp of an error.
    fz_var(to);
    fz_try(ctx)
    {
        to = fz_new_draw_device(ctx, fz_scale(scale, scale), pixels);
        draw(ctx, to, what);
        // Closing finishes the drawing, so it comes before the pixels are read.
        fz_close_device(ctx, to);
        putPicture(ctx, device, pixels, area, alpha);
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, to);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- blending ----

// Blended colours are what they are only on what lies below. It is drawn here along with the page, which is
// transparent where nothing was drawn, so that nothing blends with the paper. The picture then holds what the
// group changed, no more opaque than it must be: text below a marker stays text.
struct ofd_backdrop {
    fz_pixmap *pixels;
    // Pixels per millimetre, also for every list drawn on them later.
    float scale;
    fz_display_list *list; // since the pixels were last drawn
    fz_device *device;
    // Owned: dropping a backdrop drops the whole chain under it.
    ofd_backdrop *below; // of a group that blends with nothing below it: what that lies on
};

fz_device *ofd_backdrop_device(ofd_backdrop *backdrop) { return backdrop->device; }

static void listen(fz_context *ctx, ofd_backdrop *backdrop)
{
    backdrop->list = fz_new_display_list(ctx, fz_infinite_rect);
    backdrop->device = fz_new_list_device(ctx, backdrop->list);
}

static void forgetList(fz_context *ctx, ofd_backdrop *backdrop)
{
    // The pointers are cleared because listen may raise afterwards, and ofd_drop_backdrop would
    // then drop them a second time.
    fz_drop_device(ctx, backdrop->device);
    fz_drop_display_list(ctx, backdrop->list);
    backdrop->device = nullptr;
    backdrop->list = nullptr;
}

ofd_backdrop *ofd_new_backdrop(fz_context *ctx, float width, float height)
{
    // Comes zeroed, so a backdrop that is only half built can be dropped in fz_catch.
    ofd_backdrop *backdrop = fz_malloc_struct(ctx, ofd_backdrop);
    fz_rect page = { 0, 0, width, height };
    fz_try(ctx)
    {
        backdrop->pixels = newPixels(ctx, &page, dpiOfBlending, &backdrop->scale);
        listen(ctx, backdrop);
    }
    fz_catch(ctx)
    {
        ofd_drop_backdrop(ctx, backdrop);
        fz_rethrow(ctx);
    }
    return backdrop;
}

void ofd_drop_backdrop(fz_context *ctx, ofd_backdrop *backdrop)
{
    if (!backdrop)
        return;
    ofd_drop_backdrop(ctx, backdrop->below);
    forgetList(ctx, backdrop);
    fz_drop_pixmap(ctx, backdrop->pixels);
    fz_free(ctx, backdrop);
}

// `clipped` is for lists that lack the page's open clips. What the backdrop heard already has them
// recorded in it.
static void drawOn(fz_context *ctx, ofd_page_device *device, fz_display_list *list, bool clipped)
{
    ofd_backdrop *backdrop = device->backdrop;
    fz_device *to = fz_new_draw_device(ctx, fz_scale(backdrop->scale, backdrop->scale), backdrop->pixels);
    fz_try(ctx)
    {
        if (clipped)
            ofd_open_clips(ctx, device, to);
        fz_run_display_list(ctx, list, to, fz_identity, fz_infinite_rect, nullptr);
        if (clipped)
            ofd_close_clips(ctx, device, to);
        fz_close_device(ctx, to);
    }
    fz_always(ctx) fz_drop_device(ctx, to);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Premultiplied source-over: 128 of 255 on white gives 128 + 127 = 255. `to` must lie within
// `from`, since only the offset between their corners is applied and nothing is checked.
static void layOn(fz_pixmap *to, const fz_pixmap *from)
{
    const ptrdiff_t place = (to->y - from->y) * from->stride + (to->x - from->x) * from->n;
    for (int y = 0; y < to->h; ++y) {
        unsigned char *out = to->samples + y * to->stride;
        const unsigned char *in = from->samples + place + y * from->stride;
        for (int x = 0; x < to->w; ++x, out += 4, in += 4)
            for (int i = 0; i < 4; ++i)
                out[i] = (unsigned char)std::min(255, in[i] + (out[i] * (255 - in[3]) + 127) / 255);
    }
}

// Goes down to the lowest backdrop first, starts there with opaque white and lays each one above
// on it. The result is what a reader sees, and it is opaque throughout, so keepChange can ignore
// its alpha.
static void copyOntoPaper(fz_context *ctx, fz_pixmap *to, const ofd_backdrop *from)
{
    if (from->below)
        copyOntoPaper(ctx, to, from->below);
    else
        fz_clear_pixmap_with_value(ctx, to, 255);
    layOn(to, from->pixels);
}

// Turns the pixels after the change into the least that makes them out of those before.
static void keepChange(fz_pixmap *after, const fz_pixmap *before)
{
    for (int y = 0; y < after->h; ++y) {
        unsigned char *now = after->samples + ptrdiff_t(y) * after->stride;
        const unsigned char *was = before->samples + ptrdiff_t(y) * before->stride;
        for (int x = 0; x < after->w; ++x, now += 4, was += 4) {
            int alpha = 0;
            for (int i = 0; i < 3; ++i) {
                // The room is how far the channel could move in that direction. It is at least 1
                // wherever there is a change, so the division holds.
                const int change = now[i] - was[i], room = change > 0 ? 255 - was[i] : was[i];
                // A difference of 1 counts as rounding. From 255 to 155 takes alpha 100 with
                // colour 0; black that stays black takes none. The channel that needs most
                // decides, rounded up so that the colour still fits under the alpha.
                if (abs(change) > 1)
                    alpha = std::max(alpha, (abs(change) * 255 + room - 1) / room);
            }
            for (int i = 0; i < 3; ++i) // premultiplied
                now[i] = (unsigned char)std::clamp(now[i] - (was[i] * (255 - alpha) + 127) / 255, 0, alpha);
            now[3] = (unsigned char)alpha;
        }
    }
}

// Draws what was heard.
static void drawHeard(fz_context *ctx, ofd_page_device *device)
{
    ofd_backdrop *const backdrop = device->backdrop;
    // The clips are ended in the old list and begun again in the new one, so that each list is
    // complete by itself.
    ofd_close_clips(ctx, device, backdrop->device);
    fz_close_device(ctx, backdrop->device);
    drawOn(ctx, device, backdrop->list, false);
    forgetList(ctx, backdrop);
    listen(ctx, backdrop);
    ofd_open_clips(ctx, device, backdrop->device);
}

void ofd_begin_isolated(fz_context *ctx, ofd_page_device *device)
{
    // What was heard so far belongs to the backdrop below and must be in its pixels before the new
    // one takes over.
    drawHeard(ctx, device);
    ofd_backdrop *const own = ofd_new_backdrop(ctx, device->width, device->height);
    own->below = device->backdrop;
    device->backdrop = own;
    ofd_open_clips(ctx, device, own->device);
}

void ofd_end_isolated(fz_context *ctx, ofd_page_device *device)
{
    drawHeard(ctx, device);
    ofd_backdrop *const own = device->backdrop;
    device->backdrop = own->below;
    // Otherwise dropping the group's backdrop would take the page's along.
    own->below = nullptr;
    // The finished group is laid on as a whole, without any blend mode.
    layOn(device->backdrop->pixels, own->pixels);
    ofd_drop_backdrop(ctx, own);
}

void ofd_write_blended(fz_context *ctx, ofd_page_device *device, fz_display_list *list, fz_rect area)
{
    ofd_backdrop *backdrop = device->backdrop;
    fz_pixmap *before = nullptr, *after = nullptr;
    fz_var(before);
    fz_var(after);
    // Also needed if the area is empty: it brings the pixels up to date before anything is
    // compared.
    drawHeard(ctx, device);
    if (fz_is_empty_rect(area))
        return;
    fz_try(ctx)
    {
        const float scale = backdrop->scale;
        // Kept within the backdrop's pixels, as layOn requires.
        const fz_irect box = fz_intersect_irect(fz_pixmap_bbox(ctx, backdrop->pixels),
            fz_irect_from_rect(fz_transform_rect(area, fz_scale(scale, scale))));
        before = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
        after = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
        copyOntoPaper(ctx, before, backdrop);
        // Has to stand between the two copies. The group remains in the backdrop's pixels, so
        // later ones blend with it too.
        drawOn(ctx, device, list, true);
        copyOntoPaper(ctx, after, backdrop);
        keepChange(after, before);
        putPicture(ctx, device, after,
            fz_transform_rect(fz_rect_from_irect(box), fz_scale(1 / scale, 1 / scale)), 1);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, before);
        fz_drop_pixmap(ctx, after);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
