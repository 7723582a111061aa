// Records what a page draws.
#ifndef ENGINE_MUPDF_RECORDING_H
#define ENGINE_MUPDF_RECORDING_H

#include "engine/fitz/mupdf.h"

// MuPDF's list device. It records nothing that would hold a drawing for ever: nobody can break one off within
// a path or a pattern. A path that would is an error, and the page is given up as one whose time is over.
fz_device *kw_new_record_device(fz_context *ctx, fz_display_list *list, fz_rect page);

// What `run(device)` draws, after `check(list)`.
template <class Run, class Check>
fz_display_list *kw_record(fz_context *ctx, fz_rect bounds, const Run &run, const Check &check)
{
    fz_display_list *list = fz_new_display_list(ctx, bounds);
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = kw_new_record_device(ctx, list, bounds);
        run(device);
        fz_close_device(ctx, device);
        check(list);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_display_list(ctx, list);
        fz_rethrow(ctx);
    }
    return list;
}
template <class Run> fz_display_list *kw_record(fz_context *ctx, fz_rect bounds, const Run &run)
{
    return kw_record(ctx, bounds, run, [](fz_display_list *) {});
}

#endif
