// Drawn pixels as a picture to keep.
#ifndef ENGINE_CONVERT_PIXELS_H
#define ENGINE_CONVERT_PIXELS_H

#include "engine/fitz/mupdf.h"

// A new pixmap in R G B order, with alpha only where something shines through: a file without is written in
// two thirds of the time.
fz_pixmap *kw_to_rgb(fz_context *ctx, fz_pixmap *pixmap);
fz_buffer *kw_to_png(fz_context *ctx, fz_pixmap *pixmap);
// Replaces each square of the area, which lies in the pixmap, by its mean colour; alpha stays.
void kw_pixelate(fz_pixmap *pixmap, fz_irect area, int block);

#endif
