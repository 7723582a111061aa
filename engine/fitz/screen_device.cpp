#include "engine/fitz/screen_device.h"

#include "engine/fitz/fine_device.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

namespace {

using StrokePath = decltype(fz_device::stroke_path);
using FillPath = decltype(fz_device::fill_path);

// Those of the device below, the same for every one.
std::atomic<StrokePath> strokePath;
std::atomic<FillPath> fillPath;

const float widestLine = 4; // pixels; from there on a soft edge is no longer seen
const float unseen = 0.01f;
const float thinnestPart = 0.8f; // of a code that can be scanned
const float palest = 0.5f;       // line of a drawing

// On small pictures of pages, lines that are wider than they should be are paler instead.
thread_local float thinLineStrength = 1;

// One direction of a rectangle.
struct Range {
    float from, to;
    float length() const { return to - from; }
    bool meets(const Range &other) const { return from < other.to && other.from < to; }
};

// A rectangle that is long and thin: a line, a part of a code, or a strip of a gradient.
struct Bar {
    bool flat;
    Range across, along;
    float covered = 0; // across, with those that touch it, one behind the other
};

thread_local Bar previousBar; // what has no neighbour is a line

enum Neighbour { NONE, NEAR, TOUCHING };

Neighbour neighbourOf(const Bar &bar, const Bar &other)
{
    const float thickness = std::max(bar.across.length(), other.across.length());
    const float gap = std::max(bar.across.from - other.across.to, other.across.from - bar.across.to);
    if (bar.flat != other.flat || !bar.along.meets(other.along) || gap < -thickness / 2
        || gap > 4 * thickness)
        return NONE;
    return gap < thickness / 20 ? TOUCHING : NEAR;
}

// The lines that were drawn last, as many as a row of a code may have.
struct DrawnLines {
    std::array<Bar, 128> bars;
    size_t count;
    float thickness; // of those that touched; others of a code have it, too
};
thread_local DrawnLines drawnLines;

// Looks at a path, then builds it anew in pixels, on whole ones.
struct Lines {
    fz_matrix matrix;
    fz_rect visible;
    float width;
    bool upright;
    float thickness; // as the document has it; 0: it is filled
    bool touching;   // one line lies right beside another, as in codes
    int contours, corners;
    fz_point start, now;
    fz_path *aligned;  // null while it only looks
    DrawnLines *drawn; // of the thread, which take longer to find than to look at
};

// The place for the middle of a line, so that the line begins with a pixel and stays within what is visible.
float align(float middle, float width, float first, float last)
{
    float edge = width > 1 ? std::round(middle - width / 2) : std::floor(middle);
    if (middle < last + 1)
        edge = std::min(edge, std::ceil(last) - std::ceil(width));
    if (middle > first - 1)
        edge = std::max(edge, std::floor(first));
    return edge + width / 2;
}

fz_point place(const Lines &lines, float x, float y)
{
    const fz_point at = fz_transform_point_xy(x, y, lines.matrix);
    return { align(at.x, lines.width, lines.visible.x0, lines.visible.x1),
        align(at.y, lines.width, lines.visible.y0, lines.visible.y1) };
}

void remember(Lines *lines, fz_point to)
{
    const float half = lines->thickness / 2;
    const Range x = { std::min(lines->now.x, to.x) - half, std::max(lines->now.x, to.x) + half };
    const Range y = { std::min(lines->now.y, to.y) - half, std::max(lines->now.y, to.y) + half };
    const bool flat = y.length() <= x.length();
    const Bar bar = flat ? Bar{ true, y, x } : Bar{ false, x, y };
    DrawnLines &drawn = *lines->drawn;
    const bool asInCode = std::fabs(lines->thickness - drawn.thickness) < unseen;
    const size_t count = std::min(drawn.count, drawn.bars.size());
    for (size_t i = 0; i < count && !lines->touching; ++i) {
        const Neighbour neighbour = neighbourOf(bar, drawn.bars[i]);
        lines->touching = neighbour == TOUCHING || (neighbour == NEAR && asInCode);
    }
    if (lines->touching)
        drawn.thickness = lines->thickness;
    drawn.bars[drawn.count++ % drawn.bars.size()] = bar;
}

void go(Lines *lines, float x, float y)
{
    const fz_point to = fz_transform_point_xy(x, y, lines->matrix);
    const float dx = std::fabs(to.x - lines->now.x), dy = std::fabs(to.y - lines->now.y);
    lines->upright = lines->upright && (dx < unseen || dy < unseen);
    if (lines->upright && lines->thickness > 0 && !lines->aligned)
        remember(lines, to);
    lines->now = to;
}

void onMove(fz_context *ctx, void *arg, float x, float y)
{
    Lines *lines = static_cast<Lines *>(arg);
    ++lines->contours;
    ++lines->corners;
    lines->start = lines->now = fz_transform_point_xy(x, y, lines->matrix);
    if (lines->aligned) {
        const fz_point to = place(*lines, x, y);
        fz_moveto(ctx, lines->aligned, to.x, to.y);
    }
}

void onLine(fz_context *ctx, void *arg, float x, float y)
{
    Lines *lines = static_cast<Lines *>(arg);
    ++lines->corners;
    go(lines, x, y);
    if (lines->aligned) {
        const fz_point to = place(*lines, x, y);
        fz_lineto(ctx, lines->aligned, to.x, to.y);
    }
}

void onCurve(fz_context *, void *arg, float, float, float, float, float, float)
{
    static_cast<Lines *>(arg)->upright = false;
}

void onClose(fz_context *ctx, void *arg)
{
    Lines *lines = static_cast<Lines *>(arg);
    lines->upright = lines->upright
        && (std::fabs(lines->start.x - lines->now.x) < unseen
            || std::fabs(lines->start.y - lines->now.y) < unseen);
    if (lines->aligned)
        fz_closepath(ctx, lines->aligned);
}

const fz_path_walker walker = { onMove, onLine, onCurve, onClose, nullptr, nullptr, nullptr, nullptr };

Lines look(fz_context *ctx, fz_device *device, const fz_path *path, fz_matrix matrix, float width,
    float thickness = 0)
{
    Lines lines = { matrix, fz_device_current_scissor(ctx, device), width, true, thickness, false, 0, 0, {},
        {}, nullptr, &drawnLines };
    fz_walk_path(ctx, path, &walker, &lines);
    return lines;
}

void strokeAligned(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const float expansion = fz_matrix_expansion(matrix);
    const float width = stroke->linewidth * expansion;
    if (kw_draws_tiny_cell(device)) {
        strokePath.load()(ctx, device, path, stroke, matrix, colorspace, color, alpha, params);
        return;
    }
    const bool even = fz_is_rectilinear(matrix)
        && std::fabs(std::hypot(matrix.a, matrix.b) - expansion) < 0.01f * expansion;
    Lines lines = {};
    if (even && width < widestLine)
        lines = look(ctx, device, path, matrix, width < 1.5f ? 1 : width, width < thinnestPart ? 0 : width);
    // Drawings and maps have many thin lines, which would cover all else at the full strength that those of
    // tables have.
    if (width < 1)
        alpha *= thinLineStrength
            * std::min(kw_strength_of_line(ctx, width, colorspace, color),
                lines.upright || width <= 0 ? 1 : std::max(width, palest));
    if (!lines.upright || lines.touching) {
        kw_stroke_plainly(ctx, device, path, stroke, matrix, colorspace, color, alpha, params);
        return;
    }
    fz_stroke_state *fitting = nullptr;
    fz_var(fitting);
    fz_var(lines);
    fz_try(ctx)
    {
        fitting = fz_clone_stroke_state(ctx, const_cast<fz_stroke_state *>(stroke));
        fitting->linewidth = lines.width;
        fitting->dash_phase *= expansion;
        float *const dashes = fitting->dash_list; // may go on behind the record
        for (int i = 0; i < fitting->dash_len; ++i)
            dashes[i] *= expansion;
        lines.aligned = fz_new_path(ctx);
        fz_walk_path(ctx, path, &walker, &lines);
        kw_stroke_plainly(ctx, device, lines.aligned, fitting, fz_identity, colorspace, color, alpha, params);
    }
    fz_always(ctx)
    {
        fz_drop_path(ctx, lines.aligned);
        fz_drop_stroke_state(ctx, fitting);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Whole pixels, at least one. Neighbours that share an edge still do.
Range onPixels(Range range)
{
    if (range.length() < 1)
        return { std::floor((range.from + range.to) / 2), std::floor((range.from + range.to) / 2) + 1 };
    return { std::round(range.from), std::max(std::round(range.from) + 1, std::round(range.to)) };
}

// Moves the edges of a rectangle to whole pixels. False: it keeps its soft edges, since it is smaller than
// that and no line. `line` gets the width of one that is drawn wider.
bool placeRectangle(fz_rect *box, fz_rect visible, float *alpha, float *line)
{
    Range x = { box->x0, box->x1 }, y = { box->y0, box->y1 };
    const bool flat = y.length() < x.length();
    Bar bar = flat ? Bar{ true, y, x } : Bar{ false, x, y };
    const float thickness = bar.across.length();
    const bool isLong = thickness < widestLine && bar.along.length() > 12 * thickness;
    const Neighbour neighbour = isLong ? neighbourOf(bar, previousBar) : NEAR;
    bar.covered = thickness + (neighbour == TOUCHING ? previousBar.covered : 0);
    if (isLong)
        previousBar = bar;
    const float finest = 0.2f; // soft edge: MuPDF knows so many parts of a pixel
    if (thickness < 1 && neighbour == NEAR && thickness > finest)
        return false;
    x = onPixels(x);
    y = onPixels(y);
    if (neighbour == NONE) { // lines of one kind are equally thick
        const float width = std::max(1.0f, std::round(thickness));
        const float middle = align((bar.across.from + bar.across.to) / 2, width,
            flat ? visible.y0 : visible.x0, flat ? visible.y1 : visible.x1);
        (flat ? y : x) = { middle - width / 2, middle + width / 2 };
        (flat ? x : y) = { std::floor(bar.along.from + unseen),
            std::ceil(bar.along.to - unseen) }; // meets others
        *line = thickness;
    } else if (thickness < 1)
        *alpha *= std::min(bar.covered, 1.f) * std::min(bar.along.length(), 1.f);
    *box = { x.from, y.from, x.to, y.to };
    return true;
}

// Rectangles end with a pixel: soft edges would show seams between those that touch, and pale lines where
// programs draw lines as rectangles.
void fillAligned(fz_context *ctx, fz_device *device, const fz_path *path, int evenOdd, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    if (kw_draws_tiny_cell(device)) {
        fillPath.load()(ctx, device, path, evenOdd, matrix, colorspace, color, alpha, params);
        return;
    }
    fz_rect box = fz_bound_path(ctx, path, nullptr, matrix);
    const Lines lines = look(ctx, device, path, matrix, 1);
    float line = 1;
    const bool isRectangle = lines.upright && lines.contours == 1 && lines.corners <= 5;
    if (!isRectangle || !placeRectangle(&box, lines.visible, &alpha, &line)) {
        fillPath.load()(ctx, device, path, evenOdd, matrix, colorspace, color, alpha, params);
        return;
    }
    if (line < 1)
        alpha *= thinLineStrength * kw_strength_of_line(ctx, line, colorspace, color);
    fz_path *rectangle = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, rectangle, box.x0, box.y0, box.x1, box.y1);
        fillPath.load()(ctx, device, rectangle, 0, fz_identity, colorspace, color, alpha, params);
    }
    fz_always(ctx) fz_drop_path(ctx, rectangle);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

fz_device *kw_new_screen_device(fz_context *ctx, fz_pixmap *pixmap, float zoom)
{
    fz_device *device = kw_new_fine_device(ctx, pixmap);
    strokePath = device->stroke_path;
    fillPath = device->fill_path;
    device->stroke_path = strokeAligned;
    device->fill_path = fillAligned;
    previousBar = {};
    drawnLines.count = 0;
    drawnLines.thickness = 0;
    thinLineStrength = std::clamp(zoom * 2, 0.4f, 1.0f);
    return device;
}
