#include "engine/mupdf/recording.h"

#include "engine/mupdf/time_limit.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

// What lays out lines. It stands in no header.
using kw_lay_out_line = int(fz_context *ctx, void *rasterizer, const fz_path *path,
    const fz_stroke_state *state, fz_matrix matrix, float flatness, float width, fz_irect area,
    fz_irect *box);
extern "C" kw_lay_out_line __real_fz_flatten_stroke_path, __wrap_fz_flatten_stroke_path;

namespace {

// MuPDF's own, the same for every list device.
std::atomic<decltype(fz_device::fill_path)> fillPath;
std::atomic<decltype(fz_device::stroke_path)> strokePath;
std::atomic<decltype(fz_device::clip_path)> clipPath;
std::atomic<decltype(fz_device::clip_stroke_path)> clipStrokePath;

thread_local fz_rect pageBox; // of what the thread records

// MuPDF follows each edge of a path through all rows of pixels that it crosses. This many from the top of the
// page to its bottom take half a minute.
const double mostEdges = 100000;

struct Edges {
    fz_matrix matrix;
    fz_point start, last;
    double height, longest; // of one, in the path's own units

    void lineTo(fz_point to)
    {
        const float from = fz_transform_point(last, matrix).y, end = fz_transform_point(to, matrix).y;
        const float low = std::max(std::min(from, end), pageBox.y0),
                    high = std::min(std::max(from, end), pageBox.y1);
        height += high > low ? high - low : 0;
        longest = std::max(longest, std::hypot(double(to.x) - last.x, double(to.y) - last.y));
        last = to;
    }
};

const fz_path_walker follower = {
    [](fz_context *, void *edges, float x, float y) {
        static_cast<Edges *>(edges)->start = static_cast<Edges *>(edges)->last = { x, y };
    },
    [](fz_context *, void *edges, float x, float y) {
        static_cast<Edges *>(edges)->lineTo({ x, y });
    },
    [](fz_context *, void *edges, float ax, float ay, float bx, float by, float x, float y) {
        for (const fz_point to : { fz_point{ ax, ay }, fz_point{ bx, by }, fz_point{ x, y } })
            static_cast<Edges *>(edges)->lineTo(to);
    },
    [](fz_context *, void *edges) {
        static_cast<Edges *>(edges)->lineTo(static_cast<Edges *>(edges)->start);
    },
    nullptr,
    nullptr,
    nullptr,
    nullptr,
};

// MuPDF counts the dashes that lie beside the page in 31 bits, and goes on for ever where there are more.
// Tiny ones it does not draw.
bool isEndless(const Edges &edges, const fz_stroke_state *state)
{
    const float *const list = state->dash_list; // may go on behind the record
    const double most = 1e9, tiny = 0.01, dashes = std::accumulate(list, list + state->dash_len, 0.);
    return state->dash_len && dashes >= tiny && edges.longest > most * dashes;
}

// `state`: of a line, else null.
void checkPath(fz_context *ctx, const fz_path *path, fz_matrix matrix, const fz_stroke_state *state = nullptr)
{
    Edges edges = { matrix, {}, {}, 0, 0 };
    fz_walk_path(ctx, path, &follower, &edges);
    if (edges.height * (state ? 2 : 1) > mostEdges * (pageBox.y1 - pageBox.y0)
        || (state && isEndless(edges, state)))
        kwpw_give_up_page(ctx);
}

void fill(fz_context *ctx, fz_device *device, const fz_path *path, int evenOdd, fz_matrix matrix,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    checkPath(ctx, path, matrix);
    fillPath.load()(ctx, device, path, evenOdd, matrix, colorspace, color, alpha, params);
}

void stroke(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *state,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    checkPath(ctx, path, matrix, state);
    strokePath.load()(ctx, device, path, state, matrix, colorspace, color, alpha, params);
}

void clip(fz_context *ctx, fz_device *device, const fz_path *path, int evenOdd, fz_matrix matrix, fz_rect box)
{
    checkPath(ctx, path, matrix);
    clipPath.load()(ctx, device, path, evenOdd, matrix, box);
}

void clipStroke(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *state,
    fz_matrix matrix, fz_rect box)
{
    checkPath(ctx, path, matrix, state);
    clipStrokePath.load()(ctx, device, path, state, matrix, box);
}

} // namespace

// Also for what is drawn without a recording.
int __wrap_fz_flatten_stroke_path(fz_context *ctx, void *rasterizer, const fz_path *path,
    const fz_stroke_state *state, fz_matrix matrix, float flatness, float width, fz_irect area, fz_irect *box)
{
    Edges edges = { matrix, {}, {}, 0, 0 };
    if (state->dash_len)
        fz_walk_path(ctx, path, &follower, &edges);
    if (isEndless(edges, state))
        kwpw_give_up_page(ctx);
    return __real_fz_flatten_stroke_path(ctx, rasterizer, path, state, matrix, flatness, width, area, box);
}

fz_device *kw_new_record_device(fz_context *ctx, fz_display_list *list, fz_rect page)
{
    fz_device *device = fz_new_list_device(ctx, list);
    fillPath = device->fill_path;
    strokePath = device->stroke_path;
    clipPath = device->clip_path;
    clipStrokePath = device->clip_stroke_path;
    device->fill_path = fill;
    device->stroke_path = stroke;
    device->clip_path = clip;
    device->clip_stroke_path = clipStroke;
    pageBox = page;
    return device;
}
