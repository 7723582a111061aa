/*
 * Keeps the annotations of a PDF page in step with their records on a sheet, the single page of an
 * OFD document laid over it. The sheet is as large as the media box and measured in millimetres;
 * kw_pdf_fit_annot_sheet puts crop and turn into its matrix alone, so records need no change when
 * those do. A record reaches the document through `twin`, MuPDF's annotation, or `link`, an entry
 * of the page's Annots array. Both are counted references, and kw_pdf_hand_on_annots exchanges
 * them when the page is loaded anew. Removal finds the place in Annots first, then deletes, then
 * frees the answers.
 */
#include "engine/pdf/annots.h"

#include "engine/mupdf/annot_borders.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/run/path.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"

// Several kinds share one PDF type: PDF_ANNOT_SQUARE stands for rectangles and for both masks.
// Only in the first 14 rows does each PDF type occur once, so only there can a type be turned back
// into one kind. A new row that is only written belongs below them, and the size must grow with
// it, as too few rows would leave zeroed entries at the end.
const kw_pdf_annot_kind kw_pdf_annot_kinds[30] = {
    { KWPW_ANNOT_FREE_TEXT, PDF_ANNOT_FREE_TEXT },
    { KWPW_ANNOT_LINE, PDF_ANNOT_LINE },
    { KWPW_ANNOT_RECTANGLE, PDF_ANNOT_SQUARE },
    { KWPW_ANNOT_ELLIPSE, PDF_ANNOT_CIRCLE },
    { KWPW_ANNOT_POLYGON, PDF_ANNOT_POLYGON },
    { KWPW_ANNOT_POLY_LINE, PDF_ANNOT_POLY_LINE },
    { KWPW_ANNOT_HIGHLIGHT, PDF_ANNOT_HIGHLIGHT },
    { KWPW_ANNOT_UNDERLINE, PDF_ANNOT_UNDERLINE },
    { KWPW_ANNOT_SQUIGGLY, PDF_ANNOT_SQUIGGLY },
    { KWPW_ANNOT_STRIKE_OUT, PDF_ANNOT_STRIKE_OUT },
    { KWPW_ANNOT_STAMP, PDF_ANNOT_STAMP },
    { KWPW_ANNOT_PENCIL, PDF_ANNOT_INK },
    { KWPW_ANNOT_NOTE_BOX, PDF_ANNOT_TEXT },
    { KWPW_ANNOT_OTHER_WATERMARK, PDF_ANNOT_WATERMARK },
    // From here on only written.
    { KWPW_ANNOT_NOTE_BOX, PDF_ANNOT_FREE_TEXT },
    { KWPW_ANNOT_ARROW, PDF_ANNOT_LINE },
    { KWPW_ANNOT_PAPER_MASK, PDF_ANNOT_SQUARE },
    { KWPW_ANNOT_SCREEN_MASK, PDF_ANNOT_SQUARE },
    { KWPW_ANNOT_RECTANGLE_DS, PDF_ANNOT_SQUARE },
    { KWPW_ANNOT_CLOUD, PDF_ANNOT_POLYGON },
    { KWPW_ANNOT_ADD_REVISION, PDF_ANNOT_HIGHLIGHT },
    { KWPW_ANNOT_DELETE_REVISION, PDF_ANNOT_STRIKE_OUT },
    { KWPW_ANNOT_REPLACE, PDF_ANNOT_STRIKE_OUT },
    { KWPW_ANNOT_MOVED_OUT, PDF_ANNOT_SQUIGGLY },
    { KWPW_ANNOT_CHAPTER, PDF_ANNOT_STAMP },
    { KWPW_ANNOT_PRE_SEAL, PDF_ANNOT_STAMP },
    { KWPW_ANNOT_AFFIX, PDF_ANNOT_STAMP },
    { KWPW_ANNOT_TEXT_WATERMARK, PDF_ANNOT_WATERMARK },
    { KWPW_ANNOT_PICTURE_WATERMARK, PDF_ANNOT_WATERMARK },
    { KWPW_ANNOT_TILED_WATERMARK, PDF_ANNOT_WATERMARK },
};

fz_matrix kw_pdf_to_document(fz_context *ctx, pdf_page *page)
{
    // MuPDF's matrix leads from the document's units to the page as shown, turned and cropped with
    // y downwards. The way back is its inverse; the box is not needed here.
    fz_rect box;
    fz_matrix shown;
    pdf_page_transform(ctx, page, &box, &shown);
    return fz_invert_matrix(shown);
}

fz_rect kw_pdf_annot_area(const ofd_annot *annot)
{
    return fz_transform_rect(ofd_annot_drawn_area(annot), ofd_page_to_device(annot->page, fz_identity));
}

fz_rect kw_pdf_annot_area_with_lines(fz_context *ctx, const ofd_annot *annot)
{
    // Objects in the appearance count from its upper left corner, so each path is moved by own.x0
    // and own.y0 before it is compared with the annotation's area.
    const fz_rect own = ofd_annot_drawn_area(annot);
    fz_rect all = own;
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        if (!fz_xml_is_tag(object, "PathObject") || !ofd_is_stroked(object, true))
            continue;
        const fz_rect path = fz_translate_rect(
            ofd_path_object_bbox(ctx, annot->page->doc, annot->page, object), own.x0, own.y0);
        // What lies outside by more than its line is cut off.
        const float line = ofd_float_attribute(object, "LineWidth", 0.353f) / 2;
        // With a LineWidth of 1 the area may be exceeded by 0.5 + 0.1. If it spans 10 to 20, a
        // path box from 9.5 to 20.5 fits into 9.4 to 20.6 and widens the result; one that begins
        // at 8 does not, and leaves it as it was.
        if (fz_contains_rect(fz_expand_rect(own, line + 0.1f), path))
            all = fz_union_rect(all, path);
    }
    return fz_transform_rect(all, ofd_page_to_device(annot->page, fz_identity));
}

fz_rect kw_pdf_annot_place(fz_context *ctx, const ofd_annot *annot)
{
    // The mark counts by being there, whatever its value.
    return fz_xml_att(annot->element, room_for_lines_mark) ? kw_pdf_annot_area_with_lines(ctx, annot)
                                                           : kw_pdf_annot_area(annot);
}

// A picture that only the document has cannot be drawn again. What others drew is stretched as it is, for the
// sheet knows no more of it than an outline.
bool kw_pdf_take_looks(fz_context *ctx, ofd_annot *annot)
{
    // Works on a copy, for the attributes and outlines removed below must stay in the annotation
    // itself.
    ofd_xml *copy = kw_xml_copy(ctx, nullptr, ofd_annot_appearance(annot));
    bool can = false;
    for (ofd_xml *object = fz_xml_down(copy); object; object = fz_xml_next(object)) {
        can = !fz_xml_is_tag(object, "ImageObject") || fz_xml_att(object, "ResourceID");
        if (!fz_xml_att(annot->element, foreign_annot_mark))
            continue;
        kw_xml_remove_attribute(ctx, object, "Boundary");
        if (ofd_xml *outline = fz_xml_find_down(object, "AbbreviatedData"))
            kw_xml_remove(ctx, outline);
    }
    // Where the annotation stands is no part of its looks. Without the Boundary, one that was only
    // moved gives the same text as before.
    kw_xml_remove_attribute(ctx, copy, "Boundary");
    fz_buffer *text = kw_xml_element_to_buffer(ctx, copy);
    kw_drop_xml_tree(ctx, copy);
    const char *looks = fz_string_from_buffer(ctx, text);
    // Compared before the new text is stored. Since it is stored in either case, a second call
    // without an edit in between answers false.
    const bool changed = can && annot->looks != looks;
    annot->looks = looks;
    fz_drop_buffer(ctx, text);
    return changed;
}

// Joins the lines of the appearance with "\r", the line end of PDF texts, and falls back on the
// remark only if they give nothing. The caller drops the buffer.
fz_buffer *kw_pdf_new_annot_contents(fz_context *ctx, const ofd_annot *annot)
{
    fz_buffer *text = fz_new_buffer(ctx, 64);
    for (ofd_xml *object = fz_xml_down(ofd_annot_appearance(annot)); object; object = fz_xml_next(object)) {
        if (!fz_xml_is_tag(object, "TextObject"))
            continue;
        const char *line = kw_xml_get_text(fz_xml_find_down(object, "TextCode"));
        // The separator depends on what is there already, so empty lines at the start vanish: "",
        // "b" gives "b", while "a", "", "b" gives "a\r\rb".
        fz_append_printf(ctx, text, "%s%s", text->len ? "\r" : "", line ? line : "");
    }
    const char *remark = kw_xml_get_text(fz_xml_find_down(annot->element, "Remark"));
    if (!text->len && remark)
        fz_append_string(ctx, text, remark);
    return text;
}

// Walks the Annots array and MuPDF's list side by side, because the list doesn't tell places in
// the array. For Link, Highlight, Popup, Ink and the twin of the Ink, places 0 and 2 are passed
// over without a step in the list, and the answer is 3.
int kw_pdf_place_of_annot(fz_context *ctx, pdf_page *page, pdf_annot *twin)
{
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    pdf_annot *next = pdf_first_annot(ctx, page); // in the same order, without what is no comment
    for (int i = 0; next && i < pdf_array_len(ctx, all); ++i) {
        pdf_obj *type = pdf_dict_get(ctx, pdf_array_get(ctx, all, i), PDF_NAME(Subtype));
        if (type == PDF_NAME(Link) || type == PDF_NAME(Popup) || type == PDF_NAME(Widget))
            continue;
        // Different subtypes show that the two lists have drifted apart. Then no place is better
        // than a wrong one, by which a caller would delete another annotation.
        if (next == twin)
            return type == pdf_dict_get(ctx, pdf_annot_obj(ctx, twin), PDF_NAME(Subtype)) ? i : -1;
        next = pdf_next_annot(ctx, next);
    }
    return -1;
}

static fz_rect mediaBox(fz_context *ctx, pdf_page *page)
{
    // A page may leave its MediaBox to a parent in the page tree, so a plain lookup would not do.
    return pdf_to_rect(ctx, pdf_dict_get_inheritable(ctx, page->obj, PDF_NAME(MediaBox)));
}

void kw_pdf_fit_annot_sheet(fz_context *ctx, pdf_page *page, ofd_page *sheet)
{
    const fz_rect media = mediaBox(ctx, page);
    // From millimetres on the sheet, counted from its upper left corner, to the document's units,
    // counted upwards: y = 0 becomes media.y1, and larger values go down from there.
    const fz_matrix document = { 1 / mm_of_point, 0, 0, -1 / mm_of_point, media.x0, media.y1 };
    // On to the page as shown, still in points; the scale below makes them millimetres again. For
    // a page that is neither cropped, turned nor scaled all this comes to the identity.
    fz_matrix shown = fz_concat(document, fz_invert_matrix(kw_pdf_to_document(ctx, page)));
    sheet->fix->matrix = fz_concat(shown, fz_scale(mm_of_point, mm_of_point));
}

void kw_pdf_hand_on_annots(fz_context *ctx, ofd_page *sheet, pdf_page *from, pdf_page *to)
{
    pdf_obj *before = pdf_dict_get(ctx, from->obj, PDF_NAME(Annots)),
            *now = pdf_dict_get(ctx, to->obj, PDF_NAME(Annots));
    for (ofd_annot *annot : sheet->annots) {
        // The place in the old array is all that the two states have in common: an entry at place
        // 4 before is the one at place 4 now. `from` must therefore still be alive and unchanged
        // here.
        const int place = annot->link ? pdf_array_find(ctx, before, annot->link) : -1;
        pdf_drop_obj(ctx, annot->link);
        annot->link = place < 0 ? nullptr : pdf_keep_obj(ctx, pdf_array_get(ctx, now, place));
        if (!annot->twin)
            continue;
        pdf_annot *old = pdf_first_annot(ctx, from), *twin = pdf_first_annot(ctx, to);
        // Both lists advance together until the old twin is met. If either ends first the record
        // loses its twin, rather than getting one of another annotation.
        while (old && twin && old != annot->twin) {
            old = pdf_next_annot(ctx, old);
            twin = pdf_next_annot(ctx, twin);
        }
        pdf_drop_annot(ctx, annot->twin);
        annot->twin = old && twin ? pdf_keep_annot(ctx, twin) : nullptr;
    }
}

ofd_page *kw_pdf_new_annot_sheet(fz_context *ctx, pdf_page *page, kwpw_document *handle)
{
    // Begins at 0, 0 even where the media box does not; kw_pdf_fit_annot_sheet adds its corner.
    const fz_rect media = mediaBox(ctx, page), box = { 0, 0, media.x1 - media.x0, media.y1 - media.y0 };
    ofd_document *doc = ofd_new_document(ctx, &box);
    ofd_page *sheet = nullptr;
    fz_var(sheet);
    fz_try(ctx)
    {
        doc->handle = handle;
        doc->run_flags |= RUN_PLAIN_DEVICE | RUN_OUTLINES;
        sheet = ofd_load_page(ctx, doc, 0);
        kw_pdf_fit_annot_sheet(ctx, page, sheet);
        kw_pdf_read_annots(ctx, sheet, page);
    }
    fz_always(ctx) fz_drop_document(ctx, &doc->super); // the sheet keeps it
    fz_catch(ctx)
    {
        // A sheet that was read only in part is not handed out. Dropping it lets go of the
        // document, too.
        if (sheet)
            fz_drop_page(ctx, &sheet->super);
        fz_rethrow(ctx);
    }
    return sheet;
}

// Answers whether there were any.
static bool freeAnswers(fz_context *ctx, pdf_page *page, pdf_obj *gone)
{
    bool any = false;
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, all); ++i) {
        pdf_obj *answer = pdf_array_get(ctx, all, i), *to = pdf_dict_get(ctx, answer, PDF_NAME(IRT));
        // 0 means equal here: answers to other comments are passed over.
        if (!to || pdf_objcmp_resolve(ctx, to, gone))
            continue;
        any = true;
        pdf_dict_del(ctx, answer, PDF_NAME(IRT));
        pdf_dict_dels(ctx, answer, "RT"); // in which way it answers
        // Most answers are seen in the thread alone: now that it is gone, on the page. "Accepted" and the like
        // say nothing there.
        const int flags = pdf_dict_get_int(ctx, answer, PDF_NAME(F));
        // Flags of 6, hidden and printed, become 4; the others stay as they are.
        if (flags & PDF_ANNOT_IS_HIDDEN && !pdf_dict_gets(ctx, answer, "State"))
            pdf_dict_put_int(ctx, answer, PDF_NAME(F), flags & ~PDF_ANNOT_IS_HIDDEN);
    }
    return any;
}

static void emptyAnnot(fz_context *ctx, pdf_obj *gone)
{
    // The popup is reached through the annotation alone, so it has to be emptied first. Both are
    // cleared in place, since other objects may still refer to them and would otherwise keep the
    // text.
    pdf_obj *popup = pdf_dict_get(ctx, gone, PDF_NAME(Popup));
    while (pdf_dict_len(ctx, popup) > 0)
        pdf_dict_del(ctx, popup, pdf_dict_get_key(ctx, popup, 0));
    while (pdf_dict_len(ctx, gone) > 0)
        pdf_dict_del(ctx, gone, pdf_dict_get_key(ctx, gone, 0));
}

void kw_pdf_empty_annot(fz_context *ctx, pdf_page *page, pdf_obj *gone)
{
    freeAnswers(ctx, page, gone);
    emptyAnnot(ctx, gone);
}

void kw_pdf_remove_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot)
{
    pdf_obj *const dict = annot->twin ? pdf_annot_obj(ctx, annot->twin) : annot->link;
    const bool forGood = kw_pdf_delete_for_good(ctx, page->doc);
    if (forGood)
        kw_pdf_untag_annot(ctx, page->doc, dict);
    pdf_obj *all = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    // Place and length are taken before the deletion, after which MuPDF's list no longer has the
    // twin to search for.
    const int place = annot->link ? pdf_array_find(ctx, all, annot->link)
        : annot->twin             ? kw_pdf_place_of_annot(ctx, page, annot->twin)
                                  : -1;
    const int count = pdf_array_len(ctx, all);
    if (annot->twin)
        pdf_delete_annot(ctx, page, annot->twin);
    // The length tells whether the entry is still there. With 5 entries before and 4 now, deleting
    // again would take the neighbour.
    if (place >= 0 && pdf_array_len(ctx, all) == count) // MuPDF did not find it: see kw_pdf_write_annot
        pdf_array_delete(ctx, all, place);
    const bool answered = freeAnswers(ctx, page, dict);
    if (forGood)
        emptyAnnot(ctx, dict);
    // Answers may just have lost their hidden flag in the document, so their records read the
    // flags again.
    for (ofd_annot *answer : annot->page->annots)
        if (answered && answer->twin && answer != annot)
            kw_pdf_take_annot_flags(ctx, answer);
}

void kw_pdf_run_shown_annots(
    fz_context *ctx, pdf_page *page, const ofd_page *sheet, fz_device *device, fz_cookie *cookie)
{
    // Counted first, so that a sheet without hidden records, the usual case, spares the search
    // through all records for each annotation.
    int hidden = 0;
    for (const ofd_annot *record : sheet->annots)
        hidden += record->hidden;
    const auto isHidden = [=](const pdf_annot *annot) {
        for (const ofd_annot *record : sheet->annots)
            if (record->hidden && record->twin == annot)
                return true;
        return false;
    };
    kw_pdf_run_link_borders(ctx, page, device, fz_identity, "View");
    // `cookie` may be null. An abort is looked for before each annotation, so those not yet begun
    // are left out.
    for (pdf_annot *annot = pdf_first_annot(ctx, page); annot && !(cookie && cookie->abort);
         annot = pdf_next_annot(ctx, annot))
        if (hidden == 0 || !isHidden(annot))
            pdf_run_annot(ctx, annot, device, fz_identity, cookie);
}
