// Paths, lines, colours and clips as XML.
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

// ---- paths ----

struct Pen {
    fz_buffer *out;
    fz_matrix ctm;
    int decimals;
};

// Writes the letter, then the points as they lie on the page, with a blank after each number: a
// move to (1, 2) becomes M 1 2 and a blank.
void putPoints(fz_context *ctx, void *pen, char command, std::initializer_list<fz_point> points)
{
    const Pen &to = *static_cast<Pen *>(pen);
    fz_append_byte(ctx, to.out, command);
    fz_append_byte(ctx, to.out, ' ');
    for (const fz_point point : points) {
        const fz_point place = fz_transform_point(point, to.ctm);
        ofd_put_numbers(ctx, to.out, { place.x, place.y }, to.decimals);
    }
}

// The nulls are fitz's short forms of curves and the rectangle; fz_walk_path uses the first four
// callbacks for them instead. In OFD, B is the cubic curve and C closes the path.
const fz_path_walker writer = { [](fz_context *ctx, void *pen, float x, float y) {
                                   putPoints(ctx, pen, 'M', { { x, y } });
                               },
    [](fz_context *ctx, void *pen, float x, float y) {
        putPoints(ctx, pen, 'L', { { x, y } });
    },
    [](fz_context *ctx, void *pen, float x1, float y1, float x2, float y2, float x3, float y3) {
        putPoints(ctx, pen, 'B', { { x1, y1 }, { x2, y2 }, { x3, y3 } });
    },
    [](fz_context *ctx, void *pen) { fz_append_string(ctx, static_cast<Pen *>(pen)->out, "C "); }, nullptr,
    nullptr, nullptr, nullptr };

} // namespace

void ofd_put_path(fz_context *ctx, fz_buffer *out, const fz_path *path, fz_matrix ctm, int decimals)
{
    Pen pen = { out, ctm, decimals };
    // Only what this path adds may be cut: after an empty path, the last byte belongs to whatever
    // was written before.
    const size_t start = out->len;
    fz_walk_path(ctx, path, &writer, &pen);
    if (out->len > start)
        --out->len; // the last blank
}

bool ofd_is_pen_round(const fz_stroke_state *stroke, fz_matrix m)
{
    if (stroke->linewidth <= 0)
        return true;
    const float x = std::hypot(m.a, m.b), y = std::hypot(m.c, m.d);
    return std::fabs(x - y) <= 0.01f * x && std::fabs(m.a * m.c + m.b * m.d) <= 0.01f * x * y;
}

void ofd_put_stroke(fz_context *ctx, fz_buffer *out, const fz_stroke_state *stroke, float scale)
{
    // A line of no width, as plans have them, is as strong as a device can draw it, at any zoom. Not all
    // readers of packages know such lines: this one is closest to them, on screens and on paper.
    const float thinnest = 0.01f, hairline = 0.1f;
    // A width of 0.5 at scale 0.01 gives 0.005 and is raised to 0.01; a width of 0 gives 0.1,
    // whatever the scale.
    ofd_put_attribute(ctx, out, "LineWidth",
        { stroke->linewidth > 0 ? std::max(stroke->linewidth * scale, thinnest) : hairline }, 4);
    if (stroke->linejoin == FZ_LINEJOIN_ROUND || stroke->linejoin == FZ_LINEJOIN_BEVEL)
        fz_append_string(
            ctx, out, stroke->linejoin == FZ_LINEJOIN_ROUND ? " Join=\"Round\"" : " Join=\"Bevel\"");
    else if (std::fabs(stroke->miterlimit - 3.528f) > 0.01f)
        ofd_put_attribute(ctx, out, "MiterLimit", { stroke->miterlimit });
    if (stroke->start_cap == FZ_LINECAP_ROUND || stroke->start_cap == FZ_LINECAP_SQUARE)
        fz_append_string(
            ctx, out, stroke->start_cap == FZ_LINECAP_ROUND ? " Cap=\"Round\"" : " Cap=\"Square\"");
    // The last line needs this, too: with no dash written, it would overwrite the opening quote.
    if (stroke->dash_len <= 0)
        return;
    if (stroke->dash_phase != 0)
        ofd_put_attribute(ctx, out, "DashOffset", { stroke->dash_phase * scale });
    fz_append_string(ctx, out, " DashPattern=\"");
    const float *const dashes = stroke->dash_list; // may go on behind the record
    for (int i = 0; i < stroke->dash_len; ++i)
        ofd_put_number(ctx, out, dashes[i] * scale, 4);
    // The blank after the last dash becomes the closing quote.
    out->data[out->len - 1] = '"';
}

void ofd_put_boundary(fz_context *ctx, const ofd_page_device *device)
{
    // The object covers the whole page, so its path keeps the device's coordinates: with an origin
    // of (10, 20), the point (15, 25) lands at (5, 5).
    const fz_point &origin = device->origin;
    ofd_put_attribute(ctx, device->out, "Boundary", { -origin.x, -origin.y, device->width, device->height });
}

// ---- colours ----

void ofd_color_bytes(fz_context *ctx, const ofd_page_device *device, fz_colorspace *colorspace,
    const float *color, fz_color_params params, unsigned char rgb[3])
{
    float values[FZ_MAX_COLORS] = { 0, 0, 0 };
    // A colour set on the device, three RGB values, wins over the object's own. With neither that
    // nor a colour space with values, the zeros stand: black.
    if (device->color)
        std::copy_n(device->color, 3, values);
    else if (colorspace && color)
        fz_convert_color(ctx, colorspace, color, fz_device_rgb(ctx), values, nullptr, params);
    for (int i = 0; i < 3; ++i)
        rgb[i] = (unsigned char)std::lround(std::clamp(values[i], 0.f, 1.f) * 255);
}

void ofd_color_text(fz_context *ctx, const ofd_page_device *device, fz_colorspace *colorspace,
    const float *color, float alpha, fz_color_params params, char text[96])
{
    unsigned char rgb[3];
    ofd_color_bytes(ctx, device, colorspace, color, params, rgb);
    const int length = snprintf(text, 96, " Value=\"%d %d %d\"", rgb[0], rgb[1], rgb[2]);
    // An alpha of 0.5 on a device at 0.5 gives 63.75, written as 64. At 255 the attribute is left
    // out, which means opaque.
    const int opacity = int(std::lround(std::clamp(alpha * device->alpha, 0.f, 1.f) * 255));
    if (opacity < 255)
        snprintf(text + length, size_t(96 - length), " Alpha=\"%d\"", opacity);
}

// ---- clips ----

void ofd_drop_clip(fz_context *ctx, ofd_clip *clip)
{
    fz_drop_buffer(ctx, clip->shape);
    fz_drop_path(ctx, clip->path);
    fz_drop_text(ctx, clip->text);
    fz_drop_stroke_state(ctx, clip->stroke);
}

// Takes over what the clip holds, also on failure, so the caller must not drop it afterwards.
void ofd_push_clip(fz_context *ctx, ofd_page_device *device, const ofd_clip &clip)
{
    if (device->clip_count == device->clip_room) {
        const int room = device->clip_room ? device->clip_room * 2 : 20;
        ofd_clip *clips = nullptr;
        fz_var(clips);
        fz_try(ctx) clips = static_cast<ofd_clip *>(
            fz_realloc(ctx, device->clips, size_t(room) * sizeof(ofd_clip)));
        fz_catch(ctx)
        {
            ofd_clip unused = clip;
            ofd_drop_clip(ctx, &unused);
            fz_rethrow(ctx);
        }
        // Set only after success: when fz_realloc throws, the old array is still there and holds
        // the clips below.
        device->clips = clips;
        device->clip_room = room;
    }
    device->clips[device->clip_count++] = clip;
}

void ofd_pop_page_clip(fz_context *ctx, ofd_page_device *device)
{
    // The first clip is the page's own and stays, since ofd_is_clipped and ofd_put_clips measure
    // against it.
    if (device->clip_count > 1)
        ofd_drop_clip(ctx, &device->clips[--device->clip_count]);
}

// Writes the clip's XML from behind the Boundary to its end. The Boundary differs from object to
// object and is left to ofd_put_clips; the rest is kept in the clip and used again.
static void makeShape(fz_context *ctx, ofd_clip *clip)
{
    const bool isText = clip->text != nullptr;
    const fz_matrix pen = { clip->ctm.a, clip->ctm.b, clip->ctm.c, clip->ctm.d, 0, 0 };
    // A stroke that the matrix distorts must keep its matrix, as one LineWidth cannot be thick one
    // way and thin another. A matrix that flattens the plane has no inverse, and takes the plain
    // way.
    const bool isOwn = clip->stroke && !ofd_is_pen_round(clip->stroke, pen) && pen.a * pen.d != pen.b * pen.c;
    fz_buffer *shape = fz_new_buffer(ctx, 256);
    fz_path *outline = nullptr;
    fz_var(outline);
    fz_try(ctx)
    {
        if (isText)
            outline = ofd_new_text_path(ctx, clip->text);
        if (isOwn)
            ofd_put_attribute(ctx, shape, "CTM", { pen.a, pen.b, pen.c, pen.d, 0, 0 }, 6);
        if (clip->stroke) {
            ofd_put_stroke(ctx, shape, clip->stroke, isOwn ? 1 : fz_matrix_expansion(clip->ctm));
            fz_append_string(ctx, shape, " Stroke=\"true\" Fill=\"false\">");
        } else {
            fz_append_string(ctx, shape,
                clip->even_odd ? " Stroke=\"false\" Fill=\"true\" Rule=\"Even-Odd\">"
                               : " Stroke=\"false\" Fill=\"true\">");
        }
        fz_append_string(ctx, shape, "<ofd:AbbreviatedData>");
        // What the CTM will do is taken out of the points first: under {2, 0, 0, 1, 10, 5} the
        // point (1, 1) is written as (6, 6), which the CTM turns into (12, 6), its place on the
        // page. Six decimals, since the CTM can enlarge what rounding loses.
        ofd_put_path(ctx, shape, isText ? outline : clip->path,
            isOwn ? fz_concat(clip->ctm, fz_invert_matrix(pen)) : clip->ctm, isOwn ? 6 : 3);
        fz_append_string(ctx, shape, "</ofd:AbbreviatedData>\n</ofd:Path>\n</ofd:Area>\n</ofd:Clip>\n");
        // Handed over last, when nothing more can throw: otherwise the clip would keep a buffer
        // that is dropped below.
        clip->shape = shape;
    }
    fz_always(ctx) fz_drop_path(ctx, outline);
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, shape);
        fz_rethrow(ctx);
    }
}

// What reaches out by less than can be seen counts as within.
static bool isWithin(fz_rect inner, fz_rect outer)
{
    const float unseen = 0.01f;
    return inner.x0 >= outer.x0 - unseen && inner.y0 >= outer.y0 - unseen && inner.x1 <= outer.x1 + unseen
        && inner.y1 <= outer.y1 + unseen;
}

// An exact clip needs no shape, as the rectangle tells it in full. Without other clips, the top
// rectangle decides: it counts if it cuts into the page.
bool ofd_is_clipped(const ofd_page_device *device)
{
    const ofd_clip &top = device->clips[device->clip_count - 1];
    for (int i = 1; i < device->clip_count; ++i)
        if (!device->clips[i].exact)
            return true;
    return !isWithin(device->clips[0].rect, top.rect);
}

// Some programs clip to the same shape for each object anew, and never end the clips before.
static bool standsBelow(const ofd_page_device *device, int place)
{
    const fz_buffer *const shape = device->clips[place].shape;
    for (int i = 1; i < place; ++i) {
        const fz_buffer *const other = device->clips[i].exact ? nullptr : device->clips[i].shape;
        if (other && other->len == shape->len && !memcmp(other->data, shape->data, shape->len))
            return true;
    }
    return false;
}

// Shapes are kept in page coordinates; x and y are the corner that the object's own coordinates
// count from, and the Boundary moved back by them puts the shapes in place.
void ofd_put_clips(fz_context *ctx, ofd_page_device *device, fz_rect bounds, float x, float y)
{
    fz_buffer *out = device->out;
    bool any = false;
    const auto begin = [&] {
        fz_append_string(ctx, out, any ? "" : "<ofd:Clips TransFlag=\"false\">");
        fz_append_string(ctx, out, "<ofd:Clip><ofd:Area><ofd:Path");
        ofd_put_attribute(ctx, out, "Boundary", { -x, -y, device->width, device->height });
        any = true;
    };
    for (int i = 1; i < device->clip_count; ++i) {
        ofd_clip *clip = &device->clips[i];
        if (clip->exact)
            continue;
        if (!clip->shape) {
            // Made at first use, then kept. A shape equal to a lower one cuts nothing more and is
            // marked exact for good: the lower clip cannot leave the stack before this one.
            makeShape(ctx, clip);
            clip->exact = standsBelow(device, i);
            if (clip->exact)
                continue;
        }
        begin();
        fz_append_buffer(ctx, out, clip->shape);
    }
    // The rectangle is written only where it cuts: if it goes from 10 to 100, an object from 20 to
    // 50 needs none, one from 0 to 50 does.
    const fz_rect page = device->clips[0].rect, rect = ofd_top_clip(device)->rect;
    if (!isWithin(fz_intersect_rect(bounds, page), rect)) {
        begin();
        fz_append_string(ctx, out, " Stroke=\"false\" Fill=\"true\"><ofd:AbbreviatedData>");
        ofd_put_rectangle(ctx, out, rect);
        fz_append_string(ctx, out, "</ofd:AbbreviatedData>\n</ofd:Path>\n</ofd:Area>\n</ofd:Clip>\n");
    }
    if (any)
        fz_append_string(ctx, out, "</ofd:Clips>\n");
}

void ofd_open_clips(fz_context *ctx, ofd_page_device *device, fz_device *other)
{
    for (int i = 1; i < device->clip_count; ++i) {
        const ofd_clip &clip = device->clips[i];
        const fz_rect all = fz_infinite_rect;
        if (clip.kind == CLIP_PATH)
            fz_clip_path(ctx, other, clip.path, clip.even_odd, clip.ctm, all);
        else if (clip.kind == CLIP_STROKE)
            fz_clip_stroke_path(ctx, other, clip.path, clip.stroke, clip.ctm, all);
        else if (clip.kind == CLIP_TEXT)
            fz_clip_text(ctx, other, clip.text, clip.ctm, all);
        else if (clip.kind == CLIP_STROKED_TEXT)
            fz_clip_stroke_text(ctx, other, clip.text, clip.stroke, clip.ctm, all);
    }
}

// Must find the same stack as ofd_open_clips did: one pop for each clip with a kind, none for
// CLIP_NONE, or the other device is left out of balance.
void ofd_close_clips(fz_context *ctx, ofd_page_device *device, fz_device *other)
{
    for (int i = 1; i < device->clip_count; ++i)
        if (device->clips[i].kind != CLIP_NONE)
            fz_pop_clip(ctx, other);
}
