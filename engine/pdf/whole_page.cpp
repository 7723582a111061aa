#include "engine/pdf/whole_page.h"

#include "engine/fitz/errors.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/masks.h"

void kw_check_readable(
    fz_context *ctx, const fz_page *page, const fz_cookie *cookie, const fz_display_list *list)
{
    const bool package = page->run_page_contents == ofd_run_page_contents;
    if (cookie->errors > 0 && (package || fz_display_list_is_empty(ctx, list)))
        ofd_throw(ctx, OFD_ERROR_PAGE, "第%d页无法读取",
            package ? reinterpret_cast<const ofd_page *>(page)->fix->number : page->number + 1);
}

fz_display_list *kw_record_whole_page(fz_context *ctx, fz_page *page, bool fields, bool annots)
{
    fz_cookie cookie = {};
    fz_display_list *list = fz_new_display_list(ctx, fz_bound_page(ctx, page));
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = fz_new_list_device(ctx, list);
        kw_run_in_time(ctx, &cookie, kw_longest_page, [&] {
            fz_run_page_contents(ctx, page, device, fz_identity, &cookie);
            kw_run_fields(ctx, page, device, fz_identity, &cookie, true);
            if (annots)
                fz_run_page_annots(ctx, page, device, fz_identity, &cookie);
            else
                kw_run_covered_annots(ctx, page, device, &cookie);
            if (fields)
                kw_run_fields(ctx, page, device, fz_identity, &cookie, false);
        });
        fz_close_device(ctx, device);
        if (cookie.incomplete)
            fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
        kw_check_readable(ctx, page, &cookie, list);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_display_list(ctx, list);
        fz_rethrow(ctx);
    }
    return list;
}
