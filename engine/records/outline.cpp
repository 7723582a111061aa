/*
 * Keeps trees of doubly linked siblings in order while entries are added, moved and removed.
 * Placing and moving only work out a parent and a predecessor; linking then sets all the pointers.
 * Moving and removing cut the entry out first.
 */
#include "engine/records/outline.h"

kwpw_outline *ofd_last_outline(kwpw_outline *first)
{
    while (first && first->next)
        first = first->next;
    return first;
}

void ofd_link_outline(kwpw_outline **first, kwpw_outline *parent, kwpw_outline *prev, kwpw_outline *item)
{
    // The one pointer that must lead to the new entry; what it held becomes the entry's next.
    kwpw_outline **place = prev ? &prev->next : parent ? &parent->down : first;
    item->parent = parent;
    item->prev = prev;
    item->next = *place;
    if (item->next)
        item->next->prev = item;
    *place = item;
}

void ofd_place_outline(kwpw_outline **first, kwpw_outline *item, ofd_outline_place place, kwpw_outline *added)
{
    kwpw_outline *parent = place == OUTLINE_AT_END ? nullptr
        : place == OUTLINE_AS_CHILD                ? item
                                                   : item->parent;
    // Before the first sibling this is null, which links the entry as the new first.
    kwpw_outline *prev = place == OUTLINE_AFTER ? item
        : place == OUTLINE_BEFORE               ? item->prev
                                                : ofd_last_outline(parent ? parent->down : *first);
    ofd_link_outline(first, parent, prev, added);
}

void ofd_unlink_outline(kwpw_outline **first, kwpw_outline *item)
{
    (item->prev ? item->prev->next : item->parent ? item->parent->down : *first) = item->next;
    if (item->next)
        item->next->prev = item->prev;
    item->prev = item->next = nullptr;
}

bool ofd_can_move_outline(const kwpw_outline *item, const kwpw_outline *parent, const kwpw_outline *next)
{
    // Cutting out the item clears its prev, so as its own next it would land first.
    if (next && (next == item || next->parent != parent))
        return false;
    while (parent && parent != item)
        parent = parent->parent;
    return !parent; // else it would stand below itself
}

void ofd_move_outline(kwpw_outline **first, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next)
{
    // Must come before next->prev is read: moving B before C in A, B, C, that is then A, not B
    // itself.
    ofd_unlink_outline(first, item);
    ofd_link_outline(
        first, parent, next ? next->prev : ofd_last_outline(parent ? parent->down : *first), item);
}

void ofd_remove_outline(fz_context *ctx, kwpw_outline **first, kwpw_outline *item)
{
    // Clears next, without which the drop would free the siblings behind it, too.
    ofd_unlink_outline(first, item);
    ofd_drop_outline(ctx, item);
}

void ofd_drop_outline(fz_context *ctx, kwpw_outline *first)
{
    while (first) {
        kwpw_outline *next = first->next;
        ofd_drop_outline(ctx, first->down);
        ofd_drop_actions(ctx, first->actions);
        pdf_drop_obj(ctx, first->object);
        delete first;
        first = next;
    }
}
