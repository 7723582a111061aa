/*
 * Runs a text search page by page and hands out its hits one at a time. Starting a search reads
 * pages until one has a hit; stepping walks through the hits collected so far and reads further
 * pages only from the last of them. Hits are only added at the end, so the current index stays
 * valid.
 */
#include "engine/ofd/read/search.h"

#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"

#include <algorithm>

static void addHits(const kwpw_text *text, ofd_search *search)
{
    for (const ofd_text_match &match :
        ofd_find_in_text(text, search->text.c_str(), search->whole_word, search->case_sensitive)) {
        ofd_highlight hit = { search->page, {} };
        for (const ofd_text_line &line : text->lines) {
            const int first = std::max(match.first, line.first);
            const int end = std::min(match.first + match.count, line.first + line.count);
            fz_rect box = fz_empty_rect;
            for (int i = first; i < end; ++i)
                box = fz_union_rect(box, ofd_box_rect(text->chars[size_t(i)].box));
            if (first < end)
                hit.boxes.push_back({ box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 });
        }
        search->hits.push_back(std::move(hit));
    }
}

// Reads on until a page has a hit that was not there before.
static bool searchOn(fz_context *ctx, ofd_search *search)
{
    const size_t before = search->hits.size();
    while (search->hits.size() == before && size_t(search->page) < search->doc->pages.size()) {
        // The counter is the index of the page to load and, once raised, its number from 1 for the
        // hits. It is raised before loading, so after an error the next call goes on with the
        // following page.
        ofd_page *page = ofd_load_page(ctx, search->doc, search->page++);
        kwpw_text *text = nullptr;
        fz_try(ctx) text = ofd_page_read_text(ctx, page);
        fz_always(ctx) fz_drop_page(ctx, &page->super);
        fz_catch(ctx) fz_rethrow(ctx);
        addHits(text, search);
        ofd_page_drop_text(text);
    }
    return search->hits.size() > before;
}

ofd_search *ofd_document_search(
    fz_context *ctx, ofd_document *doc, const char *text, bool whole_word, bool case_sensitive)
{
    ofd_search *search = new ofd_search{ doc, text, whole_word, case_sensitive, 0, {}, 0 };
    bool found = false;
    fz_try(ctx) found = searchOn(ctx, search);
    fz_catch(ctx)
    {
        delete search;
        fz_rethrow(ctx);
    }
    if (!found) {
        delete search;
        search = nullptr;
    }
    return search;
}

bool ofd_search_next(fz_context *ctx, ofd_search *search)
{
    // A live search has at least one hit, so this sum stands for the last one. When no page is
    // left, current stays as it was and later calls answer false again.
    if (search->current + 1 == search->hits.size() && !searchOn(ctx, search))
        return false;
    ++search->current;
    return true;
}

void ofd_drop_search(ofd_search *search) { delete search; }
