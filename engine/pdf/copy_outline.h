// Which entries of a document's outline go with a choice of its pages.
#ifndef ENGINE_PDF_COPY_OUTLINE_H
#define ENGINE_PDF_COPY_OUTLINE_H

#include "engine/records/outline.h"

#include <algorithm>

// The entry's place in `pages` (from 1), counted from 0; -1 when it leads to none of them.
inline int kw_outline_place(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages)
{
    const int number = fz_page_number_from_location(ctx, source, entry->page) + 1;
    const auto found = std::find(pages.begin(), pages.end(), number);
    return number < 1 || found == pages.end() ? -1 : int(found - pages.begin());
}

// Entries to pages that are left out go, unless something below them stays; so do entries that lead to no
// page at all when only some pages are taken.
inline bool kw_outline_stays(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages)
{
    const bool leads = fz_page_number_from_location(ctx, source, entry->page) >= 0;
    if (kw_outline_place(ctx, source, entry, pages) >= 0
        || (!leads && int(pages.size()) >= fz_count_pages(ctx, source)))
        return true;
    for (const fz_outline *child = entry->down; child; child = child->next)
        if (kw_outline_stays(ctx, source, child, pages))
            return true;
    return false;
}

// Calls `add(parent, entry, place)` for each that stays, parents first; it answers the new entry.
template <class Add>
void kw_copy_outline(fz_context *ctx, fz_document *source, const fz_outline *entry, kwpw_outline *parent,
    const std::vector<int> &pages, const Add &add)
{
    for (; entry; entry = entry->next) {
        if (!kw_outline_stays(ctx, source, entry, pages))
            continue;
        if (kwpw_outline *added = add(parent, entry, kw_outline_place(ctx, source, entry, pages)))
            kw_copy_outline(ctx, source, entry->down, added, pages, add);
    }
}

#endif
