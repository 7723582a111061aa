// Writing annotations into a PDF document.
#include "engine/fitz/util.h"
#include "engine/mupdf/pdf_writer.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path_data.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/copy_fields.h"
#include "engine/pdf/links.h"
#include "engine/pdf/save.h"
#include "engine/pdf/shared_images.h"
#include "engine/pdf/text_lines.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <iterator>

namespace {

// Readers leave one out that lacks its points, whatever its picture shows.
bool needsPoints(kw_pdf_kind_of_annot type)
{
    // The range relies on the order of MuPDF's enumeration, where polygon, polyline, highlight,
    // underline, squiggly and strike-out follow one another.
    return type == PDF_ANNOT_LINE || type == PDF_ANNOT_INK
        || (type >= PDF_ANNOT_POLYGON && type <= PDF_ANNOT_STRIKE_OUT);
}

// Rows of the table whose type needs points are passed over when the annotation has no PathObject,
// so a type chosen here can be given its geometry later by putGeometry.
kw_pdf_kind_of_annot typeOf(const ofd_annot *annot)
{
    const int kind = ofd_annot_get_kind(annot);
    const bool points = ofd_annot_find_object(annot, 0, "PathObject");
    // Searched from the back: where several rows share a kind, the last suitable one wins.
    for (auto row = std::rbegin(kw_pdf_annot_kinds); row != std::rend(kw_pdf_annot_kinds); ++row)
        if (row->kind == kind && (points || !needsPoints(row->type)))
            return row->type;
    return points ? PDF_ANNOT_INK : PDF_ANNOT_STAMP; // any strokes, or none
}

// ---- what the annotation is ----

// The strokes of its paths, each an array of numbers.
struct Strokes {
    pdf_document *pdf;
    // The walker pushes a stroke into the outer array and gives up its own reference, so the inner
    // pointer is only borrowed and lives as long as the outer array.
    pdf_obj *all, *stroke;
    fz_matrix toDocument;
};

// Needs a current stroke, which the walker's move step sets before a line or curve can follow.
void addPoint(fz_context *ctx, Strokes *strokes, float x, float y)
{
    const fz_point point = fz_transform_point_xy(x, y, strokes->toDocument);
    pdf_array_push_real(ctx, strokes->stroke, double(point.x));
    pdf_array_push_real(ctx, strokes->stroke, double(point.y));
}

// The caller owns the array that comes back and has to drop it. It is empty when the appearance
// has no path that can be read.
pdf_obj *strokesOf(fz_context *ctx, pdf_document *pdf, const ofd_annot *annot, fz_matrix toDocument)
{
    // A move begins a new stroke, so one path with two separate parts gives two arrays. Rectangles
    // have no step of their own here; MuPDF then walks them as a move and three lines, which makes
    // four points.
    static const fz_path_walker walker = { [](fz_context *c, void *arg, float x, float y) {
                                              auto strokes = static_cast<Strokes *>(arg);
                                              strokes->stroke = pdf_new_array(c, strokes->pdf, 8);
                                              pdf_array_push_drop(c, strokes->all, strokes->stroke);
                                              addPoint(c, strokes, x, y);
                                          },
        [](fz_context *c, void *arg, float x, float y) { addPoint(c, static_cast<Strokes *>(arg), x, y); },
        [](fz_context *c, void *arg, float, float, float, float, float x, float y) {
            // Only the end of a curve is kept, as these arrays hold corner points and have no
            // place for control points. Closing a path adds nothing, so the first point isn't
            // repeated at the end.
            addPoint(c, static_cast<Strokes *>(arg), x, y);
        },
        [](fz_context *, void *) {}, nullptr, nullptr, nullptr, nullptr };
    // Scale and rotation have no unit, but the shift is in millimetres. Only e and f are therefore
    // divided, to bring them to points before the matrix is joined with the one to the document.
    fz_matrix shown = annot->page->fix->matrix; // of millimetres
    shown.e /= mm_of_point;
    shown.f /= mm_of_point;
    Strokes strokes = { pdf, pdf_new_array(ctx, pdf, 4), nullptr, fz_concat(shown, toDocument) };
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        char *data = fz_xml_is_tag(object, "PathObject")
            ? ofd_annot_get_path(ctx, annot, ofd_int_attribute(object, "ID", 0))
            : nullptr;
        fz_path *path = data ? ofd_parse_abbreviated_data(ctx, data, false, nullptr) : nullptr;
        if (path)
            fz_walk_path(ctx, path, &walker, &strokes);
        // Both are null for objects that aren't paths; MuPDF's drop and free accept that.
        fz_drop_path(ctx, path);
        fz_free(ctx, data);
    }
    return strokes.all;
}

// Takes the numbers in pairs and ignores an odd one at the end. The first point starts the box, so
// 10 20 30 5 gives x from 10 to 30 and y from 5 to 20. With fewer than two numbers the result is
// the empty rectangle.
fz_rect boxOf(fz_context *ctx, pdf_obj *stroke)
{
    fz_rect box = fz_empty_rect;
    for (int k = 0; k + 1 < pdf_array_len(ctx, stroke); k += 2) {
        const float x = pdf_array_get_real(ctx, stroke, k), y = pdf_array_get_real(ctx, stroke, k + 1);
        box = k ? fz_include_point_in_rect(box, { x, y }) : fz_make_rect(x, y, x, y);
    }
    return box;
}

// The annotation's rectangle has room around the frame that is drawn.
void putFrame(fz_context *ctx, pdf_obj *dict, pdf_obj *frame)
{
    // Rect is read back from the dictionary, so it has to be written before this is called.
    // Nothing is stored when the frame sticks out of it, as the differences would be negative, or
    // when the frame has no area.
    const fz_rect outer = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect)), inner = boxOf(ctx, frame);
    if (!fz_contains_rect(outer, inner) || fz_is_empty_rect(inner))
        return;
    pdf_obj *room = pdf_new_array(ctx, pdf_get_bound_document(ctx, dict), 4);
    pdf_dict_puts_drop(ctx, dict, "RD", room);
    // The order is left, top, right, bottom, with y pointing up. A Rect of 0 0 100 50 around a
    // frame of 2 3 97 46 gives 2 4 3 3.
    for (float side : { inner.x0 - outer.x0, outer.y1 - inner.y1, outer.x1 - inner.x1, inner.y0 - outer.y0 })
        pdf_array_push_real(ctx, room, double(side));
}

// The text that a mark is on, as far as the mark itself tells.
void putMarkedPlaces(fz_context *ctx, pdf_obj *dict, kw_pdf_kind_of_annot type, pdf_obj *strokes)
{
    // The height of the text isn't known here, so 12 units are assumed. A highlight's stroke
    // already covers its text, a strike-out runs through the middle, and the others lie beneath
    // it. A strike-out at y 100 gives a place from 94 to 106, an underline at 100 one from 100 to
    // 112.
    const float text = 12,
                above = type == PDF_ANNOT_HIGHLIGHT ? 0
        : type == PDF_ANNOT_STRIKE_OUT              ? text / 2
                                                    : text,
                below = type == PDF_ANNOT_STRIKE_OUT ? text / 2 : 0;
    pdf_obj *quads = pdf_dict_put_array(ctx, dict, PDF_NAME(QuadPoints), 8);
    for (int i = 0; i < pdf_array_len(ctx, strokes); ++i) {
        const fz_rect box = boxOf(ctx, pdf_array_get(ctx, strokes, i));
        // Upper left, upper right, lower left, lower right: the corners go in a zigzag and not
        // round the box.
        const float corners[] = { box.x0, box.y1 + above, box.x1, box.y1 + above, box.x0, box.y0 - below,
            box.x1, box.y0 - below };
        for (float number : corners)
            pdf_array_push_real(ctx, quads, double(number));
    }
}

// ---- what stands in the document already ----

// From where it stands there to where the user has put it, in the document's units.
fz_matrix wayOf(const ofd_annot *annot, fz_matrix toDocument)
{
    // Without a valid earlier place there is nothing to measure the move from, so what is in the
    // dictionary stays put.
    if (!fz_is_valid_rect(annot->stands))
        return fz_identity;
    const fz_matrix all = fz_concat(ofd_page_to_device(annot->page, fz_identity), toDocument);
    const fz_rect from = fz_transform_rect(annot->stands, all),
                  to = fz_transform_rect(ofd_annot_drawn_area(annot), all);
    // A side without length can't be scaled, and a difference of up to 0.01 is taken for rounding.
    // Both give a factor of exactly 1, which the test for staying below depends on.
    const auto stretched = [](float before, float now) {
        return before > 0 && std::fabs(now - before) > 0.01f ? now / before : 1;
    };
    // The scale is applied first and the shift makes up the rest. For x from 10 to 30 that becomes
    // 50 to 90, the factor is 40 / 20 = 2 and the shift 50 - 2 * 10 = 30, so 10 goes to 50 and 30
    // to 90.
    const float sx = stretched(from.x1 - from.x0, to.x1 - to.x0),
                sy = stretched(from.y1 - from.y0, to.y1 - to.y0), x = to.x0 - sx * from.x0,
                y = to.y0 - sy * from.y0;
    // An exact identity lets moveAlong return at once, so repeated saving doesn't wear down
    // numbers that another program wrote.
    const bool stays = sx == 1 && sy == 1 && std::fabs(x) < 0.01f && std::fabs(y) < 0.01f;
    return stays ? fz_identity : fz_make_matrix(sx, 0, 0, sy, x, y);
}

// Builds a new array and leaves the old one as it was; the caller owns the result. Nested arrays,
// as in InkList, are handled by recursion.
pdf_obj *newMoved(fz_context *ctx, pdf_document *pdf, pdf_obj *points, fz_matrix way)
{
    const int count = pdf_array_len(ctx, points);
    pdf_obj *const moved = pdf_new_array(ctx, pdf, count);
    for (int i = 0; i < count; ++i) {
        pdf_obj *const one = pdf_array_get(ctx, points, i);
        if (pdf_is_array(ctx, one)) { // a stroke among others
            pdf_array_push_drop(ctx, moved, newMoved(ctx, pdf, one, way));
            continue;
        }
        // Both numbers of the pair are looked up for either of them: for i of 2 and 3, x comes
        // from 2 and y from 3. The transformed point then gives its x at even places and its y at
        // odd ones.
        const float x = pdf_array_get_real(ctx, points, i & ~1), y = pdf_array_get_real(ctx, points, i | 1);
        const fz_point point = fz_transform_point_xy(x, y, way);
        pdf_array_push_real(ctx, moved, double(i & 1 ? point.y : point.x));
    }
    return moved;
}

void moveAlong(fz_context *ctx, pdf_document *pdf, pdf_obj *dict, fz_matrix way)
{
    if (fz_is_identity(way))
        return;
    // These hold positions, so they take both scale and shift. Rect fits in as two corner points.
    // Keys that are absent are skipped.
    for (const char *key : { "Rect", "QuadPoints", "L", "Vertices", "InkList", "Path", "CL" })
        if (pdf_obj *const points = pdf_dict_gets(ctx, dict, key))
            pdf_dict_puts_drop(ctx, dict, key, newMoved(ctx, pdf, points, way));
    // RD holds widths and not positions, so it is scaled without the shift: left and right, at
    // even places, by the horizontal factor, top and bottom by the vertical one. If it is absent
    // the length is 0 and the loop doesn't run.
    pdf_obj *const room = pdf_dict_gets(ctx, dict, "RD");
    for (int i = 0; i < pdf_array_len(ctx, room); ++i)
        pdf_array_put_drop(ctx, room, i,
            pdf_new_real(ctx, pdf_array_get_real(ctx, room, i) * (i & 1 ? way.d : way.a)));
}

void putGeometry(
    fz_context *ctx, pdf_document *pdf, pdf_obj *dict, const ofd_annot *annot, fz_matrix toDocument)
{
    // The type comes from the sheet's annotation. Rect must be in place by now, because putFrame
    // measures against it.
    const kw_pdf_kind_of_annot type = typeOf(annot);
    // The first stroke is borrowed from the outer array and is null when there are no strokes, in
    // which case no branch below writes anything. A line must have exactly four numbers, that is
    // two points; boxes take the last stroke as their frame.
    pdf_obj *strokes = strokesOf(ctx, pdf, annot, toDocument), *first = pdf_array_get(ctx, strokes, 0);
    if (type == PDF_ANNOT_INK && first)
        pdf_dict_put(ctx, dict, PDF_NAME(InkList), strokes);
    else if (type == PDF_ANNOT_LINE && pdf_array_len(ctx, first) == 4)
        pdf_dict_put(ctx, dict, PDF_NAME(L), first);
    else if ((type == PDF_ANNOT_POLYGON || type == PDF_ANNOT_POLY_LINE) && first)
        pdf_dict_put(ctx, dict, PDF_NAME(Vertices), first);
    else if (type >= PDF_ANNOT_HIGHLIGHT && type <= PDF_ANNOT_STRIKE_OUT && first
        && !pdf_dict_get(ctx, dict, PDF_NAME(QuadPoints))) // those of the text itself are better
        putMarkedPlaces(ctx, dict, type, strokes);
    else if ((type == PDF_ANNOT_SQUARE || type == PDF_ANNOT_CIRCLE || type == PDF_ANNOT_FREE_TEXT) && first)
        putFrame(ctx, dict, pdf_array_get(ctx, strokes, pdf_array_len(ctx, strokes) - 1));
    // The dictionary holds its own reference to whatever was put into it, so that outlives this
    // drop.
    pdf_drop_obj(ctx, strokes);
}

// The document has more to say of some things, such as locked or for paper alone: that stays while the sheet
// says the same.
int flagsOf(const ofd_annot *annot, int flags)
{
    const int kind = ofd_annot_get_kind(annot);
    // Bits change only if their state as a group differs from what is wanted. With the locked bit
    // set and the sheet saying read-only, the flags stay as they are; if the sheet says it can be
    // changed, both bits go. When the group has to be turned on, only the chosen bit is added.
    const auto turn = [&flags](int bits, int chosen, bool on) {
        if (((flags & bits) != 0) != on)
            flags = on ? flags | chosen : flags & ~bits;
    };
    const bool onPaperAlone = kind == KWPW_ANNOT_PAPER_MASK;
    turn(PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_LOCKED, PDF_ANNOT_IS_READ_ONLY, annot->read_only);
    // When a bit has to be added for paper alone it is the no-view one, since a hidden annotation
    // isn't printed either.
    turn(PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW,
        onPaperAlone ? PDF_ANNOT_IS_NO_VIEW : PDF_ANNOT_IS_HIDDEN, onPaperAlone || !annot->visible);
    turn(PDF_ANNOT_IS_PRINT, PDF_ANNOT_IS_PRINT,
        onPaperAlone || (annot->print && kind != KWPW_ANNOT_SCREEN_MASK));
    return flags;
}

// Turns a value such as "255 128 0" into 1, 0.502 and 0. A missing element, a missing value or
// fewer than three numbers gives false.
bool readColor(ofd_xml *object, const char *name, float rgb[3])
{
    const char *value = fz_xml_att(fz_xml_find_down(object, name), "Value");
    if (!value || sscanf(value, "%f %f %f", rgb, rgb + 1, rgb + 2) != 3)
        return false;
    for (int i = 0; i < 3; ++i)
        rgb[i] /= 255;
    return true;
}

void putBorder(fz_context *ctx, pdf_obj *dict, ofd_xml *line)
{
    // A missing colour or Alpha counts as opaque. A stroke that is wholly transparent gets width
    // 0, which in PDF means no border.
    const bool seen = ofd_int_attribute(fz_xml_find_down(line, "StrokeColor"), "Alpha", 255) > 0;
    const float width = seen ? ofd_float_attribute(line, "LineWidth", 0.353f) / mm_of_point : 0;
    // The new dictionary replaces an earlier one, so old dashes don't linger when the line is now
    // solid.
    pdf_obj *const border = pdf_dict_put_dict(ctx, dict, PDF_NAME(BS), 3);
    pdf_dict_put_real(ctx, border, PDF_NAME(W), double(width));
    float dashes[8];
    // At most as many numbers as the array holds are asked for. With none, the style is left out
    // and PDF takes the border as solid.
    const int count = ofd_parse_numbers(fz_xml_att(line, "DashPattern"), dashes, int(std::size(dashes)));
    if (!count)
        return;
    pdf_dict_put(ctx, border, PDF_NAME(S), PDF_NAME(D));
    pdf_obj *const lengths = pdf_dict_put_array(ctx, border, PDF_NAME(D), count);
    for (int i = 0; i < count; ++i)
        pdf_array_push_real(ctx, lengths, double(dashes[i] / mm_of_point));
}

// By these, other editors draw it anew when they change it.
void putStyle(fz_context *ctx, pdf_annot *twin, const ofd_annot *annot)
{
    pdf_obj *dict = pdf_annot_obj(ctx, twin);
    const kw_pdf_kind_of_annot type = pdf_annot_type(ctx, twin);
    ofd_xml *line = ofd_annot_find_object(annot, 0, "PathObject"),
            *text = ofd_annot_find_object(annot, 0, "TextObject");
    // Black stands in when a text has no colour of its own.
    float rgb[3] = {};
    if (type == PDF_ANNOT_FREE_TEXT) { // its colour would be the ground
        readColor(text, "FillColor", rgb);
        // The size is in millimetres in the sheet and in points in the document; the default is
        // written so that it comes out as 12 points.
        const float size = ofd_float_attribute(text, "Size", 12 * mm_of_point) / mm_of_point;
        pdf_set_annot_default_appearance(ctx, twin, "Helv", size, 3, rgb);
        pdf_dict_del(ctx, dict, PDF_NAME(C));
    } else if (readColor(line, "StrokeColor", rgb)
        || (type == PDF_ANNOT_HIGHLIGHT && readColor(line, "FillColor", rgb))) {
        pdf_obj *color = pdf_dict_put_array(ctx, dict, PDF_NAME(C), 3);
        for (float part : rgb)
            pdf_array_push_real(ctx, color, double(part));
    } else {
        // Without a colour to go by, opacity and border aren't written either.
        return;
    }
    if (ofd_annot_get_kind(annot) == KWPW_ANNOT_ARROW)
        pdf_set_annot_line_ending_styles(ctx, twin, PDF_ANNOT_LE_NONE, PDF_ANNOT_LE_OPEN_ARROW);
    // MuPDF throws when an interior colour is set on a type that can't have one, hence the
    // question first.
    if (pdf_annot_has_interior_color(ctx, twin)) {
        // The colour for C has been written by now, so the array can be used again. If there is no
        // fill, or a transparent one, a count of 0 clears the interior.
        const bool filled = ofd_int_attribute(fz_xml_find_down(line, "FillColor"), "Alpha", 255) > 0
            && readColor(line, "FillColor", rgb);
        pdf_set_annot_interior_color(ctx, twin, filled ? 3 : 0, rgb);
    }
    const int alpha = ofd_int_attribute(type == PDF_ANNOT_FREE_TEXT ? text : line, "Alpha", 255);
    pdf_dict_put_real(ctx, dict, PDF_NAME(CA), alpha / 255.0);
    putBorder(ctx, dict, line);
}

// Answers whether they are new.
bool putContents(fz_context *ctx, pdf_obj *dict, const ofd_annot *annot)
{
    // The words are compared before anything is touched. If they are the same, the rich text in RC
    // stays with its formatting; if they differ, it has to go, as it would still show the old
    // words.
    fz_buffer *text = kw_pdf_new_annot_contents(ctx, annot);
    const bool changed = strcmp(pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)),
                             fz_string_from_buffer(ctx, text))
        != 0;
    if (changed) {
        for (pdf_obj *holder : { dict, pdf_dict_get(ctx, dict, PDF_NAME(Popup)) }) // they repeat it
            for (pdf_obj *key : { PDF_NAME(RC), PDF_NAME(Contents) })
                if (pdf_dict_get(ctx, holder, key))
                    pdf_dict_del(ctx, holder, key);
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(Contents), fz_string_from_buffer(ctx, text));
    }
    fz_drop_buffer(ctx, text);
    return changed;
}

void putOwnWords(fz_context *ctx, pdf_obj *dict, const ofd_annot *annot, bool room_for_lines = false)
{
    // The changes below are made to an exported copy, so the annotation in the sheet keeps its
    // resource numbers and attributes.
    ofd_xml *copy = ofd_export_annot(ctx, annot);
    if (room_for_lines)
        kw_xml_set_attribute(ctx, copy, room_for_lines_mark, "true");
    // Pictures stay in what is drawn; the sheet's own resources are gone the next time.
    for (ofd_xml *object = fz_xml_down(fz_xml_find_down(copy, "Appearance")); object;
         object = fz_xml_next(object))
        kw_xml_remove_attribute(ctx, object, "ResourceID");
    // Repeats the date in M, so callers must have written that before they come here.
    kw_xml_set_attribute(ctx, copy, "Written", pdf_dict_get_text_string(ctx, dict, PDF_NAME(M)));
    fz_buffer *text = kw_xml_element_to_buffer(ctx, copy);
    kw_drop_xml_tree(ctx, copy);
    unsigned char *bytes = nullptr;
    const size_t length = fz_buffer_storage(ctx, text, &bytes);
    pdf_dict_puts_drop(
        ctx, dict, own_annot_key, pdf_new_string(ctx, reinterpret_cast<const char *>(bytes), length));
    fz_drop_buffer(ctx, text);
}

// ---- its looks ----

void draw(fz_context *ctx, pdf_document *pdf, pdf_obj *dict, ofd_annot *annot, fz_matrix toDocument)
{
    const size_t worthPacking = 1000;
    const fz_rect box = fz_transform_rect(kw_pdf_annot_place(ctx, annot), toDocument);
    kw_pdf_common_looks *const common = annot->common;
    // Annotations that share their looks can use one form, but only if box and matrix are the same
    // to the last bit. Otherwise the drawing below replaces the shared one.
    if (common && common->form && !memcmp(&common->box, &box, sizeof box)
        && !memcmp(&common->to_document, &toDocument, sizeof toDocument)) {
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, dict, PDF_NAME(AP), 1), PDF_NAME(N), common->form);
        return;
    }
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2);
    fz_buffer *contents = fz_new_buffer(ctx, 256);
    fz_device *device = nullptr;
    // The device is assigned inside the try block and read in the cleanup; without this its value
    // could be lost when an error jumps out.
    fz_var(device);
    fz_try(ctx)
    {
        device = pdf_new_pdf_device(ctx, pdf, toDocument, resources, contents);
        kw_pdf_complete_writer(device);
        ofd_run_page(ctx, annot->page, device, fz_identity, nullptr, "View", 0, annot);
        // Closing finishes the content stream, so it has to come before the buffer is put into the
        // form.
        fz_close_device(ctx, device);
        kw_pdf_share_resources(ctx, pdf, resources);
        kw_pdf_share_images(ctx, pdf, resources);
        pdf_obj *const form = pdf_new_xobject(ctx, pdf, box, fz_identity, resources, contents);
        pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, dict, PDF_NAME(AP), 1), PDF_NAME(N), form);
        if (contents->len > worthPacking)
            kw_pdf_put_packed(ctx, pdf, form, contents);
        if (common) {
            // The shared record holds a reference of its own, beside the one in this dictionary,
            // and lets go of the earlier form first.
            pdf_drop_obj(ctx, common->form);
            *common = { pdf_keep_obj(ctx, form), box, toDocument };
        }
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, device);
        fz_drop_buffer(ctx, contents);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- links, which MuPDF keeps apart from other annotations ----

// The last one: whoever changes where a link leads adds another.
ofd_xml *actionOf(const ofd_annot *annot)
{
    ofd_xml *action = kw_xml_find_deep(ofd_annot_appearance(annot), "Action", 0);
    while (ofd_xml *next = fz_xml_find_next(action, "Action"))
        action = next;
    return action;
}

void aim(fz_context *ctx, pdf_document *pdf, const ofd_annot *annot)
{
    // If the action names both a page and an address, the page wins. If it names neither, the link
    // goes on leading where it did.
    ofd_xml *const action = actionOf(annot);
    const char *page = fz_xml_att(fz_xml_find_down(fz_xml_find_down(action, "Goto"), "Dest"), "PageID");
    const char *address = fz_xml_att(fz_xml_find_down(action, "URI"), "URI");
    if (!page && !address)
        return;
    ofd_action *target = new ofd_action;
    target->kind = page ? KWPW_ACTION_GOTO : KWPW_ACTION_URI;
    target->dest.page_id = fz_atoi(page);
    target->uri = page ? "" : address;
    // The target is dropped on failure too, before the error is passed on.
    fz_try(ctx) kw_pdf_aim_link(ctx, pdf, annot->link, target);
    fz_always(ctx) ofd_drop_actions(ctx, target);
    fz_catch(ctx) fz_rethrow(ctx);
}

void writeLink(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    if (!annot->link)
        annot->link = kw_pdf_add_link(ctx, page->doc, page->obj);
    // The place is written at each save, but the target only when the action has changed since it
    // was last taken, so a destination written by another program isn't replaced for nothing.
    kw_pdf_place_link(ctx, page->obj, annot->link, kw_pdf_annot_area(annot));
    if (kw_pdf_take_target(ctx, annot))
        aim(ctx, page->doc, annot);
    pdf_dict_put_date(ctx, annot->link, PDF_NAME(M), time(nullptr));
    putOwnWords(ctx, annot->link, annot);
}

// All but its looks. Answers whether its words are new. What another program says of it changes only where
// the user has changed it: the sheet knows less.
bool describe(
    fz_context *ctx, pdf_page *page, pdf_annot *twin, const ofd_annot *annot, fz_rect area, time_t changed)
{
    const fz_matrix matrix = kw_pdf_to_document(ctx, page);
    pdf_obj *dict = pdf_annot_obj(ctx, twin);
    const char *creator = fz_xml_att(annot->element, "Creator");
    // Has to come before Rect is written below: otherwise the new rectangle would be moved a
    // second time.
    moveAlong(ctx, page->doc, dict, wayOf(annot, matrix));
    // An annotation that bears the mark keeps its geometry, merely moved along. The others get
    // theirs anew from the strokes in the sheet.
    if (!fz_xml_att(annot->element, foreign_annot_mark)) {
        pdf_dict_put_rect(ctx, dict, PDF_NAME(Rect), fz_transform_rect(area, matrix));
        putGeometry(ctx, page->doc, dict, annot, matrix);
    }
    if (creator && strcmp(creator, pdf_dict_get_text_string(ctx, dict, PDF_NAME(T))))
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(T), creator);
    pdf_dict_put_date(ctx, dict, PDF_NAME(M), changed);
    const int before = pdf_annot_flags(ctx, twin), flags = flagsOf(annot, before);
    if (flags != before)
        pdf_dict_put_int(ctx, dict, PDF_NAME(F), flags);
    return putContents(ctx, dict, annot);
}

// A box of another program, whose words stand in a picture that the sheet doesn't know.
void drawWords(fz_context *ctx, pdf_annot *box)
{
    pdf_obj *const dict = pdf_annot_obj(ctx, box);
    const char *font;
    float size = 0, color[4];
    int parts, lines;
    pdf_annot_default_appearance(ctx, box, &font, &size, &parts, color);
    // A size of 0 in a default appearance means that the reader is to choose; a real one is needed
    // here to break lines and to divide by.
    size = size > 0 ? size : 12;
    fz_rect area = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect));
    const float room = 2 * pdf_annot_border(ctx, box);
    // Contents is overwritten below, so the words are copied first to be put back afterwards.
    char *const words = fz_strdup(ctx, pdf_annot_contents(ctx, box));
    fz_buffer *text = nullptr;
    fz_var(text);
    fz_try(ctx)
    {
        // The width is given in multiples of the font size. A box 200 wide with a border of 1 has
        // a room of 2 on both sides, so at size 12 it is 196 / 12, about 16.3.
        text = kw_new_text_in_lines(ctx, words, (area.x1 - area.x0 - 2 * room) / size, &lines);
        // The box grows downwards and doesn't shrink; its top stays. Three lines at size 12 with a
        // room of 2 need 4 + 43.2 = 47.2, so a box 30 high is lengthened to that and one 60 high
        // is left alone.
        area.y0 = std::min(area.y0, area.y1 - 2 * room - float(lines) * size * 1.2f);
        pdf_dict_put_rect(ctx, dict, PDF_NAME(Rect), area);
        if (pdf_annot_language(ctx, box) == FZ_LANG_UNSET)
            pdf_set_annot_language(ctx, box, FZ_LANG_zh_Hans); // chooses among the forms of Chinese letters
        // The text with its line breaks stands in Contents just while MuPDF draws from it. The
        // user's own words, without those breaks, return after the update.
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(Contents), fz_string_from_buffer(ctx, text));
        pdf_annot_request_resynthesis(ctx, box);
        pdf_update_annot(ctx, box);
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(Contents), words);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, text);
        fz_free(ctx, words);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// MuPDF draws an annotation that came without looks, and keeps them in objects that no file gets. Where its
// dictionary is no object of its own, all that is written goes there; here it comes into the document.
void storeInPage(fz_context *ctx, pdf_page *page, pdf_annot *twin, bool drawn)
{
    pdf_obj *written = pdf_annot_obj(ctx, twin), *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    // An indirect dictionary is already an object of the document and needs no copying, hence the
    // place of -1.
    const int place = pdf_is_indirect(ctx, written) ? -1 : kw_pdf_place_of_annot(ctx, page, twin);
    pdf_obj *stored = place < 0 ? nullptr : pdf_array_get(ctx, all, place);
    if (!stored || stored == written)
        return;
    // Runs backwards because deleting a key shifts those after it. Keys that were removed from the
    // working dictionary are removed here as well.
    for (int i = pdf_dict_len(ctx, stored); i-- > 0;) {
        pdf_obj *key = pdf_dict_get_key(ctx, stored, i);
        if (!pdf_dict_get(ctx, written, key))
            pdf_dict_del(ctx, stored, key);
    }
    for (int i = 0; i < pdf_dict_len(ctx, written); ++i) {
        pdf_obj *key = pdf_dict_get_key(ctx, written, i);
        // Looks are copied only when they were made during this save. MuPDF's predefined names are
        // constants, so comparing the pointers is enough.
        if (drawn || key != PDF_NAME(AP))
            pdf_dict_put(ctx, stored, key, pdf_dict_get_val(ctx, written, i));
    }
}

} // namespace

void kw_pdf_copy_annot(fz_context *ctx, pdf_page *page, const ofd_annot *annot, pdf_obj *looks)
{
    // A note that shows a sign alone says its words when it is opened.
    const bool closed = ofd_annot_get_kind(annot) == KWPW_ANNOT_NOTE_BOX
        && !ofd_annot_find_object(annot, 0, "TextObject");
    pdf_annot *made = pdf_create_annot(ctx, page, closed ? PDF_ANNOT_TEXT : typeOf(annot));
    fz_try(ctx)
    {
        pdf_obj *dict = pdf_annot_obj(ctx, made);
        const time_t changed = time_t(ofd_annot_get_changed(annot));
        // An annotation without a date of change gets the present time.
        describe(ctx, page, made, annot, kw_pdf_annot_area_with_lines(ctx, annot),
            changed ? changed : time(nullptr));
        putStyle(ctx, made, annot);
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, dict, PDF_NAME(AP), 1), PDF_NAME(N), looks);
        putOwnWords(ctx, dict, annot, true);
        // Tells MuPDF that the looks are up to date, so it doesn't draw its own over the ones
        // given.
        pdf_set_annot_resynthesised(ctx, made);
    }
    fz_always(ctx) pdf_drop_annot(ctx, made);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Compares the action, as text, with what was remembered and then remembers the new one. A second
// call without a change in between therefore answers false. No action counts as empty text.
bool kw_pdf_take_target(fz_context *ctx, ofd_annot *annot)
{
    ofd_xml *const action = actionOf(annot);
    fz_buffer *text = action ? kw_xml_element_to_buffer(ctx, action) : fz_new_buffer(ctx, 1);
    const char *target = fz_string_from_buffer(ctx, text);
    const bool changed = annot->looks != target;
    annot->looks = target;
    fz_drop_buffer(ctx, text);
    return changed;
}

void kw_pdf_write_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    kw_pdf_ensure_array(ctx, page->obj, PDF_NAME(Annots));
    if (ofd_annot_get_kind(annot) == KWPW_ANNOT_LINK)
        return writeLink(ctx, page, annot);
    // Made on the first write and kept, so later writes change the same annotation.
    if (!annot->twin)
        annot->twin = pdf_create_annot(ctx, page, typeOf(annot));
    pdf_obj *dict = pdf_annot_obj(ctx, annot->twin);
    const bool drawn = kw_pdf_take_looks(ctx, annot);
    if (drawn) {
        // Once its looks have changed, the annotation is no longer treated as foreign. The mark
        // must go before describe runs, which then writes Rect and geometry from the sheet.
        kw_xml_remove_attribute(ctx, annot->element, foreign_annot_mark);
        kw_xml_set_attribute(ctx, annot->element, room_for_lines_mark, "true");
        // The attributes have changed, so the looks are taken once more. The answer isn't used:
        // the first one decides whether to draw.
        kw_pdf_take_looks(ctx, annot);
    }
    // As the first operand, describe runs whatever the other conditions say. Only a text box whose
    // words changed while its looks didn't is left for drawWords.
    const bool reworded = describe(
                              ctx, page, annot->twin, annot, kw_pdf_annot_place(ctx, annot), time(nullptr))
        && !drawn && pdf_annot_type(ctx, annot->twin) == PDF_ANNOT_FREE_TEXT;
    if (drawn) {
        putStyle(ctx, annot->twin, annot);
        draw(ctx, page->doc, dict, annot, kw_pdf_to_document(ctx, page));
    }
    if (reworded)
        drawWords(ctx, annot->twin);
    pdf_set_annot_resynthesised(ctx, annot->twin); // it is drawn as it should be
    putOwnWords(ctx, dict, annot);
    // The next move is measured from here. It may be set only after describe, which still needs
    // the former place.
    annot->stands = ofd_annot_drawn_area(annot);
    // Comes last, so that the words, date and looks written above are all carried over.
    storeInPage(ctx, page, annot->twin, drawn || reworded);
}
