/*
 * Draws one image element: resolves its picture and mask, paints it through the clips it asks for,
 * and strokes an optional frame round it. ofd_parse_image drives the rest. It loads the picture,
 * reads the object's own attributes over a copy of the inherited unit, lets readBorder build the
 * frame, then opens a blend group and pushes clips before filling the unit square with the image.
 * Pushed clips are counted so that a failure half way unwinds exactly as many. The frame lives in
 * Boundary millimetres under state.position, the picture in the unit square under state.matrix.
 */
#include "engine/ofd/run/image.h"

#include "engine/fitz/combine_image.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/as_picture.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <cmath>
#include <strings.h>

// Widths and radii up to this count as zero, so rounding noise gives neither a frame nor
// degenerate corners.
static const float nothing = 1.1920929e-7f;
// From this resolution on a printer gets the picture that is meant for it.
static const int fineResolution = 300;

// Resources come back borrowed, so the image gets a reference of its own here, while the mask is
// only handed on to kw_new_masked_image.
fz_image *ofd_load_image(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    // Inside a drawing that carries a seal picture, such an element shows that picture and its
    // resource attributes are not looked at.
    if (run && run->seal && ofd_is_true(fz_xml_att(element, "SealAnnot")))
        return fz_keep_image(ctx, run->seal);
    // An element without Substitution falls back to ResourceID, at fine resolutions too.
    const char *id = doc->output_resolution >= fineResolution ? fz_xml_att(element, "Substitution") : nullptr;
    if (!id)
        id = fz_xml_att(element, "ResourceID");
    fz_image *image = id ? fz_keep_image(ctx, ofd_load_image_res(ctx, doc, page, id)) : nullptr;
    if (!image) {
        if (doc->progressive)
            ofd_throw(ctx, OFD_ERROR_TRY_LATER, "load_image fail, try later");
        fz_warn(ctx, "%s", id ? "load_image fail" : "miss ResourceID attribute");
        return nullptr;
    }
    const char *maskId = fz_xml_att(element, "ImageMask");
    // An ImageMask attribute takes precedence over the mask that the image brings. If the named
    // mask yields null, the image is returned unmasked; its own mask is not tried then.
    fz_image *mask = maskId ? ofd_load_image_res(ctx, doc, page, maskId) : image->mask;
    return mask ? kw_with(ctx, image, fz_drop_image,
               [=](fz_image *whole) { return kw_new_masked_image(ctx, whole, mask); })
                : image;
}

namespace {

// The frame round an image, in the millimetres of its Boundary.
struct Border {
    // Null means that there is no frame, and the other fields are then not used for drawing. Path
    // and stroke are owned and dropped by ofd_parse_image.
    fz_path *path;
    fz_stroke_state *stroke;
    ofd_color color;
};

// Distance of the control points, as a share of the radius, with which a cubic curve comes close
// to a quarter of an ellipse.
const float cornerCurve = 0.5522848f;

void roundedRectangle(fz_context *ctx, fz_path *path, float w, float h, float rx, float ry)
{
    // Control points measured from the outer edge: a radius of 10 puts them about 4.48 from the
    // corner.
    const float cx = rx * (1 - cornerCurve), cy = ry * (1 - cornerCurve);
    fz_moveto(ctx, path, rx, 0);
    fz_lineto(ctx, path, w - rx, 0);
    fz_curveto(ctx, path, w - cx, 0, w, cy, w, ry);
    fz_lineto(ctx, path, w, h - ry);
    fz_curveto(ctx, path, w, h - cy, w - cx, h, w - rx, h);
    fz_lineto(ctx, path, rx, h);
    fz_curveto(ctx, path, cx, h, 0, h - cy, 0, h - ry);
    fz_lineto(ctx, path, 0, ry);
    fz_curveto(ctx, path, 0, cy, cx, 0, rx, 0);
    fz_closepath(ctx, path);
}

// Leaves border->path null when the element draws nothing.
void readBorder(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element,
    const ofd_graphic_unit &unit, ofd_box box, Border *border)
{
    ofd_draw_param param = unit.param;
    param.line_width = ofd_float_attribute(element, "LineWidth", 0.353f);
    if (param.line_width <= nothing)
        return;
    param.cap = FZ_LINECAP_BUTT;
    param.dash_offset = ofd_float_attribute(element, "DashOffset", 0);
    param.dash_pattern = fz_xml_att(element, "DashPattern");
    if (ofd_xml *color = fz_xml_down(element))
        ofd_parse_color(ctx, doc, page, color, &border->color);
    else
        border->color = ofd_black(ctx);

    // A radius reaches at most half the side, so neighbouring corners meet without crossing: 30 in
    // a box 40 wide becomes 20. If either radius is zero, all corners are square.
    const float rx = std::min(ofd_float_attribute(element, "HorizonalCornerRadius", 0), box.w / 2);
    const float ry = std::min(ofd_float_attribute(element, "VerticalCornerRadius", 0), box.h / 2);
    border->path = fz_new_path(ctx);
    if (rx <= nothing || ry <= nothing)
        fz_rectto(ctx, border->path, 0, 0, box.w, box.h);
    else
        roundedRectangle(ctx, border->path, box.w, box.h, rx, ry);
    border->stroke = ofd_new_stroke_state(ctx, &param, param.line_width, border->path);
}

void strokeBorder(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    const Border &border, int unitAlpha)
{
    const ofd_gstate *state = ofd_state(run);
    const fz_matrix matrix = state->position;
    // The smaller alpha wins, they are not multiplied: 128 for the unit and 200 for the colour
    // give 128 / 255.
    const float alpha = float(std::min(unitAlpha, border.color.alpha)) / 255;
    if (border.color.kind == COLOR_PLAIN) {
        fz_stroke_path(ctx, run->dev, border.path, border.stroke, matrix, border.color.colorspace,
            border.color.value, alpha, fz_default_color_params);
        return;
    }
    if (ofd_needs_picture(doc)) {
        // Calls this function again for the picture, so ofd_needs_picture has to answer false in
        // there or the recursion would not end.
        ofd_draw_as_picture(
            ctx, doc, run, state->clip, 1, [&] { strokeBorder(ctx, doc, page, run, border, unitAlpha); });
        return;
    }
    // Any other kind of colour is painted through the line's shape as a clip, which is popped even
    // when the fill fails.
    fz_clip_stroke_path(ctx, run->dev, border.path, border.stroke, matrix, state->clip);
    fz_try(ctx) ofd_fill_clip(ctx, doc, page, run, &border.color, alpha, state->clip);
    fz_always(ctx) ofd_pop_clip(ctx, run);
    fz_catch(ctx) fz_rethrow(ctx);
}

// The smoothed edge of a turned image would show what lies behind it: half a device unit is cut off.
int trimEdges(fz_context *ctx, ofd_run_context *run, fz_matrix matrix)
{
    const float w = std::hypot(matrix.a, matrix.b), h = std::hypot(matrix.c, matrix.d);
    const bool upright = fz_is_rectilinear(matrix)
        || (std::fabs(matrix.b) < 1e-4f && std::fabs(matrix.c) < 1e-4f);
    // At one device unit or less, half a unit from either side would leave nothing of the image.
    if (upright || w <= 1 || h <= 1)
        return 0;
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx)
    {
        // The inset is given in the unit square: an image 200 by 100 device units large loses
        // 0.0025 across and 0.005 down at each edge.
        fz_rectto(ctx, path, 0.5f / w, 0.5f / h, 1 - 0.5f / w, 1 - 0.5f / h);
        fz_clip_path(ctx, run->dev, path, 0, matrix, ofd_state(run)->clip);
    }
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    return 1;
}

} // namespace

void ofd_parse_image(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    if (fz_is_empty_rect(ofd_state(run)->clip) || ofd_is_false(fz_xml_att(element, "Visible")))
        return;
    const char *blend = fz_xml_att(element, "BlendMode");
    // Goes into the run's state and not just into a copy, because ofd_begin_blend is given the run
    // alone.
    if (blend && !strcasecmp(blend, "Multiply") && !(doc->run_flags & RUN_UNBLENDED))
        ofd_state(run)->blend = FZ_BLEND_MULTIPLY;
    const ofd_gstate state = *ofd_state(run); // nested content may move the original
    const fz_matrix matrix = state.matrix;
    const fz_rect covered = fz_transform_rect(fz_unit_rect, matrix);
    const fz_rect area = fz_intersect_rect(covered, state.clip);
    if (fz_is_empty_rect(area))
        return;

    ofd_graphic_unit unit = state.unit;
    fz_image *image = nullptr;
    Border border = {};
    int clips = 0;
    bool group = false;
    // These change inside fz_try and are read after a possible longjmp, which without fz_var could
    // bring back stale values.
    fz_var(image);
    fz_var(border);
    fz_var(clips);
    fz_var(group);
    fz_try(ctx)
    {
        image = ofd_load_image(ctx, doc, page, run, element);
        if (!image)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "parse image object failed!");
        ofd_parse_graphic_unit(ctx, doc, page, element, &unit);
        if (ofd_xml *frame = fz_xml_find_down(element, "Border"))
            readBorder(ctx, doc, page, frame, unit, ofd_parse_box(fz_xml_att(element, "Boundary")), &border);

        // The group opens before the first clip and closes after the last one is popped, so that
        // the two nest.
        group = ofd_begin_blend(ctx, run, area);
        clips += ofd_push_boundary_clip(ctx, run, covered);
        clips += ofd_push_clips(ctx, doc, page, run, element);
        if (border.path) {
            // Cuts the picture to the frame's outline, which matters for rounded corners.
            fz_clip_path(ctx, run->dev, border.path, 0, state.position, state.clip);
            ++clips;
        }
        const int trimmed = doc->run_flags & RUN_MILLIMETRES ? 0 : trimEdges(ctx, run, matrix);
        clips += trimmed;
        fz_fill_image(ctx, run->dev, image, matrix, float(unit.alpha) / 255, fz_default_color_params);
        if (trimmed) // the border stands outside
            ofd_pop_clip(ctx, run);
        // The trim is already popped, so it must leave the count, or the cleanup would pop one
        // clip too many.
        clips -= trimmed;
        if (border.path)
            strokeBorder(ctx, doc, page, run, border, unit.alpha);
    }
    fz_always(ctx)
    {
        while (clips-- > 0)
            ofd_pop_clip(ctx, run);
        ofd_end_blend(ctx, run, group);
        fz_drop_path(ctx, border.path);
        fz_drop_stroke_state(ctx, border.stroke);
        fz_drop_image(ctx, image);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
