// Whether something lies over a drawing like a sheet of paper, so that nobody sees what is below.
#ifndef ENGINE_FITZ_COVERED_H
#define ENGINE_FITZ_COVERED_H

#include "engine/fitz/paper.h"

// From what was drawn on white and on black paper: where both are the same, nothing shines through. Without
// content the whole page counts as written on.
bool kw_hides_content(const fz_pixmap *onWhite, const fz_pixmap *onBlack, const fz_pixmap *content);

// Both draw with `(device, matrix)` what lies in that box of the page. Lines, letters and marks in colour
// hide nothing. It may raise.
template <class Content, class Above>
bool kw_is_covered(fz_context *ctx, fz_rect box, const Content &content, const Above &above)
{
    const float longestSide = 1200;
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(box, longestSide, &width, &height);
    fz_pixmap *onWhite = kw_new_paper(ctx, width, height), *onBlack = nullptr, *page = nullptr;
    bool covered = false;
    fz_var(onBlack);
    fz_var(page);
    fz_var(covered);
    fz_try(ctx)
    {
        onBlack = kw_new_paper(ctx, width, height);
        fz_clear_pixmap_with_value(ctx, onBlack, 0);
        for (fz_pixmap *paper : { onWhite, onBlack })
            kw_draw_on(ctx, paper, [&](fz_device *device) { above(device, matrix); });
        if (kw_hides_content(onWhite, onBlack, nullptr)) { // else the page need not be drawn
            page = kw_new_paper(ctx, width, height);
            kw_draw_on(ctx, page, [&](fz_device *device) { content(device, matrix); });
            covered = kw_hides_content(onWhite, onBlack, page);
        }
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, page);
        fz_drop_pixmap(ctx, onBlack);
        fz_drop_pixmap(ctx, onWhite);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return covered;
}

#endif
