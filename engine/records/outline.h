// Trees of entries that lead to places in a document: its outline, its bookmarks.
#ifndef ENGINE_RECORDS_OUTLINE_H
#define ENGINE_RECORDS_OUTLINE_H

#include "engine/fitz/xml.h"
#include "engine/records/action.h"

// One entry. A PDF document's entry has an object, a package's an element; a bookmark has neither and is
// found by its title.
struct kwpw_outline {
    std::string title;
    ofd_dest dest; // of a package: its page is an ID, so it stays right when pages move
    bool open = true;
    kwpw_outline *parent = nullptr, *prev = nullptr, *next = nullptr, *down = nullptr;
    ofd_xml *element = nullptr;    // in the cached Document.xml
    ofd_action *actions = nullptr; // on a click
    pdf_obj *object = nullptr;
};

// Trees are held by their first entry, in a place that follows when another becomes the first.
kwpw_outline *ofd_last_outline(kwpw_outline *first);
// Behind prev, or as the first one below parent (null: at the top).
void ofd_link_outline(kwpw_outline **first, kwpw_outline *parent, kwpw_outline *prev, kwpw_outline *item);
enum ofd_outline_place { OUTLINE_AT_END, OUTLINE_AS_CHILD, OUTLINE_AFTER, OUTLINE_BEFORE };
void ofd_place_outline(
    kwpw_outline **first, kwpw_outline *item, ofd_outline_place place, kwpw_outline *added);
void ofd_unlink_outline(kwpw_outline **first, kwpw_outline *item); // keeps its subtree
// Whether the entry can stand below parent (null: at the top) before next (null: as the last one there).
bool ofd_can_move_outline(const kwpw_outline *item, const kwpw_outline *parent, const kwpw_outline *next);
void ofd_move_outline(kwpw_outline **first, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next);
void ofd_remove_outline(fz_context *ctx, kwpw_outline **first, kwpw_outline *item); // frees its subtree, too
void ofd_drop_outline(fz_context *ctx, kwpw_outline *first);                        // with all that follow

// After something is gone that entries led to: removes those entries, and headings that held only such. One
// that holds others stays as a heading. stateOf(item), clear(item) and remove(item) work on the document.
enum ofd_outline_state { LEADS_NOWHERE, LEADS_THERE, LEADS_ELSEWHERE };
template <class StateOf, class Clear, class Remove>
bool ofd_prune_outline(kwpw_outline *item, const StateOf &stateOf, const Clear &clear, const Remove &remove)
{
    bool removed = false;
    for (kwpw_outline *next; item; item = next) {
        next = item->next;
        const bool lost = ofd_prune_outline(item->down, stateOf, clear, remove);
        const ofd_outline_state state = stateOf(item);
        if (!item->down && (state == LEADS_THERE || (state == LEADS_NOWHERE && lost))) {
            remove(item);
            removed = true;
        } else if (state == LEADS_THERE) {
            clear(item);
        }
    }
    return removed;
}

#endif
