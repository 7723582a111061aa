/*
 * Gives the annotations of a written copy looks and flags with which other readers show them as
 * the window does. On each page the copy's own annotations are tested first; only if one needs
 * looks is the same page of the shown document loaded, and what is drawn there is carried over by
 * its place in the Annots array. Both documents must therefore list their annotations in the same
 * order. Flags are changed last on a page, since the test for looks reads the old ones.
 */
#include "engine/pdf/stated.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/annot_borders.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"

namespace {

// ---- annotations (ISO 32000-2, 12.5) ----

struct Page {
    pdf_document *pdf;
    // Of the copy too: an index in it stands for the same annotation as on the shown page.
    pdf_obj *annots;
    // Rotate in degrees, which a page may inherit; 0 where it is missing.
    int turn;
    bool fields; // all of them are drawn by their reader
};

// For null or a missing Subtype this is PDF_ANNOT_UNKNOWN, which isShown refuses.
int typeOf(fz_context *ctx, pdf_obj *annot)
{
    return pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)));
}

// What somebody masks on the screen alone is his choice.
bool isShown(fz_context *ctx, pdf_obj *annot)
{
    const int type = typeOf(ctx, annot);
    return type != PDF_ANNOT_LINK && type != PDF_ANNOT_POPUP && type != PDF_ANNOT_UNKNOWN
        && !(pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
        && !kw_pdf_is_mask(ctx, annot);
}

// It is printed, and on the page at any zoom. Only the signs of notes never turn (12.5.6.4).
int flagsFor(fz_context *ctx, pdf_obj *annot)
{
    // Print is 4, NoZoom 8 and NoRotate 16: a visible stamp with 24 ends with 4, while a visible
    // note with 24 keeps both and gets 28.
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F)),
              beside = typeOf(ctx, annot) == PDF_ANNOT_TEXT ? 0
                                                            : PDF_ANNOT_IS_NO_ZOOM | PDF_ANNOT_IS_NO_ROTATE;
    if (typeOf(ctx, annot) == PDF_ANNOT_LINK) // most frames are for those who click
        return kw_pdf_says_something(ctx, annot) ? flags | PDF_ANNOT_IS_PRINT : flags;
    // What goes when the pointer comes would be there on paper alone.
    return isShown(ctx, annot) ? (flags | PDF_ANNOT_IS_PRINT) & ~(beside | PDF_ANNOT_IS_TOGGLE_NO_VIEW)
                               : flags;
}

// Whether it is drawn upright on a turned page.
bool staysUpright(fz_context *ctx, const Page &page, pdf_obj *annot)
{
    // Asks for a flag that is set now and that flagsFor would clear. Once the new flags are
    // written this is false, so looks have to be made before.
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    return page.turn && flags & ~flagsFor(ctx, annot) & PDF_ANNOT_IS_NO_ROTATE;
}

// Looks are wanted where readers would draw the field themselves, where the annotation stands
// upright on a turned page, or where no stream is found, neither as AP/N itself nor in it under
// the state in AS. A field that is Off may go without one.
bool wantsLooks(fz_context *ctx, const Page &page, pdf_obj *annot)
{
    pdf_obj *const looks = pdf_dict_getp(ctx, annot, "AP/N"),
                   *const state = pdf_dict_get(ctx, annot, PDF_NAME(AS));
    const bool isField = typeOf(ctx, annot) == PDF_ANNOT_WIDGET;
    return isShown(ctx, annot)
        && ((page.fields && isField) || staysUpright(ctx, page, annot)
            || (!pdf_is_stream(ctx, looks) && !(isField && pdf_name_eq(ctx, state, PDF_NAME(Off)))
                && !pdf_is_stream(ctx, pdf_dict_get(ctx, looks, state))));
}

// A form that shows these looks, or nothing; a new reference.
pdf_obj *newForm(fz_context *ctx, const Page &page, pdf_obj *looks, fz_matrix m, fz_rect place)
{
    // The matrix goes into the content, not into the form's Matrix, so that the form's box can be
    // given in page coordinates. Without looks the content stays empty, and the form shows
    // nothing.
    return kw_with(ctx, pdf_new_dict(ctx, page.pdf, 1), pdf_drop_obj, [&](pdf_obj *resources) {
        return kw_with(ctx, fz_new_buffer(ctx, 64), fz_drop_buffer, [&](fz_buffer *content) {
            if (looks) {
                pdf_dict_putp(ctx, resources, "XObject/Looks", looks);
                fz_append_printf(
                    ctx, content, "%g %g %g %g %g %g cm /Looks Do", m.a, m.b, m.c, m.d, m.e, m.f);
            }
            return pdf_new_xobject(ctx, page.pdf, place, fz_identity, resources, content);
        });
    });
}

// Its looks were drawn for the window alone, or turned by it.
void keepLooks(fz_context *ctx, const Page &page, pdf_annot *annot, pdf_obj *own, pdf_graft_map *map)
{
    // The shown document: `annot` belongs to it, `own` and page.pdf to the copy.
    pdf_document *const pdf = pdf_annot_page(ctx, annot)->doc;
    const int type = pdf_widget_type(ctx, annot);
    const bool isUpright = staysUpright(ctx, page, own),
               isButton = type == PDF_WIDGET_TYPE_CHECKBOX || type == PDF_WIDGET_TYPE_RADIOBUTTON;
    // MuPDF keeps the looks that it makes itself in a local xref. Unless that is pushed, only
    // those of the file are found.
    pdf_annot_push_local_xref(ctx, annot);
    kw_with(ctx, annot, pdf_annot_pop_local_xref, [=](pdf_annot *) {
        pdf_obj *const shown = pdf_annot_ap(ctx, annot), *state = pdf_dict_get(ctx, own, PDF_NAME(AS));
        // Looks of a button are filed under the name of its state, so it needs one.
        if (isButton && !state)
            pdf_dict_put(ctx, own, PDF_NAME(AS), state = PDF_NAME(Off));
        const bool isDrawn = pdf_is_stream(ctx, shown) && pdf_is_local_object(ctx, pdf, shown);
        const fz_rect box = pdf_dict_get_rect(ctx, own, PDF_NAME(Rect));
        if (!pdf_is_stream(ctx, shown) && !isButton) // others may draw something
            pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, own, PDF_NAME(AP), 1), PDF_NAME(N),
                newForm(ctx, page, nullptr, fz_identity, box));
        // Looks of the file that need no turning stand in the copy already.
        if (!pdf_is_stream(ctx, shown) || (!isDrawn && !isUpright))
            return;
        fz_matrix toPage = pdf_annot_transform(ctx, annot);
        // With Rect [100 700 120 720] and a turn of 90, the corner (100, 720) stays, (120, 720)
        // goes to (100, 740) and (100, 700) to (120, 720): looks that fill the Rect now take [100
        // 720 120 740].
        if (isUpright) // round its upper left corner (12.5.3)
            toPage = fz_concat(toPage,
                fz_pre_translate(
                    fz_pre_rotate(fz_translate(box.x0, box.y1), float(page.turn)), -box.x0, -box.y1));
        const fz_rect place = fz_transform_rect(pdf_dict_get_rect(ctx, shown, PDF_NAME(BBox)),
            fz_concat(pdf_dict_get_matrix(ctx, shown, PDF_NAME(Matrix)), toPage));
        // Looks from the local xref have to be grafted. Those of the file are named by their
        // number alone, which holds only while the copy has the same numbers as the document.
        pdf_obj *const kept = isDrawn ? pdf_graft_mapped_object(ctx, map, shown)
                                      : pdf_new_indirect(ctx, page.pdf, pdf_to_num(ctx, shown), 0);
        kw_with(ctx, kept, pdf_drop_obj, [=](pdf_obj *looks) {
            pdf_obj *const all = pdf_dict_put_dict(ctx, own, PDF_NAME(AP), 1),
                           *const put = isButton ? pdf_dict_put_dict(ctx, all, PDF_NAME(N), 1) : all;
            // A button gets a dictionary with its present state alone, others the form itself. The
            // put takes over a reference and kw_with drops its own, hence the pdf_keep_obj.
            pdf_dict_put_drop(ctx, put, isButton ? state : PDF_NAME(N),
                isUpright ? newForm(ctx, page, looks, toPage, place) : pdf_keep_obj(ctx, looks));
            // A turned form has this same box, so readers neither move nor stretch it.
            pdf_dict_put_rect(ctx, own, PDF_NAME(Rect), place);
        });
    });
}

void keepAllLooks(fz_context *ctx, pdf_document *shown, const Page &page, int number)
{
    kw_with(ctx, kw_pdf_load_filled_page(ctx, &shown->super, number), fz_drop_page, [&](fz_page *loaded) {
        // One a page: the next one's looks take the numbers of these.
        kw_with(ctx, pdf_new_graft_map(ctx, page.pdf), pdf_drop_graft_map, [&](pdf_graft_map *map) {
            pdf_page *const pdf = pdf_page_from_fz_page(ctx, loaded);
            pdf_obj *const annots = pdf_dict_get(ctx, pdf->obj, PDF_NAME(Annots));
            // MuPDF keeps form fields in a list apart from the other annotations.
            for (pdf_annot *annot : { pdf_first_annot(ctx, pdf), pdf_first_widget(ctx, pdf) })
                for (; annot; annot = pdf_next_annot(ctx, annot)) {
                    // What isn't found gives -1 and so a null `own`, which wantsLooks turns down.
                    const int place = pdf_array_find(ctx, annots, pdf_annot_obj(ctx, annot));
                    if (pdf_obj *const own = pdf_array_get(ctx, page.annots, place);
                        wantsLooks(ctx, page, own))
                        keepLooks(ctx, page, annot, own, map);
                }
        });
    });
}

// Where nothing would be left of the page, or a box isn't one, readers choose for themselves what they show.
void keepSize(fz_context *ctx, pdf_obj *page)
{
    fz_rect shown;
    fz_matrix matrix;
    pdf_obj *const seen = pdf_dict_get_inheritable(ctx, page, PDF_NAME(CropBox)),
                   *const sheet = pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox));
    // A sheet of [0 0 595 842] with a CropBox of [600 0 700 100] shares nothing with it and goes
    // on to be rewritten; without a CropBox four entries in MediaBox are enough.
    if (pdf_array_len(ctx, sheet) == 4
        && (!seen
            || (pdf_array_len(ctx, seen) == 4
                && !fz_is_empty_rect(fz_intersect_rect(pdf_to_rect(ctx, seen), pdf_to_rect(ctx, sheet))))))
        return;
    // The box that MuPDF settles on becomes both boxes, which leaves other readers no choice.
    pdf_page_obj_transform(ctx, page, &shown, &matrix);
    pdf_dict_put_rect(ctx, page, PDF_NAME(MediaBox), shown);
    pdf_dict_put_rect(ctx, page, PDF_NAME(CropBox), shown);
}

} // namespace

void kw_pdf_state_looks(fz_context *ctx, pdf_document *shown, pdf_document *copy)
{
    pdf_obj *const form = pdf_dict_getp(ctx, pdf_trailer(ctx, copy), "Root/AcroForm");
    const bool fields = pdf_to_bool(ctx, pdf_dict_gets(ctx, form, "NeedAppearances"));
    for (int i = 0; i < pdf_count_pages(ctx, copy); ++i) {
        pdf_obj *const object = pdf_lookup_page_obj(ctx, copy, i);
        const Page page = { copy, pdf_dict_get(ctx, object, PDF_NAME(Annots)),
            pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, object, PDF_NAME(Rotate))), fields };
        keepSize(ctx, object);
        const int count = pdf_array_len(ctx, page.annots);
        bool wanted = false;
        // One that wants looks is enough to load the page; keepAllLooks asks again for each.
        for (int k = 0; k < count && !wanted; ++k)
            wanted = wantsLooks(ctx, page, pdf_array_get(ctx, page.annots, k));
        if (wanted)
            keepAllLooks(ctx, shown, page, i);
        for (int k = 0; k < count; ++k) {
            pdf_obj *const annot = pdf_array_get(ctx, page.annots, k);
            const int flags = flagsFor(ctx, annot);
            for (const char *unknown : { "BM", "FixedPrint" }) // to this window
                if (pdf_dict_gets(ctx, annot, unknown))
                    pdf_dict_dels(ctx, annot, unknown);
            // A missing F reads as 0, so an annotation whose flags stay 0 gets no entry.
            if (flags != pdf_dict_get_int(ctx, annot, PDF_NAME(F)))
                pdf_dict_put_int(ctx, annot, PDF_NAME(F), flags);
        }
    }
    // Only now that the looks stand in the copy: with this entry readers would draw the fields
    // anew.
    if (fields)
        pdf_dict_dels(ctx, form, "NeedAppearances");
}
