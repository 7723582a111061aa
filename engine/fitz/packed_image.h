// Pixels and other data deflated, as PDF files take them.
#ifndef ENGINE_FITZ_PACKED_IMAGE_H
#define ENGINE_FITZ_PACKED_IMAGE_H

#include "engine/fitz/mupdf.h"

fz_buffer *kw_new_deflated(fz_context *ctx, const unsigned char *data, size_t length);
// A drawn picture that stays in memory for long, of a gray, RGB or BGR pixmap with opacity. Where that is not
// full it becomes the image's mask, which devices that write PDF use and those that draw ignore.
fz_image *kw_new_packed_image(fz_context *ctx, fz_pixmap *pixmap);

// A row of pixels with `step` bytes each as PNG files have it: a byte that names a filter, then what this one
// leaves of the row. `out` and `trial` have room for that.
void kw_filter_row(const unsigned char *row, const unsigned char *above, size_t length, size_t step,
    unsigned char *out, unsigned char *trial);
// Photos pack better with filters, drawings without: some rows from the middle tell.
bool kw_wants_filter(const unsigned char *data, size_t rows, size_t length, size_t step);

#endif
