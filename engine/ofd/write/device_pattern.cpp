// Patterns. Few cells are drawn one by one; else the page has one cell to repeat.
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>

namespace {

// Few cells are drawn one by one, exactly as they are.
const float fewCells = 200;

// Columns and rows of cells; x1 and y1 are the first ones left out.
struct Grid {
    int x0, y0, x1, y1;
};

// Cell n covers the view moved by n steps. An area from 0 to 100, a view from 0 to 10 and a step
// of 10 give columns 0 to 9: column -1 only touches the area and is left out.
Grid cellsOf(const ofd_recording &tile)
{
    const fz_rect &area = tile.area, &view = tile.view;
    const auto first = [](float from, float end, float step) {
        // The clamp keeps the quotient within int when the step is tiny.
        return int(std::floor(std::clamp((from - end) / step, -1e6f, 1e6f))) + 1;
    };
    return { first(area.x0, view.x1, tile.x_step), first(area.y0, view.y1, tile.y_step),
        int(std::ceil(std::clamp((area.x1 - view.x0) / tile.x_step, -1e6f, 1e6f))),
        int(std::ceil(std::clamp((area.y1 - view.y0) / tile.y_step, -1e6f, 1e6f))) };
}

// The content is recorded with the pattern's matrix in it: a cell is that, moved by its steps.
fz_matrix cellMatrix(const ofd_recording &tile, int column, int row)
{
    // A step is a direction, not a place, so the matrix's own shift stays out: 3 columns of step
    // 10 at scale 2 move by 60.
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
                // The view is in the pattern's units and needs the pattern's matrix before the
                // cell's; the list has it in it already and gets the cell's alone.
                fz_clip_path(ctx, to, view, 0, fz_concat(tile.ctm, matrix), fz_infinite_rect);
                fz_run_display_list(ctx, tile.list, to, matrix, fz_infinite_rect, nullptr);
                fz_pop_clip(ctx, to);
            }
    }
    fz_always(ctx) fz_drop_path(ctx, view);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A picture of one step of the pattern, with what reaches into it from the cells around. Small ones are
// finer: hatching is looked at closely, too.
int cellPicture(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile)
{
    const float least = 64, most = 2000;
    // Pixels for one unit of the pattern, with at least 64 for the longer step: steps of 2 and 1
    // give 64 by 32 pixels, unless the resolution asks for more.
    const float size = std::max(
        fz_matrix_expansion(tile.ctm) * OFD_PICTURE_DPI / 25.4f, least / std::max(tile.x_step, tile.y_step));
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
        // The list is in page coordinates: the inverse takes them back to the pattern's units,
        // then the view's corner goes to 0 and one step fills the pixels.
        to = fz_new_draw_device(ctx, fz_concat(fz_invert_matrix(tile.ctm), cell), pixels);
        // Cells before this one may reach into it: a view of 25 with a step of 10 needs ceil(2.5)
        // - 1 = 2 of them; more than 3 are not drawn. Later cells start where the picture ends.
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
    // The inner device writes straight into the same buffer. It is cut back to this length when
    // the objects will not do, so that a picture can take their place.
    const size_t start = device->out->len;
    fz_device *to = ofd_new_page_device(
        ctx, device->resources, device->out, device->units, width, height, false);
    reinterpret_cast<ofd_page_device *>(to)->depth = device->depth;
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
    // An image fills the unit square, which this stretches to the size of the cell.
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
    // A thousandth is let through for rounding: with a step of 10, a view up to 10.01 wide still
    // counts as within its cell.
    const bool apart = view.x1 - view.x0 <= tile.x_step * 1.001f && view.y1 - view.y0 <= tile.y_step * 1.001f;
    const float scale = fz_matrix_expansion(tile.ctm);
    const float w = (apart ? view.x1 - view.x0 : tile.x_step) * scale;
    const float h = (apart ? view.y1 - view.y0 : tile.y_step) * scale;
    // The scale goes out of the matrix and into the sizes and steps. At scale 2, with the view's
    // corner at (5, 5), the matrix keeps a shift of (10, 10), less the origin, and a step of 20 is
    // written as 40.
    const fz_matrix corner = fz_concat(
        fz_pre_scale(fz_pre_translate(tile.ctm, view.x0, view.y0), 1 / scale, 1 / scale),
        fz_translate(-device->origin.x, -device->origin.y));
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
    // Overlapping cells and deep nesting go straight to a picture; else the objects are tried
    // first. Their matrix takes page coordinates to the cell's own, with the origin added back, as
    // the list is recorded without it.
    if (!apart || device->depth >= OFD_DEEPEST_GROUP
        || !putCellObjects(ctx, device, tile, w, h,
            fz_invert_matrix(fz_concat(corner, fz_translate(device->origin.x, device->origin.y)))))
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

} // namespace

void ofd_write_tile(fz_context *ctx, ofd_page_device *device, const ofd_recording &tile)
{
    // Written with a not, so that NaN is turned away along with zero and less: cellsOf divides by
    // both steps.
    if (!(tile.x_step > 0) || !(tile.y_step > 0) || tile.objects == 0)
        return;
    const Grid grid = cellsOf(tile);
    // Counted as float, since two million columns times as many rows would overflow int.
    const float cells = float(grid.x1 - grid.x0) * float(grid.y1 - grid.y0);
    if (!(cells > 0))
        return;
    // 10 objects in 20 cells make 200 and are drawn one by one; in 21 cells they become a pattern.
    // A single cell is drawn whatever it holds. Drawing goes through this device again, so the
    // depth is checked.
    if ((cells * float(tile.objects) <= fewCells || cells <= 1) && device->depth < OFD_DEEPEST_GROUP)
        drawCells(ctx, &device->super, tile, grid);
    else
        writePattern(ctx, device, tile);
}
