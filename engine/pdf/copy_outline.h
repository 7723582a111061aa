// Which entries of a document's outline go with a choice of its pages.
#ifndef ENGINE_PDF_COPY_OUTLINE_H
#define ENGINE_PDF_COPY_OUTLINE_H

#include "engine/pdf/covered_text.h"
#include "engine/records/outline.h"

#include <vector>

// The page that the entry leads to, from 1; 0 for one that leads out of the document or nowhere.
int kw_outline_page(fz_context *ctx, fz_document *source, const fz_outline *entry);
// Its place in `pages` (from 1), counted from 0; -1 when it leads to none of them.
int kw_outline_place(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages);

// Entries to pages that are left out go, unless something below them stays; so do entries that lead to no
// page at all when only some pages are taken.
bool kw_outline_stays(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages);

// By its title or the address that it leads to.
bool kw_outline_tells_covered(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const kw_covered_text &covered);

// Takes over what an entry says beside its title and page: whether it stands open, and the address that it
// leads to. `added` has nothing below it yet.
void kw_copy_outline_entry(fz_context *ctx, const fz_outline *entry, kwpw_outline *added);
// The same for an element of a package.
void kw_copy_outline_element(fz_context *ctx, const fz_outline *entry, ofd_xml *added);

// Calls `add(parent, entry, place)` for each that stays, parents first; it answers the new entry. What lies
// below an entry that repeats `covered` text stands in its place.
template <class Add>
void kw_copy_outline(fz_context *ctx, fz_document *source, const fz_outline *entry, kwpw_outline *parent,
    const std::vector<int> &pages, const kw_covered_text &covered, const Add &add)
{
    for (; entry; entry = entry->next) {
        if (!kw_outline_stays(ctx, source, entry, pages))
            continue;
        const bool tells = kw_outline_tells_covered(ctx, source, entry, covered);
        kwpw_outline *const above = tells ? parent
                                          : add(parent, entry, kw_outline_place(ctx, source, entry, pages));
        if (tells || above)
            kw_copy_outline(ctx, source, entry->down, above, pages, covered, add);
    }
}

#endif
