// Reading the annotations of a PDF document.
#include "engine/mupdf/annot_borders.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/run/page_run.h"
#include "engine/pdf/annot_parts.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>

namespace {

// The outline that the point of the mouse is looked for on, in points of the page as it is shown.
void drawOutline(fz_context *ctx, pdf_annot *source, kw_pdf_kind_of_annot type, fz_rect box, fz_buffer *path)
{
    // Index 0 starts a new piece of the path, and the others draw a line to it. Callers count from
    // 0 again for each piece.
    const auto put = [&](int index, fz_point point) {
        fz_append_printf(ctx, path, "%s %g %g ", index ? "L" : "M", point.x, point.y);
    };
    if (type == PDF_ANNOT_LINE) {
        fz_point a, b;
        pdf_annot_line(ctx, source, &a, &b);
        put(0, a);
        put(1, b);
        enum pdf_line_ending start, end;
        pdf_annot_line_ending_styles(ctx, source, &start, &end);
        // Arrows grow with the line: 9 points at a width of 1 or less, 18 at a width of 2.
        const float length = 9 * std::max(1.0f, pdf_annot_border(ctx, source));
        const auto putArrow = [&](enum pdf_line_ending style, fz_point tip, fz_point tail) {
            if (style != PDF_ANNOT_LE_OPEN_ARROW && style != PDF_ANNOT_LE_CLOSED_ARROW)
                return;
            // The direction from the tip back along the line. The two barbs lie 30 degrees to
            // either side of it, and the stroke runs from one barb over the tip to the other.
            const float angle = std::atan2(tail.y - tip.y, tail.x - tip.x), half = float(M_PI) / 6;
            put(0, { tip.x + length * std::cos(angle + half), tip.y + length * std::sin(angle + half) });
            put(1, tip);
            put(2, { tip.x + length * std::cos(angle - half), tip.y + length * std::sin(angle - half) });
        };
        putArrow(start, a, b);
        putArrow(end, b, a);
    } else if (type == PDF_ANNOT_INK) {
        // Counting k anew for each stroke keeps strokes apart; with one running index they would
        // be joined by lines.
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
            // The half step turns a square so that its corners lie on the diagonals, and the root
            // of 2 pushes them out to the box: the first is at 45 degrees, where cosine times root
            // is 1, which gives x1 and y1. A circle becomes 32 points on the ellipse within the
            // box.
            const double angle = (i + 0.5) * 2 * M_PI / corners, stretch = corners == 4 ? M_SQRT2 : 1;
            put(i,
                { box.x0 + rx + rx * float(stretch * std::cos(angle)),
                    box.y0 + ry + ry * float(stretch * std::sin(angle)) });
        }
        fz_append_string(ctx, path, "C");
    } else if (type >= PDF_ANNOT_HIGHLIGHT && type <= PDF_ANNOT_STRIKE_OUT) {
        // Relies on the four kinds of text marks standing side by side in MuPDF's enum. A half
        // puts the line midway between the lower and the upper edge, and 0 on the lower edge.
        const float up = type == PDF_ANNOT_STRIKE_OUT ? 0.5f : 0; // from below the text
        for (int i = 0; i < pdf_annot_quad_point_count(ctx, source); ++i) {
            const fz_quad text = pdf_annot_quad_point(ctx, source, i);
            const auto between = [=](fz_point a, fz_point b) {
                return fz_make_point(a.x + (b.x - a.x) * up, a.y + (b.y - a.y) * up);
            };
            put(0, between(text.ll, text.ul));
            put(1, between(text.lr, text.ur));
            // The other kinds are a single line. A highlight goes on round the upper corners and
            // closes, once for each piece of text.
            if (type != PDF_ANNOT_HIGHLIGHT)
                continue;
            put(2, text.ur);
            put(3, text.ul);
            fz_append_string(ctx, path, "C ");
        }
    }
}

// Within its rectangle there may be room around a frame.
fz_rect frameOf(fz_context *ctx, pdf_annot *source, fz_rect box)
{
    pdf_obj *dict = pdf_annot_obj(ctx, source), *room = pdf_dict_gets(ctx, dict, "RD");
    if (pdf_array_len(ctx, room) != 4)
        return box;
    fz_rect frame = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect));
    // The four numbers move the left, top, right and bottom edges inwards. In the file y grows
    // upwards, so the top is y1. The frame is then brought to the page as it is shown, as box
    // already is; one with nothing left inside gives way to box.
    frame.x0 += pdf_array_get_real(ctx, room, 0);
    frame.y1 -= pdf_array_get_real(ctx, room, 1);
    frame.x1 -= pdf_array_get_real(ctx, room, 2);
    frame.y0 += pdf_array_get_real(ctx, room, 3);
    return fz_is_empty_rect(frame)
        ? box
        : fz_transform_rect(frame, fz_invert_matrix(kw_pdf_to_document(ctx, pdf_annot_page(ctx, source))));
}

void takeOutline(fz_context *ctx, ofd_annot *annot, pdf_annot *source, kw_pdf_kind_of_annot type, fz_rect box)
{
    const fz_matrix toSheet = fz_invert_matrix(ofd_page_to_device(annot->page, fz_identity));
    fz_buffer *path = fz_new_buffer(ctx, 64);
    fz_try(ctx)
    {
        drawOutline(ctx, source, type, frameOf(ctx, source, box), path);
        int id = 0, count = 0;
        float color[4] = {};
        // Kinds for which no outline was drawn leave the buffer empty and get no object.
        if (path->len && !ofd_annot_append_object(ctx, annot, "PathObject", &id)) {
            pdf_annot_color(ctx, source, &count, color);
            // Fewer than three parts mean grey, so the first stands for all: a single 0.5 becomes
            // 0.5, 0.5, 0.5. It is copied here because the array is used again for the inner
            // colour.
            const float rgb[3] = { color[0], color[count < 3 ? 0 : 1], color[count < 3 ? 0 : 2] };
            ofd_xml *object = ofd_annot_find_object(annot, id, nullptr);
            ofd_annot_set_color(ctx, annot, id, true, rgb, -1);
            int parts = 0;
            if (pdf_annot_has_interior_color(ctx, source))
                pdf_annot_interior_color(ctx, source, &parts, color);
            const float ground[3] = { color[0], color[parts < 3 ? 0 : 1], color[parts < 3 ? 0 : 2] };
            const bool open = type == PDF_ANNOT_LINE || type == PDF_ANNOT_POLY_LINE; // the colour of its ends
            // A highlight is an area in any case, filled with its line colour when it has no inner
            // one. Other shapes are filled if they have an inner colour.
            if (type == PDF_ANNOT_HIGHLIGHT || (parts && !open))
                ofd_annot_set_color(ctx, annot, id, false, parts ? ground : rgb, 1);
            ofd_annot_set_rect(ctx, annot, id, fz_transform_rect(box, toSheet));
            ofd_annot_set_path(ctx, annot, id, fz_string_from_buffer(ctx, path), toSheet);
            char number[32];
            // The sheet counts in millimetres: a border of 2 points is written as 0.705556.
            snprintf(number, sizeof number, "%g", double(pdf_annot_border(ctx, source) * mm_of_point));
            kw_xml_set_attribute(ctx, object, "LineWidth", number);
            // From 0 to 1 into 0 to 255, rounded: 0.5 gives 128.
            snprintf(number, sizeof number, "%d", int(pdf_annot_opacity(ctx, source) * 255 + 0.5f));
            kw_xml_set_attribute(ctx, object, "Alpha", number);
            const kw_pdf_border border = kw_pdf_read_border(ctx, pdf_annot_obj(ctx, source));
            char dashes[128] = "";
            for (int i = 0; i < border.dash_count; ++i) {
                // A blank goes before each number but the first, and the lengths are turned into
                // millimetres like the width.
                snprintf(number, sizeof number, i ? " %g" : "%g", double(border.dashes[i] * mm_of_point));
                fz_strlcat(dashes, number, sizeof dashes);
            }
            if (*dashes)
                kw_xml_set_attribute(ctx, object, "DashPattern", dashes);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, path);
    // An error ends here with a warning. The annotation stays, with the rectangle it got before
    // and whatever had been drawn.
    fz_catch(ctx) fz_warn(ctx, "the outline of an annotation cannot be read: %s", fz_caught_message(ctx));
}

ofd_annot *readForeign(fz_context *ctx, ofd_page *sheet, pdf_annot *source)
{
    pdf_obj *dict = pdf_annot_obj(ctx, source);
    const kw_pdf_kind_of_annot type = pdf_annot_type(ctx, source);
    const char *kind = pdf_string_from_annot_type(ctx, type), *subtype = "None";
    // MuPDF's own name of the kind and "None" stand unless a row of the table has this type and a
    // type and subtype are known for it.
    for (const auto &row : kw_pdf_annot_kinds)
        if (row.type == type && ofd_annot_type_of_kind(row.kind, &kind, &subtype))
            break;
    const char *creator = pdf_dict_get_text_string(ctx, dict, PDF_NAME(T));
    ofd_xml *element = kw_xml_new_element(ctx, "ofd", "Annot",
        kw_xml_new_attribute_list(
            ctx, 4, "ID", "0", "Type", kind, "Subtype", subtype, "Creator", creator));
    char id[16], date[32];
    // The number of the object in the file takes the place of the 0 above.
    snprintf(id, sizeof id, "%d", pdf_to_num(ctx, dict));
    kw_xml_set_attribute(ctx, element, "ID", id);
    kw_xml_set_attribute(ctx, element, foreign_annot_mark, "true");
    const time_t seconds = time_t(pdf_dict_get_date(ctx, dict, PDF_NAME(M)));
    struct tm local;
    // A missing or unreadable date is not positive, and the attribute is then left out.
    if (seconds > 0 && strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S", localtime_r(&seconds, &local)))
        kw_xml_set_attribute(ctx, element, "LastModDate", date);
    kw_xml_set_text(ctx, kw_xml_append_child(ctx, element, "Remark", nullptr),
        pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)));
    kw_xml_append_child(ctx, element, "Appearance", nullptr);
    ofd_annot *annot = ofd_import_annot(ctx, sheet, element);
    // Asked in points of the page as it is shown, so the rectangle is converted to the sheet
    // before it is set. The outline converts the same box itself.
    const fz_rect box = pdf_bound_annot(ctx, source);
    if (annot) {
        ofd_annot_set_rect(
            ctx, annot, 0, fz_transform_rect(box, fz_invert_matrix(ofd_page_to_device(sheet, fz_identity))));
        takeOutline(ctx, annot, source, type, box);
    }
    return annot;
}

bool isAlike(fz_rect a, fz_rect b)
{
    // The four edges together may be off by less than a point. Rounding by 0.2 on each makes 0.8
    // and passes; a shift of one point to the right moves two edges and does not.
    return std::fabs(a.x0 - b.x0) + std::fabs(a.y0 - b.y0) + std::fabs(a.x1 - b.x1) + std::fabs(a.y1 - b.y1)
        < 1;
}

// Blanks may be lost on the way.
bool isSameText(const char *a, const char *b)
{
    // The cast matters: bytes of UTF-8 above 127 would be negative as plain char and be skipped as
    // blanks.
    const auto next = [](const char *at) {
        while (*at && static_cast<unsigned char>(*at) <= ' ')
            ++at;
        return at;
    };
    // Both sides skip blanks before each comparison, so "a b" equals "ab". They are the same when
    // both have come to their closing zero together.
    for (a = next(a), b = next(b); *a && *a == *b; b = next(b + 1))
        a = next(a + 1);
    return *a == *b;
}

// Some programs change what it says, and leave the date.
bool saysTheSame(fz_context *ctx, const ofd_annot *annot, pdf_obj *dict)
{
    fz_buffer *text = kw_pdf_new_annot_contents(ctx, annot);
    // Compares what would be written today with what the file says. The name of the creator is
    // compared just where the sheet's words hold one.
    const bool same = isSameText(
        fz_string_from_buffer(ctx, text), pdf_dict_get_text_string(ctx, dict, PDF_NAME(Contents)));
    fz_drop_buffer(ctx, text);
    const char *creator = fz_xml_att(annot->element, "Creator");
    return same && (!creator || isSameText(creator, pdf_dict_get_text_string(ctx, dict, PDF_NAME(T))));
}

// Null when there are no own words, or somebody has changed the annotation since.
ofd_annot *readOwn(fz_context *ctx, ofd_page *sheet, pdf_page *page, pdf_obj *dict)
{
    ofd_xml *element = kw_pdf_own_words(ctx, dict);
    ofd_annot *annot = nullptr;
    if (!element)
        return nullptr;
    // It is set inside the try and read after it, so its value must survive a jump out.
    fz_var(annot);
    fz_try(ctx)
    {
        const char *written = fz_xml_att(element, "Written");
        // Own words count while the date kept in them is still the one in the file. The comparison
        // comes before the attribute is removed, since its string goes with it.
        const bool current = written && fz_xml_is_tag(element, "Annot")
            && !strcmp(written, pdf_dict_get_text_string(ctx, dict, PDF_NAME(M)));
        kw_xml_remove_attribute(ctx, element, "Written");
        // The import takes the tree over; words that are out of date are dropped here instead.
        if (current)
            annot = ofd_import_annot(ctx, sheet, element);
        else
            kw_drop_xml_tree(ctx, element);
        const fz_rect place = pdf_dict_get_rect(ctx, dict, PDF_NAME(Rect));
        // A matching date is not enough: the place, brought into the file's coordinates, and the
        // text must agree, too. Otherwise the imported one is deleted again, so that the caller
        // can read the annotation as a foreign one without having it twice.
        if (annot
            && (!isAlike(
                    fz_transform_rect(kw_pdf_annot_place(ctx, annot), kw_pdf_to_document(ctx, page)), place)
                || !saysTheSame(ctx, annot, dict))) {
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
    // Goes through the page's array itself, as MuPDF keeps links out of its list of annotations.
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, all); ++i) {
        pdf_obj *dict = pdf_array_get(ctx, all, i);
        const bool link = pdf_name_eq(ctx, pdf_dict_get(ctx, dict, PDF_NAME(Subtype)), PDF_NAME(Link));
        ofd_annot *annot = link ? readOwn(ctx, sheet, page, dict) : nullptr;
        if (annot) {
            // The array owns the object, so a reference of its own is taken for as long as the
            // annotation points to it.
            annot->link = pdf_keep_obj(ctx, dict);
            kw_pdf_take_target(ctx, annot);
        }
    }
}

} // namespace

ofd_xml *kw_pdf_own_words(fz_context *ctx, pdf_obj *dict)
{
    size_t length = 0;
    // A missing key gives a length of 0 and thus null, without any warning.
    const char *text = pdf_to_string(ctx, pdf_dict_gets(ctx, dict, own_annot_key), &length);
    ofd_xml *words = nullptr;
    fz_var(words);
    fz_try(ctx)
    {
        if (length)
            words = kw_parse_xml_tree(ctx, reinterpret_cast<const unsigned char *>(text), length);
    }
    // Words that cannot be parsed count as none, so one bad entry does not stop the reading of the
    // page.
    fz_catch(ctx)
    {
        fz_warn(ctx, "an annotation is read like those of others: %s", fz_caught_message(ctx));
        words = nullptr;
    }
    return words;
}

void kw_pdf_take_annot_flags(fz_context *ctx, ofd_annot *annot)
{
    if (ofd_annot_is_mask(annot)) // hides what it does, whatever others say
        return;
    const int flags = pdf_annot_flags(ctx, annot->twin);
    // The record and the attribute of the element are set together, so that what is shown and what
    // is written out agree.
    const auto take = [=](bool *record, const char *name, bool on) {
        *record = on;
        kw_xml_set_attribute(ctx, annot->element, name, on ? "true" : "false");
    };
    // Either of the two flags is enough to forbid changes, and either of the two below to hide it.
    take(&annot->read_only, "ReadOnly", flags & (PDF_ANNOT_IS_READ_ONLY | PDF_ANNOT_IS_LOCKED));
    take(&annot->visible, "Visible", !(flags & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW)));
    take(&annot->print, "Print", flags & PDF_ANNOT_IS_PRINT);
}

void kw_pdf_read_annots(fz_context *ctx, ofd_page *sheet, pdf_page *page)
{
    readLinks(ctx, sheet, page);
    for (pdf_annot *source = pdf_first_annot(ctx, page); source; source = pdf_next_annot(ctx, source)) {
        // A popup is the window of another annotation's remark and has nothing of its own to show.
        if (pdf_annot_type(ctx, source) == PDF_ANNOT_POPUP)
            continue;
        // The own words come first, as they hold the annotation as it was made. The outline drawn
        // from the file's data is what remains when they are absent or out of date.
        ofd_annot *annot = readOwn(ctx, sheet, page, pdf_annot_obj(ctx, source));
        if (!annot)
            annot = readForeign(ctx, sheet, source);
        if (!annot)
            continue;
        // Has to be set before the flags are taken, which are read from the twin. The reference
        // keeps it alive beyond this loop.
        annot->twin = pdf_keep_annot(ctx, source);
        annot->stands = ofd_annot_drawn_area(annot);
        kw_pdf_take_annot_flags(ctx, annot);
        kw_pdf_take_looks(ctx, annot);
    }
}
