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

// The document's outline without what is covered (covered_text.h). An entry stands for the pages up to the
// next one. The caller drops it.
fz_outline *kw_load_outline_beside(fz_context *ctx, const kw_covered_text &covered);

// Takes over what an entry says beside its title and page: whether it stands open, and the address that it
// leads to. `added` has nothing below it yet.
void kw_copy_outline_entry(fz_context *ctx, const fz_outline *entry, kwpw_outline *added);
// The same for an element of a package.
void kw_copy_outline_element(fz_context *ctx, const fz_outline *entry, ofd_xml *added);

// Calls `add(parent, entry, place)` for each that stays, parents first; it answers the new entry.
template <class Add>
void kw_copy_outline(fz_context *ctx, fz_document *source, const fz_outline *entry, kwpw_outline *parent,
    const std::vector<int> &pages, const Add &add)
{
    for (; entry; entry = entry->next) {
        if (!kw_outline_stays(ctx, source, entry, pages))
            continue;
        if (kwpw_outline *const added = add(parent, entry, kw_outline_place(ctx, source, entry, pages)))
            kw_copy_outline(ctx, source, entry->down, added, pages, add);
    }
}

#endif
