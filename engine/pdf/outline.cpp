/*
 * Reads the outline of a PDF into a tree of entries and keeps both in step while it is edited.
 * Each entry holds a reference to its dictionary in the document. An edit changes the tree through
 * the ofd_ functions, and then writeChange and writeLinks copy the links and counts concerned from
 * the tree into the dictionaries. The neighbours of the old place therefore have to be noted
 * before an entry leaves it.
 */
#include "engine/pdf/outline.h"

#include "engine/pdf/links.h"
#include "engine/pdf/save.h"

#include <cmath>

namespace {

// Entries from level 64 on (the top is 0) and those after the first 100000 are left out. The depth
// limit also bounds the recursion.
const int deepest = 64, mostEntries = 100000;

// It is filled while reading goes on, so that after a raise the part read so far can still be
// unmarked and dropped.
struct reading {
    kwpw_outline *first = nullptr;
    int entries = 0;
};

// An entry that leads out of the document.
void readAddress(fz_context *ctx, kwpw_outline *item)
{
    // Only an action with a non-empty URI is taken, and a Dest in the same entry goes before it.
    pdf_obj *action = pdf_dict_get(ctx, item->object, PDF_NAME(A));
    const char *uri = pdf_dict_get_text_string(ctx, action, PDF_NAME(URI));
    if (pdf_dict_get(ctx, item->object, PDF_NAME(Dest)) || !uri || !*uri)
        return;
    item->actions = new ofd_action;
    item->actions->kind = KWPW_ACTION_URI;
    item->actions->event = KWPW_EVENT_CLICK;
    item->actions->uri = uri;
}

// A damaged document may lead in circles: marks tell what was read already.
void readEntries(fz_context *ctx, reading *all, pdf_obj *object, kwpw_outline *parent, int depth)
{
    kwpw_outline *last = nullptr;
    // Siblings are followed in the loop and only children by recursion, so a long flat list needs
    // no deep stack.
    for (; object && depth < deepest && all->entries < mostEntries;
         object = pdf_dict_get(ctx, object, PDF_NAME(Next))) {
        // An object marked already ends this chain of siblings. What was read before it stays.
        if (pdf_mark_obj(ctx, object))
            break;
        ++all->entries;
        kwpw_outline *item = new kwpw_outline;
        item->object = pdf_keep_obj(ctx, object);
        ofd_link_outline(&all->first, parent, last, item);
        last = item;
        item->title = pdf_dict_get_text_string(ctx, object, PDF_NAME(Title));
        // A negative Count means closed. Without one the result is 0, which counts as open.
        item->open = pdf_dict_get_int(ctx, object, PDF_NAME(Count)) >= 0;
        readAddress(ctx, item);
        readEntries(ctx, all, pdf_dict_get(ctx, object, PDF_NAME(First)), item, depth + 1);
    }
}

// Reaches every object that was marked, since readEntries links an entry into the tree right after
// marking its object.
void forgetRead(fz_context *ctx, const kwpw_outline *item)
{
    for (; item; item = item->next) {
        pdf_unmark_obj(ctx, item->object);
        forgetRead(ctx, item->down);
    }
}

// The dictionary that holds the top-level entries.
pdf_obj *outlines(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *found = pdf_dict_get(ctx, root, PDF_NAME(Outlines));
    if (pdf_is_dict(ctx, found))
        return found;
    // Root takes over our reference and keeps the new dictionary alive, so the caller gets a
    // borrowed one and must not drop it.
    found = pdf_add_new_dict(ctx, pdf, 4);
    pdf_dict_put_drop(ctx, root, PDF_NAME(Outlines), found);
    pdf_dict_put(ctx, found, PDF_NAME(Type), PDF_NAME(Outlines));
    return found;
}

void putOrDelete(fz_context *ctx, pdf_obj *dict, pdf_obj *key, const kwpw_outline *item)
{
    if (item)
        pdf_dict_put(ctx, dict, key, item->object);
    else
        pdf_dict_del(ctx, dict, key);
}

// Those below `known` were counted before.
int countShown(const kwpw_outline *first, const kwpw_outline *known = nullptr, int below = 0)
{
    // Counts the lines seen when this level is shown: one for each entry, plus what shows below
    // the open ones. An open entry with two leaves next to a closed one with five gives 1 + 2 + 1
    // = 4. For `known` the given number is used instead of walking its children again.
    int count = 0;
    for (; first; first = first->next)
        count += 1 + (!first->open ? 0 : first == known ? below : countShown(first->down));
    return count;
}

void writeLinks(fz_context *ctx, pdf_obj *holder, const kwpw_outline *item)
{
    if (!item)
        return;
    pdf_dict_put(ctx, item->object, PDF_NAME(Parent), holder);
    putOrDelete(ctx, item->object, PDF_NAME(Prev), item->prev);
    putOrDelete(ctx, item->object, PDF_NAME(Next), item->next);
}

// Lets the document follow a change of the tree between two entries below parent.
void writeChange(fz_context *ctx, pdf_document *pdf, kwpw_outline *top, kwpw_outline *parent,
    const kwpw_outline *prev, const kwpw_outline *next)
{
    // Expects the tree to be changed already: all that is written is read from it. `prev` and
    // `next` may be null at either end. A holder whose last child went loses First and Last.
    pdf_obj *holder = parent ? parent->object : outlines(ctx, pdf);
    kwpw_outline *first = parent ? parent->down : top;
    putOrDelete(ctx, holder, PDF_NAME(First), first);
    putOrDelete(ctx, holder, PDF_NAME(Last), ofd_last_outline(first));
    writeLinks(ctx, holder, prev);
    writeLinks(ctx, holder, next);
    kwpw_outline *below = nullptr;
    int count = 0;
    // Goes up from the changed level, as a new count there may alter that of each ancestor. A
    // closed parent of three leaves gets -3, but adds only its own line to the level above. An
    // entry without children has no Count.
    for (; parent; below = parent, parent = parent->parent) {
        count = countShown(parent->down, below, count);
        if (count > 0)
            pdf_dict_put_int(ctx, parent->object, PDF_NAME(Count), parent->open ? count : -count);
        else
            pdf_dict_del(ctx, parent->object, PDF_NAME(Count));
    }
    // Here `below` is the topmost ancestor, or null if the change was at the top level itself.
    pdf_dict_put_int(ctx, outlines(ctx, pdf), PDF_NAME(Count), countShown(top, below, count));
}

} // namespace

kwpw_outline *kw_pdf_read_outline(fz_context *ctx, pdf_document *pdf)
{
    reading all;
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *holder = pdf_dict_get(ctx, root, PDF_NAME(Outlines));
    fz_try(ctx) readEntries(ctx, &all, pdf_dict_get(ctx, holder, PDF_NAME(First)), nullptr, 0);
    // Marks have to go whether reading raised or not, and before the tree is dropped, because they
    // are found through its entries.
    fz_always(ctx) forgetRead(ctx, all.first);
    fz_catch(ctx)
    {
        ofd_drop_outline(ctx, all.first);
        fz_rethrow(ctx);
    }
    return all.first;
}

int kw_pdf_outline_dest(fz_context *ctx, pdf_document *pdf, const kwpw_outline *item, fz_point *point)
{
    *point = fz_make_point(0, 0);
    // A coordinate that the destination leaves open is not finite and stays 0. Pages count from 0
    // there, so -1 becomes 0.
    const fz_link_dest place = kw_pdf_read_dest(ctx, pdf, kw_pdf_held_dest(ctx, item->object));
    if (std::isfinite(place.x))
        point->x = place.x;
    if (std::isfinite(place.y))
        point->y = place.y;
    return place.loc.page + 1;
}

kwpw_outline *kw_pdf_add_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, const char *title,
    kwpw_outline *item, ofd_outline_place place)
{
    kwpw_outline *added = new kwpw_outline;
    added->title = title;
    fz_try(ctx)
    {
        added->object = pdf_add_new_dict(ctx, pdf, 5);
        pdf_dict_put_text_string(ctx, added->object, PDF_NAME(Title), title);
        // From here on the tree has the entry. Its own links are written first, then those of its
        // neighbours and the counts above.
        ofd_place_outline(first, item, place, added);
        writeLinks(ctx, added->parent ? added->parent->object : outlines(ctx, pdf), added);
        writeChange(ctx, pdf, *first, added->parent, added->prev, added->next);
    }
    fz_catch(ctx)
    {
        // A raise may come before or after the entry was placed. With a parent, a predecessor or
        // the first place it is in the tree and must be unlinked; otherwise it is only dropped.
        if (added->object && (added->parent || added->prev || *first == added))
            ofd_remove_outline(ctx, first, added);
        else
            ofd_drop_outline(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}

void kw_pdf_delete_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, kwpw_outline *item)
{
    // Noted first, since the entry can't be asked for its neighbours once it is removed.
    kwpw_outline *const parent = item->parent, *const prev = item->prev, *const next = item->next;
    ofd_remove_outline(ctx, first, item);
    writeChange(ctx, pdf, *first, parent, prev, next);
    kw_pdf_delete_for_good(ctx, pdf);
}

void kw_pdf_move_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, kwpw_outline *item,
    kwpw_outline *parent, kwpw_outline *next)
{
    kwpw_outline *const oldParent = item->parent, *const oldPrev = item->prev, *const oldNext = item->next;
    // The tree is changed once, then the document is mended in both places: where the entry was,
    // and where it is now. Both may lie below the same parent.
    ofd_move_outline(first, item, parent, next);
    writeChange(ctx, pdf, *first, oldParent, oldPrev, oldNext);
    writeLinks(ctx, parent ? parent->object : outlines(ctx, pdf), item);
    writeChange(ctx, pdf, *first, parent, item->prev, item->next);
}

void kw_pdf_rename_outline(fz_context *ctx, kwpw_outline *item, const char *title)
{
    // The document goes first: if this raises, the tree keeps the old title too.
    pdf_dict_put_text_string(ctx, item->object, PDF_NAME(Title), title);
    item->title = title;
}

void kw_pdf_set_outline_dest(fz_context *ctx, pdf_document *pdf, kwpw_outline *item, int page, fz_point point)
{
    // Pages count from 1 for callers and from 0 in the destination.
    kw_pdf_put_dest(ctx, pdf, item->object, fz_make_link_dest_xyz(0, page - 1, point.x, point.y, 0));
}

void kw_pdf_forget_outline_page(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, pdf_obj *page)
{
    // Pages are compared by object number, not by their place in the document. An entry with an
    // action but no destination of its own leads elsewhere.
    const auto stateOf = [&](const kwpw_outline *item) {
        pdf_obj *dest = kw_pdf_held_dest(ctx, item->object);
        if (dest && pdf_to_num(ctx, kw_pdf_dest_page(ctx, pdf, dest)) == pdf_to_num(ctx, page))
            return LEADS_THERE;
        return dest || pdf_dict_get(ctx, item->object, PDF_NAME(A)) ? LEADS_ELSEWHERE : LEADS_NOWHERE;
    };
    const auto clear = [&](kwpw_outline *item) {
        pdf_dict_del(ctx, item->object, PDF_NAME(Dest));
        pdf_dict_del(ctx, item->object, PDF_NAME(A));
    };
    // Removal goes through the usual deletion, so links and counts in the document follow each
    // time.
    const auto remove = [&](kwpw_outline *item) { kw_pdf_delete_outline(ctx, pdf, first, item); };
    ofd_prune_outline(*first, stateOf, clear, remove);
}
