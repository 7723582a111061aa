/*
 * Changes the page list of a PDF through MuPDF: puts in empty pages, deletes, moves and copies
 * pages, and imports pages of another document. Such a change touches the page tree, the labels
 * and the numbers of the pages that are open. Copied annotations first lose what leads out of
 * them, while their list keeps the original's order with nulls as gaps; relink then uses equal
 * positions to join them again, and deletes the gaps. So it has to run after the copying, and for
 * an import after the last page is in. Links to a deleted page are left to
 * kw_pdf_remove_dead_links, which goes over the whole document.
 */
#include "engine/pdf/pages.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/progress.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/layer_rules.h"
#include "engine/pdf/asked_resources.h"
#include "engine/pdf/copy_fields.h"
#include "engine/pdf/cut_fonts.h"
#include "engine/pdf/covered_text.h"
#include "engine/pdf/cut_masked.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/links.h"
#include "engine/pdf/page_labels.h"
#include "engine/pdf/lost_pages.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/page_edges.h"
#include "engine/pdf/save.h"
#include "engine/pdf/struck_seals.h"
#include "engine/pdf/whole_page.h"

#include <algorithm>
#include <unordered_set>

namespace {

// MuPDF answers a page that is still open by its number, so the numbers must follow every change.
void makeRoom(pdf_document *pdf, int at)
{
    // The comparison counts as 0 or 1, so pages at or behind `at` go up by one: with `at` 2 the
    // numbers 1, 2, 5 become 1, 3, 6. A deleted page's -1 stays as it is.
    for (fz_page *page = pdf->super.open; page; page = page->next)
        page->number += page->number >= at;
}

// The opposite of makeRoom: with `at` 2 the numbers 1, 2, 5 become 1, -1, 4. The page that went
// stays in the list of open ones for as long as somebody holds it, and -1 keeps later changes from
// giving it a place again.
void closeGap(pdf_document *pdf, int at)
{
    for (fz_page *page = pdf->super.open; page; page = page->next) {
        if (page->number == at)
            page->number = -1;
        else
            page->number -= page->number > at;
    }
}

bool isListed(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    bool listed = false;
    fz_var(listed);
    // MuPDF may tell of a missing page by a negative number or by throwing, and both count as not
    // listed here.
    fz_try(ctx) listed = pdf_lookup_page_number(ctx, pdf, page) >= 0;
    fz_catch(ctx) listed = false;
    return listed;
}

// Counts the leaves below a node, but no more than `most`, so that a tree that names the same
// branch again and again comes to an end. What has no Kids array is a page if it is a dictionary,
// and nothing otherwise.
int countPages(fz_context *ctx, pdf_obj *node, int most, int depth)
{
    pdf_obj *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids));
    if (!pdf_is_array(ctx, kids))
        return pdf_is_dict(ctx, node);
    // A node found marked is one of its own ancestors, which takes the mark off itself. The depth
    // is asked first, because a node that is left at once must not keep a mark.
    if (depth == 64 || pdf_mark_obj(ctx, node)) // it leads in a circle
        return 0;
    int count = 0;
    // Each kid gets what is left of the limit: with `most` 10 and 4 pages found, the next may
    // count up to 6.
    for (int i = 0; i < pdf_array_len(ctx, kids) && count < most; ++i)
        count += countPages(ctx, pdf_array_get(ctx, kids, i), most - count, depth + 1);
    // The mark stands only while the node's kids are counted, so it catches circles, not a node
    // that two branches name.
    pdf_unmark_obj(ctx, node);
    return count;
}

bool isField(fz_context *ctx, pdf_obj *annot)
{
    return pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Widget));
}

bool isSigned(fz_context *ctx, pdf_obj *field)
{
    // Type and value may stand in a parent of the field, hence the inheritable lookups. A
    // signature field without a value is not signed and can be copied as a field.
    return pdf_name_eq(ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(FT)), PDF_NAME(Sig))
        && pdf_dict_get_inheritable(ctx, field, PDF_NAME(V));
}

// Of a box or a button one of several pictures is seen.
pdf_obj *shownPicture(fz_context *ctx, pdf_obj *field)
{
    // N is either the picture itself or a dictionary of pictures by state, from which AS picks:
    // with AS /On it is the entry /On.
    pdf_obj *picture = pdf_dict_getp(ctx, field, "AP/N");
    return pdf_is_stream(ctx, picture) ? picture
                                       : pdf_dict_get(ctx, picture, pdf_dict_get(ctx, field, PDF_NAME(AS)));
}

// What stands in a field, where the copy of a page cannot have the field itself.
pdf_obj *pictureOfField(fz_context *ctx, pdf_obj *field)
{
    pdf_obj *picture = shownPicture(ctx, field);
    // Without a picture there is nothing to show, so addField adds nothing and the gap in the list
    // goes in relink.
    if (!pdf_is_stream(ctx, picture))
        return nullptr;
    // The stamp is made in the field's own document, because addCopy grafts it from there. The
    // caller gets the reference.
    pdf_obj *copy = pdf_new_dict(ctx, pdf_get_bound_document(ctx, field), 6);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, copy, PDF_NAME(Type), PDF_NAME(Annot));
        pdf_dict_put(ctx, copy, PDF_NAME(Subtype), PDF_NAME(Stamp));
        // Its place, its flags and its layer come along, so that a hidden field does not turn into
        // a visible stamp.
        for (pdf_obj *key : { PDF_NAME(Rect), PDF_NAME(F), PDF_NAME(OC) })
            if (pdf_obj *value = pdf_dict_get(ctx, field, key))
                pdf_dict_put(ctx, copy, key, value);
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, copy, PDF_NAME(AP), 1), PDF_NAME(N), picture);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, copy);
        fz_rethrow(ctx);
    }
    return copy;
}

// Through other annotations and pages the whole document would come along.
bool leadsToOthers(fz_context *ctx, pdf_obj *value, int depth = 0)
{
    // Too deep to tell counts as yes: an action is rather lost than followed by half the document.
    const int deepest = 8;
    if (depth == deepest)
        return true;
    // A Rect is taken as the sign of an annotation and a Parent as that of a tree's node. The
    // value itself is tested too, not only what it holds.
    if (pdf_is_dict(ctx, value)
        && (pdf_dict_get(ctx, value, PDF_NAME(Rect)) || pdf_dict_get(ctx, value, PDF_NAME(Parent))
            || pdf_name_eq(ctx, pdf_dict_get(ctx, value, PDF_NAME(Type)), PDF_NAME(Page))))
        return true;
    bool any = false;
    // MuPDF gives length 0 for what is no array, or no dictionary, so a plain value runs through
    // neither loop and answers no.
    for (int i = 0; i < pdf_array_len(ctx, value) && !any; ++i)
        any = leadsToOthers(ctx, pdf_array_get(ctx, value, i), depth + 1);
    for (int i = 0; i < pdf_dict_len(ctx, value) && !any; ++i)
        any = leadsToOthers(ctx, pdf_dict_get_val(ctx, value, i), depth + 1);
    return any;
}

const char playsOn[] = "AN"; // the annotation that an action shows its film on

// Without that, which `rejoin` gives back; null when there are other ways out of it.
pdf_obj *newAction(fz_context *ctx, pdf_obj *action)
{
    // The copy is one level deep, so taking the annotation out leaves the original action alone.
    // It has to go before the test, since its Rect would make leadsToOthers refuse the action.
    pdf_obj *const copy = pdf_copy_dict(ctx, action);
    pdf_dict_dels(ctx, copy, playsOn);
    if (!leadsToOthers(ctx, copy))
        return copy;
    pdf_drop_obj(ctx, copy);
    return nullptr;
}

void copyActions(fz_context *ctx, pdf_obj *from, pdf_obj *to)
{
    // Events are judged one by one: one whose action leads to others is left out, and the rest
    // stay.
    for (int i = pdf_dict_len(ctx, from) - 1; i >= 0; --i) {
        pdf_obj *const key = pdf_dict_get_key(ctx, from, i), *const action = pdf_dict_get_val(ctx, from, i);
        if (pdf_obj *const copy = pdf_is_dict(ctx, action) ? newAction(ctx, action) : nullptr)
            pdf_dict_put_drop(ctx, to, key, copy);
        else
            pdf_dict_del(ctx, to, key);
    }
}

pdf_obj *copyWithoutLinks(fz_context *ctx, pdf_obj *annot)
{
    // Only the top level is copied, so the deletions below do not reach the original. Whether it
    // leads to a page is asked before Dest goes, as the answer decides about the action further
    // down.
    pdf_obj *copy = pdf_copy_dict(ctx, annot);
    // These lead to other annotations and pages, and through them to the whole document.
    const bool leadsToPage = kw_pdf_held_dest(ctx, copy);
    for (pdf_obj *key : { PDF_NAME(P), PDF_NAME(Parent), PDF_NAME(Popup), PDF_NAME(IRT), PDF_NAME(Dest) })
        pdf_dict_del(ctx, copy, key);
    // MuPDF makes looks for who has none, and puts their number into a note without one of its own, too.
    pdf_obj *const looks = pdf_dict_get(ctx, pdf_dict_get(ctx, copy, PDF_NAME(AP)), PDF_NAME(N));
    // Object numbers end before the table's length: with 120 entries the last is 119, so looks
    // numbered 120 are none of the file's own. Looks without a number read as 0 and stay.
    if (pdf_to_num(ctx, looks) >= pdf_xref_len(ctx, pdf_get_bound_document(ctx, annot)))
        pdf_dict_del(ctx, copy, PDF_NAME(AP));
    pdf_obj *const action = pdf_dict_get(ctx, annot, PDF_NAME(A)),
                   *const events = pdf_dict_get(ctx, annot, PDF_NAME(AA));
    // An action that leads to a page is not copied: relink reads the destination from the original
    // and writes it anew for the copy. Another action comes along only if newAction finds no way
    // out of it.
    pdf_obj *const own = leadsToPage || !action ? nullptr : newAction(ctx, action);
    if (own)
        pdf_dict_put_drop(ctx, copy, PDF_NAME(A), own);
    else
        pdf_dict_del(ctx, copy, PDF_NAME(A));
    // The events get a new dictionary, because the shallow copy still shares the original's, and
    // changing that would change the annotation it was taken from.
    if (events)
        copyActions(ctx, events, pdf_dict_put_dict(ctx, copy, PDF_NAME(AA), 4));
    return copy;
}

// `place` is that of the original among its page's annotations: they cover each other in this order.
void addCopy(fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, pdf_obj *page, pdf_obj *list, int place,
    pdf_obj *copy)
{
    // Takes `copy` over and drops it on failure too, so that callers can hand in a fresh object
    // without keeping it.
    pdf_obj *grafted = nullptr;
    fz_var(grafted);
    fz_try(ctx)
    {
        grafted = pdf_graft_mapped_object(ctx, map, copy);
        // The page is named only after the graft. Named before, it would be grafted along with the
        // annotation.
        pdf_dict_put(ctx, grafted, PDF_NAME(P), page);
        // Replaces the null that copyAnnotations keeps at this place; a place right at the end of
        // the list appends.
        pdf_array_put_drop(ctx, list, place, pdf_add_object(ctx, pdf, grafted));
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, grafted);
        pdf_drop_obj(ctx, copy);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// MuPDF makes pictures of fields that have none, and shows them to those who ask for the field's own view. A
// map that knows the document without them refuses them.
void addField(fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, pdf_obj *page, pdf_obj *list, int place,
    pdf_annot *field, kw_pdf_field_copies *copies)
{
    pdf_obj *original = pdf_annot_obj(ctx, field);
    // There are two ways: a real field when `copies` is given and the field is not signed,
    // otherwise a stamp with its picture. A signed one gets the picture because its signature
    // holds for the source's file alone.
    pdf_obj *copy = copies && !isSigned(ctx, original) ? kw_pdf_copy_field(ctx, copies, original) : nullptr;
    // From here to the pop the field is seen with the looks that MuPDF made for it. The pop is in
    // fz_always, so that a throw does not leave the document in this view.
    pdf_annot_push_local_xref(ctx, field);
    fz_try(ctx)
    {
        // Asked under the local view, so looks that are not in the file are found too. A copied
        // field without any keeps what kw_pdf_copy_field gave it.
        pdf_obj *looks = copy ? pdf_dict_get(ctx, original, PDF_NAME(AP)) : nullptr;
        if (looks)
            pdf_dict_put_drop(ctx, copy, PDF_NAME(AP), pdf_graft_mapped_object(ctx, map, looks));
        else if (pdf_obj *picture = copy ? nullptr : pictureOfField(ctx, original))
            addCopy(ctx, pdf, map, page, list, place, picture);
    }
    fz_always(ctx) pdf_annot_pop_local_xref(ctx, field);
    fz_catch(ctx) fz_rethrow(ctx);
    // A stamp was put into the list by addCopy already, so only a real field is left to be placed.
    if (copy) {
        pdf_dict_put(ctx, copy, PDF_NAME(P), page);
        pdf_array_put(ctx, list, place, copy);
    }
}

// Within one document fields stay with their first page.
void addFields(fz_context *ctx, pdf_document *pdf, pdf_obj *page, pdf_obj *annots, pdf_obj *list,
    pdf_page *source, kw_pdf_field_copies *copies)
{
    const int count = pdf_array_len(ctx, annots);
    int next = 0;
    // These fields get a map of their own instead of the import's shared one, for the reason given
    // at addField.
    pdf_graft_map *map = pdf_new_graft_map(ctx, pdf);
    fz_try(ctx)
    {
        for (pdf_annot *field = pdf_first_widget(ctx, source); field; field = pdf_next_widget(ctx, field)) {
            int place = next; // both stand in one order
            // The comparison gives 0 for the same object, so the loop stops at the field's own
            // place. In [note, A, link, B] field A is found at 1, and the search for B starts at 2
            // and ends at 3. Starting behind the last one found keeps the work to one pass.
            while (place < count
                && pdf_objcmp_resolve(ctx, pdf_array_get(ctx, annots, place), pdf_annot_obj(ctx, field)))
                ++place;
            // A field that is not in the list leaves `next` where it was, so that those after it
            // can still be found.
            next = place < count ? place + 1 : next;
            // Within one document a signature field gets no copy at all, not even its picture.
            if (copies || pdf_widget_type(ctx, field) != PDF_WIDGET_TYPE_SIGNATURE)
                addField(ctx, pdf, map, page, list, std::min(place, pdf_array_len(ctx, list)), field, copies);
        }
    }
    fz_always(ctx) pdf_drop_graft_map(ctx, map);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Gives the page copies of the annotations. Those of one document go through an empty one, because MuPDF only
// copies between two. The source is null when its fields were copied before. What has no copy leaves its
// place empty, until `relink`.
void copyAnnotations(fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, pdf_obj *page, pdf_obj *annots,
    pdf_page *source, kw_pdf_field_copies *copies)
{
    const int count = pdf_array_len(ctx, annots);
    // The new list is dropped at the end in either case, as the page holds a reference of its own
    // once Annots is set.
    pdf_obj *list = pdf_new_array(ctx, pdf, count);
    fz_try(ctx)
    {
        for (int i = 0; i < count; ++i) {
            pdf_obj *annot = pdf_array_get(ctx, annots, i);
            // The null goes in before anything can be left out, so copy i always stands at place i
            // of the originals. rejoin and relink count on that.
            pdf_array_push(ctx, list, PDF_NULL);
            if (pdf_is_dict(ctx, annot) && !isField(ctx, annot))
                addCopy(ctx, pdf, map, page, list, i, copyWithoutLinks(ctx, annot));
        }
        // Fields were passed over in the loop above and fill their gaps now, through the open page
        // that has their looks.
        if (source)
            addFields(ctx, pdf, page, annots, list, source, copies);
        pdf_dict_put(ctx, page, PDF_NAME(Annots), list);
    }
    fz_always(ctx) pdf_drop_obj(ctx, list);
    fz_catch(ctx) fz_rethrow(ctx);
}

void rejoinAction(fz_context *ctx, pdf_obj *copies, pdf_obj *annots, pdf_obj *copy, pdf_obj *action)
{
    pdf_obj *const other = pdf_dict_gets(ctx, action, playsOn);
    // Finds where the original's partner stands and takes the copy from the same place. With a
    // partner on another page, or one without a copy, the action stays without it.
    const int place = other ? pdf_array_find(ctx, annots, other) : -1;
    // The copied action may be missing too, when newAction refused it; then there is nothing to
    // join.
    if (pdf_is_dict(ctx, copy) && place >= 0 && pdf_is_dict(ctx, pdf_array_get(ctx, copies, place)))
        pdf_dict_puts(ctx, copy, playsOn, pdf_array_get(ctx, copies, place));
}

// Answers name what they answer, notes the window that shows their words, and that the note.
void rejoin(fz_context *ctx, pdf_obj *copies, pdf_obj *annots)
{
    for (int i = 0; i < pdf_array_len(ctx, copies); ++i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i), *copy = pdf_array_get(ctx, copies, i);
        // The Parent of a field is its group in the form, not a note, and has to stay as the
        // field's copy has it.
        if (isField(ctx, annot) || !pdf_is_dict(ctx, copy))
            continue;
        for (pdf_obj *key : { PDF_NAME(IRT), PDF_NAME(Popup), PDF_NAME(Parent) }) {
            pdf_obj *other = pdf_dict_get(ctx, annot, key);
            const int place = other ? pdf_array_find(ctx, annots, other) : -1;
            // When note 0 has its Popup at place 2, copy 0 gets copy 2 as its Popup. A partner
            // that was not copied leaves the key out, as copyWithoutLinks had removed it.
            if (place >= 0 && pdf_is_dict(ctx, pdf_array_get(ctx, copies, place)))
                pdf_dict_put(ctx, copy, key, pdf_array_get(ctx, copies, place));
        }
        rejoinAction(
            ctx, copies, annots, pdf_dict_get(ctx, copy, PDF_NAME(A)), pdf_dict_get(ctx, annot, PDF_NAME(A)));
        pdf_obj *const events = pdf_dict_get(ctx, annot, PDF_NAME(AA));
        // Events are matched by their key and not by position, since copyActions may have left
        // some out.
        for (int event = 0; event < pdf_dict_len(ctx, events); ++event)
            rejoinAction(ctx, copies, annots,
                pdf_dict_get(
                    ctx, pdf_dict_get(ctx, copy, PDF_NAME(AA)), pdf_dict_get_key(ctx, events, event)),
                pdf_dict_get_val(ctx, events, event));
    }
}

// The links of copied annotations lead to the places that `newPlace(page)` gives for those of the originals,
// from 0; where it gives -1 they go.
template <class Place>
void relink(fz_context *ctx, pdf_document *pdf, pdf_obj *page, pdf_document *source, pdf_obj *annots,
    const Place &newPlace)
{
    pdf_obj *copies = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    // Must come before the deletions below, which shift the places that it compares.
    rejoin(ctx, copies, annots);
    // Runs from the end, so that a deletion moves only places that are done and both lists still
    // agree at i.
    for (int i = pdf_array_len(ctx, copies) - 1; i >= 0; --i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i), *copy = pdf_array_get(ctx, copies, i);
        pdf_obj *dest = isField(ctx, annot) ? nullptr : kw_pdf_held_dest(ctx, annot);
        fz_link_dest place = kw_pdf_read_dest(ctx, source, dest);
        // A destination that has no page is not passed on, so `newPlace` is never asked about a
        // negative number.
        place.loc.page = place.loc.page < 0 ? -1 : newPlace(place.loc.page);
        // Gaps go here, and so do copies whose target did not come along. Fields have no `dest` by
        // now and stay, as do annotations that lead nowhere.
        if (!pdf_is_dict(ctx, copy) || (dest && place.loc.page < 0))
            pdf_array_delete(ctx, copies, i);
        else if (dest)
            kw_pdf_put_dest(ctx, pdf, copy, place);
    }
}

// What the source's pages hide stays hidden: the document must know their layers, and which are switched off.
void copyLayers(fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, pdf_document *source)
{
    pdf_obj *layers = pdf_dict_getp(ctx, pdf_trailer(ctx, source), "Root/OCProperties/OCGs");
    // A source without layers leaves the document untouched; the calls below would give it empty
    // lists.
    const int count = pdf_array_len(ctx, layers);
    if (count == 0)
        return;
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *properties = kw_pdf_ensure_dict(ctx, root, PDF_NAME(OCProperties));
    pdf_obj *known = kw_pdf_ensure_array(ctx, properties, PDF_NAME(OCGs));
    pdf_obj *state = kw_pdf_ensure_dict(ctx, properties, PDF_NAME(D));
    pdf_obj *hidden = kw_pdf_ensure_array(ctx, state, PDF_NAME(OFF));
    pdf_obj *listed = kw_pdf_ensure_array(ctx, state, PDF_NAME(Order)); // for those who switch them
    bool added = false;
    for (int i = 0; i < count; ++i) {
        pdf_obj *layer = pdf_array_get(ctx, layers, i);
        // The shared map gives the same object for the same layer each time, which is also the one
        // that the grafted page names. So this can run for each imported page and adds a layer
        // once.
        pdf_obj *copy = pdf_graft_mapped_object(ctx, map, layer);
        fz_try(ctx)
        {
            if (!pdf_array_contains(ctx, known, copy)) {
                // New layers go to the end of the list. forgetLayers relies on it and takes those
                // from the earlier length on as the imported ones.
                pdf_array_push(ctx, known, copy);
                pdf_array_push(ctx, listed, copy);
                // Asked of the source as it is set now, for viewing. The layer starts hidden here
                // if it was hidden there.
                if (pdf_is_ocg_hidden(ctx, source, nullptr, "View", layer))
                    pdf_array_push(ctx, hidden, copy);
                added = true;
            }
        }
        fz_always(ctx) pdf_drop_obj(ctx, copy);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    if (added)
        kw_pdf_read_layers(ctx, pdf);
}

// Of the layers that came along only those stay that these pages draw in: the others' names tell what stands
// on pages that did not come. A name that repeats `covered` text becomes a number.
void forgetLayers(
    fz_context *ctx, pdf_document *pdf, int known, int first, int count, const kw_covered_text &covered)
{
    pdf_obj *const properties = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties"),
                   *const layers = pdf_dict_get(ctx, properties, PDF_NAME(OCGs));
    // `known` is the number of layers before the import; with none added there is nothing to
    // forget.
    if (pdf_array_len(ctx, layers) <= known)
        return;
    kw_pdf_part_walk *const walk = new kw_pdf_part_walk;
    fz_try(ctx)
    {
        for (int i = 0; i < count; ++i)
            walk->open.push_back({ pdf_lookup_page_obj(ctx, pdf, first + i), KIND_PAGE });
        // The test refuses every part, so the search does not stop early, and the walk afterwards
        // knows the layers that these pages reach.
        kw_pdf_find_part(ctx, walk, [](const kw_pdf_part &) { return false; });
        // With `known` 2 and 5 layers, i goes 4, 3, 2, while 0 and 1 are the document's own and
        // are not touched. Counting down lets entries be deleted on the way.
        for (int i = pdf_array_len(ctx, layers) - 1; i >= known; --i) {
            pdf_obj *const layer = pdf_array_get(ctx, layers, i);
            // Still new to the walk means that no imported page draws in it. It leaves the lists
            // of the settings before OCGs, so that they do not name a layer that is no longer
            // listed.
            if (walk->isNew(pdf_to_num(ctx, layer), KIND_LAYER)) {
                for (const char *list : { "OFF", "Order" }) {
                    pdf_obj *const all = pdf_dict_gets(ctx, pdf_dict_get(ctx, properties, PDF_NAME(D)), list);
                    const int place = pdf_array_find(ctx, all, layer);
                    if (place >= 0)
                        pdf_array_delete(ctx, all, place);
                }
                pdf_array_delete(ctx, layers, i);
            } else if (kw_tells_covered(ctx, covered, kw_whole_document,
                           pdf_dict_get_text_string(ctx, layer, PDF_NAME(Name)))) {
                // The text takes at most 18 bytes: 7 for the word and the space in UTF-8, 10
                // digits and the closing zero. As i differs from layer to layer, so do the names
                // given here: place 2 gives number 3.
                char name[32];
                fz_snprintf(name, sizeof name, "图层 %d", i + 1);
                pdf_dict_put_text_string(ctx, layer, PDF_NAME(Name), name);
            }
        }
    }
    fz_always(ctx) delete walk;
    fz_catch(ctx) fz_rethrow(ctx);
    // The layers that MuPDF holds in memory were read before this and have to follow the changed
    // lists.
    kw_pdf_read_layers(ctx, pdf);
}

// What the document's tags have for a page or an annotation, by the number that it names.
pdf_obj *tagsOf(fz_context *ctx, pdf_document *pdf, pdf_obj *holder, pdf_obj *key)
{
    pdf_obj *number = pdf_dict_get(ctx, holder, key);
    pdf_obj *tree = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/StructTreeRoot/ParentTree");
    // For a page the entry is a list of tags, for an annotation a single one. Without a tree or a
    // whole number the answer is null, and the callers' loops then find nothing.
    return tree && pdf_is_int(ctx, number) ? pdf_lookup_number(ctx, tree, pdf_to_int(ctx, number)) : nullptr;
}

bool isSame(fz_context *ctx, pdf_obj *a, pdf_obj *b)
{
    // Compares the objects themselves, not what is in them. Two nulls are the same by this, so
    // callers test for a missing value where it matters.
    return pdf_resolve_indirect_chain(ctx, a) == pdf_resolve_indirect_chain(ctx, b);
}

// What stands on a deleted page must not stay in the file because something else names it.
void emptyPage(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    // Tags and form are told of each annotation while the page still lists it. The keys go after
    // that, and the page object stays as a shell for whatever still names it.
    pdf_obj *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        kw_pdf_untag_annot(ctx, pdf, pdf_array_get(ctx, annots, i));
        if (isField(ctx, pdf_array_get(ctx, annots, i)))
            kw_pdf_remove_field(ctx, pdf, pdf_array_get(ctx, annots, i));
    }
    kw_pdf_forget_copies(ctx, pdf, page);
    for (pdf_obj *key : { PDF_NAME(Contents), PDF_NAME(Resources), PDF_NAME(Annots) })
        pdf_dict_del(ctx, page, key);
    // The other form of the form says what stands on each page, and has the values of all fields.
    if (pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm"))
        pdf_dict_dels(ctx, form, "XFA");
}

using PageSet = std::unordered_set<const pdf_obj *>;

bool leadsNowhere(fz_context *ctx, pdf_document *pdf, const PageSet &pages, pdf_obj *dest)
{
    pdf_obj *page = kw_pdf_dest_page(ctx, pdf, dest);
    // A destination whose page cannot be told is not called dead. The set holds resolved objects,
    // so the page has to be resolved before it is looked up.
    return page && !pages.count(pdf_resolve_indirect(ctx, page));
}

// Names of places, which say what stood there: of a tree those in its leaves, and the limits of its branches.
// Answers whether any is left.
bool removeDeadNames(fz_context *ctx, pdf_document *pdf, pdf_obj *node, const PageSet &pages, int depth = 0)
{
    pdf_obj *names = pdf_dict_get(ctx, node, PDF_NAME(Names)),
            *kids = pdf_dict_get(ctx, node, PDF_NAME(Kids));
    // Remembers whether the node was empty from the start: such a node counts as left and stays,
    // and only one that lost its last entry is taken out by its parent.
    const int before = pdf_array_len(ctx, names) + pdf_array_len(ctx, kids);
    // Names and destinations take turns: in [a, d1, b, d2] i is 2 and then 0. The destination is
    // deleted first, since deleting the name would shift it.
    for (int i = pdf_array_len(ctx, names) - 2; i >= 0; i -= 2)
        if (leadsNowhere(ctx, pdf, pages, pdf_array_get(ctx, names, i + 1))) {
            pdf_array_delete(ctx, names, i + 1);
            pdf_array_delete(ctx, names, i);
        }
    // Branches are done before the limits below, which are taken from theirs. From depth 64 on
    // they stay as they are, which ends a tree that leads in a circle.
    for (int i = pdf_array_len(ctx, kids) - 1; i >= 0 && depth < 64; --i)
        if (!removeDeadNames(ctx, pdf, pdf_array_get(ctx, kids, i), pages, depth + 1))
            pdf_array_delete(ctx, kids, i);
    const int ownNames = pdf_array_len(ctx, names), branches = pdf_array_len(ctx, kids);
    pdf_obj *limits = pdf_dict_get(ctx, node, PDF_NAME(Limits));
    // The root has no limits, and a node without entries has nothing to take them from; here only
    // the answer is left.
    if (!limits || ownNames + branches == 0)
        return before == 0 || ownNames + branches > 0;
    const auto limitOf = [&](int kid, int end) {
        return pdf_array_get(ctx, pdf_dict_get(ctx, pdf_array_get(ctx, kids, kid), PDF_NAME(Limits)), end);
    };
    // The limits are the first and last own name, or else the lower one of the first branch and
    // the upper one of the last. If (a) goes from the names (a), (c), (f), the limits turn from
    // (a), (f) into (c), (f).
    pdf_obj *const ends[] = { ownNames ? pdf_array_get(ctx, names, 0) : limitOf(0, 0),
        ownNames ? pdf_array_get(ctx, names, ownNames - 2) : limitOf(branches - 1, 1) };
    // Written only where they differ, so that a branch that lost nothing is not changed.
    for (int end = 0; end < 2; ++end)
        if (ends[end] && pdf_objcmp(ctx, ends[end], pdf_array_get(ctx, limits, end)))
            pdf_array_put(ctx, limits, end, ends[end]);
    return true;
}

// In the words of a tag.
void forgetWords(fz_context *ctx, pdf_obj *tag)
{
    // Only the words go. The tag keeps its page and its parts, so the tree's shape stays whole.
    for (pdf_obj *key : { PDF_NAME(ActualText), PDF_NAME(Alt), PDF_NAME(E), PDF_NAME(T) })
        if (pdf_dict_get(ctx, tag, key))
            pdf_dict_del(ctx, tag, key);
}

// A tag that says something of deleted pages alone, such as the description of a picture, says no more.
// Answers which pages it and those below it name.
enum { DeadPages = 1, LivePages = 2 };
// The answer joins bits: 0 for no page, 1 for deleted ones alone, 2 for living ones, 3 for both. A
// picture of a deleted page gives 1 and loses its words; a chapter that also has a paragraph on a
// living page gives 3 and keeps its own.
int forgetDeadTags(fz_context *ctx, pdf_obj *tag, const PageSet &pages, int *tagsLeft, int depth = 0)
{
    const int deepest = 64;
    pdf_obj *page = pdf_dict_gets(ctx, tag, "Pg"), *parts = pdf_dict_get(ctx, tag, PDF_NAME(K));
    int named = !page ? 0 : pages.count(pdf_resolve_indirect(ctx, page)) ? LivePages : DeadPages;
    const bool several = pdf_is_array(ctx, parts);
    // K may hold one part without an array around it, which is treated as a list of one. Numbers
    // of marked content are no dictionaries and are passed over.
    for (int i = 0; i < (several ? pdf_array_len(ctx, parts) : 1); ++i) {
        pdf_obj *part = several ? pdf_array_get(ctx, parts, i) : parts;
        // `tagsLeft` is shared by the whole walk. Once it is used up, or at the greatest depth,
        // tags further below are neither visited nor counted.
        if (pdf_is_dict(ctx, part) && depth < deepest && --*tagsLeft > 0)
            named |= forgetDeadTags(ctx, part, pages, tagsLeft, depth + 1);
    }
    if (named == DeadPages)
        forgetWords(ctx, tag);
    return named;
}

void removeDeadLinks(fz_context *ctx, pdf_document *pdf, PageSet *pages)
{
    const int count = pdf_count_pages(ctx, pdf);
    // The set has to be full before the first question, as a link on the first page may lead to
    // the last.
    for (int i = 0; i < count; ++i)
        pages->insert(pdf_resolve_indirect(ctx, pdf_lookup_page_obj(ctx, pdf, i)));
    for (int i = 0; i < count; ++i) {
        pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, i), PDF_NAME(Annots));
        for (int at = pdf_array_len(ctx, annots) - 1; at >= 0; --at) {
            pdf_obj *annot = pdf_array_get(ctx, annots, at);
            // Only links are deleted. Other annotations show something on their page and stay,
            // even if they lead to a page that is gone.
            if (pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Link))
                && leadsNowhere(ctx, pdf, *pages, kw_pdf_held_dest(ctx, annot)))
                pdf_array_delete(ctx, annots, at);
        }
    }
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    removeDeadNames(ctx, pdf, pdf_dict_getp(ctx, root, "Names/Dests"), *pages);
    pdf_obj *older = pdf_dict_get(ctx, root, PDF_NAME(Dests)); // of files from before there was a tree
    for (int i = pdf_dict_len(ctx, older) - 1; i >= 0; --i)
        if (leadsNowhere(ctx, pdf, *pages, pdf_dict_get_val(ctx, older, i)))
            pdf_dict_del(ctx, older, pdf_dict_get_key(ctx, older, i));
    // With 1000 objects the budget is 2000, of which each visit to a tag below the root takes one.
    int tags = 2 * pdf_xref_len(ctx, pdf); // one that is named again and again must not take for ever
    forgetDeadTags(ctx, pdf_dict_getp(ctx, root, "StructTreeRoot"), *pages, &tags);
}

void importPage(fz_context *ctx, kw_pdf_field_copies *fields, int to, pdf_document *source, int from)
{
    pdf_document *pdf = fields->pdf;
    pdf_graft_map *map = fields->map;
    pdf_graft_mapped_page(ctx, map, to, source, from);
    // Follows the graft at once, before a page is loaded or a later step can throw, as the
    // document has one page more from here on.
    makeRoom(pdf, to);
    copyLayers(ctx, pdf, map, source);
    pdf_obj *page = pdf_lookup_page_obj(ctx, source, from);
    if (pdf_obj *group = pdf_dict_get(ctx, page, PDF_NAME(Group))) // in which its colours are mixed
        pdf_dict_put_drop(ctx, pdf_lookup_page_obj(ctx, pdf, to), PDF_NAME(Group),
            pdf_graft_mapped_object(ctx, map, group));
    if (!pdf_dict_get(ctx, page, PDF_NAME(Annots)))
        return;
    // With marks on seals: only their pictures come along.
    fz_page *shown = kw_pdf_load_filled_page(ctx, &source->super, from);
    fz_try(ctx)
    {
        // The list as the file has it: what it was before, MuPDF has taken for looks that it makes up.
        copyAnnotations(ctx, pdf, map, pdf_lookup_page_obj(ctx, pdf, to),
            pdf_dict_get(ctx, page, PDF_NAME(Annots)), pdf_page_from_fz_page(ctx, shown), fields);
    }
    fz_always(ctx) fz_drop_page(ctx, shown);
    fz_catch(ctx) fz_rethrow(ctx);
}

void mendPageCount(fz_context *ctx, pdf_document *pdf)
{
    // A claim up to the length of the object table is possible and is believed without counting,
    // but not above 100000. With 500 objects a claim of 3 passes, while one of 1000000 makes
    // countPages run.
    const int believed = std::min(pdf_xref_len(ctx, pdf), 100000); // counting them takes a while
    pdf_obj *pages = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages");
    // Resolved down to the number itself, because that object is changed below. A missing Count
    // reads as 0 and is left alone.
    pdf_obj *count = pdf_resolve_indirect_chain(ctx, pdf_dict_get(ctx, pages, PDF_NAME(Count)));
    const int claimed = pdf_to_int(ctx, count);
    if (claimed >= 0 && claimed <= believed)
        return;
    const int real = countPages(ctx, pages, pdf_xref_len(ctx, pdf), 0);
    // Corrected only downwards, or when negative: a claim of 1000000 with 12 pages becomes 12, but
    // 150000 with as many pages stays.
    if (claimed < 0 || real < claimed)
        pdf_set_int(ctx, count, real); // in memory alone: this is no change of the document
}

} // namespace

void kw_pdf_mend_opened(fz_context *ctx, pdf_document *pdf)
{
    kw_pdf_find_cut_off(ctx, pdf);
    mendPageCount(ctx, pdf);
    kw_pdf_read_layers(ctx, pdf);
    kw_pdf_reserve_lost_numbers(ctx, pdf);
}

void kw_pdf_insert_empty_page(fz_context *ctx, pdf_document *pdf, int at, fz_rect box)
{
    // This makes a page object without contents or resources and not turned; it enters the page
    // list only with pdf_insert_page. The tree then has its own reference, so this one is dropped
    // in either case.
    pdf_obj *page = pdf_add_page(ctx, pdf, box, 0, nullptr, nullptr);
    fz_try(ctx)
    {
        pdf_insert_page(ctx, pdf, at, page);
        kw_pdf_label_inserted(ctx, pdf, at);
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    makeRoom(pdf, at);
}

void kw_pdf_untag_annot(fz_context *ctx, pdf_document *pdf, pdf_obj *annot)
{
    pdf_obj *tag = tagsOf(ctx, pdf, annot, PDF_NAME(StructParent));
    pdf_obj *parts = pdf_dict_get(ctx, tag, PDF_NAME(K));
    const auto isIt = [&](pdf_obj *part) {
        pdf_obj *named = pdf_dict_gets(ctx, part, "Obj");
        // `named` is tested because a part without Obj must not match: isSame calls two nulls the
        // same.
        return named && isSame(ctx, named, annot);
    };
    // K may be the one part itself. When it is a list, isIt finds no Obj in it and the loop below
    // looks at its members.
    if (isIt(parts))
        pdf_dict_del(ctx, tag, PDF_NAME(K));
    for (int i = pdf_array_len(ctx, parts) - 1; i >= 0; --i)
        if (isIt(pdf_array_get(ctx, parts, i)))
            pdf_array_delete(ctx, parts, i);
}

void kw_pdf_remove_field(fz_context *ctx, pdf_document *pdf, pdf_obj *field)
{
    pdf_obj *order = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/CO"); // of calculating
    // Climbs from the field to its groups: when the last kid of a group goes, the group goes from
    // its own parent's list next. If "address" has only "city", both leave the form. The limit
    // ends a chain of parents that leads in a circle.
    for (int depth = 0; depth < 64; ++depth) {
        const int calculated = pdf_array_find(ctx, order, field);
        if (calculated >= 0)
            pdf_array_delete(ctx, order, calculated);
        pdf_obj *group = pdf_dict_get(ctx, field, PDF_NAME(Parent));
        // A field without a parent stands in the form's own list.
        pdf_obj *list = group ? pdf_dict_get(ctx, group, PDF_NAME(Kids))
                              : pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
        const int place = pdf_array_find(ctx, list, field);
        if (place >= 0)
            pdf_array_delete(ctx, list, place);
        // Stops at the top of the form, or at a group that still has other kids.
        if (!group || pdf_array_len(ctx, list) > 0)
            return;
        field = group;
    }
}

void kw_pdf_forget_copies(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    pdf_obj *tags = tagsOf(ctx, pdf, page, PDF_NAME(StructParents));
    for (int i = 0; i < pdf_array_len(ctx, tags); ++i) {
        pdf_obj *tag = pdf_array_get(ctx, tags, i), *parts = pdf_dict_get(ctx, tag, PDF_NAME(K));
        // A tag's words go only if it names this page and none of its listed parts names another
        // one. A tag without a page of its own counts as shared and keeps its words.
        bool isShared = !isSame(ctx, pdf_dict_gets(ctx, tag, "Pg"), page);
        for (int part = 0; part < pdf_array_len(ctx, parts); ++part)
            if (pdf_obj *other = pdf_dict_gets(ctx, pdf_array_get(ctx, parts, part), "Pg"))
                isShared |= !isSame(ctx, other, page);
        if (!isShared)
            forgetWords(ctx, tag);
    }
    // These too can repeat what the page shows, as a small picture, an application's private data
    // or a description.
    for (const char *key : { "Thumb", "PieceInfo", "Metadata" })
        pdf_dict_dels(ctx, page, key);
}

bool kw_pdf_remove_page(fz_context *ctx, pdf_document *pdf, int at)
{
    bool gone = false;
    fz_var(gone);
    // Refused before anything is changed.
    if (pdf_count_pages(ctx, pdf) == 1)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "the last page cannot be deleted");
    // The tree lets go of the page when it is deleted, but it is still needed to find out whether
    // it is listed elsewhere and to empty it.
    pdf_obj *page = pdf_keep_obj(ctx, pdf_lookup_page_obj(ctx, pdf, at));
    fz_try(ctx)
    {
        pdf_delete_page(ctx, pdf, at);
        const bool readable = pdf_is_dict(ctx, page);
        // One page object can stand in the list more than once. Then it is still shown at another
        // place and must keep its contents. What is no dictionary cannot be looked up and counts
        // as gone.
        gone = !readable || !isListed(ctx, pdf, page);
        if (readable && gone && kw_pdf_delete_page_for_good(ctx, pdf, page))
            emptyPage(ctx, pdf, page);
        kw_pdf_label_deleted(ctx, pdf, at);
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    closeGap(pdf, at);
    return gone;
}

void kw_pdf_remove_dead_links(fz_context *ctx, pdf_document *pdf)
{
    // The set is owned out here because fz_throw jumps past destructors, and one inside
    // removeDeadLinks would never be freed.
    kw_with_new<PageSet>(ctx, [=](PageSet *pages) { removeDeadLinks(ctx, pdf, pages); });
}

void kw_pdf_move_page(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    pdf_obj *page = pdf_keep_obj(ctx, pdf_lookup_page_obj(ctx, pdf, from));
    fz_try(ctx)
    {
        pdf_flatten_inheritable_page_items(ctx, page); // its next parent gives other ones
        pdf_delete_page(ctx, pdf, from);
        // `to` counts in the list without the page: with A B C D, from 0 and to 2, it is B C D and
        // then B C A D.
        pdf_insert_page(ctx, pdf, to, page);
        kw_pdf_label_moved(ctx, pdf, from, to);
    }
    fz_always(ctx) pdf_drop_obj(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);

    // The open page has to be found before closeGap turns its number into -1. In the example B, C,
    // D become 0, 1, 2, makeRoom(2) lifts D to 3, and A gets 2.
    fz_page *moved = pdf->super.open;
    while (moved && moved->number != from)
        moved = moved->next;
    closeGap(pdf, from);
    makeRoom(pdf, to);
    if (moved)
        moved->number = to;
}

void kw_pdf_copy_page(fz_context *ctx, pdf_document *pdf, int from, int to)
{
    pdf_document *between = nullptr;
    pdf_graft_map *out = nullptr, *back = nullptr;
    pdf_obj *copy = nullptr, *page = nullptr, *annots = nullptr;
    fz_page *shown = nullptr;
    fz_var(shown);
    fz_var(between);
    fz_var(out);
    fz_var(back);
    fz_var(copy);
    fz_var(page);
    fz_var(annots);
    fz_try(ctx)
    {
        pdf_obj *source = pdf_lookup_page_obj(ctx, pdf, from);
        pdf_flatten_inheritable_page_items(ctx, source);
        // The copy shares contents and resources with the original. Annots are copied below,
        // StructParents is the original's number in the tags, and Parent comes with the insertion.
        // Inherited values were written into the page before, as they would be lost with Parent.
        copy = pdf_copy_dict(ctx, source);
        for (pdf_obj *key : { PDF_NAME(Annots), PDF_NAME(StructParents), PDF_NAME(Parent) })
            pdf_dict_del(ctx, copy, key);
        page = pdf_add_object(ctx, pdf, copy);
        if (pdf_dict_get(ctx, source, PDF_NAME(Annots))) {
            between = pdf_create_document(ctx);
            out = pdf_new_graft_map(ctx, between);
            back = pdf_new_graft_map(ctx, pdf);
            // A bare dictionary that plays the page in the document between; copyAnnotations needs
            // it only to put the list and P somewhere.
            annots = pdf_new_dict(ctx, between, 1);
            shown = fz_load_page(ctx, &pdf->super, from);
            copyAnnotations(ctx, between, out, annots, pdf_dict_get(ctx, source, PDF_NAME(Annots)),
                pdf_page_from_fz_page(ctx, shown), nullptr);
            pdf_obj *list = pdf_dict_get(ctx, annots, PDF_NAME(Annots));
            // On the way back the source is null, as fields have become stamps and are copied like
            // other annotations. Gaps are no dictionaries and stay gaps, so the places still match
            // the original list.
            copyAnnotations(ctx, pdf, back, page, list, nullptr, nullptr);
        }
        // Asked before the insertion, so that a throw from it leaves the page list as it was.
        kw_refuse_remains(ctx);
        pdf_insert_page(ctx, pdf, to, page);
        kw_pdf_label_copied(ctx, pdf, from, to);
        // The document is its own source here, so the places stay as read: a link to the copied
        // page leads to the original.
        relink(ctx, pdf, page, pdf, pdf_dict_get(ctx, source, PDF_NAME(Annots)), [](int n) { return n; });
    }
    fz_always(ctx)
    {
        // The document between goes last, as a map and the list were made for it. What was never
        // made is null, which MuPDF's drop calls accept.
        fz_drop_page(ctx, shown);
        pdf_drop_obj(ctx, annots);
        pdf_drop_obj(ctx, page);
        pdf_drop_obj(ctx, copy);
        pdf_drop_graft_map(ctx, back);
        pdf_drop_graft_map(ctx, out);
        pdf_drop_document(ctx, between);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    makeRoom(pdf, to);
}

void kw_pdf_import_pages(fz_context *ctx, pdf_document *pdf, int to, pdf_document *source,
    const std::vector<int> &pages, kw_pdf_page_added *added, void *user, kw_covered_text *covered)
{
    // Takes a source page from 0, while `pages` counts from 1: with `to` 5 and pages 3, 8, 4 the
    // source's page 7 is number 8, found second, and lands at 6. A page listed twice is found at
    // its first place.
    const auto newPlace = [&](int page) {
        const auto found = std::find(pages.begin(), pages.end(), page + 1);
        return found == pages.end() ? -1 : to + int(found - pages.begin());
    };
    // Both are taken before anything is added: the first tells how many pages to take back on
    // failure, the second where the new objects begin.
    const int before = pdf_count_pages(ctx, pdf), objects = pdf_xref_len(ctx, pdf);
    const bool redacted = kw_pdf_is_redacted(pdf);
    // Repeated pages count once: 1, 1, 2 out of three pages are two different ones and so not the
    // whole document.
    const int different = int(std::unordered_set<int>(pages.begin(), pages.end()).size());
    const bool masked = kw_any_masked(ctx, &source->super),
               whole = different == pdf_count_pages(ctx, source) && !masked;
    // The contents are checked before the map and the helpers are made and before a page is added.
    for (const int page : pages)
        kw_check_content(ctx, source, page - 1);
    pdf_graft_map *map = pdf_new_graft_map(ctx, pdf); // one for all, so that they go on sharing fonts
    kw_pdf_part_walk *walk = new kw_pdf_part_walk;
    kw_pdf_field_copies fields = { pdf, map };
    kw_covered_text *said = new kw_covered_text;
    const int layers = pdf_array_len(
        ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/OCProperties/OCGs"));
    fz_try(ctx)
    {
        for (size_t i = 0; i < pages.size(); ++i) {
            kw_step(ctx, int(i), int(pages.size()));
            importPage(ctx, &fields, to + int(i), source, pages[i] - 1);
            kw_pdf_keep_asked(
                ctx, pdf, walk, { pdf_lookup_page_obj(ctx, pdf, to + int(i)), KIND_PAGE }, whole);
            if (added)
                added(ctx, user);
        }
        // A separate round, since a link on the first imported page may lead to the last, which
        // has to be in the document by then.
        for (size_t i = 0; i < pages.size(); ++i) {
            pdf_obj *from = pdf_lookup_page_obj(ctx, source, pages[i] - 1);
            relink(ctx, pdf, pdf_lookup_page_obj(ctx, pdf, to + int(i)), source,
                pdf_dict_get(ctx, from, PDF_NAME(Annots)), newPlace);
        }
        if (masked) {
            kw_pdf_forget_hidden_layers(ctx, pdf, to, int(pages.size()));
            // `walk` has been over these pages before the hidden layers were forgotten, so the
            // second look starts with a fresh one.
            kw_with_new<kw_pdf_part_walk>(ctx, [&](kw_pdf_part_walk *rest) {
                for (size_t i = 0; i < pages.size(); ++i)
                    kw_pdf_keep_asked(
                        ctx, pdf, rest, { pdf_lookup_page_obj(ctx, pdf, to + int(i)), KIND_PAGE });
            });
        }
        kw_find_covered_text(ctx, &source->super, pages, said);
        // The covered text is asked by the source's page number, the cutting by the place here.
        // Pages that were changed are reported through `added` once more.
        for (size_t i = 0; i < pages.size(); ++i)
            if (kw_pdf_cut_masked(ctx, pdf, to + int(i), kw_draws_covered(ctx, *said, pages[i]))) {
                kw_step(ctx, int(i), int(pages.size()));
                if (added)
                    added(ctx, user);
            }
        const bool reached = kw_pdf_cut_edges(ctx, pdf, to, int(pages.size()), whole);
        kw_pdf_forget_covered(ctx, pdf, to, pages, *said, objects);
        kw_pdf_labels_imported(ctx, pdf, to, source, pages, *said);
        if (!whole)
            forgetLayers(ctx, pdf, layers, to, int(pages.size()), *said);
        // Swapped instead of copied, so `said` holds the caller's former content afterwards and
        // must not be read below this.
        if (covered)
            std::swap(*covered, *said);
        // Comes after the steps that cut into the pages, as they decide which text is still drawn.
        // A whole document that no cut reached keeps its fonts as they are.
        if (!whole || reached)
            kw_pdf_cut_fonts(ctx, pdf, to, int(pages.size()));
        kw_refuse_remains(ctx);
    }
    fz_always(ctx)
    {
        delete said;
        delete walk;
        kw_pdf_set_redacted(pdf, redacted); // nothing that its own file has was cut out
        kw_pdf_drop_field_copies(ctx, &fields);
        pdf_drop_graft_map(ctx, map);
    }
    fz_catch(ctx)
    {
        // Here `added` is a number, not the callback. It is counted anew because the throw may
        // come after any page: 13 pages with 10 before make three rounds. Each takes the page at
        // `to`, where the next one then slides in.
        for (int added = pdf_count_pages(ctx, pdf) - before; added > 0; --added) {
            emptyPage(ctx, pdf, pdf_lookup_page_obj(ctx, pdf, to)); // its fields are in the form already
            pdf_delete_page(ctx, pdf, to);
            closeGap(pdf, to);
        }
        fz_rethrow(ctx);
    }
}
