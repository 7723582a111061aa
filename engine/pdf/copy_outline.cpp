/*
 * Matches the outline entries of a source with a choice of its pages, clears them of covered
 * words, and carries their open state and address over to new entries. Everything turns on the
 * page number that an entry resolves to: it gives the entry's place among the chosen pages,
 * decides whether it stays, and bounds the pages that its title is judged by. An outside address
 * counts as no page there and goes over by itself, as an action.
 */
#include "engine/pdf/copy_outline.h"
#include "engine/fitz/budget.h"

#include <algorithm>

// MuPDF gives an entry without a target the first page.
int kw_outline_page(fz_context *ctx, fz_document *source, const fz_outline *entry)
{
    kw_spend(); // each entry asks all below it
    if (!entry->uri || fz_is_external_link(ctx, entry->uri))
        return 0;
    // MuPDF counts from 0 and answers -1 for a place that it does not find, so adding 1 turns that
    // into the 0 for no page.
    return std::max(0, fz_page_number_from_location(ctx, source, entry->page) + 1);
}

int kw_outline_place(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages)
{
    const int number = kw_outline_page(ctx, source, entry);
    const auto found = std::find(pages.begin(), pages.end(), number);
    return number < 1 || found == pages.end() ? -1 : int(found - pages.begin());
}

bool kw_outline_stays(
    fz_context *ctx, fz_document *source, const fz_outline *entry, const std::vector<int> &pages)
{
    // An entry without a page stays when at least as many pages are taken as the source has: the
    // counts are compared, not the numbers. With 3 of 10 taken it needs a child that stays.
    if (kw_outline_place(ctx, source, entry, pages) >= 0
        || (!kw_outline_page(ctx, source, entry) && int(pages.size()) >= fz_count_pages(ctx, source)))
        return true;
    for (const fz_outline *child = entry->down; child; child = child->next)
        if (kw_outline_stays(ctx, source, child, pages))
            return true;
    return false;
}

static bool hasAddress(fz_context *ctx, const fz_outline *entry)
{
    return entry->uri && fz_is_external_link(ctx, entry->uri);
}

static void takeCovered(fz_context *ctx, const kw_covered_text &covered, fz_outline *entry, int last)
{
    // An entry without a page begins where the first of its first children with one does; 0 when
    // there is none, or no entry.
    const auto begins = [&](const fz_outline *at) {
        int page = 0;
        for (; at && !page; at = at->down)
            page = kw_outline_page(ctx, covered.source, at);
        return page;
    };
    for (; entry; entry = entry->next) {
        const int first = std::max(1, begins(entry)), next = begins(entry->next);
        // Siblings on pages 3 and 7 give 3 to 6, two on page 3 give 3 to 3. The last one runs to
        // the end of its parent.
        const kw_text_pages pages = { first, next ? std::max(first, next - 1) : last };
        kw_hide_covered(ctx, covered, pages, entry->title);
        // An address goes whole, since one with starred letters would lead elsewhere. Null keeps
        // the outline from freeing it again.
        if (hasAddress(ctx, entry) && kw_tells_covered(ctx, covered, kw_for_programs, entry->uri)) {
            fz_free(ctx, entry->uri);
            entry->uri = nullptr;
        }
        takeCovered(ctx, covered, entry->down, pages.last);
    }
}

fz_outline *kw_load_outline_beside(fz_context *ctx, const kw_covered_text &covered)
{
    fz_outline *const outline = fz_load_outline(ctx, covered.source);
    fz_try(ctx)
    {
        if (!covered.masked.empty())
            takeCovered(ctx, covered, outline, fz_count_pages(ctx, covered.source));
    }
    fz_catch(ctx)
    {
        fz_drop_outline(ctx, outline);
        fz_rethrow(ctx);
    }
    return outline;
}

static bool standsOpen(const fz_outline *entry) { return entry->is_open || !entry->down; }

void kw_copy_outline_element(fz_context *ctx, const fz_outline *entry, ofd_xml *added)
{
    kw_xml_set_attribute(ctx, added, "Expanded", standsOpen(entry) ? "true" : "false");
    if (!hasAddress(ctx, entry))
        return;
    ofd_xml *actions = kw_xml_append_child(ctx, added, "Actions", nullptr);
    ofd_xml *action = kw_xml_append_child(
        ctx, actions, "Action", kw_xml_new_attribute(ctx, "Event", "CLICK"));
    kw_xml_append_child(ctx, action, "URI", kw_xml_new_attribute(ctx, "URI", entry->uri));
}

void kw_copy_outline_entry(fz_context *ctx, const fz_outline *entry, kwpw_outline *added)
{
    added->open = standsOpen(entry);
    if (added->element)
        kw_copy_outline_element(ctx, entry, added->element);
    if (!hasAddress(ctx, entry))
        return;
    if (added->object)
        pdf_dict_put_drop(ctx, added->object, PDF_NAME(A),
            pdf_new_action_from_link(ctx, pdf_get_bound_document(ctx, added->object), entry->uri));
    added->actions = new ofd_action;
    added->actions->kind = KWPW_ACTION_URI;
    added->actions->event = KWPW_EVENT_CLICK;
    added->actions->uri = entry->uri;
}
