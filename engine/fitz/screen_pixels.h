// Pictures for the screen have four bytes a pixel, the last one opaque. MuPDF draws faster on three, and
// transparent groups in the order R G B alone: so a page is drawn like this into the end of the picture's
// memory, and spread over all of it when it is done.
#ifndef ENGINE_FITZ_SCREEN_PIXELS_H
#define ENGINE_FITZ_SCREEN_PIXELS_H

#include "engine/fitz/mupdf.h"

// White. It lies in the picture, which outlives it.
fz_pixmap *kw_new_canvas(fz_context *ctx, fz_pixmap *picture);
// In the order of colours that the picture's colour space has.
void kw_spread_canvas(fz_context *ctx, fz_pixmap *picture);

#endif
