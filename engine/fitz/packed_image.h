// A drawn picture that stays in memory for long: its pixels are kept deflated, as PDF files take them.
#ifndef ENGINE_FITZ_PACKED_IMAGE_H
#define ENGINE_FITZ_PACKED_IMAGE_H

#include "engine/fitz/mupdf.h"

// Of a gray, RGB or BGR pixmap with opacity. Where that is not full it becomes the image's mask, which
// devices that write PDF use and those that draw ignore.
fz_buffer *kw_new_deflated(fz_context *ctx, const unsigned char *data, size_t length);
fz_image *kw_new_packed_image(fz_context *ctx, const fz_pixmap *pixmap);

#endif
