#include "engine/ofd/run/pattern.h"

#include "engine/ofd/read/values.h"
#include "engine/ofd/run/run.h"
#include "engine/ofd/run/shading.h"

#include <algorithm>
#include <cmath>
#include <strings.h>

namespace {

// Objects are drawn one by one, exactly in place, as long as the page may repeat so many, but for a reserve
// for all else. Where there would be more, the cells are copies of one picture. What writes files knows
// patterns, and is given more than a few objects as such; so are windows where the cells are small: thin
// lines that are drawn one by one keep their colour, and hatching would be nearly black (fitz/fine_device.h).
const int reserve = 10000, fewObjects = 1000;
const float smallCell = 6; // points

struct Grid {
    float width, height; // of a cell
    float step_x, step_y;
    bool mirror_x, mirror_y; // every second column, row
    ofd_xml *content;
    fz_matrix matrix; // of the grid to the device
    float alpha;
};

void runCell(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, const Grid &grid,
    int column, int row)
{
    fz_matrix matrix = fz_translate(float(column) * grid.step_x, float(row) * grid.step_y);
    matrix = fz_concat(matrix, grid.matrix);
    const fz_rect cell = fz_transform_rect(fz_make_rect(0, 0, grid.width, grid.height), matrix);
    if (grid.mirror_x && column & 1)
        matrix = fz_pre_scale(fz_pre_translate(matrix, grid.width, 0), -1, 1);
    if (grid.mirror_y && row & 1)
        matrix = fz_pre_scale(fz_pre_translate(matrix, 0, grid.height), 1, -1);
    ofd_gsave(ctx, run);
    ofd_gstate *state = ofd_state(run);
    state->matrix = state->position = matrix;
    state->clip = cell;
    state->blend = FZ_BLEND_NORMAL;
    state->unit = ofd_graphic_unit();
    state->unit.alpha = int(grid.alpha * 255 + 0.5f);
    fz_try(ctx) ofd_parse_children(ctx, doc, page, run, grid.content);
    fz_always(ctx) ofd_grestore(ctx, run);
    fz_catch(ctx) fz_rethrow(ctx);
}

void runGrid(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, const Grid &grid, fz_rect area)
{
    const fz_rect covered = fz_transform_rect(area, fz_invert_matrix(grid.matrix));
    // A cell narrower than its step still reaches as far as its width.
    const double x0 = std::floor(double(covered.x0 - grid.width) / grid.step_x) + 1;
    const double y0 = std::floor(double(covered.y0 - grid.height) / grid.step_y) + 1;
    const double x1 = std::ceil(double(covered.x1) / grid.step_x),
                 y1 = std::ceil(double(covered.y1) / grid.step_y);
    const double cells = (x1 - x0) * (y1 - y0);
    if (!(cells > 0) || std::fabs(x0) > 1e8 || std::fabs(y0) > 1e8)
        return;
    const bool isSmall = grid.step_x * std::hypot(grid.matrix.a, grid.matrix.b) < smallCell
        || grid.step_y * std::hypot(grid.matrix.c, grid.matrix.d) < smallCell;
    const bool writes = doc->run_flags & (RUN_MILLIMETRES | RUN_PLAIN_DEVICE);
    const int most = writes || isSmall ? fewObjects : run->budget - reserve;
    if (cells * kw_xml_count_children(grid.content) <= most) {
        for (int row = int(y0); row < int(y1); ++row)
            for (int column = int(x0); column < int(x1); ++column)
                runCell(ctx, doc, page, run, grid, column, row);
        return;
    }
    const int columns = grid.mirror_x ? 2 : 1, rows = grid.mirror_y ? 2 : 1;
    const fz_rect view = fz_make_rect(
        0, 0, float(columns - 1) * grid.step_x + grid.width, float(rows - 1) * grid.step_y + grid.height);
    fz_begin_tile(
        ctx, run->dev, covered, view, float(columns) * grid.step_x, float(rows) * grid.step_y, grid.matrix);
    fz_try(ctx) for (int i = 0; i < columns * rows; ++i)
        runCell(ctx, doc, page, run, grid, i % columns, i / columns);
    fz_always(ctx) fz_end_tile(ctx, run->dev);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void ofd_run_pattern(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, float alpha, fz_rect area)
{
    Grid grid;
    grid.width = ofd_float_attribute(element, "Width", 0);
    grid.height = ofd_float_attribute(element, "Height", 0);
    grid.step_x = std::max(grid.width, ofd_float_attribute(element, "XStep", 0));
    grid.step_y = std::max(grid.height, ofd_float_attribute(element, "YStep", 0));
    grid.content = fz_xml_down(element);
    grid.alpha = alpha;
    if (!(grid.width > 0) || !(grid.height > 0) || !grid.content)
        return;
    const char *mirror = fz_xml_att(element, "ReflectMethod");
    const bool both = mirror && !strcasecmp(mirror, "RowAndColumn");
    grid.mirror_x = both || (mirror && !strcasecmp(mirror, "Column"));
    grid.mirror_y = both || (mirror && !strcasecmp(mirror, "Row"));
    const char *relative = fz_xml_att(element, "RelativeTo");
    const fz_matrix origin = relative && !strcasecmp(relative, "Page") ? run->root : ofd_state(run)->position;
    grid.matrix = fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), origin);
    if (std::fabs(grid.matrix.a * grid.matrix.d - grid.matrix.b * grid.matrix.c) < 1e-9f)
        return;

    if (!ofd_enter(ctx, run, element, true))
        return;
    fz_try(ctx) runGrid(ctx, doc, page, run, grid, area);
    fz_always(ctx) ofd_leave(run);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_fill_clip(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    const ofd_color *color, float alpha, fz_rect area)
{
    if (color->kind == COLOR_PATTERN)
        ofd_run_pattern(ctx, doc, page, run, color->element, alpha, area);
    else if (color->kind == COLOR_SHADING)
        ofd_run_shading(ctx, doc, page, run, color->element, alpha, area);
}
