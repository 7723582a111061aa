#include "engine/pdf/annots.h"

#include "engine/fitz/util.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path_data.h"

#include <cmath>
#include <cstring>
#include <ctime>

namespace {

using AnnotType = enum pdf_annot_type; // the function of that name hides it

const float mmOfPoint = 25.4f / 72;
const char own[] = "KWAnnot"; // the annotation as the sheet has it, for the next time it is edited

// How a kind is written, and read where there are no own words of it.
const struct {
    int kind;
    AnnotType type;
} types[] = {
    { ANNOT_FREE_TEXT, PDF_ANNOT_FREE_TEXT },
    { ANNOT_LINE, PDF_ANNOT_LINE },
    { ANNOT_RECTANGLE, PDF_ANNOT_SQUARE },
    { ANNOT_ELLIPSE, PDF_ANNOT_CIRCLE },
    { ANNOT_POLYGON, PDF_ANNOT_POLYGON },
    { ANNOT_POLY_LINE, PDF_ANNOT_POLY_LINE },
    { ANNOT_HIGHLIGHT, PDF_ANNOT_HIGHLIGHT },
    { ANNOT_UNDERLINE, PDF_ANNOT_UNDERLINE },
    { ANNOT_SQUIGGLY, PDF_ANNOT_SQUIGGLY },
    { ANNOT_STRIKE_OUT, PDF_ANNOT_STRIKE_OUT },
    { ANNOT_STAMP, PDF_ANNOT_STAMP },
    { ANNOT_PENCIL, PDF_ANNOT_INK },
    { ANNOT_NOTE_BOX, PDF_ANNOT_TEXT },
    { ANNOT_OTHER_WATERMARK, PDF_ANNOT_WATERMARK },
    // From here on only written.
    { ANNOT_NOTE_BOX, PDF_ANNOT_FREE_TEXT },
    { ANNOT_ARROW, PDF_ANNOT_LINE },
    { ANNOT_PAPER_MASK, PDF_ANNOT_SQUARE },
    { ANNOT_SCREEN_MASK, PDF_ANNOT_SQUARE },
    { ANNOT_RECTANGLE_DS, PDF_ANNOT_SQUARE },
    { ANNOT_CLOUD, PDF_ANNOT_POLYGON },
    { ANNOT_ADD_REVISION, PDF_ANNOT_HIGHLIGHT },
    { ANNOT_DELETE_REVISION, PDF_ANNOT_STRIKE_OUT },
    { ANNOT_REPLACE, PDF_ANNOT_STRIKE_OUT },
    { ANNOT_MOVED_OUT, PDF_ANNOT_SQUIGGLY },
    { ANNOT_CHAPTER, PDF_ANNOT_STAMP },
    { ANNOT_PRE_SEAL, PDF_ANNOT_STAMP },
    { ANNOT_AFFIX, PDF_ANNOT_STAMP },
};

AnnotType typeOf(int kind)
{
    AnnotType type = PDF_ANNOT_INK; // any strokes
    for (const auto &row : types)
        if (row.kind == kind)
            type = row.type;
    return type;
}

// From points of the page as it is shown to the document's.
fz_matrix toDocument(fz_context *ctx, pdf_page *page)
{
    fz_rect box;
    fz_matrix shown;
    pdf_page_transform(ctx, page, &box, &shown);
    return fz_invert_matrix(shown);
}

fz_rect areaOf(const ofd_annot *annot) // points of the page as it is shown
{
    return fz_transform_rect(ofd_annot_drawn_area(annot), ofd_page_to_device(annot->page, fz_identity));
}

// ---- writing: what the annotation is ----

// The strokes of its paths, each an array of numbers.
struct Strokes {
    pdf_document *pdf;
    pdf_obj *all, *stroke;
    fz_matrix toDocument;
};

void addPoint(fz_context *ctx, Strokes *strokes, float x, float y)
{
    const fz_point point = fz_transform_point_xy(x, y, strokes->toDocument);
    pdf_array_push_real(ctx, strokes->stroke, double(point.x));
    pdf_array_push_real(ctx, strokes->stroke, double(point.y));
}

pdf_obj *strokesOf(fz_context *ctx, pdf_document *pdf, const ofd_annot *annot, fz_matrix toDocument)
{
    static const fz_path_walker walker = { [](fz_context *c, void *arg, float x, float y) {
                                              auto strokes = static_cast<Strokes *>(arg);
                                              strokes->stroke = pdf_new_array(c, strokes->pdf, 8);
                                              pdf_array_push_drop(c, strokes->all, strokes->stroke);
                                              addPoint(c, strokes, x, y);
                                          },
        [](fz_context *c, void *arg, float x, float y) { addPoint(c, static_cast<Strokes *>(arg), x, y); },
        [](fz_context *c, void *arg, float, float, float, float, float x, float y) {
            addPoint(c, static_cast<Strokes *>(arg), x, y);
        },
        [](fz_context *, void *) {}, nullptr, nullptr, nullptr, nullptr };
    fz_matrix shown = annot->page->fix->matrix; // of millimetres
    shown.e /= mmOfPoint;
    shown.f /= mmOfPoint;
    Strokes strokes = { pdf, pdf_new_array(ctx, pdf, 4), nullptr, fz_concat(shown, toDocument) };
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        char *data = fz_xml_is_tag(object, "PathObject")
            ? ofd_annot_get_path(ctx, annot, ofd_int_attribute(object, "ID", 0))
            : nullptr;
        fz_path *path = data ? ofd_parse_abbreviated_data(ctx, data, false, nullptr) : nullptr;
        if (path)
            fz_walk_path(ctx, path, &walker, &strokes);
        fz_drop_path(ctx, path);
        fz_free(ctx, data);
    }
    return strokes.all;
}

// The text that a mark is on, as far as the mark itself tells.
void putMarkedPlaces(fz_context *ctx, pdf_obj *dict, AnnotType type, pdf_obj *strokes)
{
    const float text = 12,
                above = type == PDF_ANNOT_HIGHLIGHT ? 0
        : type == PDF_ANNOT_STRIKE_OUT              ? text / 2
                                                    : text,
                below = type == PDF_ANNOT_STRIKE_OUT ? text / 2 : 0;
    pdf_obj *quads = pdf_dict_put_array(ctx, dict, PDF_NAME(QuadPoints), 8);
    for (int i = 0; i < pdf_array_len(ctx, strokes); ++i) {
        pdf_obj *stroke = pdf_array_get(ctx, strokes, i);
        fz_rect box = {};
        for (int k = 0; k + 1 < pdf_array_len(ctx, stroke); k += 2) {
            const float x = pdf_array_get_real(ctx, stroke, k), y = pdf_array_get_real(ctx, stroke, k + 1);
            box = k ? fz_include_point_in_rect(box, { x, y }) : fz_make_rect(x, y, x, y);
        }
        const float corners[] = { box.x0, box.y1 + above, box.x1, box.y1 + above, box.x0, box.y0 - below,
            box.x1, box.y0 - below };
        for (float number : corners)
            pdf_array_push_real(ctx, quads, double(number));
    }
}

void putGeometry(
    fz_context *ctx, pdf_document *pdf, pdf_obj *dict, const ofd_annot *annot, fz_matrix toDocument)
{
    const AnnotType type = typeOf(ofd_annot_get_kind(annot));
    pdf_obj *strokes = strokesOf(ctx, pdf, annot, toDocument), *first = pdf_array_get(ctx, strokes, 0);
    if (type == PDF_ANNOT_INK && first)
        pdf_dict_put(ctx, dict, PDF_NAME(InkList), strokes);
    else if (type == PDF_ANNOT_LINE && pdf_array_len(ctx, first) == 4)
        pdf_dict_put(ctx, dict, PDF_NAME(L), first);
    else if ((type == PDF_ANNOT_POLYGON || type == PDF_ANNOT_POLY_LINE) && first)
        pdf_dict_put(ctx, dict, PDF_NAME(Vertices), first);
    else if (type >= PDF_ANNOT_HIGHLIGHT && type <= PDF_ANNOT_STRIKE_OUT && first)
        putMarkedPlaces(ctx, dict, type, strokes);
    pdf_drop_obj(ctx, strokes);
}

int flagsOf(const ofd_annot *annot, int before)
{
    const int kind = ofd_annot_get_kind(annot);
    int flags = before
        & ~(PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_PRINT | PDF_ANNOT_IS_NO_VIEW);
    flags |= annot->read_only ? PDF_ANNOT_IS_READ_ONLY : 0;
    if (kind == ANNOT_PAPER_MASK)
        flags |= PDF_ANNOT_IS_PRINT | PDF_ANNOT_IS_NO_VIEW;
    else if (!annot->visible)
        flags |= PDF_ANNOT_IS_HIDDEN;
    else if (annot->print && kind != ANNOT_SCREEN_MASK)
        flags |= PDF_ANNOT_IS_PRINT;
    return flags;
}

void putLine(fz_context *ctx, pdf_document *pdf, pdf_obj *dict, const ofd_annot *annot)
{
    ofd_xml *object = ofd_annot_find_object(annot, 0, "PathObject");
    const char *value = fz_xml_att(fz_xml_find_down(object, "StrokeColor"), "Value");
    int rgb[3] = {};
    if (!value || sscanf(value, "%d %d %d", rgb, rgb + 1, rgb + 2) != 3)
        return;
    pdf_obj *color = pdf_dict_put_array(ctx, dict, PDF_NAME(C), 3);
    for (int part : rgb)
        pdf_array_push_real(ctx, color, part / 255.0);
    pdf_obj *style = pdf_new_dict(ctx, pdf, 1);
    pdf_dict_put_drop(ctx, dict, PDF_NAME(BS), style);
    pdf_dict_put_real(
        ctx, style, PDF_NAME(W), double(ofd_float_attribute(object, "LineWidth", 0.353f) / mmOfPoint));
}

// What other readers list: the text that stands in it, else the remark.
void putContents(fz_context *ctx, pdf_obj *dict, const ofd_annot *annot)
{
    fz_buffer *text = fz_new_buffer(ctx, 64);
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        if (!fz_xml_is_tag(object, "TextObject"))
            continue;
        const char *line = fz_xml_get_text(fz_xml_find_down(object, "TextCode"));
        fz_append_printf(ctx, text, "%s%s", text->len ? "\r" : "", line ? line : "");
    }
    const char *remark = fz_xml_get_text(fz_xml_find_down(annot->element, "Remark"));
    if (!text->len && remark)
        fz_append_string(ctx, text, remark);
    pdf_dict_put_text_string(ctx, dict, PDF_NAME(Contents), fz_string_from_buffer(ctx, text));
    fz_drop_buffer(ctx, text);
}

void putOwnWords(fz_context *ctx, pdf_obj *dict, const ofd_annot *annot)
{
    ofd_xml *copy = ofd_export_annot(ctx, annot);
    // Pictures stay in what is drawn; the sheet's own resources are gone the next time.
    for (ofd_xml *object = fz_xml_down(fz_xml_find_down(copy, "Appearance")); object;
         object = fz_xml_next(object))
        fz_xml_remove_attribute(ctx, object, "ResourceID");
    fz_xml_set_attribute(ctx, copy, "Written", pdf_dict_get_text_string(ctx, dict, PDF_NAME(M)));
    fz_buffer *text = fz_xml_element_to_buffer(ctx, copy);
    fz_drop_xml_tree(ctx, copy);
    unsigned char *bytes = nullptr;
    const size_t length = fz_buffer_storage(ctx, text, &bytes);
    pdf_dict_puts_drop(ctx, dict, own, pdf_new_string(ctx, reinterpret_cast<const char *>(bytes), length));
    fz_drop_buffer(ctx, text);
}

// ---- writing: its looks ----


// All that is drawn, but for the place. A picture that only the document has cannot be drawn again.
bool takeLooks(fz_context *ctx, ofd_annot *annot)
{
    fz_buffer *text = fz_new_buffer(ctx, 256);
    bool can = false;
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        fz_xml_write_element(ctx, text, object);
        can = !fz_xml_is_tag(object, "ImageObject") || fz_xml_att(object, "ResourceID");
    }
    const char *looks = fz_string_from_buffer(ctx, text);
    const bool changed = can && annot->looks != looks;
    annot->looks = looks;
    fz_drop_buffer(ctx, text);
    return changed;
}

void draw(fz_context *ctx, pdf_document *pdf, pdf_obj *dict, ofd_annot *annot, fz_matrix toDocument)
{
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2);
    fz_buffer *contents = fz_new_buffer(ctx, 256);
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = pdf_new_pdf_device(ctx, pdf, toDocument, resources, contents);
        ofd_run_page(ctx, annot->page, device, fz_identity, nullptr, "View", 0, annot);
        fz_close_device(ctx, device);
        pdf_obj *looks = pdf_dict_put_dict(ctx, dict, PDF_NAME(AP), 1);
        pdf_dict_put_drop(ctx, looks, PDF_NAME(N),
            pdf_new_xobject(
                ctx, pdf, fz_transform_rect(areaOf(annot), toDocument), fz_identity, resources, contents));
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

// Where it leads, as MuPDF names it; empty for nowhere.
void addTarget(fz_context *ctx, const ofd_annot *annot, fz_buffer *uri)
{
    ofd_xml *action = fz_xml_find_deep(ofd_annot_appearance(annot), "Action", 0);
    if (const char *page = fz_xml_att(fz_xml_find_down(fz_xml_find_down(action, "Goto"), "Dest"), "PageID"))
        fz_append_printf(ctx, uri, "#page=%s", page);
    else if (const char *address = fz_xml_att(fz_xml_find_down(action, "URI"), "URI"))
        fz_append_string(ctx, uri, address);
}

void writeLink(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    if (annot->link)
        pdf_delete_link(ctx, page, annot->link);
    annot->link = nullptr;
    fz_buffer *uri = fz_new_buffer(ctx, 64);
    addTarget(ctx, annot, uri);
    annot->link = pdf_create_link(ctx, page, areaOf(annot), fz_string_from_buffer(ctx, uri));
    fz_drop_buffer(ctx, uri);
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    pdf_obj *dict = pdf_array_get(ctx, all, pdf_array_len(ctx, all) - 1);
    pdf_dict_put_date(ctx, dict, PDF_NAME(M), time(nullptr));
    putOwnWords(ctx, dict, annot);
}

// ---- reading what others wrote ----

// The outline that the point of the mouse is looked for on, in points of the page as it is shown.
void drawOutline(fz_context *ctx, pdf_annot *source, AnnotType type, fz_rect box, fz_buffer *path)
{
    const auto put = [&](int index, fz_point point) {
        fz_append_printf(ctx, path, "%s %g %g ", index ? "L" : "M", point.x, point.y);
    };
    if (type == PDF_ANNOT_LINE) {
        fz_point a, b;
        pdf_annot_line(ctx, source, &a, &b);
        put(0, a);
        put(1, b);
    } else if (type == PDF_ANNOT_INK) {
        for (int i = 0; i < pdf_annot_ink_list_count(ctx, source); ++i)
            for (int k = 0; k < pdf_annot_ink_list_stroke_count(ctx, source, i); ++k)
                put(k, pdf_annot_ink_list_stroke_vertex(ctx, source, i, k));
    } else if (type == PDF_ANNOT_POLYGON || type == PDF_ANNOT_POLY_LINE) {
        for (int i = 0; i < pdf_annot_vertex_count(ctx, source); ++i)
            put(i, pdf_annot_vertex(ctx, source, i));
        fz_append_string(ctx, path, type == PDF_ANNOT_POLYGON ? "C" : "");
    } else if (type == PDF_ANNOT_SQUARE || type == PDF_ANNOT_CIRCLE) {
        const int corners = type == PDF_ANNOT_SQUARE ? 4 : 32;
        const float rx = (box.x1 - box.x0) / 2, ry = (box.y1 - box.y0) / 2;
        for (int i = 0; i < corners; ++i) {
            const double angle = (i + 0.5) * 2 * M_PI / corners, stretch = corners == 4 ? M_SQRT2 : 1;
            put(i,
                { box.x0 + rx + rx * float(stretch * std::cos(angle)),
                    box.y0 + ry + ry * float(stretch * std::sin(angle)) });
        }
        fz_append_string(ctx, path, "C");
    }
}

void takeOutline(fz_context *ctx, ofd_annot *annot, pdf_annot *source, AnnotType type, fz_rect box)
{
    const fz_matrix toSheet = fz_invert_matrix(ofd_page_to_device(annot->page, fz_identity));
    fz_buffer *path = fz_new_buffer(ctx, 64);
    fz_try(ctx)
    {
        drawOutline(ctx, source, type, box, path);
        int id = 0, count = 0;
        float color[4] = {};
        if (path->len && !ofd_annot_append_object(ctx, annot, "PathObject", &id)) {
            pdf_annot_color(ctx, source, &count, color);
            const float rgb[3] = { color[0], color[count < 3 ? 0 : 1], color[count < 3 ? 0 : 2] };
            ofd_xml *object = ofd_annot_find_object(annot, id, nullptr);
            ofd_annot_set_color(ctx, annot, id, true, rgb, -1);
            ofd_annot_set_rect(ctx, annot, id, fz_transform_rect(box, toSheet));
            ofd_annot_set_path(ctx, annot, id, fz_string_from_buffer(ctx, path), toSheet);
            char width[32];
            snprintf(width, sizeof width, "%g", double(pdf_annot_border(ctx, source) * mmOfPoint));
            fz_xml_set_attribute(ctx, object, "LineWidth", width);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, path);
    fz_catch(ctx) fz_warn(ctx, "the outline of an annotation cannot be read: %s", fz_caught_message(ctx));
}

ofd_annot *readForeign(fz_context *ctx, ofd_page *sheet, pdf_annot *source)
{
    pdf_obj *dict = pdf_annot_obj(ctx, source);
    const AnnotType type = pdf_annot_type(ctx, source);
    const int flags = pdf_annot_flags(ctx, source);
    const char *kind = pdf_string_from_annot_type(ctx, type), *subtype = "None";
    for (const auto &row : types)
        if (row.type == type && ofd_annot_type_of_kind(row.kind, &kind, &subtype))
            break;
    const auto onOff = [](bool on) { return on ? "true" : "false"; };
    const char *creator = pdf_dict_get_text_string(ctx, dict, PDF_NAME(T));
    ofd_xml *element = fz_xml_new_element(ctx, "ofd", "Annot",
        fz_xml_new_attribute_list(ctx, 7, "ID", "0", "Type", kind, "Subtype", subtype, "Creator", creator,
            "ReadOnly", onOff(flags & (PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_LOCKED)), "Visible",
            onOff(!(flags & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))), "Print",
            onOff(flags & PDF_ANNOT_IS_PRINT)));
    char id[16], date[32];
    snprintf(id, sizeof id, "%d", pdf_to_num(ctx, dict));
    fz_xml_set_attribute(ctx, element, "ID", id);
    const time_t seconds = time_t(pdf_dict_get_date(ctx, dict, PDF_NAME(M)));
    struct tm local;
    strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S", localtime_r(&seconds, &local));
    fz_xml_set_attribute(ctx, element, "LastModDate", date);
    fz_xml_set_text(ctx, fz_xml_append_child(ctx, element, "Remark", nullptr),
        pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)));
    fz_xml_append_child(ctx, element, "Appearance", nullptr);
    ofd_annot *annot = ofd_import_annot(ctx, sheet, element);
    const fz_rect box = pdf_bound_annot(ctx, source);
    if (annot) {
        ofd_annot_set_rect(ctx, annot, 0,
            fz_transform_rect(box, fz_invert_matrix(ofd_page_to_device(sheet, fz_identity))));
        takeOutline(ctx, annot, source, type, box);
    }
    return annot;
}

bool isAlike(fz_rect a, fz_rect b)
{
    return std::fabs(a.x0 - b.x0) + std::fabs(a.y0 - b.y0) + std::fabs(a.x1 - b.x1) + std::fabs(a.y1 - b.y1)
        < 1;
}

// Null when there are no own words, or somebody has changed the annotation since.
ofd_annot *readOwn(fz_context *ctx, ofd_page *sheet, pdf_page *page, pdf_obj *dict)
{
    size_t length = 0;
    const char *text = pdf_to_string(ctx, pdf_dict_gets(ctx, dict, own), &length);
    ofd_annot *annot = nullptr;
    if (!length)
        return nullptr;
    fz_try(ctx)
    {
        ofd_xml *element = fz_parse_xml_tree(ctx, reinterpret_cast<const unsigned char *>(text), length);
        const char *written = fz_xml_att(element, "Written");
        const bool current = written && fz_xml_is_tag(element, "Annot")
            && !strcmp(written, pdf_dict_get_text_string(ctx, dict, PDF_NAME(M)));
        fz_xml_remove_attribute(ctx, element, "Written");
        if (current)
            annot = ofd_import_annot(ctx, sheet, element);
        else
            fz_drop_xml_tree(ctx, element);
        const fz_rect place = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect));
        if (annot && !isAlike(fz_transform_rect(areaOf(annot), toDocument(ctx, page)), place)) {
            ofd_delete_annot(ctx, annot);
            annot = nullptr;
        }
    }
    fz_catch(ctx) fz_warn(ctx, "an annotation is read like those of others: %s", fz_caught_message(ctx));
    return annot;
}

// Those that were made here. The many that a document comes with are part of it.
void readLinks(fz_context *ctx, ofd_page *sheet, pdf_page *page)
{
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, all); ++i) {
        pdf_obj *dict = pdf_array_get(ctx, all, i);
        const bool link = pdf_name_eq(ctx, pdf_dict_get(ctx, dict, PDF_NAME(Subtype)), PDF_NAME(Link));
        ofd_annot *annot = link ? readOwn(ctx, sheet, page, dict) : nullptr;
        for (fz_link *known = annot ? page->links : nullptr; known; known = known->next)
            if (isAlike(known->rect, areaOf(annot)))
                annot->link = known;
    }
}

void readAnnots(fz_context *ctx, ofd_page *sheet, pdf_page *page)
{
    readLinks(ctx, sheet, page);
    for (pdf_annot *source = pdf_first_annot(ctx, page); source; source = pdf_next_annot(ctx, source)) {
        if (pdf_annot_type(ctx, source) == PDF_ANNOT_POPUP)
            continue;
        ofd_annot *annot = readOwn(ctx, sheet, page, pdf_annot_obj(ctx, source));
        if (!annot)
            annot = readForeign(ctx, sheet, source);
        if (!annot)
            continue;
        annot->twin = pdf_keep_annot(ctx, source);
        takeLooks(ctx, annot);
    }
}

} // namespace

static fz_rect mediaBox(fz_context *ctx, pdf_page *page)
{
    return pdf_to_rect(ctx, pdf_dict_get_inheritable(ctx, page->obj, PDF_NAME(MediaBox)));
}

void pdf_fit_annot_sheet(fz_context *ctx, pdf_page *page, ofd_page *sheet)
{
    const fz_rect media = mediaBox(ctx, page);
    const fz_matrix document = { 1 / mmOfPoint, 0, 0, -1 / mmOfPoint, media.x0, media.y1 };
    fz_matrix shown = fz_concat(document, fz_invert_matrix(toDocument(ctx, page)));
    sheet->fix->matrix = fz_concat(shown, fz_scale(mmOfPoint, mmOfPoint));
}

ofd_page *pdf_new_annot_sheet(fz_context *ctx, pdf_page *page, kwpw_document *handle)
{
    const fz_rect media = mediaBox(ctx, page),
                  box = { 0, 0, media.x1 - media.x0, media.y1 - media.y0 };
    ofd_document *doc = ofd_new_document(ctx, &box);
    ofd_page *sheet = nullptr;
    fz_var(sheet);
    fz_try(ctx)
    {
        doc->handle = handle;
        doc->run_flags |= RUN_PLAIN_DEVICE | RUN_OUTLINES;
        sheet = ofd_load_page(ctx, doc, 0);
        pdf_fit_annot_sheet(ctx, page, sheet);
        readAnnots(ctx, sheet, page);
    }
    fz_always(ctx) fz_drop_document(ctx, &doc->super); // the sheet keeps it
    fz_catch(ctx)
    {
        if (sheet)
            fz_drop_page(ctx, &sheet->super);
        fz_rethrow(ctx);
    }
    return sheet;
}

void pdf_write_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    if (ofd_annot_get_kind(annot) == ANNOT_LINK)
        return writeLink(ctx, page, annot);
    pdf_document *pdf = page->doc;
    const fz_matrix matrix = toDocument(ctx, page);
    if (!annot->twin)
        annot->twin = pdf_create_annot(ctx, page, typeOf(ofd_annot_get_kind(annot)));
    pdf_obj *dict = pdf_annot_obj(ctx, annot->twin);
    const char *creator = fz_xml_att(annot->element, "Creator");
    pdf_dict_put_rect(ctx, dict, PDF_NAME(Rect), fz_transform_rect(areaOf(annot), matrix));
    if (creator)
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(T), creator);
    pdf_dict_put_date(ctx, dict, PDF_NAME(M), time(nullptr));
    pdf_dict_put_int(ctx, dict, PDF_NAME(F), flagsOf(annot, pdf_annot_flags(ctx, annot->twin)));
    putContents(ctx, dict, annot);
    putGeometry(ctx, pdf, dict, annot, matrix);
    putOwnWords(ctx, dict, annot);
    if (takeLooks(ctx, annot)) {
        putLine(ctx, pdf, dict, annot);
        draw(ctx, pdf, dict, annot, matrix);
    }
    pdf_set_annot_resynthesised(ctx, annot->twin); // it is drawn as it should be
}

void pdf_remove_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    if (annot->twin)
        pdf_delete_annot(ctx, page, annot->twin);
    if (annot->link)
        pdf_delete_link(ctx, page, annot->link);
}

void pdf_run_shown_annots(
    fz_context *ctx, pdf_page *page, const ofd_page *sheet, fz_device *device, fz_cookie *cookie)
{
    const auto isHidden = [=](const pdf_annot *annot) {
        for (const ofd_annot *record : sheet->annots)
            if (record->hidden && record->twin == annot)
                return true;
        return false;
    };
    for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
        if (!isHidden(annot))
            pdf_run_annot(ctx, annot, device, fz_identity, cookie);
}
