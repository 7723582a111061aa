// Draws what is smaller than a pixel paler, not larger, so that a page says the same at every zoom and on
// paper.
#ifndef ENGINE_FITZ_FINE_DEVICE_H
#define ENGINE_FITZ_FINE_DEVICE_H

#include "engine/fitz/mupdf.h"

// MuPDF's draw device on that pixmap, for one thread. What it is given is in the pixmap's pixels.
fz_device *kw_new_fine_device(fz_context *ctx, fz_pixmap *pixmap);

// As the given alpha has it, but no thinner than a pixel.
void kw_stroke_plainly(fz_context *ctx, fz_device *device, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix matrix, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params);

// How strong a line of less than a pixel is drawn, a pixel wide.
float kw_strength_of_line(fz_context *ctx, float width, fz_colorspace *colorspace, const float *color);

// Whether it is within the cell of a pattern that covers next to nothing, and is drawn enlarged.
bool kw_draws_tiny_cell(const fz_device *device);

// Whether a picture was missing since this thread made such a device last.
bool kw_lacks_pictures();

#endif
