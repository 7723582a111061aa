// Groups, masks and patterns. OFD has no blending and no soft masks, so what depends on them becomes a
// picture with alpha; its text is kept, unseen. What does not is taken apart into plain objects.
#include "engine/fitz/errors.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

static const float dpiOfPictures = 200, dpiOfBlending = 300;
static const float mostPixels = 16e6f;

// ---- recordings ----

void ofd_begin_recording(fz_context *ctx, ofd_page_device *device)
{
    ofd_recording *recording = fz_malloc_struct(ctx, ofd_recording);
    fz_try(ctx)
    {
        recording->alpha = 1;
        recording->bounds = fz_empty_rect;
        recording->list = fz_new_display_list(ctx, fz_infinite_rect);
        recording->device = fz_new_list_device(ctx, recording->list);
    }
    fz_catch(ctx)
    {
        ofd_drop_recording(ctx, recording);
        fz_rethrow(ctx);
    }
    device->recording = recording;
}

void ofd_drop_recording(fz_context *ctx, ofd_recording *recording)
{
    if (!recording)
        return;
    fz_drop_device(ctx, recording->device);
    fz_drop_display_list(ctx, recording->list);
    fz_drop_image(ctx, recording->mask);
    fz_free(ctx, recording);
}

namespace {

// ---- the text of pictures ----

struct UnseenText {
    fz_device super;
    ofd_page_device *page;
    const fz_text *last; // which may be filled and stroked; the list holds it
};

void keepText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm)
{
    UnseenText *device = reinterpret_cast<UnseenText *>(super);
    if (text != device->last)
        ofd_write_text(ctx, device->page, text, ctm, nullptr, nullptr, nullptr);
    device->last = text;
}

void writeUnseenText(fz_context *ctx, ofd_page_device *page, fz_display_list *list)
{
    UnseenText *device = fz_new_derived_device(ctx, UnseenText);
    fz_device &super = device->super;
    device->page = page;
    super.fill_text = [](fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm,
                          fz_colorspace *, const float *, float,
                          fz_color_params) { keepText(ctx, super, text, ctm); };
    super.stroke_text = [](fz_context *ctx, fz_device *super, const fz_text *text, const fz_stroke_state *,
                            fz_matrix ctm, fz_colorspace *, const float *, float,
                            fz_color_params) { keepText(ctx, super, text, ctm); };
    super.clip_text = [](fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm, fz_rect) {
        keepText(ctx, super, text, ctm);
    };
    super.ignore_text = keepText;
    fz_try(ctx)
    {
        fz_run_display_list(ctx, list, &super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &super);
    }
    fz_always(ctx) fz_drop_device(ctx, &super);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- pictures ----

void drawList(fz_context *ctx, fz_device *to, const void *list)
{
    fz_run_display_list(ctx, static_cast<fz_display_list *>(const_cast<void *>(list)), to, fz_identity,
        fz_infinite_rect, nullptr);
}

// Pixels of the area, which grows to whole ones.
fz_pixmap *newPixels(fz_context *ctx, fz_rect *area, float dpi, float *scale)
{
    const float size = (area->x1 - area->x0) * (area->y1 - area->y0);
    *scale = std::min(dpi / 25.4f, std::sqrt(mostPixels / std::max(size, 1e-6f)));
    const fz_irect box = fz_irect_from_rect(fz_transform_rect(*area, fz_scale(*scale, *scale)));
    *area = fz_transform_rect(fz_rect_from_irect(box), fz_scale(1 / *scale, 1 / *scale));
    fz_pixmap *pixels = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
    fz_clear_pixmap(ctx, pixels);
    return pixels;
}

void putPicture(fz_context *ctx, ofd_page_device *device, const fz_pixmap *pixels, fz_rect area, float alpha)
{
    const int id = ofd_png_id(ctx, device->resources, pixels);
    if (id) // nothing of it shows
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
    fz_var(to);
    fz_try(ctx)
    {
        to = fz_new_draw_device(ctx, fz_scale(scale, scale), pixels);
        draw(ctx, to, what);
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

namespace {

// ---- patterns ----

// Few cells are drawn one by one, exactly as they are.
const float fewCells = 200;

struct Grid {
    int x0, y0, x1, y1;
};

Grid cellsOf(const ofd_recording &tile)
{
    const fz_rect &area = tile.area, &view = tile.view;
    const auto first = [](float from, float end, float step) {
        return int(std::floor(std::clamp((from - end) / step, -1e6f, 1e6f))) + 1;
    };
    return { first(area.x0, view.x1, tile.x_step), first(area.y0, view.y1, tile.y_step),
        int(std::ceil(std::clamp((area.x1 - view.x0) / tile.x_step, -1e6f, 1e6f))),
        int(std::ceil(std::clamp((area.y1 - view.y0) / tile.y_step, -1e6f, 1e6f))) };
}

// The content is recorded with the pattern's matrix in it: a cell is that, moved by its steps.
fz_matrix cellMatrix(const ofd_recording &tile, int column, int row)
{
    const fz_point step = fz_transform_vector(
        fz_make_point(float(column) * tile.x_step, float(row) * tile.y_step), tile.ctm);
    return fz_translate(step.x, step.y);
}

void drawCells(fz_context *ctx, fz_device *to, const ofd_recording &tile, Grid grid)
{
    fz_path *view = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, view, tile.view.x0, tile.view.y0, tile.view.x1, tile.view.y1);
        for (int row = grid.y0; row < grid.y1; ++row)
            for (int column = grid.x0; column < grid.x1; ++column) {
                const fz_matrix matrix = cellMatrix(tile, column, row);
                fz_clip_path(ctx, to, view, 0, fz_concat(tile.ctm, matrix), fz_infinite_rect);
                fz_run_display_list(ctx, tile.list, to, matrix, fz_infinite_rect, nullptr);
                fz_pop_clip(ctx, to);
            }
    }
    fz_always(ctx) fz_drop_path(ctx, view);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A picture of one step of the pattern, with what reaches into it from the cells around.
int cellPicture(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile)
{
    const float size = fz_matrix_expansion(tile.ctm) * dpiOfPictures / 25.4f;
    const float most = 2000;
    const int w = int(std::clamp(std::ceil(tile.x_step * size), 1.f, most));
    const int h = int(std::clamp(std::ceil(tile.y_step * size), 1.f, most));
    fz_pixmap *pixels = fz_new_pixmap(ctx, fz_device_rgb(ctx), w, h, nullptr, 1);
    fz_device *to = nullptr;
    int id = 0;
    fz_var(to);
    fz_var(id);
    fz_try(ctx)
    {
        fz_clear_pixmap(ctx, pixels);
        const fz_matrix cell = fz_concat(fz_translate(-tile.view.x0, -tile.view.y0),
            fz_scale(float(w) / tile.x_step, float(h) / tile.y_step));
        to = fz_new_draw_device(ctx, fz_concat(fz_invert_matrix(tile.ctm), cell), pixels);
        const int reachX = std::min(int(std::ceil((tile.view.x1 - tile.view.x0) / tile.x_step)) - 1, 3);
        const int reachY = std::min(int(std::ceil((tile.view.y1 - tile.view.y0) / tile.y_step)) - 1, 3);
        drawCells(ctx, to, tile, { -std::max(reachX, 0), -std::max(reachY, 0), 1, 1 });
        fz_close_device(ctx, to);
        id = ofd_png_id(ctx, device->resources, pixels);
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, to);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return id;
}

// The cell's own drawings, in millimetres from its corner. False when they need a picture.
bool putCellObjects(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile, float width,
    float height, fz_matrix cell)
{
    const size_t start = device->out->len;
    fz_device *to = ofd_new_page_device(ctx, device->resources, device->out, width, height, false);
    bool done = false;
    fz_var(done);
    fz_try(ctx)
    {
        fz_run_display_list(ctx, tile.list, to, cell, fz_infinite_rect, nullptr);
        fz_close_device(ctx, to);
        const ofd_page_device *made = reinterpret_cast<ofd_page_device *>(to);
        done = !made->wants_backdrop && !made->lost && !made->error;
    }
    fz_always(ctx) fz_drop_device(ctx, to);
    fz_catch(ctx) fz_rethrow(ctx);
    if (!done)
        device->out->len = start;
    return done;
}

void putCellPicture(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile, float w, float h)
{
    const int picture = cellPicture(ctx, device, tile);
    if (!picture) // nothing of it shows
        return;
    fz_buffer *out = device->out;
    fz_append_string(ctx, out, "<ofd:ImageObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_id(device->resources));
    ofd_put_attribute(ctx, out, "CTM", { w, 0, 0, h, 0, 0 }, 6);
    ofd_put_attribute(ctx, out, "Boundary", { 0, 0, w, h }, 6);
    ofd_put_attribute(ctx, out, "ResourceID", picture);
    fz_append_string(ctx, out, "></ofd:ImageObject>\n");
}

void writePattern(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile)
{
    fz_buffer *out = device->out;
    // A cell that reaches over its neighbours becomes a picture of one step.
    const fz_rect &view = tile.view;
    const bool apart = view.x1 - view.x0 <= tile.x_step * 1.001f && view.y1 - view.y0 <= tile.y_step * 1.001f;
    const float scale = fz_matrix_expansion(tile.ctm);
    const float w = (apart ? view.x1 - view.x0 : tile.x_step) * scale;
    const float h = (apart ? view.y1 - view.y0 : tile.y_step) * scale;
    const fz_matrix corner = fz_pre_scale(fz_pre_translate(tile.ctm, view.x0, view.y0), 1 / scale, 1 / scale);
    fz_append_string(ctx, out, "<ofd:PathObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_id(device->resources));
    ofd_put_boundary(ctx, device);
    fz_append_string(ctx, out, " Fill=\"true\" Stroke=\"false\">");
    ofd_put_clips(ctx, device, fz_transform_rect(tile.area, tile.ctm));
    fz_append_string(ctx, out, "<ofd:FillColor><ofd:Pattern");
    ofd_put_attribute(ctx, out, "Width", { w }, 6);
    ofd_put_attribute(ctx, out, "Height", { h }, 6);
    ofd_put_attribute(ctx, out, "XStep", { tile.x_step * scale }, 6);
    ofd_put_attribute(ctx, out, "YStep", { tile.y_step * scale }, 6);
    ofd_put_attribute(ctx, out, "CTM", { corner.a, corner.b, corner.c, corner.d, corner.e, corner.f }, 6);
    fz_append_string(ctx, out, " RelativeTo=\"Page\"><ofd:CellContent>");
    if (!apart || !putCellObjects(ctx, device, tile, w, h, fz_invert_matrix(corner)))
        putCellPicture(ctx, device, tile, w, h);
    fz_append_string(ctx, out, "</ofd:CellContent>\n</ofd:Pattern>\n</ofd:FillColor>\n<ofd:AbbreviatedData>");
    fz_path *area = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, area, tile.area.x0, tile.area.y0, tile.area.x1, tile.area.y1);
        ofd_put_path(ctx, out, area, tile.ctm);
    }
    fz_always(ctx) fz_drop_path(ctx, area);
    fz_catch(ctx) fz_rethrow(ctx);
    fz_append_string(ctx, out, "</ofd:AbbreviatedData>\n</ofd:PathObject>\n");
}

void writeTile(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile)
{
    if (!(tile.x_step > 0) || !(tile.y_step > 0) || tile.objects == 0)
        return;
    const Grid grid = cellsOf(tile);
    const float cells = float(grid.x1 - grid.x0) * float(grid.y1 - grid.y0);
    if (!(cells > 0))
        return;
    if (cells * float(tile.objects) <= fewCells || cells <= 1)
        drawCells(ctx, &device->super, tile, grid);
    else
        writePattern(ctx, device, tile);
}

// ---- groups ----

// An image drawn through its own mask.
bool isMaskedImage(const ofd_recording &group)
{
    return group.mask && group.objects == 1 && group.image && group.image->mask == group.mask;
}

void writeGroup(fz_context *ctx, ofd_page_device *device, ofd_recording *group)
{
    const fz_rect area = fz_intersect_rect(group->bounds, ofd_top_clip(device)->bounds);
    if (group->blends && !device->backdrop) {
        device->wants_backdrop = !fz_is_empty_rect(area);
        return;
    }
    if (!group->blends && !group->masks && !group->overlaps) {
        const float before = device->alpha;
        device->alpha *= group->alpha;
        device->take_apart = true;
        fz_run_display_list(ctx, group->list, &device->super, fz_identity, fz_infinite_rect, nullptr);
        device->take_apart = false;
        device->alpha = before;
        return;
    }
    if (group->blends) {
        ofd_write_blended(ctx, device, group->list, area);
    } else {
        if (device->backdrop)
            drawList(ctx, ofd_backdrop_device(device->backdrop), group->list);
        if (isMaskedImage(*group)) {
            int mask = 0;
            const int id = ofd_image_id(ctx, device->resources, group->image, group->mask, &mask);
            ofd_write_image(ctx, device, id, mask, group->image_ctm, group->image_alpha);
        } else {
            ofd_write_picture(ctx, device, area, dpiOfPictures, drawList, group->list, 1);
        }
    }
    writeUnseenText(ctx, device, group->list);
}

} // namespace

void ofd_end_recording(fz_context *ctx, ofd_page_device *device)
{
    ofd_recording *recording = device->recording;
    device->recording = nullptr;
    ofd_write_object(ctx, device, [&] {
        fz_close_device(ctx, recording->device);
        if (recording->tile)
            writeTile(ctx, device, *recording);
        else
            writeGroup(ctx, device, recording);
    });
    ofd_drop_recording(ctx, recording);
}

// ---- blending ----

// Blended colours are what they are only on what lies below. It is drawn here along with the page; the
// picture then holds what the group changed, no more opaque than it must be: text below a marker stays text.
struct ofd_backdrop {
    fz_pixmap *pixels;
    float scale;
    fz_display_list *list; // since the pixels were last drawn
    fz_device *device;
};

fz_device *ofd_backdrop_device(ofd_backdrop *backdrop) { return backdrop->device; }

static void listen(fz_context *ctx, ofd_backdrop *backdrop)
{
    backdrop->list = fz_new_display_list(ctx, fz_infinite_rect);
    backdrop->device = fz_new_list_device(ctx, backdrop->list);
}

static void forgetList(fz_context *ctx, ofd_backdrop *backdrop)
{
    fz_drop_device(ctx, backdrop->device);
    fz_drop_display_list(ctx, backdrop->list);
    backdrop->device = nullptr;
    backdrop->list = nullptr;
}

ofd_backdrop *ofd_new_backdrop(fz_context *ctx, float width, float height)
{
    ofd_backdrop *backdrop = fz_malloc_struct(ctx, ofd_backdrop);
    fz_rect page = { 0, 0, width, height };
    fz_try(ctx)
    {
        backdrop->pixels = newPixels(ctx, &page, dpiOfBlending, &backdrop->scale);
        fz_clear_pixmap_with_value(ctx, backdrop->pixels, 255);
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
    forgetList(ctx, backdrop);
    fz_drop_pixmap(ctx, backdrop->pixels);
    fz_free(ctx, backdrop);
}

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

static void copyPixels(fz_pixmap *to, const fz_pixmap *from)
{
    const ptrdiff_t place = (to->y - from->y) * from->stride + (to->x - from->x) * from->n;
    for (int y = 0; y < to->h; ++y)
        memcpy(to->samples + y * to->stride, from->samples + place + y * from->stride, size_t(to->w) * to->n);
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
                const int change = now[i] - was[i], room = change > 0 ? 255 - was[i] : was[i];
                if (abs(change) > 1)
                    alpha = std::max(alpha, (abs(change) * 255 + room - 1) / room);
            }
            for (int i = 0; i < 3; ++i) // premultiplied
                now[i] = (unsigned char)std::clamp(now[i] - (was[i] * (255 - alpha) + 127) / 255, 0, alpha);
            now[3] = (unsigned char)alpha;
        }
    }
}

void ofd_write_blended(fz_context *ctx, ofd_page_device *device, fz_display_list *list, fz_rect area)
{
    ofd_backdrop *backdrop = device->backdrop;
    fz_pixmap *before = nullptr, *after = nullptr;
    fz_var(before);
    fz_var(after);
    ofd_close_clips(ctx, device, backdrop->device);
    fz_close_device(ctx, backdrop->device);
    drawOn(ctx, device, backdrop->list, false);
    forgetList(ctx, backdrop);
    listen(ctx, backdrop);
    ofd_open_clips(ctx, device, backdrop->device);
    if (fz_is_empty_rect(area))
        return;
    fz_try(ctx)
    {
        const float scale = backdrop->scale;
        const fz_irect box = fz_intersect_irect(fz_pixmap_bbox(ctx, backdrop->pixels),
            fz_irect_from_rect(fz_transform_rect(area, fz_scale(scale, scale))));
        before = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
        after = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx), box, nullptr, 1);
        copyPixels(before, backdrop->pixels);
        drawOn(ctx, device, list, true);
        copyPixels(after, backdrop->pixels);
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
