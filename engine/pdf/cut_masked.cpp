/*
 * Redraws pages as a single picture, and clears words that masks cover out of annotations, fields
 * and other objects. To redraw a page, it is recorded as a display list, its annotations and
 * fields are sorted out, and the recording comes back as one form that is the page's whole
 * content. To clear words, dictionaries are searched for the texts in a kw_covered_text, and what
 * tells them is starred, deleted or renamed. Hidden layers are handled apart: what draws them is
 * first gathered over the pages, then drawn anew in one go. MuPDF raises by jumping past
 * destructors, so what must be freed is released in fz_always or through kw_with.
 */
#include "engine/pdf/cut_masked.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/layer_rules.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/covered_drawings.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/drawn_anew.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <cstring>

namespace {

using Masks = std::vector<fz_rect>;

// The caller has to drop the list. Annotations are recorded only on request: cutMasked asks for
// them when there are no masks, and stays must agree with that choice, or an annotation would be
// seen twice or be lost.
fz_display_list *recordPicture(fz_context *ctx, pdf_page *page, bool annots)
{
    // Comes before the recording, which catches the fields as they look at that moment.
    kw_pdf_fill_fields(ctx, &page->super);
    return kw_record(ctx, pdf_bound_page(ctx, page), [&](fz_device *device) {
        kw_run_page_out(ctx, &page->super, device, fz_identity, true, annots, true);
    });
}

// It is drawn in a document of its own: its fonts, cut down to what it shows, must not be taken for those of
// other pages.
pdf_obj *addForm(fz_context *ctx, pdf_document *pdf, fz_rect bounds, fz_display_list *list)
{
    // The form that is returned belongs to the caller. It has to be a copy in the target document,
    // as the one it was drawn in is gone by then.
    kw_pdf_maker *maker = new kw_pdf_maker;
    pdf_obj *drawn = nullptr, *form = nullptr;
    fz_var(drawn);
    fz_var(form);
    fz_try(ctx)
    {
        maker->pdf = pdf_create_document(ctx);
        drawn = kw_pdf_add_drawn_form(ctx, maker, bounds, list);
        // Must come before the graft, which copies the fonts as they are at that moment.
        // Afterwards the cut would reach only the document that is thrown away.
        kw_pdf_subset_fonts(ctx, maker);
        form = pdf_graft_object(ctx, pdf, drawn);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, drawn);
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return form;
}

// Makes the form the whole content of the page. The page's dictionary takes a reference of its
// own, so the caller still has to drop the one it holds.
void show(fz_context *ctx, pdf_page *page, pdf_obj *form)
{
    const fz_rect bounds = pdf_bound_page(ctx, page);
    // The form counts upwards from its lower left corner, the shown page downwards from its top.
    // With bounds 0 0 600 800 the form's point (0, 0) goes to (0, 800), and (0, 800) goes to (0,
    // 0). The second matrix leads from there into the coordinates of the document.
    const fz_matrix at = fz_concat(
        fz_make_matrix(1, 0, 0, -1, bounds.x0, bounds.y1), kw_pdf_to_document(ctx, page));
    fz_buffer *text = nullptr;
    fz_var(text);
    fz_try(ctx)
    {
        text = fz_new_buffer(ctx, 64);
        fz_append_printf(ctx, text, "%g %g %g %g %g %g cm /Page Do\n", at.a, at.b, at.c, at.d, at.e, at.f);
        pdf_dict_put_drop(
            ctx, page->obj, PDF_NAME(Contents), pdf_add_stream(ctx, page->doc, text, nullptr, 0));
        // A new dictionary rather than an entry in the old one, so that the page no longer leads
        // to its former fonts and images. Being the page's own, it also goes before resources
        // inherited from the page tree.
        pdf_obj *resources = pdf_dict_put_dict(ctx, page->obj, PDF_NAME(Resources), 1);
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, resources, PDF_NAME(XObject), 1), PDF_NAME(Page), form);
    }
    fz_always(ctx) fz_drop_buffer(ctx, text);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Links need a walk of their own, as MuPDF does not list them among a page's annotations. It goes
// backwards so that a deletion does not move the entries still to come.
void removeLinks(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    // Masks are compared in the coordinates of the shown page, but Rect is in those of the
    // document, so the matrix is turned round.
    const fz_matrix shown = fz_invert_matrix(kw_pdf_to_document(ctx, page));
    pdf_obj *annots = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = pdf_array_len(ctx, annots) - 1; i >= 0; --i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i);
        if (pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Link))
            && !kw_is_beside_masks(
                *masks, fz_transform_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)), shown)))
            pdf_array_delete(ctx, annots, i);
    }
}

// Those stay that are seen beside the masks, but not the files that they have. Without masks the others are
// part of the picture.
bool stays(fz_context *ctx, const Masks &masks, pdf_annot *annot)
{
    const int kind = pdf_annot_type(ctx, annot);
    // No masks means that recordPicture has drawn the annotations, so of these only paper masks
    // stay. Notes and popups take the test below even then.
    if (masks.empty() && kind != PDF_ANNOT_TEXT && kind != PDF_ANNOT_POPUP)
        return kw_pdf_is_paper_mask(ctx, annot);
    const int flags = pdf_annot_flags(ctx, annot);
    return kw_pdf_is_paper_mask(ctx, annot)
        || (kw_is_beside_masks(masks, pdf_bound_annot(ctx, annot))
            && !(flags & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
            && !pdf_dict_get(ctx, pdf_annot_obj(ctx, annot), PDF_NAME(FS)));
}

// Fields become part of the picture: others know their values, too.
void removeAnnots(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    std::vector<pdf_annot *> *gone = new std::vector<pdf_annot *>;
    fz_try(ctx)
    {
        // Removal waits until this walk is over, since it would free the very annotation from
        // which the next one is found.
        for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot)) {
            if (!stays(ctx, *masks, annot))
                gone->push_back(annot);
            // Annotations that stay lose these looks, too: they are drawn only while the pointer
            // presses or hovers, and could show something other than the normal look.
            pdf_obj *const looks = pdf_dict_get(ctx, pdf_annot_obj(ctx, annot), PDF_NAME(AP));
            for (pdf_obj *below : { PDF_NAME(D), PDF_NAME(R) }) // the pointer
                if (looks)
                    pdf_dict_del(ctx, looks, below);
        }
        // MuPDF keeps widgets in a list of their own, which the walk above does not meet. They go
        // without being asked whether they stay.
        for (pdf_annot *field = pdf_first_widget(ctx, page); field; field = pdf_next_widget(ctx, field))
            gone->push_back(field);
        for (pdf_annot *annot : *gone)
            kw_pdf_remove_annot(ctx, page, annot);
        removeLinks(ctx, page, masks);
    }
    fz_always(ctx) delete gone;
    fz_catch(ctx) fz_rethrow(ctx);
}

void cutMasked(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    // Recorded while the fields are still there. After removeAnnots their values would be missing
    // from the picture.
    fz_display_list *list = recordPicture(ctx, page, masks->empty());
    fz_try(ctx)
    {
        removeAnnots(ctx, page, masks);
        kw_with(ctx, addForm(ctx, page->doc, pdf_bound_page(ctx, page), list), pdf_drop_obj,
            [=](pdf_obj *form) { show(ctx, page, form); });
        kw_pdf_forget_copies(ctx, page->doc, page->obj);
        kw_pdf_set_redacted(page->doc);
    }
    fz_always(ctx) fz_drop_display_list(ctx, list);
    fz_catch(ctx) fz_rethrow(ctx);
}

using Names = std::initializer_list<const char *>;

bool isOneOf(const char *name, Names names)
{
    return std::any_of(names.begin(), names.end(), [name](const char *one) { return !strcmp(name, one); });
}

// Takes what is covered from all that a dictionary says but what is `shown`, and answers whether there was
// something. What only programs read is of no use with stars.
bool forgetIn(fz_context *ctx, const kw_covered_text &covered, int page, pdf_obj *holder, Names shown = {},
    int depth = 0)
{
    // Bounds the descent into nested dictionaries: the holder has depth 0, and the last one
    // entered has depth 4. The names in `shown` count for the holder alone, as nested calls get an
    // empty list.
    const int deepest = 4;
    bool any = false;
    // Backwards, because entries may be deleted on the way.
    for (int i = pdf_dict_len(ctx, holder) - 1; i >= 0; --i) {
        pdf_obj *const value = pdf_dict_get_val(ctx, holder, i),
                       *const key = pdf_dict_get_key(ctx, holder, i);
        const char *const name = pdf_to_name(ctx, key);
        if (isOneOf(name, shown) || !strcmp(name, "M")) // a date
            continue;
        if (!pdf_is_string(ctx, value)) {
            // An object that is only referred to is left alone, or Parent and P would lead from an
            // annotation to its whole form or page. Actions are the exception, as they belong to
            // what names them even when stored apart.
            const bool own = !pdf_is_indirect(ctx, value) || isOneOf(name, { "A", "AA" });
            if (pdf_is_dict(ctx, value) && own && depth < deepest)
                any |= forgetIn(ctx, covered, page, value, {}, depth + 1);
            continue;
        }
        const bool toPeople = isOneOf(name, { "Contents", "RC", "T", "Subj", "Name" });
        // Words for people are compared with what is covered on this page alone, all others with
        // the wider range meant for programs.
        const kw_text_pages pages = toPeople ? kw_text_pages{ page, page } : kw_for_programs;
        // The stars are written into the text itself, so it has to be a copy and not the string
        // that the object holds.
        any |= kw_with(ctx, fz_strdup(ctx, pdf_to_text_string(ctx, value)), fz_free, [&](char *text) {
            if (!kw_hide_covered(ctx, covered, pages, text))
                return false;
            if (toPeople && strcmp(name, "RC")) // which has the same words as Contents
                pdf_dict_put_text_string(ctx, holder, key, text);
            else
                pdf_dict_del(ctx, holder, key);
            return true;
        });
    }
    return any;
}

// What can be chosen in a list is seen only where it is open.
void forgetChoices(fz_context *ctx, const kw_covered_text &covered, int page, pdf_obj *field)
{
    pdf_obj *const choices = pdf_dict_get(ctx, field, PDF_NAME(Opt));
    for (int i = pdf_array_len(ctx, choices) - 1; i >= 0; --i) {
        pdf_obj *const one = pdf_array_get(ctx, choices, i);
        // A choice is either one text or an array of the value to export and the text to show.
        // Both parts are tested, and one hit removes the whole choice: of [(x7) (Blue)] nothing
        // stays if only Blue is covered.
        const bool named = pdf_is_array(ctx, one);
        bool tells = false;
        for (int part = 0; part < (named ? pdf_array_len(ctx, one) : 1); ++part)
            tells = tells
                || kw_tells_covered(ctx, covered, { page, page },
                    pdf_to_text_string(ctx, named ? pdf_array_get(ctx, one, part) : one));
        if (tells)
            pdf_array_delete(ctx, choices, i);
    }
}

// With the groups that it belongs to. They need names.
void forgetInField(fz_context *ctx, const kw_covered_text &covered, int page, pdf_obj *field)
{
    const int unseen = PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW;
    // The value is searched only in a field that is not seen, since V is not among the names
    // spared here. If something was taken out, the stored look goes as well, because it may still
    // draw the old value.
    if (pdf_dict_get_int(ctx, field, PDF_NAME(F)) & unseen
        && forgetIn(ctx, covered, page, field, { "DA", "T" }))
        pdf_dict_del(ctx, field, PDF_NAME(AP));
    forgetChoices(ctx, covered, page, field);
    // The count ends a chain of parents that leads back to itself: at most 63 dictionaries are
    // visited, the field included.
    for (int left = 64; pdf_is_dict(ctx, field) && --left;
         field = pdf_dict_get(ctx, field, PDF_NAME(Parent))) {
        forgetIn(ctx, covered, page, field, { "V", "RV", "DA", "DS", "Opt", "T" });
        // A number instead of stars keeps names apart: object 57 is called 57, while two starred
        // names of the same length could become equal, and fields with equal full names count as
        // one field.
        if (kw_tells_covered(
                ctx, covered, kw_for_programs, pdf_dict_get_text_string(ctx, field, PDF_NAME(T)))) {
            char name[16];
            fz_snprintf(name, sizeof name, "%d", pdf_to_num(ctx, field));
            pdf_dict_put_text_string(ctx, field, PDF_NAME(T), name);
        }
    }
}

} // namespace

void kw_pdf_remove_annot(fz_context *ctx, pdf_page *page, pdf_annot *annot)
{
    // Deleting the annotation gives up its hold on the dictionary, which is still needed
    // afterwards to be emptied. The tags and the form are dealt with before, while the annotation
    // can still be asked for its type.
    pdf_obj *dict = pdf_keep_obj(ctx, pdf_annot_obj(ctx, annot));
    fz_try(ctx)
    {
        kw_pdf_untag_annot(ctx, page->doc, dict);
        if (pdf_annot_type(ctx, annot) == PDF_ANNOT_WIDGET)
            kw_pdf_remove_field(ctx, page->doc, dict);
        pdf_delete_annot(ctx, page, annot);
        kw_pdf_empty_annot(ctx, page, dict);
    }
    fz_always(ctx) pdf_drop_obj(ctx, dict);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Unlike cutMasked, this leaves the annotations as they are. Group goes because it said how the
// former contents were to be blended.
void kw_pdf_show_form(fz_context *ctx, pdf_document *pdf, int at, pdf_obj *form)
{
    kw_with(
        ctx, pdf_load_page(ctx, pdf, at),
        [](fz_context *c, pdf_page *page) { fz_drop_page(c, &page->super); },
        [=](pdf_page *page) {
            show(ctx, page, form);
            pdf_dict_del(ctx, page->obj, PDF_NAME(Group));
        });
}

// Answers whether the page was redrawn. With `tells` that happens even without masks, and the
// annotations then go into the picture. Without it, a page that has no annotations is not even
// loaded, and one whose annotations yield no masks stays unchanged.
bool kw_pdf_cut_masked(fz_context *ctx, pdf_document *pdf, int at, bool tells)
{
    if (!tells
        && pdf_array_len(ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, at), PDF_NAME(Annots))) == 0)
        return false;
    fz_page *page = fz_load_page(ctx, &pdf->super, at);
    const Masks *masks = nullptr;
    bool any = false;
    fz_var(masks);
    fz_var(any);
    fz_try(ctx)
    {
        masks = kw_new_masks(ctx, page);
        any = tells || !masks->empty();
        if (any)
            cutMasked(ctx, pdf_page_from_fz_page(ctx, page), masks);
    }
    fz_always(ctx)
    {
        delete masks;
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return any;
}

// Follows the parts from this drawing on and stops at the first layer that is hidden in the view,
// so a layer used deep inside a nested drawing counts as well.
static bool drawsHidden(fz_context *ctx, pdf_document *pdf, const kw_pdf_part &drawing)
{
    return kw_with_new<kw_pdf_part_walk>(ctx, [=](kw_pdf_part_walk *walk) {
        walk->open.assign(1, drawing);
        return kw_pdf_find_part(ctx, walk, [=](const kw_pdf_part &part) {
            return part.kind == KIND_LAYER && pdf_is_ocg_hidden(ctx, pdf, nullptr, "View", part.object);
        });
    });
}

void kw_pdf_forget_hidden_layers(fz_context *ctx, pdf_document *pdf, int first, int count)
{
    kw_with_new<kw_pdf_oddities>(ctx, [=](kw_pdf_oddities *hiding) {
        // `drawing` is what gets drawn anew, `drawn` is where the search starts. For a page these
        // are the page and its resources, for the look of an annotation both are the same stream.
        // Pages count from 0 here but from 1 in the list.
        const auto look = [&](int page, pdf_obj *drawing, pdf_obj *drawn, kw_pdf_kind kind) {
            if (drawsHidden(ctx, pdf, { drawn, kind }))
                hiding->push_back({ page + 1, drawing, IS_DRAWN, {} });
        };
        // The count of layers is part of the condition, so a document without layers costs
        // nothing.
        for (int number = first; number < first + count && kw_pdf_count_layers(ctx, pdf); ++number) {
            pdf_obj *const page = pdf_lookup_page_obj(ctx, pdf, number),
                           *const annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
            look(number, page, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), KIND_RESOURCES);
            for (int i = pdf_array_len(ctx, annots) - 1; i >= 0; --i) {
                pdf_obj *const annot = pdf_array_get(ctx, annots, i),
                               *const looks = pdf_dict_getp(ctx, annot, "AP/N");
                // An annotation that is itself on a hidden layer goes entirely. One that merely
                // draws such a layer stays, and its look is gathered.
                if (pdf_is_ocg_hidden(ctx, pdf, nullptr, "View", pdf_dict_get(ctx, annot, PDF_NAME(OC))))
                    pdf_array_delete(ctx, annots, i);
                else if (pdf_is_stream(ctx, looks))
                    look(number, looks, looks, KIND_DRAWING);
            }
        }
        if (!hiding->empty())
            kw_pdf_draw_anew(ctx, pdf, pdf, *hiding, false);
    });
}

// What belongs to annotations and pages, such as a film that a link plays, may name anything. They themselves
// have been looked at.
static void forgetInRest(fz_context *ctx, pdf_document *pdf, int first, const kw_covered_text &covered)
{
    // Every object from `first` on is visited by its number, which is why forgetIn need not follow
    // references.
    for (int number = first; number < pdf_xref_len(ctx, pdf); ++number)
        kw_with(ctx, pdf_new_indirect(ctx, pdf, number, 0), pdf_drop_obj, [&](pdf_obj *object) {
            // Rect marks annotations and FT fields, which kw_pdf_forget_covered treats with their
            // page. A group of fields may have neither, so T is spared here and left to
            // forgetInField, which gives a number instead of stars.
            if (pdf_is_dict(ctx, object) && !pdf_dict_get(ctx, object, PDF_NAME(Rect))
                && !pdf_dict_get(ctx, object, PDF_NAME(FT)))
                forgetIn(ctx, covered, 0, object, { "DA", "DS", "V", "RV", "T" });
        });
}

// What a hidden stamp or remark draws may be a word as well as a picture of it. Fields are shown by programs.
static void removeHidden(fz_context *ctx, pdf_document *pdf, int number)
{
    pdf_obj *const annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, number), PDF_NAME(Annots));
    bool any = false;
    // The flags are read from the dictionaries first, so that a page without hidden annotations
    // need not be loaded.
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
        any |= pdf_dict_get_int(ctx, pdf_array_get(ctx, annots, i), PDF_NAME(F)) & PDF_ANNOT_IS_HIDDEN;
    if (!any)
        return;
    kw_with(ctx, fz_load_page(ctx, &pdf->super, number), fz_drop_page, [=](fz_page *loaded) {
        pdf_page *const page = pdf_page_from_fz_page(ctx, loaded);
        for (pdf_annot *annot = pdf_first_annot(ctx, page), *next; annot; annot = next) {
            // Taken before the removal, after which the annotation can no longer be asked for it.
            next = pdf_next_annot(ctx, annot);
            if (pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_HIDDEN && !kw_pdf_is_paper_mask(ctx, annot))
                kw_pdf_remove_annot(ctx, page, annot);
        }
    });
}

// Fields that name one of these get the usual font of whoever shows them.
static void forgetFormFonts(fz_context *ctx, pdf_document *pdf, const kw_covered_text &covered)
{
    pdf_obj *const fonts = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/DR/Font");
    // The name under which a font is listed can itself be a covered word, so the keys are tested,
    // not the fonts.
    for (int i = pdf_dict_len(ctx, fonts) - 1; i >= 0; --i) {
        pdf_obj *const name = pdf_dict_get_key(ctx, fonts, i);
        if (kw_tells_covered(ctx, covered, kw_for_programs, pdf_to_name(ctx, name)))
            pdf_dict_del(ctx, fonts, name);
    }
}

// Page first + i of the document is the one that `covered` knows as pages[i]. With first 10 and
// pages { 4, 7 }, page 11 is searched for what is covered on page 7. Objects below firstObject are
// not visited by forgetInRest. Without masked words nothing is changed.
void kw_pdf_forget_covered(fz_context *ctx, pdf_document *pdf, int first, const std::vector<int> &pages,
    const kw_covered_text &covered, int firstObject)
{
    if (!covered.masked.empty()) {
        forgetInRest(ctx, pdf, firstObject, covered);
        forgetFormFonts(ctx, pdf, covered);
    }
    for (size_t i = 0; i < pages.size() && !covered.masked.empty(); ++i) {
        // Comes before the annotations are looked up, as it takes entries out of that array.
        removeHidden(ctx, pdf, first + int(i));
        pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, first + int(i)), PDF_NAME(Annots));
        for (int at = 0; at < pdf_array_len(ctx, annots); ++at) {
            pdf_obj *annot = pdf_array_get(ctx, annots, at),
                    *kind = pdf_dict_get(ctx, annot, PDF_NAME(Subtype));
            if (kind == PDF_NAME(Widget))
                forgetInField(ctx, covered, pages[i], annot);
            else if (forgetIn(ctx, covered, pages[i], annot, { "DA" })) {
                pdf_dict_dels(ctx, annot, own_annot_key);
                pdf_obj *const action = pdf_dict_get(ctx, annot, PDF_NAME(A));
                // forgetIn has deleted an address that tells something covered, which leaves an
                // action without a target. Only the action goes then, not the annotation.
                if (pdf_name_eq(ctx, pdf_dict_get(ctx, action, PDF_NAME(S)), PDF_NAME(URI))
                    && !pdf_dict_get(ctx, action, PDF_NAME(URI)))
                    pdf_dict_del(ctx, annot, PDF_NAME(A)); // its frame may be seen
            }
        }
    }
    if (!covered.masked.empty())
        kw_pdf_forget_in_drawings(ctx, pdf, first, pages, covered);
}
