#include "engine/ofd/sign/covered_text.h"

#include "engine/fitz/covered.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/parts.h"

static bool isPageCovered(fz_context *ctx, ofd_document *doc, int number)
{
    ofd_page *page = nullptr;
    bool covered = false;
    const int flags = doc->run_flags;
    fz_var(page);
    fz_var(covered);
    doc->run_flags |= RUN_HIDDEN;
    fz_try(ctx)
    {
        page = ofd_load_page(ctx, doc, number - 1);
        const auto run = [&](fz_device *device, fz_matrix matrix, const char *usage, int parts) {
            ofd_run_page(ctx, page, device, matrix, nullptr, usage, parts);
        };
        covered = kw_is_covered(
            ctx, ofd_bound_page(ctx, &page->super),
            [&](fz_device *device, fz_matrix matrix) {
                run(device, matrix, "View", PART_LAYERS | PART_TEMPLATES);
            },
            [&](fz_device *device, fz_matrix matrix) {
                run(device, matrix, "View", PART_ANNOTS);
                run(device, matrix, "Print", PART_ANNOTS | PART_PRINT_MASKS);
            });
    }
    fz_always(ctx)
    {
        doc->run_flags = flags;
        fz_drop_page(ctx, page ? &page->super : nullptr);
    }
    fz_catch(ctx) fz_warn(ctx, "cannot see what annotations hide: %s", fz_caught_message(ctx));
    return covered;
}

int ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    for (const fixpage *page : doc->pages) {
        const std::string path = ofd_page_get_annot_path(ctx, doc, page);
        if (!path.empty() && signature->open_annotations.count(ofd_part_name(doc, path))
            && isPageCovered(ctx, doc, page->number))
            return page->number;
    }
    return 0;
}
