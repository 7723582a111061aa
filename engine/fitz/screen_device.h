// Draws for screens: thin upright lines, such as those of tables, fall on whole pixels and all look alike.
#ifndef ENGINE_FITZ_SCREEN_DEVICE_H
#define ENGINE_FITZ_SCREEN_DEVICE_H

#include "engine/fitz/mupdf.h"

// MuPDF's draw device on that pixmap. What it is given is in the pixmap's pixels.
fz_device *kw_new_screen_device(fz_context *ctx, fz_pixmap *pixmap);

#endif
