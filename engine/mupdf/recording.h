// Records what a page draws.
#ifndef ENGINE_MUPDF_RECORDING_H
#define ENGINE_MUPDF_RECORDING_H

#include "engine/fitz/mupdf.h"

// What `run(device)` draws, after `check(list)`.
template <class Run, class Check>
fz_display_list *kw_record(fz_context *ctx, fz_rect bounds, const Run &run, const Check &check)
{
    fz_display_list *list = fz_new_display_list(ctx, bounds);
    fz_device *device = nullptr;
    // Assigned inside the try and read after a throw, which is a longjmp: without this its value
    // could be lost.
    fz_var(device);
    fz_try(ctx)
    {
        device = fz_new_list_device(ctx, list);
        run(device);
        // Before the check, so that it sees a finished list.
        fz_close_device(ctx, device);
        check(list);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        // After an error the caller gets no list to drop; otherwise the list is the caller's.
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
