// What a page shows, without all that lies below it: letters stay text, the rest becomes pictures.
#ifndef ENGINE_PDF_SHOWN_PAGE_H
#define ENGINE_PDF_SHOWN_PAGE_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Runs that of a recorded page with `masks`, in points of the page. Letters that a picture shows, because
// something lies over them or a mask grazes them, stand unseen below it. A device that takes no pictures gets
// the letters alone. `whole`: all of the page becomes one picture, over its letters; its pixels are not packed,
// some 30 MB. Raises.
void kw_run_shown_page(fz_context *ctx, fz_display_list *list, fz_device *target, fz_matrix ctm,
    const std::vector<fz_rect> *masks, bool whole = false);

#endif
