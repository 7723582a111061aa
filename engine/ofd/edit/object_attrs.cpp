/*
 * Edits the XML element behind one page object, or reads from it how the object looks. An object's
 * matrix takes its own space to millimetres from the corner of its boundary, and the boundary
 * places that on the page, so geometric edits rewrite one or both. Clips and colours that lie in
 * the space of the boundary are carried along when a transformation changes the matrix. The matrix
 * is written before the boundary, because a picture without a CTM derives it from the boundary's
 * size. Successful edits of an object end in ofd_object_changed; helpers that take a bare element
 * leave that to their caller.
 */
#include "engine/ofd/edit/object_attrs.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/picture_pages.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/cut_picture.h"
#include "engine/ofd/edit/move_colors.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/graphic_unit.h"
#include "engine/ofd/run/image.h"
#include "engine/ofd/run/path_data.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/device.h"

#include <cmath>
#include <cstring>

// A picture fills the unit square of its own space. Without a CTM it is stretched over its
// boundary: one of 40 by 20 mm gets the matrix 40 0 0 20 0 0. The result then depends on the
// boundary, so it has to be read before that changes.
static fz_matrix matrixOf(ofd_xml *object)
{
    const char *matrix = fz_xml_att(object, "CTM");
    const fz_rect box = ofd_boundary_of(object);
    return fz_xml_is_tag(object, "ImageObject") && !matrix ? fz_scale(box.x1 - box.x0, box.y1 - box.y0)
                                                           : ofd_parse_ctm(matrix);
}

fz_matrix ofd_object_matrix(const kwpw_object *object) { return matrixOf(object->element); }

void ofd_put_boundary(fz_context *ctx, ofd_xml *element, fz_rect box)
{
    const std::string text = ofd_numbers_text({ box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 });
    kw_xml_set_attribute(ctx, element, "Boundary", text.c_str());
}

void ofd_put_matrix(fz_context *ctx, ofd_xml *element, fz_matrix matrix)
{
    const std::string text = ofd_numbers_text({ matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f });
    kw_xml_set_attribute(ctx, element, "CTM", text.c_str());
}

bool ofd_has_fixed_clips(ofd_xml *clips) { return ofd_is_false(fz_xml_att(clips, "TransFlag")); }

// Each area's own matrix is applied first and `by` after it, so the paths inside need no
// rewriting. The TransFlag is not looked at; the caller decides whether the clips are due.
void ofd_move_clips(fz_context *ctx, ofd_xml *clips, fz_matrix by)
{
    for (ofd_xml *clip = fz_xml_find_down(clips, "Clip"); clip; clip = fz_xml_find_next(clip, "Clip"))
        for (ofd_xml *area = fz_xml_find_down(clip, "Area"); area; area = fz_xml_find_next(area, "Area"))
            ofd_put_matrix(ctx, area, fz_concat(ofd_parse_ctm(fz_xml_att(area, "CTM")), by));
}

// Clips that are not fixed follow the object's matrix by themselves and would be moved twice if
// they were taken along here.
void ofd_move_fixed(fz_context *ctx, ofd_xml *object, fz_matrix by)
{
    ofd_xml *clips = fz_xml_find_down(object, "Clips");
    if (ofd_has_fixed_clips(clips))
        ofd_move_clips(ctx, clips, by);
    ofd_move_colors(ctx, object, by);
}

namespace {

void putBox(fz_context *ctx, kwpw_object *object, fz_rect box)
{
    object->box = box;
    ofd_put_boundary(ctx, object->element, box);
}

// Changes what the object shows, in millimetres from the corner of its boundary.
void transform(fz_context *ctx, kwpw_object *object, fz_matrix by)
{
    // Must run while the old boundary still stands. A picture of 40 by 20 mm without a CTM that is
    // doubled gets 80 0 0 40 0 0 here; with the new boundary already written it would get twice
    // that. Afterwards the CTM is explicit and no longer depends on the boundary.
    ofd_put_matrix(ctx, object->element, fz_concat(ofd_object_matrix(object), by));
    ofd_move_fixed(ctx, object->element, by);
}

// What a clip lets through, in millimetres from the corner of the boundary; all when it cannot be told.
fz_rect boundsOfClip(fz_context *ctx, ofd_xml *clip, fz_matrix base)
{
    fz_rect bounds = fz_empty_rect;
    for (ofd_xml *area = fz_xml_find_down(clip, "Area"); area; area = fz_xml_find_next(area, "Area")) {
        ofd_xml *path = fz_xml_find_down(area, "Path");
        const char *data = kw_xml_get_text(fz_xml_find_down(path, "AbbreviatedData"));
        // One area without path data makes the whole clip unbounded, which keeps the boundary too
        // large rather than cutting off something visible.
        if (!data)
            return fz_infinite_rect;
        const ofd_box box = ofd_parse_box(fz_xml_att(path, "Boundary"));
        // From the inside out: the path's matrix, the corner of its boundary, the area's matrix
        // and last the base. fz_concat applies its left matrix first, so the order cannot be
        // swapped.
        fz_matrix matrix = ofd_parse_ctm(fz_xml_att(path, "CTM"));
        matrix = fz_concat(matrix, fz_translate(box.x, box.y));
        matrix = fz_concat(matrix, fz_concat(ofd_parse_ctm(fz_xml_att(area, "CTM")), base));
        bounds = fz_union_rect(bounds, ofd_bound_path_data(ctx, data, matrix));
    }
    return bounds;
}

// Makes a picture's boundary smaller where nothing is seen of it.
void fitPicture(fz_context *ctx, kwpw_object *object)
{
    // Starts from the unit square that the picture fills, limits it to the boundary and then
    // intersects the bounds of each clip: separate clips all apply, while the areas of one clip
    // add up.
    const fz_rect box = object->box;
    fz_rect seen = fz_transform_rect(fz_unit_rect, ofd_object_matrix(object));
    seen = fz_intersect_rect(seen, fz_translate_rect(box, -box.x0, -box.y0));
    ofd_xml *clips = fz_xml_find_down(object->element, "Clips");
    const fz_matrix base = ofd_has_fixed_clips(clips) ? fz_identity : ofd_object_matrix(object);
    for (ofd_xml *clip = fz_xml_find_down(clips, "Clip"); clip; clip = fz_xml_find_next(clip, "Clip"))
        seen = fz_intersect_rect(seen, boundsOfClip(ctx, clip, base));
    // When nothing is left the boundary stays as it is; with an empty one the object would be left
    // out at the next reading of the page.
    if (object->kind != KWPW_OBJECT_IMAGE || fz_is_empty_rect(seen))
        return;
    // The content goes back by as much as the corner goes forward, so the picture stands still on
    // the page. With a boundary from 10 to 50, of which 5 to 40 is seen, the content moves by -5
    // and the boundary becomes 15 to 50.
    transform(ctx, object, fz_translate(-seen.x0, -seen.y0));
    putBox(ctx, object, fz_translate_rect(seen, box.x0, box.y0));
}

// Gives a picture the part of its pixels that will be seen, in millimetres from the corner of the boundary.
void cutPicture(fz_context *ctx, kwpw_object *object, fz_rect seen)
{
    ofd_document *doc = object->page->doc;
    ofd_xml *element = object->element;
    const fz_matrix matrix = ofd_object_matrix(object);
    fz_image *image = ofd_load_image(ctx, doc, object->page, nullptr, element);
    if (!image)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the picture to cut cannot be read");
    fz_buffer *part = nullptr;
    fz_matrix toWhole = fz_identity;
    // Tells three outcomes apart: 0 when there is no part to cut and the object stays as it is,
    // below 0 when the part could not be stored, else the number of the new resource.
    int id = -1;
    fz_var(part);
    fz_var(id);
    fz_try(ctx)
    {
        part = ofd_new_cut_picture(ctx, image, matrix, seen, &toWhole);
        id = part ? ofd_add_image_resource(ctx, doc, part) : 0;
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, part);
        fz_drop_image(ctx, image);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    if (id == 0)
        return;
    if (id < 0)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the cut picture cannot be stored");
    // The media are noted before the attributes go, since these hold their numbers. A mask or
    // substitute left behind would still belong to the whole picture.
    for (const char *name : { "ResourceID", "ImageMask", "Substitution" }) {
        ofd_note_deleted_medium(doc, fz_xml_att(element, name));
        kw_xml_remove_attribute(ctx, element, name);
    }
    const std::string number = std::to_string(id);
    kw_xml_set_attribute(ctx, element, "ResourceID", number.c_str());
    // toWhole takes the unit square of the part to its place within that of the whole. For the
    // right half it halves x and adds 0.5; followed by the old matrix, the pixels land where they
    // were.
    ofd_put_matrix(ctx, element, fz_concat(toWhole, matrix));
    ofd_xml *clips = fz_xml_find_down(element, "Clips");
    // Clips in the object's own space are measured in the old unit square, so they need the
    // opposite step to stay in place on the page.
    if (!ofd_has_fixed_clips(clips))
        ofd_move_clips(ctx, clips, fz_invert_matrix(toWhole));
}

// Writes the path into the element with its points taken through the matrix.
void putPath(fz_context *ctx, ofd_xml *element, const char *data, fz_matrix matrix)
{
    char *text = path_transform(ctx, data, &matrix, 0, 0, 1, true);
    ofd_set_child_text(ctx, element, "AbbreviatedData", text);
    fz_free(ctx, text);
}

bool isOn(ofd_xml *element, const char *name, bool otherwise)
{
    const char *text = fz_xml_att(element, name);
    return text ? ofd_is_true(text) : otherwise;
}

} // namespace

fz_rect ofd_bound_path_data(fz_context *ctx, const char *data, fz_matrix matrix)
{
    return kw_with(ctx, ofd_parse_abbreviated_data(ctx, data, false, nullptr), fz_drop_path,
        [=](const fz_path *path) { return fz_bound_path(ctx, path, nullptr, matrix); });
}

int ofd_object_set_boundary(fz_context *ctx, kwpw_object *object, fz_rect box)
{
    const float width = object->box.x1 - object->box.x0, height = object->box.y1 - object->box.y0;
    // Written as a negation, so that a NaN is refused as well as an empty or reversed box.
    if (!(box.x1 > box.x0 && box.y1 > box.y0))
        return OFD_ERROR_ARGUMENT;
    // Without a width or height there is no factor to scale by, and only the boundary is set.
    if (object->kind != KWPW_OBJECT_TEXT && width > 1e-4f && height > 1e-4f)
        transform(ctx, object, fz_scale((box.x1 - box.x0) / width, (box.y1 - box.y0) / height));
    putBox(ctx, object, box);
    return ofd_object_changed(ctx, object);
}

int ofd_object_move(fz_context *ctx, kwpw_object *object, fz_point by)
{
    putBox(ctx, object, fz_translate_rect(object->box, by.x, by.y));
    return ofd_object_changed(ctx, object);
}

int ofd_object_rotate(fz_context *ctx, kwpw_object *object, float degrees)
{
    degrees = std::fmod(degrees, 360.f);
    if (degrees == 0)
        return 0;
    const fz_rect box = object->box;
    // Turns about the centre, then shifts the content so that the corner of its new bounds is at
    // 0, 0. A boundary from 0, 0 to 40, 20 turned by 90 degrees spans -10, -20 to 10, 20 about its
    // centre; the content moves by 10, 20 and the boundary becomes 10, -10 to 30, 30.
    const fz_point half = { (box.x1 - box.x0) / 2, (box.y1 - box.y0) / 2 };
    const fz_rect centred = { -half.x, -half.y, half.x, half.y };
    const fz_rect turned = fz_transform_rect(centred, fz_rotate(degrees));
    const fz_matrix turn = fz_concat(fz_translate(-half.x, -half.y), fz_rotate(degrees));
    transform(ctx, object, fz_concat(turn, fz_translate(-turned.x0, -turned.y0)));
    putBox(ctx, object, fz_translate_rect(turned, box.x0 + half.x, box.y0 + half.y));
    // Turning a bounding box and bounding it again makes it grow with each slanted turn; for a
    // picture the surplus is taken off.
    fitPicture(ctx, object);
    return ofd_object_changed(ctx, object);
}

float ofd_object_get_rotation(const kwpw_object *object)
{
    // Characters may be turned within their text as well, so that direction is put before the
    // matrix. atan2 answers from -180 to 180: a quarter turn to the left gives -90 and is returned
    // as 270.
    const bool isText = object->kind == KWPW_OBJECT_TEXT;
    const fz_matrix matrix = fz_pre_rotate(
        ofd_object_matrix(object), isText ? float(ofd_char_direction(object->element)) : 0);
    const float degrees = std::atan2(matrix.b, matrix.a) * 180 / FZ_PI;
    return degrees < 0 ? degrees + 360 : degrees;
}

int ofd_object_mirror(fz_context *ctx, kwpw_object *object, bool vertical)
{
    // The added width or height brings the mirrored content back into the boundary, which stays:
    // in one 40 mm wide, x = 10 goes to 40 - 10 = 30.
    const float width = object->box.x1 - object->box.x0, height = object->box.y1 - object->box.y0;
    transform(ctx, object,
        vertical ? fz_make_matrix(1, 0, 0, -1, 0, height) : fz_make_matrix(-1, 0, 0, 1, width, 0));
    return ofd_object_changed(ctx, object);
}

int ofd_set_color(fz_context *ctx, ofd_xml *object, bool stroke, const ofd_object_color &color)
{
    if (fz_xml_is_tag(object, "ImageObject") || fz_xml_is_tag(object, "CompositeObject"))
        return OFD_ERROR_ARGUMENT; // it has colours of its own only
    kw_xml_set_attribute(ctx, object, stroke ? "Stroke" : "Fill", color.used ? "true" : "false");
    ofd_xml *element = ofd_ensure_element(ctx, object, stroke ? "StrokeColor" : "FillColor");
    if (!element)
        return OFD_ERROR_RESOURCE;
    // A shading or pattern, or another colour space, would still hold.
    while (ofd_xml *child = fz_xml_down(element))
        kw_xml_remove(ctx, child);
    kw_xml_remove_attribute(ctx, element, "ColorSpace");
    kw_xml_remove_attribute(ctx, element, "Index");
    int values[4];
    // Rounds to the nearest step: 0.5 gives 127.5 + 0.5, so 128. A negative alpha becomes 0 here
    // but is not written below, which leaves the attribute as it was.
    for (int i = 0; i < 4; ++i)
        values[i] = int(fz_clamp(color.value[i], 0, 1) * 255 + 0.5f);
    char text[48];
    snprintf(text, sizeof text, "%d %d %d", values[0], values[1], values[2]);
    kw_xml_set_attribute(ctx, element, "Value", text);
    snprintf(text, sizeof text, "%d", values[3]);
    if (color.value[3] >= 0)
        kw_xml_set_attribute(ctx, element, "Alpha", text);
    return 0;
}

int ofd_object_set_color(fz_context *ctx, kwpw_object *object, bool stroke, const ofd_object_color &color)
{
    const int code = ofd_set_color(ctx, object->element, stroke, color);
    return code ? code : ofd_object_changed(ctx, object);
}

ofd_object_color ofd_object_get_color(fz_context *ctx, const kwpw_object *object, bool stroke)
{
    ofd_graphic_unit unit;
    ofd_parse_graphic_unit(ctx, object->page->doc, object->page, object->element, &unit);
    const ofd_color &color = stroke ? unit.param.stroke : unit.param.fill;
    const bool usual = (object->kind == KWPW_OBJECT_TEXT) != stroke; // text is filled, a path stroked
    ofd_object_color result = { isOn(object->element, stroke ? "Stroke" : "Fill", usual), { 0, 0, 0, 1 } };
    // Only a plain colour is converted. A shading or pattern is answered as black with its own
    // alpha, an unset colour as opaque black.
    if (color.kind == COLOR_PLAIN && color.colorspace)
        fz_convert_color(ctx, color.colorspace, color.value, fz_device_rgb(ctx), result.value, nullptr,
            fz_default_color_params);
    if (color.kind != COLOR_UNSET)
        result.value[3] = float(color.alpha) / 255;
    return result;
}

float ofd_object_get_line_width(fz_context *ctx, const kwpw_object *object)
{
    ofd_graphic_unit unit;
    ofd_parse_graphic_unit(ctx, object->page->doc, object->page, object->element, &unit);
    return unit.param.line_width;
}

int ofd_object_set_attribute(fz_context *ctx, kwpw_object *object, const char *name, const char *value)
{
    if (value)
        kw_xml_set_attribute(ctx, object->element, name, value);
    else
        kw_xml_remove_attribute(ctx, object->element, name);
    return ofd_object_changed(ctx, object);
}

int ofd_object_set_font(
    fz_context *ctx, kwpw_object *object, const char *family, const char *style, bool bold, bool italic)
{
    if (object->kind != KWPW_OBJECT_TEXT)
        return OFD_ERROR_ARGUMENT;
    const std::string name = std::string(family) + (style && *style ? " " : "") + (style ? style : "");
    const int id = ofd_add_font_resource(ctx, object->page->doc, name.c_str(), bold, italic);
    return id < 0 ? int(OFD_ERROR_RESOURCE)
                  : ofd_object_set_attribute(ctx, object, "Font", std::to_string(id).c_str());
}

int ofd_object_set_text(
    fz_context *ctx, kwpw_object *object, const char *text, const char *advances, fz_point baseline)
{
    ofd_xml *code = object->kind == KWPW_OBJECT_TEXT ? ofd_ensure_element(ctx, object->element, "TextCode")
                                                     : nullptr;
    if (!code || kw_xml_set_text(ctx, code, text))
        return object->kind == KWPW_OBJECT_TEXT ? OFD_ERROR_RESOURCE : OFD_ERROR_ARGUMENT;
    while (ofd_xml *more = fz_xml_find_next(code, "TextCode"))
        kw_xml_remove(ctx, more);
    kw_xml_set_attribute(ctx, code, "X", ofd_numbers_text({ baseline.x }).c_str());
    kw_xml_set_attribute(ctx, code, "Y", ofd_numbers_text({ baseline.y }).c_str());
    kw_xml_remove_attribute(ctx, code, "DeltaY");
    // The advances go from character to character, which no longer fits where letters change shape
    // with their neighbours; there they are left out.
    if (advances && *advances && !kw_changes_shape(text))
        kw_xml_set_attribute(ctx, code, "DeltaX", advances);
    else
        kw_xml_remove_attribute(ctx, code, "DeltaX");
    // Glyphs chosen for the old characters.
    while (ofd_xml *glyphs = fz_xml_find_down(object->element, "CGTransform"))
        kw_xml_remove(ctx, glyphs);
    return ofd_object_changed(ctx, object);
}

fz_matrix ofd_place_picture(
    fz_context *ctx, const ofd_page *page, fz_buffer *picture, float width, float height, fz_rect *box)
{
    // The picture's own turn comes before the scaling, so width and height are those of the
    // upright picture. If the page then turns it by a quarter, 40 by 20 mm fills a box of 20 by
    // 40, whose corner the last shift puts at 0, 0.
    const fz_matrix shown = fz_concat(kw_turn_of_picture(ctx, picture), fz_scale(width, height)),
                    matrix = fz_concat(shown, ofd_upright_on(page));
    *box = fz_transform_rect(fz_unit_rect, matrix);
    const fz_matrix placed = fz_concat(matrix, fz_translate(-box->x0, -box->y0));
    *box = fz_translate_rect(*box, -box->x0, -box->y0);
    return placed;
}

int ofd_object_set_image(fz_context *ctx, kwpw_object *object, fz_buffer *picture, float width, float height)
{
    if (object->kind != KWPW_OBJECT_IMAGE)
        return OFD_ERROR_ARGUMENT;
    fz_rect box;
    const fz_matrix place = ofd_place_picture(ctx, object->page, picture, width, height, &box);
    // The new picture is stored before the old one is noted as deleted, so a failure here leaves
    // the object as it was.
    const int id = ofd_add_image_resource(ctx, object->page->doc, picture);
    if (id < 0)
        return OFD_ERROR_RESOURCE;
    ofd_note_deleted_medium(object->page->doc, fz_xml_att(object->element, "ResourceID"));
    kw_xml_set_attribute(ctx, object->element, "ResourceID", std::to_string(id).c_str());
    ofd_put_matrix(ctx, object->element, place);
    while (ofd_xml *clips = fz_xml_find_down(object->element, "Clips")) // made for the picture before
        kw_xml_remove(ctx, clips);
    if (fz_is_empty_rect(object->box))
        putBox(ctx, object, fz_translate_rect(box, object->box.x0, object->box.y0));
    return ofd_object_changed(ctx, object);
}

int ofd_object_set_path(fz_context *ctx, kwpw_object *object, const char *data, fz_matrix toPage)
{
    if (object->kind != KWPW_OBJECT_PATH)
        return OFD_ERROR_ARGUMENT;
    // These bounds leave out the line width, so a boundary that has to be replaced gets it as a
    // margin on every side.
    const fz_rect bounds = ofd_bound_path_data(ctx, data, toPage);
    if (!fz_contains_rect(object->box, bounds))
        putBox(ctx, object, fz_expand_rect(bounds, ofd_object_get_line_width(ctx, object)));
    // Path data are kept in the object's own space: from the page to the corner of the boundary,
    // as it is after the step above, then back through the object's matrix.
    const fz_matrix local = fz_concat(toPage, fz_translate(-object->box.x0, -object->box.y0));
    putPath(ctx, object->element, data, fz_concat(local, fz_invert_matrix(ofd_object_matrix(object))));
    return ofd_object_changed(ctx, object);
}

ofd_xml *ofd_new_clip_path(fz_context *ctx, ofd_xml *object)
{
    // New clips are fixed to the boundary, so the caller's coordinates hold as they are. Clips
    // that already follow the object's matrix keep doing so; the new area then gets the inverse,
    // and the two cancel out.
    ofd_xml *clips = fz_xml_find_down(object, "Clips");
    if (!clips) {
        clips = ofd_ensure_element(ctx, object, "Clips");
        kw_xml_set_attribute(ctx, clips, "TransFlag", "false");
    }
    ofd_xml *area = kw_xml_append_child(
        ctx, kw_xml_append_child(ctx, clips, "Clip", nullptr), "Area", nullptr);
    if (!ofd_has_fixed_clips(clips))
        ofd_put_matrix(ctx, area, fz_invert_matrix(matrixOf(object)));
    return kw_xml_append_child(ctx, area, "Path", nullptr);
}

kwpw_object *ofd_object_add_clip(fz_context *ctx, kwpw_object *object, const char *data, fz_matrix toPage)
{
    const fz_rect bounds = ofd_bound_path_data(ctx, data, toPage), box = object->box;
    if (fz_is_empty_rect(fz_intersect_rect(bounds, box)))
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "the clip leaves nothing of its object");
    // The cut comes before the clip is made, because it rewrites the object's matrix, from which
    // the new area may take its inverse.
    if (object->kind == KWPW_OBJECT_IMAGE)
        cutPicture(ctx, object, fz_translate_rect(fz_intersect_rect(bounds, box), -box.x0, -box.y0));
    ofd_xml *path = ofd_new_clip_path(ctx, object->element);
    if (!path)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the clip area cannot be made");
    kwpw_object *clip = new kwpw_object{ object->page, nullptr, KWPW_OBJECT_CLIP, 0, path, object->part, {} };
    // The clip's boundary counts from the corner of the object's boundary, and its data from the
    // corner of its own. `box` is still the boundary from before the picture is fitted.
    putBox(ctx, clip, fz_translate_rect(bounds, -box.x0, -box.y0));
    fz_try(ctx) putPath(ctx, path, data, fz_concat(toPage, fz_translate(-bounds.x0, -bounds.y0)));
    fz_catch(ctx)
    {
        delete clip;
        fz_rethrow(ctx);
    }
    // Last, since it measures the clip just written and takes it along when the boundary shrinks.
    fitPicture(ctx, object);
    ofd_object_changed(ctx, object);
    return clip;
}

// ---- above and below ----

static const char *const types[] = { "Background", "Body", "Foreground" }; // of layers, as they are drawn

static ofd_xml *layerOf(const kwpw_object *object)
{
    ofd_xml *layer = fz_xml_up(object->element);
    while (layer && !fz_xml_is_tag(layer, "Layer"))
        layer = fz_xml_up(layer);
    return layer;
}

int ofd_layer_place(ofd_xml *layer)
{
    const char *own = fz_xml_att(layer, "Type");
    return own && !strcmp(own, types[0]) ? 0 : own && !strcmp(own, types[2]) ? 2 : 1;
}

int ofd_object_change_layer(fz_context *ctx, kwpw_object *object, bool up)
{
    // Within a unit only the order among the children of the direct parent can change.
    ofd_xml *layer = object->unit ? fz_xml_up(object->element) : layerOf(object);
    if (!layer)
        return OFD_ERROR_NO_NODE;
    const int wanted = ofd_layer_place(layer) + (up ? 1 : -1);
    if (object->unit || wanted < 0 || wanted > 2) { // all that is left is its place within the layer
        // The element itself is moved, not copied, so pointers to it stay good. Out of a nested
        // page block it ends up directly in the layer.
        kw_xml_detach(ctx, object->element);
        if (up)
            kw_xml_attach(ctx, layer, object->element);
        else
            kw_xml_attach_behind(ctx, layer, nullptr, object->element);
        return ofd_object_changed(ctx, object);
    }
    ofd_xml *content = fz_xml_up(layer), *target = fz_xml_find_down(content, "Layer");
    // Takes the first layer of the wanted type, one without a type being body. Up from body asks
    // for 1 + 1 = 2, the foreground.
    while (target) {
        const char *type = fz_xml_att(target, "Type");
        if (!strcmp(type ? type : types[1], types[wanted]))
            break;
        target = fz_xml_find_next(target, "Layer");
    }
    if (!target) {
        const std::string id = std::to_string(ofd_take_unit_id(ctx, object->page->doc));
        target = kw_xml_append_child(ctx, content, "Layer",
            kw_xml_new_attribute_list(ctx, 2, "ID", id.c_str(), "Type", types[wanted]));
        ofd_update_max_unit_id(ctx, object->page->doc);
    }
    if (!target)
        return OFD_ERROR_RESOURCE;
    // Detached only once the target is certain, so that a failure above leaves the object where it
    // was.
    kw_xml_detach(ctx, object->element);
    kw_xml_attach(ctx, target, object->element);
    return ofd_object_changed(ctx, object);
}
