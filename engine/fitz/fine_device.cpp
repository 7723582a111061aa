#include "engine/fitz/fine_device.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/coarse_picture.h"
#include "engine/fitz/draw_transform.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/lost_pictures.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

namespace {

// MuPDF's own, the same for every draw device.
std::atomic<decltype(fz_device::stroke_path)> strokePath;
std::atomic<decltype(fz_device::fill_image)> fillImage;
std::atomic<decltype(fz_device::fill_image_mask)> fillImageMask;
std::atomic<decltype(fz_device::clip_image_mask)> clipImageMask;
std::atomic<decltype(fz_device::fill_path)> fillPath;
std::atomic<decltype(fz_device::fill_text)> fillText;
std::atomic<decltype(fz_device::stroke_text)> strokeText;
std::atomic<decltype(fz_device::fill_shade)> fillShade;
std::atomic<decltype(fz_device::begin_tile)> beginTile;
std::atomic<decltype(fz_device::end_tile)> endTile;
std::atomic<decltype(fz_device::drop_device)> dropDevice;

struct Range {
    float from, to;
    float drawn = 0; // of a picture, with those that touch it, one behind the other
};

struct Pattern {
    fz_matrix outside; // how the device turned things before it
    bool enlarged;
};

struct Device {
    fz_device *device;
    fz_rect sheet;
    Range x, y;                    // of the latest small picture
    std::vector<Pattern> patterns; // that are being drawn, one within the other
};
thread_local std::vector<Device> devices; // of the thread: mostly one
thread_local bool lacksPictures = false;

Device &find(const fz_device *device)
{
    return *std::find_if(
        devices.begin(), devices.end() - 1, [=](const Device &one) { return one.device == device; });
}

float lightOf(fz_context *ctx, fz_colorspace *colorspace, const float *color)
{
    float light = 0;
    if (colorspace)
        fz_convert_color(
            ctx, colorspace, color, fz_device_gray(ctx), &light, nullptr, fz_default_color_params);
    return light;
}

// MuPDF rounds opacity down, in the end to nothing: shadows are made of many layers that can hardly be seen.
float nearest(float alpha) { return std::min((std::floor(alpha * 255 + 0.5f) + 0.01f) / 255, 1.f); }

// ---- pictures ----

// Scans are often cut into strips or squares, which cover a pixel together.
bool isSame(const Range &a, const Range &b)
{
    return std::fabs(a.from - b.from) < 0.01f && std::fabs(a.to - b.to) < 0.01f;
}

void addTo(Range *range, const Range &before)
{
    const float gap = std::min(std::fabs(range->from - before.to), std::fabs(range->to - before.from));
    if (gap < 0.02f)
        range->drawn += before.drawn;
}

// `strengthOf(side)`: of one that has less than a pixel there.
template <class Strength>
float strengthOfPicture(fz_device *device, fz_matrix matrix, const Strength &strengthOf)
{
    const fz_rect box = fz_transform_rect(fz_unit_rect, fz_concat(matrix, kw_draw_transform(device)));
    Range x = { box.x0, box.x1, box.x1 - box.x0 }, y = { box.y0, box.y1, box.y1 - box.y0 };
    if (x.drawn >= 1 && y.drawn >= 1)
        return 1;
    Device &own = find(device);
    if (isSame(x, own.x))
        addTo(&y, own.y);
    else if (isSame(y, own.y))
        addTo(&x, own.x);
    own.x = x;
    own.y = y;
    const float across = std::min(x.drawn, 1.f), down = std::min(y.drawn, 1.f);
    return std::max(across, down) < 1 ? across * down : strengthOf(std::min(across, down));
}

// Runs `draw(picture, matrix)`.
template <class Draw>
void drawSteady(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix, const Draw &draw)
{
    const Device &own = find(device);
    const fz_rect seen = own.patterns.empty() ? own.sheet : fz_infinite_rect; // a cell is no place on it
    fz_image *const steady = kw_new_steady_picture(ctx, image, &matrix, kw_draw_transform(device), seen);
    kw_with(ctx, steady, fz_drop_image, [&](fz_image *picture) { draw(picture, matrix); });
}

void drawImage(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix, float alpha,
    fz_color_params params)
{
    const float strength = strengthOfPicture(device, matrix, [](float side) { return side; });
    lacksPictures |= !kw_draw_if_found(ctx, [&] {
        drawSteady(ctx, device, image, matrix, [&](fz_image *picture, fz_matrix place) {
            fillImage.load()(ctx, device, picture, place, alpha * strength, params);
        });
    });
}

// Typesetters draw lines so.
void drawImageMask(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const float strength = strengthOfPicture(device, matrix, [&](float side) {
        return kw_draws_tiny_cell(device) ? side : kw_strength_of_line(ctx, side, colorspace, color);
    });
    lacksPictures |= !kw_draw_if_found(ctx, [&] {
        drawSteady(ctx, device, image, matrix, [&](fz_image *picture, fz_matrix place) {
            fillImageMask.load()(ctx, device, picture, place, colorspace, color, alpha * strength, params);
        });
    });
}

void clipToPicture(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix, fz_rect scissor)
{
    drawSteady(ctx, device, image, matrix, [&](fz_image *picture, fz_matrix place) {
        clipImageMask.load()(ctx, device, picture, place, scissor);
    });
}

void drawShape(fz_context *ctx, fz_device *device, const fz_path *path, int even_odd, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    fillPath.load()(ctx, device, path, even_odd, matrix, colorspace, color, nearest(alpha), params);
}

// Pale letters of one text are no darker where they lie above each other (ISO 32000-2, 9.3.8). MuPDF draws
// some sizes so, and others not.
template <class Draw>
void drawAsOne(fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *stroke,
    fz_matrix matrix, float alpha, const Draw &draw)
{
    const bool isLone = !text->head || (!text->head->next && text->head->len < 2);
    if (alpha >= 1 || isLone)
        return draw(alpha);
    fz_begin_group(ctx, device, fz_bound_text(ctx, text, stroke, matrix), nullptr, 1, 0, 0, alpha);
    fz_try(ctx) draw(1);
    fz_always(ctx) fz_end_group(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
}

void drawText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    drawAsOne(ctx, device, text, nullptr, matrix, alpha,
        [=](float own) { fillText.load()(ctx, device, text, matrix, colorspace, color, own, params); });
}

void drawOutlines(fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *stroke,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    drawAsOne(ctx, device, text, stroke, matrix, alpha, [=](float own) {
        strokeText.load()(ctx, device, text, stroke, matrix, colorspace, color, own, params);
    });
}

// MuPDF gives a shading the pixels that it covers at their lower left corners, and slides have a white edge
// where theirs ends within the last pixel: their middles count.
void drawShade(fz_context *ctx, fz_device *device, fz_shade *shade, fz_matrix matrix, float alpha,
    fz_color_params params)
{
    const fz_matrix turned = kw_draw_transform(device),
                    placed = fz_concat(fz_concat(matrix, turned), fz_translate(0.5f, -0.5f));
    fillShade.load()(ctx, device, shade, fz_concat(placed, fz_invert_matrix(turned)), alpha, params);
}

// ---- lines ----

void drawStroke(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const float width = stroke->linewidth * fz_matrix_expansion(fz_concat(matrix, kw_draw_transform(device)));
    alpha *= width >= 1 || width <= 0 ? 1 // without width it has a pixel everywhere
        : kw_draws_tiny_cell(device)  ? width
                                      : kw_strength_of_line(ctx, width, colorspace, color);
    kw_stroke_plainly(ctx, device, path, stroke, matrix, colorspace, color, nearest(alpha), params);
}

struct Hatching {
    fz_device *device;
    const fz_stroke_state *stroke;
    fz_matrix matrix;
    fz_colorspace *colorspace;
    const float *color;
    float alpha;
    fz_color_params params;
    fz_path *line;        // null before the first one
    bool closed;          // it goes round something: what follows may be a hole in it
    fz_point first, last; // of the whole line
    float pixels;         // that its piece is long
    bool cut;
};

void endLine(fz_context *ctx, Hatching *lines)
{
    if (lines->line)
        strokePath.load()(ctx, lines->device, lines->line, lines->stroke, lines->matrix, lines->colorspace,
            lines->color, lines->alpha, lines->params);
    fz_drop_path(ctx, lines->line);
    lines->line = nullptr;
}

void beginLine(fz_context *ctx, void *arg, float x, float y)
{
    Hatching *lines = static_cast<Hatching *>(arg);
    if (!lines->line || !lines->closed) {
        endLine(ctx, lines);
        lines->line = fz_new_path(ctx);
    }
    lines->closed = lines->cut = false;
    lines->first = lines->last = { x, y };
    lines->pixels = 0;
    fz_moveto(ctx, lines->line, x, y);
}

// A line that comes back to a pixel covers more of it, as another one would: it is drawn piece by piece.
Hatching *goOn(fz_context *ctx, void *arg, float x, float y)
{
    const float piece = 24;
    Hatching *lines = static_cast<Hatching *>(arg);
    if (lines->pixels > piece && !lines->stroke->dash_len) {
        const fz_point first = lines->first;
        beginLine(ctx, lines, lines->last.x, lines->last.y);
        lines->first = first;
        lines->cut = true;
    }
    const fz_point way = fz_transform_vector({ x - lines->last.x, y - lines->last.y }, lines->matrix);
    lines->pixels += std::hypot(way.x, way.y);
    lines->last = { x, y };
    return lines;
}

const fz_path_walker lineByLine = { beginLine,
    [](fz_context *ctx, void *arg, float x, float y) { fz_lineto(ctx, goOn(ctx, arg, x, y)->line, x, y); },
    [](fz_context *ctx, void *arg, float x1, float y1, float x2, float y2, float x3, float y3) {
        fz_curveto(ctx, goOn(ctx, arg, x3, y3)->line, x1, y1, x2, y2, x3, y3);
    },
    [](fz_context *ctx, void *arg) {
        Hatching *lines = static_cast<Hatching *>(arg);
        if (lines->cut)
            return fz_lineto(
                ctx, goOn(ctx, arg, lines->first.x, lines->first.y)->line, lines->first.x, lines->first.y);
        fz_closepath(ctx, lines->line);
        lines->closed = true;
    },
    nullptr, nullptr, nullptr, nullptr };

// ---- patterns ----

// MuPDF draws a cell into whole pixels and puts these one beside the other: of cells with less than a few
// pixels little is left, or all is covered. These are drawn as large as whole pixels. Nobody sees it, for
// together they are as dark as before.
const float tinyCell = 8; // pixels
// Turned ones become level, and hatching says by its direction what a wall is made of.
const float tinyTurnedCell = 3;
const float hair = 1e-5f; // by which whole pixels stay whole when they are rounded

// Pixels for a cell that has so many. Larger ones cover the same area sooner.
float wholePixels(float side, float area)
{
    const float most = 1e6f; // cells
    return side < 1 ? std::ceil(std::sqrt(std::max(area / most, 1.f))) : std::round(side);
}

// The scale and the offset that put one side of a cell onto whole pixels, before the area that is to be
// covered and as far from the corner of the sheet as whole cells take.
Range putOnPixels(Range cell, float step, float pixels, float from)
{
    const float scale = pixels / step, first = (std::floor(from / std::fabs(pixels)) - 2) * std::fabs(pixels);
    return { scale, first - std::min(cell.from * scale, cell.to * scale), 0 };
}

// MuPDF goes through all cells, whether they are seen or not, and asks nobody meanwhile.
void checkCells(
    fz_context *ctx, fz_rect seen, fz_rect area, fz_rect view, float xStep, float yStep, fz_matrix whole)
{
    const double most = 1e8, besides = 32; // cells, and the pixels that take as long as one without any
    const fz_matrix back = fz_invert_matrix(whole);
    const fz_rect shown = fz_intersect_rect(area, fz_transform_rect(fz_expand_rect(seen, 1), back)),
                  covered = fz_transform_rect(view, whole), drawn = fz_intersect_rect(seen, covered),
                  cell = fz_transform_rect(fz_expand_rect(covered, 1), back);
    const double columns = (2 + double(shown.x1) - shown.x0 + cell.x1 - cell.x0) / xStep,
                 rows = (2 + double(shown.y1) - shown.y0 + cell.y1 - cell.y0) / yStep,
                 pixels = (double(drawn.x1) - drawn.x0) * (double(drawn.y1) - drawn.y0);
    if (!(std::fabs(columns * rows) * (1 + std::max(pixels, 0.) / besides) < most))
        kwpw_give_up_page(ctx);
}

int beginCells(fz_context *ctx, fz_device *device, fz_rect seen, fz_rect area, fz_rect view, float xStep,
    float yStep, fz_matrix matrix, int id)
{
    // It rounds the area to whole units, which may hold millions of cells.
    const float least = 0.1f, x = xStep > 0 && xStep < least ? 1 / xStep : 1,
                y = yStep > 0 && yStep < least ? 1 / yStep : 1;
    if (x > 1 || y > 1) {
        area = fz_transform_rect(area, fz_scale(x, y));
        view = fz_transform_rect(view, fz_scale(x, y));
        matrix = fz_pre_scale(matrix, 1 / x, 1 / y);
        xStep *= x;
        yStep *= y;
    }
    checkCells(ctx, seen, area, view, xStep, yStep, fz_concat(matrix, kw_draw_transform(device)));
    return beginTile.load()(ctx, device, area, view, xStep, yStep, matrix, id);
}

int drawTile(fz_context *ctx, fz_device *device, fz_rect area, fz_rect view, float xStep, float yStep,
    fz_matrix matrix, int id)
{
    fz_matrix &transform = kw_draw_transform(device);
    const fz_matrix whole = fz_concat(matrix, transform);
    const float x = xStep * std::hypot(whole.a, whole.b), y = yStep * std::hypot(whole.c, whole.d);
    const float limit = hair * fz_matrix_expansion(whole);
    const bool upright = std::fabs(whole.a) < limit && std::fabs(whole.d) < limit;
    const bool isStraight = upright || (std::fabs(whole.b) < limit && std::fabs(whole.c) < limit);
    const float few = isStraight ? tinyCell : tinyTurnedCell;
    const bool tiny = x < few && y < few;
    Device &own = find(device);
    own.patterns.push_back(
        { transform, x > 0 && y > 0 && (tiny || (isStraight && (x < tinyCell || y < tinyCell))) });
    const fz_rect seen = device->container_len > 1
        ? fz_intersect_rect(own.sheet, device->container[device->container_len - 2].scissor)
        : own.sheet;
    if (!own.patterns.back().enlarged)
        return beginCells(ctx, device, seen, area, view, xStep, yStep, matrix, id);
    const fz_rect covered = fz_intersect_rect(fz_transform_rect(area, whole), seen);
    const float pixels = (covered.x1 - covered.x0) * (covered.y1 - covered.y0);
    const float width = std::copysign(wholePixels(x, pixels), isStraight ? whole.a + whole.b : 1),
                height = std::copysign(wholePixels(y, pixels), isStraight ? whole.c + whole.d : 1);
    const fz_point corner = upright ? fz_point{ covered.y0, covered.x0 } : fz_point{ covered.x0, covered.y0 };
    const Range across = putOnPixels({ view.x0, view.x1, 0 }, xStep, width, corner.x),
                down = putOnPixels({ view.y0, view.y1, 0 }, yStep, height, corner.y);
    const fz_matrix enlarged = upright ? fz_matrix{ 0, across.from, down.from, 0, down.to, across.to }
                                       : fz_matrix{ across.from, 0, 0, down.from, across.to, down.to },
                    back = fz_invert_matrix(enlarged);
    transform = fz_concat(fz_invert_matrix(matrix), enlarged);
    const float side = 3 * std::max(std::fabs(width), std::fabs(height));
    return beginCells(ctx, device, seen, fz_transform_rect(fz_expand_rect(covered, side), back),
        { view.x0 + hair * xStep, view.y0 + hair * yStep, view.x1 - hair * xStep, view.y1 - hair * yStep },
        xStep * (1 + hair), yStep * (1 + hair), matrix, id);
}

void endDrawnTile(fz_context *ctx, fz_device *device)
{
    std::vector<Pattern> &patterns = find(device).patterns;
    if (!patterns.empty()) {
        kw_draw_transform(device) = patterns.back().outside;
        patterns.pop_back();
    }
    endTile.load()(ctx, device);
}

void dropDrawing(fz_context *ctx, fz_device *device)
{
    devices.erase(devices.begin() + (&find(device) - devices.data()));
    dropDevice.load()(ctx, device);
}

} // namespace

bool kw_draws_tiny_cell(const fz_device *device)
{
    const std::vector<Pattern> &patterns = find(device).patterns;
    return !patterns.empty() && patterns.back().enlarged;
}

void kw_stroke_plainly(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const float width = stroke->linewidth * fz_matrix_expansion(fz_concat(matrix, kw_draw_transform(device)));
    if (alpha >= 1 || width > 1) {
        strokePath.load()(ctx, device, path, stroke, matrix, colorspace, color, alpha, params);
        return;
    }
    // Pale ones are darker where several share a pixel, whether they were written as one path or as many.
    Hatching lines = { device, stroke, matrix, colorspace, color, alpha, params, nullptr, false, {}, {}, 0,
        false };
    fz_var(lines);
    fz_try(ctx)
    {
        fz_walk_path(ctx, path, &lineByLine, &lines);
        endLine(ctx, &lines);
    }
    fz_always(ctx) fz_drop_path(ctx, lines.line);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Tables and plans have lines that no screen could show otherwise: dark ones keep their colour down to a
// sixteenth of a pixel, as the thinnest ones of word processors have (0.05 pt), and never vanish: some
// programs write 0.001 for the thinnest line there is. Light ones would cover what lies below, and one
// without width has a pixel (ISO 32000-2, 8.4.3.2).
float kw_strength_of_line(fz_context *ctx, float width, fz_colorspace *colorspace, const float *color)
{
    if (width <= 0 || width >= 1)
        return 1;
    const float seen = std::clamp(width * 16, 0.25f, 1.f);
    const float light = lightOf(ctx, colorspace, color);
    return seen + (width - seen) * light * light;
}

bool kw_lacks_pictures() { return lacksPictures; }

fz_device *kw_new_fine_device(fz_context *ctx, fz_pixmap *pixmap)
{
    fz_device *device = fz_new_draw_device(ctx, fz_identity, pixmap);
    strokePath = device->stroke_path;
    fillImage = device->fill_image;
    fillImageMask = device->fill_image_mask;
    clipImageMask = device->clip_image_mask;
    fillPath = device->fill_path;
    fillText = device->fill_text;
    strokeText = device->stroke_text;
    fillShade = device->fill_shade;
    beginTile = device->begin_tile;
    endTile = device->end_tile;
    dropDevice = device->drop_device;
    device->stroke_path = drawStroke;
    device->fill_image = drawImage;
    device->fill_image_mask = drawImageMask;
    device->clip_image_mask = clipToPicture;
    device->fill_path = drawShape;
    device->fill_text = drawText;
    device->stroke_text = drawOutlines;
    device->fill_shade = drawShade;
    device->begin_tile = drawTile;
    device->end_tile = endDrawnTile;
    device->drop_device = dropDrawing;
    lacksPictures = false;
    devices.push_back({ device, fz_rect_from_irect(fz_pixmap_bbox(ctx, pixmap)), {}, {}, {} });
    return device;
}
