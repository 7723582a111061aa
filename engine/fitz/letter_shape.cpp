#include "engine/fitz/letter_shape.h"

#include "engine/fitz/on_paint.h"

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

const fz_path_walker copier = { moveTo, lineTo, curveTo, closePath, nullptr, nullptr, nullptr, nullptr };

} // namespace

void kw_append_path(fz_context *ctx, fz_path *path, const fz_path *more, fz_matrix matrix)
{
    Copy copy = { path, matrix };
    fz_walk_path(ctx, more, &copier, &copy);
}

namespace {

struct ShapeTaker {
    fz_device super;
    fz_path *path;
    bool other; // there is more than one shape
};

ShapeTaker *takerOf(fz_device *device) { return reinterpret_cast<ShapeTaker *>(device); }
void noteOther(fz_device *device) { takerOf(device)->other = true; }

void takeShape(fz_context *ctx, fz_device *device, const fz_path *path, int evenOdd, fz_matrix matrix,
    fz_colorspace *, const float *, float, fz_color_params)
{
    ShapeTaker *const taker = takerOf(device);
    taker->other |= taker->path || evenOdd;
    if (taker->other)
        return;
    taker->path = fz_new_path(ctx);
    kw_append_path(ctx, taker->path, path, matrix);
}

fz_device *newTaker(fz_context *ctx)
{
    fz_device *device = &fz_new_derived_device(ctx, ShapeTaker)->super;
    kw_on_paint<noteOther>(device);
    device->fill_path = takeShape;
    device->clip_path = [](fz_context *, fz_device *self, const fz_path *, int, fz_matrix, fz_rect) {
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
    if (glyph < 0 || glyph > 255 || !font->t3lists || !font->t3lists[glyph]
        || !(font->t3flags[glyph] & FZ_DEVFLAG_MASK))
        return nullptr;
    fz_device *device = newTaker(ctx);
    fz_path *shape = nullptr;
    fz_var(shape);
    fz_try(ctx)
    {
        fz_run_t3_glyph(ctx, font, glyph, matrix, device);
        fz_close_device(ctx, device);
        if (!takerOf(device)->other) // a blank has none
            shape = takerOf(device)->path ? fz_keep_path(ctx, takerOf(device)->path) : fz_new_path(ctx);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
    return shape;
}
