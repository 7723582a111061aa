// Draws for screens: thin upright lines, such as those of tables, fall on whole pixels and all look alike.
#ifndef ENGINE_FITZ_SCREEN_DEVICE_H
#define ENGINE_FITZ_SCREEN_DEVICE_H

#include "engine/fitz/mupdf.h"

// MuPDF's draw device on that pixmap. What it is given is in the pixmap's pixels; zoom is 1 for a page in its
// own size. One thread draws with one such device at a time.
fz_device *kw_new_screen_device(fz_context *ctx, fz_pixmap *pixmap, float zoom);

#endif
