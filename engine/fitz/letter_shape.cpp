/*
 * Gets the shape of a single glyph as a path. Ordinary fonts have an outline that MuPDF hands out;
 * the glyphs of Type 3 fonts are small drawings, which are run through a device that takes one
 * filled path or one black and white picture. A picture is turned into lines along the edges of
 * its painted pixels. As soon as anything else is painted, the device's flag `other` is set for
 * good and the answer is null. The test for rectangles serves the device's clips, and a checksum
 * of outlines lets glyphs be compared.
 */
#include "engine/fitz/letter_shape.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/on_paint.h"

#include <algorithm>
#include <cmath>
#include <ft2build.h>
#include <vector>
#include FT_FREETYPE_H

namespace {

struct Copy {
    fz_path *path;
    fz_matrix matrix;

    fz_point at(float x, float y) const { return fz_transform_point_xy(x, y, matrix); }
};

Copy *copyOf(void *copy) { return static_cast<Copy *>(copy); }

void moveTo(fz_context *ctx, void *copy, float x, float y)
{
    const fz_point to = copyOf(copy)->at(x, y);
    fz_moveto(ctx, copyOf(copy)->path, to.x, to.y);
}

void lineTo(fz_context *ctx, void *copy, float x, float y)
{
    const fz_point to = copyOf(copy)->at(x, y);
    fz_lineto(ctx, copyOf(copy)->path, to.x, to.y);
}

void curveTo(fz_context *ctx, void *copy, float x1, float y1, float x2, float y2, float x3, float y3)
{
    const fz_point a = copyOf(copy)->at(x1, y1), b = copyOf(copy)->at(x2, y2), to = copyOf(copy)->at(x3, y3);
    fz_curveto(ctx, copyOf(copy)->path, a.x, a.y, b.x, b.y, to.x, to.y);
}

void closePath(fz_context *ctx, void *copy) { fz_closepath(ctx, copyOf(copy)->path); }

// For the four missing calls MuPDF falls back on those given: a rectangle arrives as a move, three
// lines and a close, other curves as cubic ones.
const fz_path_walker copier = { moveTo, lineTo, curveTo, closePath, nullptr, nullptr, nullptr, nullptr };

} // namespace

// Adds to what `path` already holds; `more` stays as it is.
void kw_append_path(fz_context *ctx, fz_path *path, const fz_path *more, fz_matrix matrix)
{
    Copy copy = { path, matrix };
    fz_walk_path(ctx, more, &copier, &copy);
}

namespace {

// Follows a path as long as it may be one rectangle.
struct Corners {
    fz_matrix ctm;
    fz_point points[6];
    int count;
    bool other;
};

void addCorner(Corners *corners, float x, float y, bool move)
{
    // A second move would begin another figure. Once `other` is set the points no longer count.
    if (corners->count == 6 || (move && corners->count > 0))
        corners->other = true;
    else
        corners->points[corners->count++] = fz_transform_point_xy(x, y, corners->ctm);
}

// Closing adds no corner, so an open path of four corners is judged like a closed one. Any curve
// rules a rectangle out.
const fz_path_walker follower = { [](fz_context *, void *to, float x, float y) {
                                     addCorner(static_cast<Corners *>(to), x, y, true);
                                 },
    [](fz_context *, void *to, float x, float y) { addCorner(static_cast<Corners *>(to), x, y, false); },
    [](fz_context *, void *to, float, float, float, float, float, float) {
        static_cast<Corners *>(to)->other = true;
    },
    [](fz_context *, void *) {}, nullptr, nullptr, nullptr, nullptr };

} // namespace

bool kw_is_rectangle(fz_context *ctx, const fz_path *path, fz_matrix ctm)
{
    Corners corners = {};
    corners.ctm = ctm;
    fz_walk_path(ctx, path, &follower, &corners);
    // Measured after `ctm`, so the tolerance is in the units of the target.
    const auto near = [](float a, float b) { return std::fabs(a - b) < 0.002f; };
    const auto same = [&](fz_point a, fz_point b) { return near(a.x, b.x) && near(a.y, b.y); };
    const fz_point *p = corners.points;
    // A path without any points counts as a rectangle.
    if (corners.other || corners.count == 0)
        return !corners.other;
    // Some paths draw the last side back to the start before closing: (0,0) (1,0) (1,1) (0,1)
    // (0,0) has four corners.
    if (corners.count == 5 && same(p[0], p[4]))
        corners.count = 4;
    if (corners.count != 4)
        return false;
    // The sides must run along the axes, the first one either level or upright. A rectangle turned
    // by 90 degrees passes, one turned by 45 does not.
    const bool first = near(p[0].y, p[1].y) && near(p[1].x, p[2].x) && near(p[2].y, p[3].y)
        && near(p[3].x, p[0].x);
    const bool second = near(p[0].x, p[1].x) && near(p[1].y, p[2].y) && near(p[2].x, p[3].x)
        && near(p[3].y, p[0].y);
    return first || second;
}

namespace {

// `super` comes first for the cast in `takerOf`. The device owns `path` and drops it with itself.
struct ShapeTaker {
    fz_device super;
    fz_path *path;
    fz_rect clip;
    bool other; // there is more than one shape
};

ShapeTaker *takerOf(fz_device *device) { return reinterpret_cast<ShapeTaker *>(device); }
void noteOther(fz_device *device) { takerOf(device)->other = true; }

void takeShape(fz_context *ctx, fz_device *device, const fz_path *path, int evenOdd, fz_matrix matrix,
    fz_colorspace *, const float *, float, fz_color_params)
{
    ShapeTaker *const taker = takerOf(device);
    // A path alone cannot say that it is to be filled by the even-odd rule or cut by a clip, so
    // both are refused, as is a second shape.
    taker->other |= taker->path || evenOdd || !fz_is_infinite_rect(taker->clip);
    if (taker->other)
        return;
    // Stored in the device before it is filled, so that it is released there if the copying
    // raises.
    taker->path = fz_new_path(ctx);
    kw_append_path(ctx, taker->path, path, matrix);
}

// The edges between what a picture paints and what it leaves, with the painted side on their right.
class Edges {
public:
    explicit Edges(const fz_pixmap *mask)
        : width(mask->w)
        , height(mask->h)
        , begun(size_t(width + 1) * size_t(height + 1))
    {
        // Places outside the picture count as not painted, which gives painted pixels at the
        // border their edges, too.
        const auto isPainted = [=](int x, int y) {
            return x >= 0 && y >= 0 && x < mask->w && y < mask->h
                && mask->samples[y * mask->stride + x * mask->n] > 127;
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                for (int side = 0; side < 4 && isPainted(x, y); ++side)
                    if (!isPainted(x + steps[(side + 3) % 4].x, y + steps[(side + 3) % 4].y))
                        begun[at(x + corners[side].x, y + corners[side].y)] |= 1 << side;
    }

    struct Turn {
        fz_point place;
        bool last; // of a closed line
    };
    // Uses up `begun`, so a second call would find nothing. Two edges can leave one corner where
    // pixels touch diagonally, hence the `while`.
    std::vector<Turn> turns()
    {
        std::vector<Turn> found;
        for (int y = 0; y <= height; ++y)
            for (int x = 0; x <= width; ++x)
                while (begun[at(x, y)])
                    follow(x, y, &found);
        return found;
    }

private:
    struct Step {
        int x, y;
    };
    static constexpr Step steps[] = { { 1, 0 }, { 0, 1 }, { -1, 0 }, { 0, -1 } }, // right, down, left, up
        corners[] = { { 0, 0 }, { 1, 0 }, { 1, 1 }, { 0, 1 } }; // of a pixel, where its edge there begins

    size_t at(int x, int y) const { return size_t(y) * size_t(width + 1) + size_t(x); }

    void follow(int x, int y, std::vector<Turn> *found)
    {
        // At least one edge must leave this corner, or the search for a way would not end.
        const size_t start = at(x, y);
        int way = 0;
        while (!(begun[start] & 1 << way))
            ++way;
        const int first = way;
        found->push_back({ { float(x), float(y) }, false });
        for (bool ends = false; !ends;) {
            // Erased as it is walked, so no edge is taken twice.
            begun[at(x, y)] &= ~(1 << way);
            x += steps[way].x;
            y += steps[way].y;
            const int before = way;
            // Tries a right turn, then straight on, then left. Turning right first keeps the line
            // on the pixel it is following.
            for (const int turn : { 1, 0, 3 }) { // pixels that touch at a corner stay apart
                way = (before + turn) % 4;
                // The bit of the first edge is gone by now, so the end is known by place and way
                // together. The place alone would not do, as a line can pass its first corner
                // twice.
                ends = at(x, y) == start && way == first;
                if (ends || begun[at(x, y)] & 1 << way)
                    break;
            }
            // Straight runs add no points: a row of three pixels gives four turns, as a single
            // pixel does.
            if (way != before && !ends)
                found->push_back({ { float(x), float(y) }, false });
        }
        found->back().last = true;
    }

    int width, height;
    std::vector<unsigned char> begun; // for each corner of a pixel, the ways on which edges leave it
};

// Old typesetters and printer drivers write letters as pictures in black and white.
void takeMask(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix matrix, fz_colorspace *,
    const float *, float, fz_color_params)
{
    const int largest = 1000;       // pixels
    const size_t mostTurns = 10000; // font files have no room for more than 32767
    ShapeTaker *const taker = takerOf(device);
    // The picture fills the unit square under `matrix`. The clip may fall short of it by the width
    // of one pixel: with 100 pixels across 50 units, by 0.5.
    const fz_rect box = fz_transform_rect(fz_unit_rect, matrix),
                  clip = fz_expand_rect(taker->clip, (box.x1 - box.x0) / float(std::max(image->w, 1)));
    taker->other |= taker->path || image->bpc != 1 || image->w > largest || image->h > largest
        || !fz_contains_rect(clip, box);
    if (taker->other)
        return;
    fz_pixmap *mask = nullptr;
    // A pointer, since MuPDF's errors skip destructors; it is deleted in `fz_always`.
    std::vector<Edges::Turn> *turns = nullptr;
    fz_var(mask);
    fz_var(turns);
    fz_try(ctx)
    {
        mask = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr);
        turns = new std::vector<Edges::Turn>(Edges(mask).turns());
        // The path is still built, but `other` makes `kw_new_letter_shape` answer null.
        taker->other = turns->size() > mostTurns;
        taker->path = fz_new_path(ctx);
        // Turns are counted in pixels of the pixmap; this brings its far corner (w, h) to (1, 1)
        // before `matrix` applies.
        const fz_matrix whole = fz_pre_scale(matrix, 1 / float(mask->w), 1 / float(mask->h));
        bool begins = true;
        for (const Edges::Turn &turn : *turns) {
            const fz_point to = fz_transform_point(turn.place, whole);
            (begins ? fz_moveto : fz_lineto)(ctx, taker->path, to.x, to.y);
            if (turn.last)
                fz_closepath(ctx, taker->path);
            begins = turn.last;
        }
    }
    fz_always(ctx)
    {
        delete turns;
        fz_drop_pixmap(ctx, mask);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

fz_device *newTaker(fz_context *ctx)
{
    fz_device *device = &fz_new_derived_device(ctx, ShapeTaker)->super;
    kw_on_paint<noteOther>(device);
    // Set after `kw_on_paint`, so that these two calls end up with their own handlers.
    device->fill_path = takeShape;
    device->fill_image_mask = takeMask;
    // A new device is zeroed, and an empty clip would make `takeShape` refuse everything.
    takerOf(device)->clip = fz_infinite_rect;
    device->clip_path = [](fz_context *context, fz_device *self, const fz_path *path, int, fz_matrix matrix,
                            fz_rect) {
        // Clips that are rectangles are intersected, so the clip can only shrink here. Any other
        // form cannot be kept as a rectangle and gives the shape up.
        if (kw_is_rectangle(context, path, matrix)) // most often that of the picture
            takerOf(self)->clip = fz_intersect_rect(
                takerOf(self)->clip, fz_bound_path(context, path, nullptr, matrix));
        else
            noteOther(self);
    };
    device->clip_image_mask = [](fz_context *, fz_device *self, fz_image *, fz_matrix, fz_rect) {
        noteOther(self);
    };
    device->drop_device = [](fz_context *context, fz_device *self) {
        fz_drop_path(context, takerOf(self)->path);
    };
    return device;
}

} // namespace

fz_path *kw_new_letter_shape(fz_context *ctx, fz_font *font, int glyph, fz_matrix matrix)
{
    if (!font->t3procs)
        return fz_outline_glyph(ctx, font, glyph, matrix);
    // Type 3 fonts have 256 codes at most. Without the mask flag a glyph brings its own colours,
    // which a path could not carry.
    if (glyph < 0 || glyph > 255 || !font->t3lists || !font->t3lists[glyph]
        || !(font->t3flags[glyph] & FZ_DEVFLAG_MASK))
        return nullptr;
    return kw_with(ctx, newTaker(ctx), fz_drop_device, [=](fz_device *device) -> fz_path * {
        fz_run_t3_glyph(ctx, font, glyph, matrix, device);
        fz_close_device(ctx, device);
        fz_path *const shape = takerOf(device)->path;
        // The device drops its own reference, so the caller gets another. Null means that the
        // glyph is no single shape; a blank is an empty path instead.
        return takerOf(device)->other ? nullptr
            : shape                   ? fz_keep_path(ctx, shape)
                                      : fz_new_path(ctx); // of a blank
    });
}

uint64_t kw_glyph_look(const fz_font *font, int glyph)
{
    const FT_Face face = static_cast<FT_Face>(font->ft_face);
    // Makes the outcome independent of the size and the transformation last set on the face, which
    // is shared with drawing.
    const int plain = FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING
        | FT_LOAD_IGNORE_TRANSFORM; // whoever drew it last
    // All glyphs that cannot be loaded share the value 1.
    if (!face || glyph < 0 || FT_Load_Glyph(face, FT_UInt(glyph), plain))
        return 1;
    // Beginning with the advance tells blanks of different widths apart, which have no points.
    uint64_t sum = uint64_t(face->glyph->metrics.horiAdvance);
    const FT_Outline &outline = face->glyph->outline;
    for (int i = 0; i < outline.n_points; ++i)
        for (const long part : { outline.points[i].x, outline.points[i].y, long(outline.tags[i] & 3) })
            sum = (sum ^ uint64_t(part)) * 0x100000001b3;
    return sum;
}
