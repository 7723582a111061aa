/*
 * Draws path elements and measures them for callers that need their extent. ofd_run_path_object
 * parses the outline, works out in device units what fill and line can cover, and narrows that to
 * the clip. The result, kept in a Drawing, bounds the blend group and the clips. Fill is painted
 * before stroke, so the line lies on top. ofd_path_object_bbox repeats the measuring in
 * millimetres without a run context, and so starts from a default unit and not from inherited
 * attributes.
 */
#include "engine/ofd/run/path.h"

#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/as_picture.h"
#include "engine/ofd/run/path_data.h"

#include <algorithm>
#include <cmath>
#include <strings.h>

// Thinner lines can still be hit, in pixels.
static const float thinnestLine = 0.7055f;

bool ofd_is_even_odd(ofd_xml *element)
{
    const char *rule = fz_xml_att(element, "Rule");
    return rule && !strcasecmp(rule, "Even-Odd");
}

bool ofd_is_stroked(ofd_xml *element, bool fallback)
{
    const char *stroke = fz_xml_att(element, "Stroke");
    return stroke ? ofd_is_true(stroke) : fallback;
}

static fz_rect grow(fz_rect rect, float by)
{
    return fz_make_rect(rect.x0 - by, rect.y0 - by, rect.x1 + by, rect.y1 + by);
}

// How far a line reaches to either side.
static float lineReach(const fz_stroke_state *stroke, fz_matrix matrix)
{
    // Takes the larger of the matrix's two scales, so under uneven scaling the result is an upper
    // bound: width 1 under scales 2 and 3 reaches 1.5.
    return stroke->linewidth / 2 * std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
}

namespace {

struct Drawing {
    // Path and stroke are owned by ofd_run_path_object, which drops them; thicken may exchange the
    // path in between.
    fz_path *path;
    fz_stroke_state *stroke; // null: the object is not stroked
    fz_matrix matrix;
    fz_rect area; // what it may cover, in device units
    bool even_odd;
    int unit_alpha;
};

// Plain colours go straight to the device; other kinds fill a clip made of the shape. The smaller
// of the two alphas counts, not their product.
void paint(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, const Drawing &d,
    const ofd_color &color, bool stroke)
{
    const float alpha = float(fz_mini(d.unit_alpha, color.alpha)) / 255;
    if (alpha <= 0)
        return;
    if (color.kind == COLOR_PLAIN) {
        if (stroke)
            fz_stroke_path(ctx, run->dev, d.path, d.stroke, d.matrix, color.colorspace, color.value, alpha,
                fz_default_color_params);
        else
            fz_fill_path(ctx, run->dev, d.path, d.even_odd, d.matrix, color.colorspace, color.value, alpha,
                fz_default_color_params);
        return;
    }
    if (stroke && ofd_needs_picture(doc)) {
        // Comes back into this function for the picture, so ofd_needs_picture must be false by
        // then.
        ofd_draw_as_picture(ctx, doc, run, d.area, 1, [&] { paint(ctx, doc, page, run, d, color, stroke); });
        return;
    }
    if (stroke)
        fz_clip_stroke_path(ctx, run->dev, d.path, d.stroke, d.matrix, d.area);
    else
        fz_clip_path(ctx, run->dev, d.path, d.even_odd, d.matrix, d.area);
    fz_try(ctx) ofd_fill_clip(ctx, doc, page, run, &color, alpha, d.area);
    fz_always(ctx) ofd_pop_clip(ctx, run);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A filled shape without width or height still shows.
float thinnestFill(const ofd_document *doc) // to either side, in device units
{
    // With RUN_MILLIMETRES the device counts millimetres, so 0.3 points are converted to about
    // 0.106.
    return doc->run_flags & RUN_MILLIMETRES ? 0.3f * 25.4f / 72 : 0.3f;
}

// Replaces the outline by its grown bounds. Those are already in device units, hence the identity
// matrix. The new path is finished before the old one is dropped, so a failure leaves the Drawing
// whole.
void thicken(fz_context *ctx, Drawing *d, fz_rect bounds)
{
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx) fz_rectto(ctx, path, bounds.x0, bounds.y0, bounds.x1, bounds.y1);
    fz_catch(ctx)
    {
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    fz_drop_path(ctx, d->path);
    d->path = path;
    d->matrix = fz_identity;
}

const char *pathData(ofd_xml *element)
{
    return kw_xml_get_text(fz_xml_find_down(element, "AbbreviatedData"));
}

} // namespace

void ofd_run_path_object(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    const ofd_gstate state = *ofd_state(run); // nested content may move the original
    if (fz_is_empty_rect(state.clip) || ofd_is_false(fz_xml_att(element, "Visible")))
        return;
    const char *data = pathData(element);
    if (!data)
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "ofd:PathObject miss AbbreviatedData child node");

    ofd_graphic_unit unit = state.unit;
    ofd_parse_graphic_unit(ctx, doc, page, element, &unit);
    // A fill needs both the attribute and a colour, whereas a stroke without a colour falls back
    // to black below.
    const bool fill = ofd_is_true(fz_xml_att(element, "Fill")) && unit.param.fill.kind != COLOR_UNSET;
    const bool stroke = ofd_is_stroked(element, true);
    if (!fill && !stroke)
        return;
    if (unit.param.stroke.kind == COLOR_UNSET)
        unit.param.stroke = ofd_black(ctx);

    // The area starts as the whole clip and is narrowed once the bounds are known.
    Drawing d = { nullptr, nullptr, state.matrix, state.clip, ofd_is_even_odd(element), unit.alpha };
    int clips = 0;
    bool group = false;
    fz_var(d);
    fz_var(clips);
    fz_var(group);
    fz_try(ctx)
    {
        d.path = ofd_parse_abbreviated_data(ctx, data, false, nullptr);
        if (stroke)
            d.stroke = ofd_new_stroke_state(ctx, &unit.param, unit.param.line_width, d.path);
        fz_rect bounds = fz_bound_path(ctx, d.path, nullptr, d.matrix);
        fz_rect clip = state.clip;
        if (stroke) {
            // Many programs make the Boundary for the path without its line, which shows whole nevertheless.
            const fz_rect around = grow(clip, 0.05f);
            // Applies only if the bare outline fits the clip, with a little tolerance. The wider
            // clip is also stored in the run's state, since the helpers called below read it from
            // there.
            if (fz_contains_rect(around, bounds))
                clip = ofd_state(run)->clip = grow(clip, lineReach(d.stroke, d.matrix));
            // Corners reach farthest out: square caps, or joins up to the miter limit.
            const float corner = d.stroke->linejoin == FZ_LINEJOIN_MITER ? d.stroke->miterlimit : 1;
            // With a miter limit of 3.528 and a reach of 1 the bounds grow by 3.528; with round
            // joins by 1.4143, just over the root of 2, for the corner of a square cap.
            bounds = grow(bounds, lineReach(d.stroke, d.matrix) * std::max(corner, 1.4143f));
        } else {
            // A horizontal line that is filled but not stroked has no height and would vanish; it
            // becomes a bar of twice thinnestFill.
            const bool thin = bounds.x1 - bounds.x0 < 1e-4f || bounds.y1 - bounds.y0 < 1e-4f;
            bounds = grow(bounds, thinnestFill(doc));
            if (thin)
                thicken(ctx, &d, bounds);
        }
        d.area = fz_intersect_rect(bounds, clip);
        // Nothing is opened or painted for an object outside the clip.
        if (!fz_is_empty_rect(d.area)) {
            group = ofd_begin_blend(ctx, run, d.area);
            clips += ofd_push_boundary_clip(ctx, run, bounds);
            clips += ofd_push_clips(ctx, doc, page, run, element);
            if (fill)
                paint(ctx, doc, page, run, d, unit.param.fill, false);
            if (stroke)
                paint(ctx, doc, page, run, d, unit.param.stroke, true);
        }
    }
    fz_always(ctx)
    {
        while (clips-- > 0)
            ofd_pop_clip(ctx, run);
        ofd_end_blend(ctx, run, group);
        fz_drop_stroke_state(ctx, d.stroke);
        fz_drop_path(ctx, d.path);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

fz_rect ofd_path_object_bbox(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    // For any other tag the data stays null, which the parser reads as an empty path.
    const char *data = fz_xml_is_tag(element, "PathObject") ? pathData(element) : nullptr;
    const ofd_box boundary = ofd_parse_box(fz_xml_att(element, "Boundary"));
    const fz_matrix matrix = fz_concat(
        ofd_parse_ctm(fz_xml_att(element, "CTM")), fz_translate(boundary.x, boundary.y));
    ofd_graphic_unit unit;
    ofd_parse_graphic_unit(ctx, doc, page, element, &unit);

    // Pixels turned into millimetres, because the matrix here leads to millimetres and not to a
    // device.
    const float minimum = thinnestLine / ofd_mm_to_px(doc, 1);
    fz_rect bounds = fz_empty_rect;
    fz_path *path = nullptr;
    fz_stroke_state *stroke = nullptr;
    fz_var(path);
    fz_var(stroke);
    fz_try(ctx)
    {
        path = ofd_parse_abbreviated_data(ctx, data, false, nullptr);
        if (ofd_is_stroked(element, true))
            stroke = ofd_new_stroke_state(
                ctx, &unit.param, ofd_visible_width(unit.param.line_width, matrix, minimum), path);
        // Without a stroke half a pixel is added on each side, so even a flat shape has some
        // extent.
        bounds = grow(fz_bound_path(ctx, path, nullptr, matrix),
            stroke ? lineReach(stroke, matrix) : ofd_px_to_mm(doc, 0.5f));
    }
    fz_always(ctx)
    {
        fz_drop_stroke_state(ctx, stroke);
        fz_drop_path(ctx, path);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return bounds;
}
