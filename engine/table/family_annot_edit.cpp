// Making and changing annotations. Those of a PDF page are changed on its sheet; kwpw_annot_notify puts them
// into the document.
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/pdf/annots.h"
#include "engine/records/action.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Stands for the object that the annotation is about. As an object's ID, a caller's 0 or less names none.
const int mainObject = 0;

// Runs `steps(ctx, record)`; the page is drawn anew and its annotations are saved when they answer 0.
template <class Steps> kwpw_result edit(kwpw_annot *annot, const char *operation, const Steps &steps)
{
    // The steps can rely on a record, as a null annotation ends here.
    if (!annot)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(kwpw_owner(annot), operation, [&](fz_context *ctx) {
        // Any code but 0 skips ofd_annot_changed, so nothing is saved. What the steps had altered
        // before that stays altered, so they should check first and change last.
        const int code = steps(ctx, kwpw_record(annot));
        return code ? code : ofd_annot_changed(ctx, kwpw_record(annot));
    });
}

// Of the page itself, whose units may be larger than they are shown.
float toMillimetres(kwpw_annot *annot, float pixels)
{
    // The expansion is the root of the matrix's determinant, so it turns lengths and not points:
    // where a pixel is 0.25 mm wide and high, 8 pixels give 2. The 0 for a null annotation does no
    // harm, since edit refuses that annotation afterwards.
    return annot ? pixels * fz_matrix_expansion(kwpw_px_to_page(kwpw_record(annot)->page)) : 0;
}

// Writes to the annotation's own element, where setOfObject writes to an object of its appearance.
// An empty value is written; only null is refused.
kwpw_result setAttribute(kwpw_annot *annot, const char *name, const char *value, const char *operation)
{
    if (!value)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, operation, [&](fz_context *ctx, ofd_annot *record) {
        kw_xml_set_attribute(ctx, record->element, name, value);
        return 0;
    });
}

// The flag lives twice, as an attribute in the tree and as a bool in the record that the getters
// read. Both have to change together, so the bool follows only when the attribute was written and
// saved.
kwpw_result setFlag(
    kwpw_annot *annot, const char *name, bool ofd_annot::*flag, bool on, const char *operation)
{
    const kwpw_result result = setAttribute(annot, name, on ? "true" : "false", operation);
    if (result == KWPW_OK)
        kwpw_record(annot)->*flag = on;
    return result;
}

// An attribute of the object with the ID, or of the first of the tag; a null tag takes any.
kwpw_result setOfObject(
    kwpw_annot *annot, int id, const char *tag, const char *name, const char *value, const char *operation)
{
    if (!value)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, operation, [&](fz_context *ctx, ofd_annot *record) {
        ofd_xml *object = ofd_annot_find_object(record, id, tag);
        // Without a fitting object nothing is written, and the error keeps edit from saving.
        if (!object)
            return int(OFD_ERROR_ARGUMENT);
        kw_xml_set_attribute(ctx, object, name, value);
        return 0;
    });
}

kwpw_result setNumber(
    kwpw_annot *annot, int id, const char *tag, const char *name, float value, const char *operation)
{
    // std::to_string would give a float six decimals and the decimal sign of the C locale, so
    // fractions go through ofd_append_number.
    std::string text;
    ofd_append_number(&text, value);
    return setOfObject(annot, id, tag, name, text.c_str(), operation);
}

} // namespace

// ---- the page's list ----

kwpw_annot *kwpw_page_create_annot(kwpw_page *page, int kind)
{
    ofd_annot *annot = nullptr;
    // Asks for the list directly, without the has_annots question that the reading calls put
    // first: a page that has no annotations yet needs its list here.
    if (ofd_page *list = kwpw_annot_page(page))
        kwpw_guard(page->doc, __func__, [&](fz_context *ctx) { annot = ofd_create_annot(ctx, list, kind); });
    return kwpw_handle(annot);
}

kwpw_result kwpw_page_delete_annot(kwpw_annot *annot)
{
    // Uses kwpw_guard and not edit, because edit would go on to ofd_annot_changed with a record
    // that is already deleted. The handle must not be used after this call.
    return kwpw_guard(kwpw_owner(annot), __func__, [&](fz_context *ctx) {
        kwpw_page *page = kwpw_page_of(kwpw_record(annot));
        // The PDF page loses its annotation first, while the record can still say which one it is.
        // When no open page has the record, page is null and only the list changes.
        if (page && page->sheet) {
            kw_pdf_remove_annot(ctx, pdf_page_from_fz_page(ctx, page->page), kwpw_record(annot));
            kwpw_show_anew(page);
        }
        return ofd_delete_annot(ctx, kwpw_record(annot));
    });
}

// ---- the annotation itself ----

kwpw_result kwpw_annot_set_readonly_attr(kwpw_annot *annot)
{
    return setFlag(annot, "ReadOnly", &ofd_annot::read_only, true, __func__);
}

kwpw_result kwpw_annot_clear_readonly_attr(kwpw_annot *annot)
{
    return setFlag(annot, "ReadOnly", &ofd_annot::read_only, false, __func__);
}

kwpw_result kwpw_annot_set_print(kwpw_annot *annot)
{
    return setFlag(annot, "Print", &ofd_annot::print, true, __func__);
}

kwpw_result kwpw_annot_clear_print(kwpw_annot *annot)
{
    return setFlag(annot, "Print", &ofd_annot::print, false, __func__);
}

kwpw_result kwpw_annot_set_visible(kwpw_annot *annot)
{
    return setFlag(annot, "Visible", &ofd_annot::visible, true, __func__);
}

// This is saved with the annotation. kwpw_annot_hide is a different matter: it sets a field of the
// record and writes nothing.
kwpw_result kwpw_annot_set_invisible(kwpw_annot *annot)
{
    return setFlag(annot, "Visible", &ofd_annot::visible, false, __func__);
}

kwpw_result kwpw_annot_set_creator(kwpw_annot *annot, const char *creator)
{
    return setAttribute(annot, "Creator", creator, __func__);
}

kwpw_result kwpw_annot_set_last_mod_date(kwpw_annot *annot, int64_t seconds, int)
{
    // An empty text stands for a time that cannot be written, and it is refused instead of saved
    // as a date. The unnamed last parameter has no effect.
    const std::string date = ofd_format_time(seconds);
    return date.empty() ? KWPW_BAD_ARGUMENT : setAttribute(annot, "LastModDate", date.c_str(), __func__);
}

kwpw_result kwpw_annot_set_group_id(kwpw_annot *annot, int group)
{
    // Any number is written as it is. kwpw_annot_get_group_id answers 0 when the attribute is
    // absent, so group 0 reads the same as no group.
    return setAttribute(annot, "Groupid", std::to_string(group).c_str(), __func__);
}

kwpw_result kwpw_annot_set_remark(kwpw_annot *annot, const char *remark)
{
    if (!remark)
        return KWPW_BAD_ARGUMENT;
    // kwpw_annot_get_remark looks for a child element, so the remark cannot go through
    // setAttribute as the creator does.
    return edit(annot, __func__,
        [&](fz_context *ctx, ofd_annot *record) { return ofd_annot_set_remark(ctx, record, remark); });
}

kwpw_result kwpw_annot_set_parameter(kwpw_annot *annot, const char *name, const char *value)
{
    if (!name || !value)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, __func__, [&](fz_context *ctx, ofd_annot *record) {
        return ofd_annot_set_parameter(ctx, record, name, value);
    });
}

kwpw_result kwpw_annot_set_blend_mode(kwpw_annot *annot, int multiply)
{
    if (multiply != 0 && multiply != 1)
        return OFD_ERROR_ARGUMENT;
    // The mode is an ordinary parameter named BlendMode, so the parameter calls see and change it
    // too.
    return kwpw_annot_set_parameter(annot, "BlendMode", multiply ? "MULTIPLY" : "NORMAL");
}

// ---- objects of the appearance ----

kwpw_result kwpw_annot_add_object(kwpw_annot *annot, const char *class_name, int *object_id)
{
    // The ID is required, since it is what the set_object_ calls need to reach the new object.
    if (!class_name || !object_id)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, __func__, [&](fz_context *ctx, ofd_annot *record) {
        return ofd_annot_append_object(ctx, record, class_name, object_id);
    });
}

kwpw_result kwpw_annot_remove_object(kwpw_annot *annot, const char *object_id)
{
    if (!object_id)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, __func__, [&](fz_context *ctx, ofd_annot *record) {
        // The ID comes as text here, and text without a number gives 0. That must not reach the
        // search, where 0 is mainObject and would remove the object the annotation is about. An ID
        // that no object has is no error.
        const int id = fz_atoi(object_id);
        if (ofd_xml *object = id > 0 ? ofd_annot_find_object(record, id, nullptr) : nullptr)
            kw_xml_remove(ctx, object);
        return 0;
    });
}

// Both forms of a setter: the plain one, and the one for an object.
#define OBJECT_SETTER(name, type, write)                                                                     \
    kwpw_result kwpw_annot_set_##name(kwpw_annot *annot, type value)                                         \
    {                                                                                                        \
        return write(annot, value, mainObject);                                                              \
    }                                                                                                        \
    kwpw_result kwpw_annot_set_object_##name(kwpw_annot *annot, type value, int object_id)                   \
    {                                                                                                        \
        return object_id > 0 ? write(annot, value, object_id) : KWPW_BAD_ARGUMENT;                           \
    }

static kwpw_result writeAlpha(kwpw_annot *annot, float alpha, int id)
{
    // Written as a negated range so that NaN is refused too; alpha < 0 || alpha > 1 would let it
    // pass.
    if (!(alpha >= 0 && alpha <= 1))
        return KWPW_BAD_ARGUMENT;
    // 0 to 1 becomes 0 to 255, and the added half makes the cast round: 0.5 gives 127.5, then 128.
    // The operation is named by hand, as __func__ would name this helper instead of the public
    // call.
    return setOfObject(
        annot, id, nullptr, "Alpha", std::to_string(int(alpha * 255 + 0.5f)).c_str(), "kwpw_annot_set_alpha");
}

// One callee serves both setters, since a new text and a new size each change how the text is laid
// out. writeText passes 0 as the size and writeFontSize a null text for the part it leaves alone.
static kwpw_result layOut(kwpw_annot *annot, const char *text, float size, int id, const char *operation)
{
    return edit(annot, operation,
        [&](fz_context *ctx, ofd_annot *record) { return ofd_annot_set_text(ctx, record, id, text, size); });
}

static kwpw_result writeText(kwpw_annot *annot, const char *text, int id)
{
    return text ? layOut(annot, text, 0, id, "kwpw_annot_set_text") : KWPW_BAD_ARGUMENT;
}

static kwpw_result writeFontSize(kwpw_annot *annot, float points, int id)
{
    // 72 points are 25.4 mm, so 12 points become about 4.23. The comparison refuses NaN, but
    // infinity is above 0 and needs the second test.
    return points > 0 && std::isfinite(points)
        ? layOut(annot, nullptr, points * 25.4f / 72, id, "kwpw_annot_set_font_size")
        : KWPW_BAD_ARGUMENT;
}

static kwpw_result writeWeight(kwpw_annot *annot, int weight, int id)
{
    // Hundreds from 0 to 1000 pass: 400 does, 450 does not.
    if (weight < 0 || weight > 1000 || weight % 100)
        return KWPW_BAD_ARGUMENT;
    return setOfObject(
        annot, id, "TextObject", "Weight", std::to_string(weight).c_str(), "kwpw_annot_set_font_weight");
}

static kwpw_result writeItalic(kwpw_annot *annot, int italic, int id)
{
    // Any number but 0 means italic.
    return setOfObject(annot, id, "TextObject", "Italic", italic ? "true" : "false", "kwpw_annot_set_italic");
}

static kwpw_result writeLineWidth(kwpw_annot *annot, float width, int id)
{
    if (!(width >= 0 && std::isfinite(width)))
        return KWPW_BAD_ARGUMENT;
    // A null annotation gets as far as setNumber, which refuses it, so it must not be followed
    // here.
    const char *subtype = annot ? fz_xml_att(kwpw_record(annot)->element, "Subtype") : nullptr;
    const bool tablet = subtype && !strcmp(subtype, "Tablet"); // handwriting, filled between its edges
    // The caller's width is checked but not used for handwriting, which gets 0.1 mm: its thickness
    // lies in the outline, and a wide line would fatten it.
    return setNumber(annot, id, "PathObject", "LineWidth", tablet ? 0.1f : toMillimetres(annot, width),
        "kwpw_annot_set_line_width");
}

static kwpw_result writeFont(kwpw_annot *annot, const char *family, int id)
{
    if (!family || !*family)
        return KWPW_BAD_ARGUMENT;
    int font = -1;
    // The document must know the font by an ID before a text object can name it, so this comes
    // first. An ID of 0 or less ends the call with the text object untouched.
    const kwpw_result result = kwpw_guard(kwpw_owner(annot), "kwpw_annot_set_font", [&](fz_context *ctx) {
        font = ofd_annot_font(ctx, kwpw_record(annot)->page->doc, family);
        return font > 0 ? 0 : int(OFD_ERROR_RESOURCE);
    });
    return result != KWPW_OK
        ? result
        : setOfObject(annot, id, "TextObject", "Font", std::to_string(font).c_str(), "kwpw_annot_set_font");
}

static kwpw_result writeRotation(kwpw_annot *annot, float degrees, int id)
{
    // Angles below 0 or above 360 are passed on as they are.
    if (!std::isfinite(degrees))
        return KWPW_BAD_ARGUMENT;
    return edit(annot, "kwpw_annot_set_rotation",
        [&](fz_context *ctx, ofd_annot *record) { return ofd_annot_set_rotation(ctx, record, id, degrees); });
}

static kwpw_result writeName(kwpw_annot *annot, const char *name, int id)
{
    // With a null tag an object of any type can be named. setOfObject refuses a null name.
    return setOfObject(annot, id, nullptr, "Name", name, "kwpw_annot_set_name");
}

static kwpw_result writePath(kwpw_annot *annot, const char *path, int id)
{
    if (!path)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, "kwpw_annot_set_path", [&](fz_context *ctx, ofd_annot *record) {
        // The path stays in the caller's pixels up to here; the matrix goes along so that the
        // callee can turn its points into the page's millimetres.
        return ofd_annot_set_path(ctx, record, id, path, kwpw_px_to_page(record->page));
    });
}

static kwpw_result writeMatrix(kwpw_annot *annot, const float *ctm, int id)
{
    if (!ctm)
        return KWPW_BAD_ARGUMENT;
    std::string text;
    for (int i = 0; i < 6; ++i) {
        text += i ? " " : "";
        // The first four numbers are ratios and have no unit; the last two are shifts in pixels.
        // Where a pixel is 0.25 mm, 1 0 0 1 40 20 becomes 1 0 0 1 10 5. Six numbers are read from
        // ctm, whatever the array holds.
        ofd_append_number(&text, i < 4 ? ctm[i] : toMillimetres(annot, ctm[i]));
    }
    return setOfObject(annot, id, nullptr, "CTM", text.c_str(), "kwpw_annot_set_ctm");
}

// Each line makes two public functions, here kwpw_annot_set_alpha and kwpw_annot_set_object_alpha.
// The second refuses an ID of 0 or less, which the shared writer would take for the main object.
OBJECT_SETTER(alpha, float, writeAlpha)
OBJECT_SETTER(text, const char *, writeText)
OBJECT_SETTER(font_size, float, writeFontSize)
OBJECT_SETTER(font_weight, int, writeWeight)
OBJECT_SETTER(italic, int, writeItalic)
OBJECT_SETTER(line_width, float, writeLineWidth)
OBJECT_SETTER(font, const char *, writeFont)
OBJECT_SETTER(rotation, float, writeRotation)
OBJECT_SETTER(name, const char *, writeName)
OBJECT_SETTER(path, const char *, writePath)

kwpw_result kwpw_annot_set_ctm(kwpw_annot *annot, const float ctm[6])
{
    return writeMatrix(annot, ctm, mainObject);
}

kwpw_result kwpw_annot_set_object_ctm(kwpw_annot *annot, const float ctm[6], int object_id)
{
    return object_id > 0 ? writeMatrix(annot, ctm, object_id) : KWPW_BAD_ARGUMENT;
}

// Runs `write(ctx, record, place)` with the place in the page's millimetres.
template <class Write>
static kwpw_result withPlace(kwpw_annot *annot, fz_rect pixels, const char *operation, const Write &write)
{
    // One test covers all four: the sum is NaN or infinite as soon as one of them is.
    if (!std::isfinite(pixels.x0 + pixels.y0 + pixels.x1 + pixels.y1))
        return KWPW_BAD_ARGUMENT;
    return edit(annot, operation, [&](fz_context *ctx, ofd_annot *record) {
        // The corners may come in any order: 30,40 and 10,20 give the rectangle from 10,20 to
        // 30,40. It is sorted before the transform because MuPDF does not take one with x0 above
        // x1 for a proper area.
        const fz_rect sorted = { std::min(pixels.x0, pixels.x1), std::min(pixels.y0, pixels.y1),
            std::max(pixels.x0, pixels.x1), std::max(pixels.y0, pixels.y1) };
        return write(ctx, record, fz_transform_rect(sorted, kwpw_px_to_page(record->page)));
    });
}

static kwpw_result writeRect(kwpw_annot *annot, fz_rect pixels, int id)
{
    // The ID travels in the capture, since withPlace knows only the place.
    return withPlace(
        annot, pixels, "kwpw_annot_set_rect", [id](fz_context *ctx, ofd_annot *record, fz_rect place) {
            return ofd_annot_set_rect(ctx, record, id, place);
        });
}

kwpw_result kwpw_annot_clear_text(kwpw_annot *annot, float left, float top, float right, float bottom)
{
    // Works by place alone and takes no object ID, so the callee fits withPlace without a lambda.
    return withPlace(annot, { left, top, right, bottom }, __func__, ofd_annot_clear_text);
}

kwpw_result kwpw_annot_set_rect(kwpw_annot *annot, float left, float top, float right, float bottom)
{
    return writeRect(annot, { left, top, right, bottom }, mainObject);
}

kwpw_result kwpw_annot_set_object_rect(
    kwpw_annot *annot, float left, float top, float right, float bottom, int object_id)
{
    return object_id > 0 ? writeRect(annot, { left, top, right, bottom }, object_id) : KWPW_BAD_ARGUMENT;
}

static kwpw_result writeColor(
    kwpw_annot *annot, bool stroke, const float *color, int count, int id, const char *operation)
{
    if (!color || count < 1 || count > 4)
        return KWPW_BAD_ARGUMENT;
    // One or two numbers mean gray, and the first is used three times: 0.5 gives 0.5, 0.5, 0.5.
    // Three are red, green and blue. The chosen index also keeps short arrays from being read past
    // their end.
    const float rgb[3] = { color[0], color[count < 3 ? 0 : 1], color[count < 3 ? 0 : 2] };
    return edit(annot, operation, [&](fz_context *ctx, ofd_annot *record) {
        // Only a fourth number is an alpha; -1 says that none was given.
        return ofd_annot_set_color(ctx, record, id, stroke, rgb, count == 4 ? color[3] : -1);
    });
}

kwpw_result kwpw_annot_set_stroke_color(kwpw_annot *annot, const float *color, int count)
{
    return writeColor(annot, true, color, count, mainObject, __func__);
}

kwpw_result kwpw_annot_set_object_stroke_color(
    kwpw_annot *annot, const float *color, int count, int object_id)
{
    return object_id > 0 ? writeColor(annot, true, color, count, object_id, __func__) : KWPW_BAD_ARGUMENT;
}

kwpw_result kwpw_annot_set_fill_color(kwpw_annot *annot, const float *color, int count)
{
    return writeColor(annot, false, color, count, mainObject, __func__);
}

kwpw_result kwpw_annot_set_object_fill_color(kwpw_annot *annot, const float *color, int count, int object_id)
{
    return object_id > 0 ? writeColor(annot, false, color, count, object_id, __func__) : KWPW_BAD_ARGUMENT;
}

// Two points 0,0 and 10,5 give a move to the first and a line to the second: M 0 0 L 10 5. The
// final C closes the figure. points must hold two floats for each of the count.
static std::string polyline(const float *points, int count, bool closed)
{
    std::string path;
    for (int i = 0; i < count; ++i) {
        path += i ? " L " : "M ";
        ofd_append_number(&path, points[2 * i]);
        path += ' ';
        ofd_append_number(&path, points[2 * i + 1]);
    }
    return closed ? path + " C" : path;
}

kwpw_result kwpw_annot_set_line(kwpw_annot *annot, float x1, float y1, float x2, float y2)
{
    const float points[] = { x1, y1, x2, y2 };
    // The text is a temporary that lives until writePath returns, which is enough because the edit
    // runs within the call.
    return writePath(annot, polyline(points, 2, false).c_str(), mainObject);
}

kwpw_result kwpw_annot_set_rectangle_path(kwpw_annot *annot, float x1, float y1, float x2, float y2)
{
    // The corners go round the rectangle; with the last two swapped the outline would cross
    // itself. C draws the fourth side.
    const float points[] = { x1, y1, x2, y1, x2, y2, x1, y2 };
    return writePath(annot, polyline(points, 4, true).c_str(), mainObject);
}

kwpw_result kwpw_annot_set_polyline(kwpw_annot *annot, const float *points, int count)
{
    // count is the number of points, so the array holds twice as many floats. A single point is
    // accepted and gives only a move.
    if (!points || count < 1)
        return KWPW_BAD_ARGUMENT;
    return writePath(annot, polyline(points, count, false).c_str(), mainObject);
}

// Two numbers, and two more for where a text ends that is read from the right.
static kwpw_result writeTextPosition(kwpw_annot *annot, const double *point, int count, int id)
{
    // Here count is the number of values and not of points, unlike in kwpw_annot_set_polyline.
    // Three are treated as two.
    if (!point || count < 2)
        return KWPW_BAD_ARGUMENT;
    return edit(annot, "kwpw_annot_set_text_position", [&](fz_context *ctx, ofd_annot *record) {
        const fz_matrix toPage = kwpw_px_to_page(record->page);
        // i is the index of an x in the array: 0 for the start, 2 for the end.
        const auto at = [&](int i) {
            return fz_transform_point_xy(float(point[i]), float(point[i + 1]), toPage);
        };
        // With fewer than four values the end repeats the start and is not passed on; at(2) would
        // read past the array.
        const fz_point end = at(count < 4 ? 0 : 2);
        return ofd_annot_set_text_position(ctx, record, id, at(0), count < 4 ? nullptr : &end);
    });
}

kwpw_result kwpw_annot_set_text_position(kwpw_annot *annot, const double *point, int count)
{
    return writeTextPosition(annot, point, count, mainObject);
}

kwpw_result kwpw_annot_set_object_text_position(
    kwpw_annot *annot, const double *point, int count, int object_id)
{
    return object_id > 0 ? writeTextPosition(annot, point, count, object_id) : KWPW_BAD_ARGUMENT;
}

kwpw_result kwpw_annot_set_image(kwpw_annot *annot, const void *data, int length, float width, float height)
{
    if (!data || length < 1 || !(width > 0 && height > 0))
        return KWPW_BAD_ARGUMENT;
    return edit(annot, __func__, [&](fz_context *ctx, ofd_annot *record) {
        // The bytes are copied, so the caller may free its data once the call is over.
        fz_buffer *picture = fz_new_buffer_from_copied_data(
            ctx, static_cast<const unsigned char *>(data), size_t(length));
        // Width and height are lengths on the page in the caller's pixels, converted as a line
        // width is.
        const int code = ofd_annot_set_image(
            ctx, record, picture, toMillimetres(annot, width), toMillimetres(annot, height));
        fz_drop_buffer(ctx, picture);
        return code;
    });
}

// ---- actions ----

static kwpw_result addAction(kwpw_annot *annot, int action, int event, const char *value, int id)
{
    if (!value && action >= KWPW_ACTION_GOTO && action <= KWPW_ACTION_MOVIE)
        return KWPW_BAD_ARGUMENT;
    // The event's number is the index. One outside DO to CLICK becomes null in the call below, so
    // the table is not read out of bounds.
    static const char *const events[] = { nullptr, "DO", "PO", "CLICK" };
    return edit(annot, "kwpw_annot_set_link_action", [&](fz_context *ctx, ofd_annot *record) {
        kwpw_document *doc = record->page->doc->handle;
        // A kind of document without links_play_media takes only jumps within the document and web
        // addresses.
        if (!doc->kind->links_play_media && action != KWPW_ACTION_GOTO && action != KWPW_ACTION_URI)
            return int(OFD_ERROR_ARGUMENT);
        // For the two jumps the value is a number written as text, and link_target turns it into
        // what is stored. The buffer starts empty, so a target that could not be made is known by
        // its empty text and refused before anything is written.
        char target[128] = "";
        const bool inDocument = action == KWPW_ACTION_GOTO || action == KWPW_ACTION_GOTOA;
        if (inDocument)
            doc->kind->link_target(ctx, doc, action, fz_atoi(value), target, sizeof target);
        if (inDocument && !*target)
            return int(OFD_ERROR_ARGUMENT);
        return ofd_annot_set_link(ctx, record, id, action,
            event >= KWPW_EVENT_DO && event <= KWPW_EVENT_CLICK ? events[event] : nullptr,
            inDocument ? target : value);
    });
}

kwpw_result kwpw_annot_set_link_action(kwpw_annot *annot, int action, int event, const char *value)
{
    return addAction(annot, action, event, value, mainObject);
}

kwpw_result kwpw_annot_set_object_link_action(
    kwpw_annot *annot, int action, int event, const char *value, int object_id)
{
    return object_id > 0 ? addAction(annot, action, event, value, object_id) : KWPW_BAD_ARGUMENT;
}
