#include "engine/fitz/budget.h"

#include <algorithm>
#include <cmath>
#include <numeric>

// What lays out lines. It stands in no header.
using kw_lay_out_line = int(fz_context *ctx, void *rasterizer, const fz_path *path,
    const fz_stroke_state *state, fz_matrix matrix, float flatness, float width, fz_irect area,
    fz_irect *box);
extern "C" kw_lay_out_line __real_fz_flatten_stroke_path, __wrap_fz_flatten_stroke_path;

namespace {

struct Line {
    fz_point start, last;
    double longest; // piece, in the path's own units

    void goTo(fz_point to)
    {
        longest = std::max(longest, std::hypot(double(to.x) - last.x, double(to.y) - last.y));
        last = to;
    }
};

const fz_path_walker follower = {
    [](fz_context *, void *line, float x, float y) {
        static_cast<Line *>(line)->start = static_cast<Line *>(line)->last = { x, y };
    },
    [](fz_context *, void *line, float x, float y) {
        static_cast<Line *>(line)->goTo({ x, y });
    },
    [](fz_context *, void *line, float ax, float ay, float bx, float by, float x, float y) {
        for (const fz_point to : { fz_point{ ax, ay }, fz_point{ bx, by }, fz_point{ x, y } })
            static_cast<Line *>(line)->goTo(to);
    },
    [](fz_context *, void *line) { static_cast<Line *>(line)->goTo(static_cast<Line *>(line)->start); },
    nullptr,
    nullptr,
    nullptr,
    nullptr,
};

} // namespace

// MuPDF counts the dashes that lie beside the page in 31 bits, and goes on for ever where there are more.
// Tiny ones it does not draw.
int __wrap_fz_flatten_stroke_path(fz_context *ctx, void *rasterizer, const fz_path *path,
    const fz_stroke_state *state, fz_matrix matrix, float flatness, float width, fz_irect area, fz_irect *box)
{
    const float *const list = state->dash_list; // may go on behind the record
    const double most = 1e9, tiny = 0.01, dashes = std::accumulate(list, list + state->dash_len, 0.);
    if (state->dash_len && dashes >= tiny) {
        Line line = {};
        fz_walk_path(ctx, path, &follower, &line);
        if (line.longest > most * dashes)
            kwpw_give_up_page(ctx);
    }
    return __real_fz_flatten_stroke_path(ctx, rasterizer, path, state, matrix, flatness, width, area, box);
}
