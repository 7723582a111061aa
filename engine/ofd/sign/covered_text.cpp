/*
 * Finds the first page whose content is hidden by annotations that a given signature leaves open.
 * The search walks the pages, picks those whose annotation file is among the open ones, and runs
 * each in two halves, the content and what lies on top of it, for kw_is_covered to compare.
 * Answers are kept for later calls, but only while the document is as archived and the page is
 * shown as stored.
 */
#include "engine/ofd/sign/covered_text.h"

#include "engine/fitz/covered.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/parts.h"

#include <algorithm>

// False as well when it cannot be seen; `seen` tells.
static bool isPageCovered(fz_context *ctx, ofd_document *doc, int number, bool *seen)
{
    // Both are set inside fz_try and read after it; without fz_var a longjmp could bring back
    // stale values.
    ofd_page *page = nullptr;
    bool covered = false;
    const int flags = doc->run_flags;
    fz_var(page);
    fz_var(covered);
    // The flag holds for these runs only: fz_always puts the old flags back even when a run
    // raises.
    doc->run_flags |= RUN_HIDDEN;
    fz_try(ctx)
    {
        page = ofd_load_page(ctx, doc, number - 1);
        const auto run = [&](fz_device *device, fz_matrix matrix, const char *usage, int parts) {
            ofd_run_page(ctx, page, device, matrix, nullptr, usage, parts);
        };
        // The first callback draws what may be hidden, the second what may hide it. Annotations
        // run for both usages, so one that shows only in print counts too.
        covered = kw_is_covered(
            ctx, ofd_bound_page(ctx, &page->super),
            [&](fz_device *device, fz_matrix matrix) {
                run(device, matrix, "View", PART_LAYERS | PART_TEMPLATES);
            },
            [&](fz_device *device, fz_matrix matrix) {
                run(device, matrix, "View", PART_ANNOTS);
                run(device, matrix, "Print", PART_ANNOTS | PART_PRINT_MASKS);
            });
        *seen = true;
    }
    fz_always(ctx)
    {
        doc->run_flags = flags;
        fz_drop_page(ctx, page ? &page->super : nullptr);
    }
    fz_catch(ctx) fz_warn(ctx, "cannot see what annotations hide: %s", fz_caught_message(ctx));
    return covered;
}

// What is loaded may show something else for the moment, as may a document where something is hidden.
static bool isShownAsStored(const ofd_document *doc, const fixpage *page)
{
    const auto isHidden = [](const ofd_template_page &one) { return one.hidden; };
    const auto &below = doc->background_templates, &above = doc->foreground_templates;
    return !page->loaded && doc->hidden_keyword.empty() && std::none_of(below.begin(), below.end(), isHidden)
        && std::none_of(above.begin(), above.end(), isHidden);
}

int ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    if (signature->open_annotations.empty())
        return 0;
    auto paths = ofd_list_annot_paths(ctx, doc);
    const bool asArchived = ofd_is_as_archived(doc);
    for (const fixpage *page : doc->pages) {
        const std::string &path = paths[page->id];
        if (path.empty() || !signature->open_annotations.count(ofd_part_name(doc, path)))
            continue;
        // Every signature asks the same.
        const std::string key = doc->active->doc_root + '\n' + std::to_string(page->number);
        // Null means that an answer is neither looked up nor kept. The key has the document root
        // in it, since page numbers repeat from one document of a package to the next.
        auto *kept = asArchived && isShownAsStored(doc, page) ? ofd_kept_covered_pages(ctx, doc) : nullptr;
        const bool isKnown = kept && kept->count(key);
        bool seen = false;
        const bool covered = isKnown ? kept->at(key) : isPageCovered(ctx, doc, page->number, &seen);
        // A page that could not be seen passes as not covered this time, but is not kept, so the
        // next call tries again.
        if (kept && seen)
            kept->emplace(key, covered);
        if (covered)
            return page->number;
    }
    return 0;
}
