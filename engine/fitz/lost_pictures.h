// A picture of which nothing can be read. MuPDF makes it a white one, or draws nothing more on the page.
#ifndef ENGINE_FITZ_LOST_PICTURES_H
#define ENGINE_FITZ_LOST_PICTURES_H

#include "engine/fitz/mupdf.h"

#include <initializer_list>

inline thread_local bool kw_refuses_lost_pictures = false; // those that are read raise when they are lost

// That a part of one is missing or wrong, or of other data; wrong_sums.h asks.
inline thread_local bool kw_has_met_damage = false;

// Runs the steps that draw a picture. False when it is lost: nothing is drawn then.
template <class Steps> bool kw_draw_if_found(fz_context *ctx, const Steps &steps)
{
    const bool before = kw_refuses_lost_pictures;
    kw_refuses_lost_pictures = true;
    fz_try(ctx) steps();
    fz_always(ctx) kw_refuses_lost_pictures = before;
    fz_catch(ctx)
    {
        for (const int code : { FZ_ERROR_MEMORY, FZ_ERROR_TRYLATER, FZ_ERROR_ABORT })
            fz_rethrow_if(ctx, code);
        fz_warn(ctx, "a picture is missing: %s", fz_caught_message(ctx));
        return false;
    }
    return true;
}

#endif
