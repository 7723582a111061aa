// The Clips element of an object: what shows lies in every Clip, and in one of the Areas of each.
#include "engine/ofd/run/context.h"

#include "engine/fitz/letter_shape.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/run/path.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/text.h"

namespace {

// Each may cost the device a mask of the page's size.
const int clipLimit = 64;

// Owns its path and stroke, which dropArea frees. It must start zeroed, because reading may fail
// with only some of the fields set.
struct Area {
    fz_path *path;
    fz_stroke_state *stroke; // null: the shape itself, not its outline
    fz_matrix matrix;
    fz_rect limit; // of its boundary; infinite when the path keeps to that
    bool even_odd;
};

void dropArea(fz_context *ctx, Area *area)
{
    fz_drop_path(ctx, area->path);
    fz_drop_stroke_state(ctx, area->stroke);
}

// A shape that says neither is a region, whatever the defaults of drawn objects are: its outline alone would
// hide nearly everything.
bool isOutline(ofd_xml *shape)
{
    // Without a Stroke that is on, the shape is a region. With one, text is an outline only if
    // Fill is false in so many words, but a path is one unless Fill is true: a Path with
    // Stroke="true" and no Fill clips to its line, a Text with the same attributes to its letters.
    const char *fill = fz_xml_att(shape, "Fill");
    return ofd_is_stroked(shape, false)
        && (fz_xml_is_tag(shape, "Text") ? ofd_is_false(fill) : !ofd_is_true(fill));
}

// False for an area without a shape.
bool readArea(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    fz_matrix base, Area *area)
{
    // Only the first child counts as the shape.
    ofd_xml *shape = fz_xml_down(element);
    const bool isText = fz_xml_is_tag(shape, "Text");
    if (!isText && !fz_xml_is_tag(shape, "Path"))
        return false;
    const char *boundary = fz_xml_att(shape, "Boundary");
    const ofd_box box = boundary ? ofd_parse_box(boundary) : ofd_box();
    const fz_matrix own = ofd_parse_ctm(fz_xml_att(shape, "CTM")),
                    around = fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), base);
    // Applied from left to right: the shape's own CTM, the shift to its Boundary, the CTM of the
    // Area, then the base. With an own scale of 2 and a Boundary at 10, 20, the point 1, 1 goes to
    // 12, 22 before the last two.
    area->matrix = fz_concat(fz_concat(own, fz_translate(box.x, box.y)), around);
    area->limit = fz_infinite_rect;
    area->even_odd = ofd_is_even_odd(shape);

    if (isText) {
        area->path = ofd_text_outline(ctx, doc, page, shape);
    } else {
        const char *data = kw_xml_get_text(fz_xml_find_down(shape, "AbbreviatedData"));
        if (!data)
            return false;
        area->path = ofd_parse_abbreviated_data(ctx, data, true, nullptr);
        // The Boundary moves with the shift of the shape's CTM but is not scaled by it: 0 0 50 50
        // with a shift of 5, 5 limits to 5 to 55 both ways.
        const fz_rect limit = fz_transform_rect(
            ofd_box_rect({ box.x + own.e, box.y + own.f, box.w, box.h }), around);
        const fz_rect covered = fz_intersect_rect(
            fz_bound_path(ctx, area->path, nullptr, area->matrix), ofd_state(run)->clip);
        // A limit costs one more clip on the device, so it is set only when the part of the path
        // inside the current clip sticks out by more than 0.1. A Boundary without width or height
        // limits nothing.
        if (box.w > 0 && box.h > 0 && !fz_contains_rect(fz_expand_rect(limit, 0.1f), covered))
            area->limit = limit;
    }
    if (isOutline(shape)) {
        // A copy, so that the line settings of the shape start from those in force but do not
        // change them for the object.
        ofd_graphic_unit unit = ofd_state(run)->unit;
        ofd_parse_graphic_unit(ctx, doc, page, shape, &unit);
        area->stroke = ofd_new_stroke_state(ctx, &unit.param, unit.param.line_width, area->path);
    }
    return area->path != nullptr;
}

int pushLimit(fz_context *ctx, ofd_run_context *run, const Area &area)
{
    if (fz_is_infinite_rect(area.limit))
        return 0;
    ofd_push_rect_clip(ctx, run, area.limit);
    return 1;
}

// Answers how many clips it took.
int clipTo(fz_context *ctx, ofd_run_context *run, const Area &area)
{
    // The limit and the shape are two clips on top of each other, and both stay on the device. The
    // answer is therefore 1 or 2, and the caller has to pop that many.
    const fz_rect scissor = ofd_state(run)->clip;
    const int limits = pushLimit(ctx, run, area);
    fz_try(ctx)
    {
        if (area.stroke)
            fz_clip_stroke_path(ctx, run->dev, area.path, area.stroke, area.matrix, scissor);
        else
            fz_clip_path(ctx, run->dev, area.path, area.even_odd, area.matrix, scissor);
    }
    fz_catch(ctx)
    {
        // useArea turns the error into a warning and answers 0, so nobody else would pop the
        // limit.
        if (limits)
            ofd_pop_clip(ctx, run);
        fz_rethrow(ctx);
    }
    return limits + 1;
}

// For the mask of several areas.
int addTo(fz_context *ctx, ofd_run_context *run, const Area &area)
{
    const float white = 1;
    // The limit holds for this area alone and is popped again before the next one is painted.
    // Nothing stays pushed, hence the answer 0.
    const int limits = pushLimit(ctx, run, area);
    fz_try(ctx)
    {
        if (area.stroke)
            fz_stroke_path(ctx, run->dev, area.path, area.stroke, area.matrix, fz_device_gray(ctx), &white, 1,
                fz_default_color_params);
        else
            fz_fill_path(ctx, run->dev, area.path, area.even_odd, area.matrix, fz_device_gray(ctx), &white, 1,
                fz_default_color_params);
    }
    fz_always(ctx)
    {
        if (limits)
            ofd_pop_clip(ctx, run);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return 0;
}

// Runs one area; a broken one is left out. Answers how many clips were pushed.
int useArea(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element,
    fz_matrix base, int (*use)(fz_context *, ofd_run_context *, const Area &))
{
    Area area = {};
    int pushed = 0;
    // Both change inside fz_try and are read after it; without fz_var their values could be lost
    // when an error jumps out.
    fz_var(area);
    fz_var(pushed);
    fz_try(ctx)
    {
        if (readArea(ctx, doc, page, run, element, base, &area))
            pushed = use(ctx, run, area);
    }
    // Frees what was read before an error as well; MuPDF's drop functions ignore null.
    fz_always(ctx) dropArea(ctx, &area);
    fz_catch(ctx) fz_warn(ctx, "[ofd_parse_clip] catch exception: %s", fz_caught_message(ctx));
    return pushed;
}

int pushClip(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *clip, fz_matrix base)
{
    // Clips that follow each other on the device intersect, which gives "every Clip". The areas
    // within one Clip have to be joined instead, and that takes a mask. A single area needs none
    // and clips directly.
    ofd_xml *first = fz_xml_find_down(clip, "Area");
    if (!first)
        return 0;
    if (!fz_xml_find_next(first, "Area"))
        return useArea(ctx, doc, page, run, first, base, clipTo);
    // The 0 asks for a mask by coverage, not by brightness: areas painted over each other add up
    // to their union. If none of them can be painted, the mask is empty and hides the object.
    fz_begin_mask(ctx, run->dev, ofd_state(run)->clip, 0, nullptr, nullptr, fz_default_color_params);
    for (ofd_xml *area = first; area; area = fz_xml_find_next(area, "Area"))
        useArea(ctx, doc, page, run, area, base, addTo);
    // From here the mask works as a clip and is ended by one pop, so it counts as 1.
    fz_end_mask(ctx, run->dev);
    return 1;
}

} // namespace

// Tells beforehand what ofd_push_clips will do, so the two must change together. Looking at the
// first Area is enough, since a second one already means a mask.
bool ofd_is_clipped_by_mask(ofd_xml *object)
{
    ofd_xml *clip = fz_xml_find_down(fz_xml_find_down(object, "Clips"), "Clip");
    for (; clip; clip = fz_xml_find_next(clip, "Clip")) {
        ofd_xml *area = fz_xml_find_down(clip, "Area");
        if (area && (fz_xml_find_next(area, "Area") || isOutline(fz_xml_down(area))))
            return true;
    }
    return false;
}

// Answers how many clips the caller has to pop once the object is drawn.
int ofd_push_clips(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *object)
{
    ofd_xml *clips = fz_xml_find_down(object, "Clips");
    if (!clips)
        return 0;
    const bool fixed = ofd_is_false(fz_xml_att(clips, "TransFlag"));
    // A missing TransFlag counts as true, so the clips then follow the matrix of the object's
    // state.
    const fz_matrix base = fixed ? ofd_state(run)->position : ofd_state(run)->matrix;
    int pushed = 0;
    // The limit counts clips on the device, not Clip elements. One element can push two, so from
    // 63 the count may still reach 65.
    for (ofd_xml *clip = fz_xml_find_down(clips, "Clip"); clip && pushed < clipLimit;
         clip = fz_xml_find_next(clip, "Clip"))
        pushed += pushClip(ctx, doc, page, run, clip, base);
    return pushed;
}
