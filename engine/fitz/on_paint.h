// A device that draws nothing, but notes that something would be painted.
#ifndef ENGINE_FITZ_ON_PAINT_H
#define ENGINE_FITZ_ON_PAINT_H

#include "engine/fitz/mupdf.h"

// Has the device call `note` for each path, text, picture or shading; not for text that nobody sees.
template <void (*note)(fz_device *device)> void kw_on_paint(fz_device *device)
{
    device->fill_path = [](fz_context *, fz_device *self, const fz_path *, int, fz_matrix, fz_colorspace *,
                            const float *, float, fz_color_params) { note(self); };
    device->stroke_path = [](fz_context *, fz_device *self, const fz_path *, const fz_stroke_state *,
                              fz_matrix, fz_colorspace *, const float *, float,
                              fz_color_params) { note(self); };
    device->fill_text = [](fz_context *, fz_device *self, const fz_text *, fz_matrix, fz_colorspace *,
                            const float *, float, fz_color_params) { note(self); };
    device->stroke_text = [](fz_context *, fz_device *self, const fz_text *, const fz_stroke_state *,
                              fz_matrix, fz_colorspace *, const float *, float,
                              fz_color_params) { note(self); };
    device->fill_shade = [](fz_context *, fz_device *self, fz_shade *, fz_matrix, float, fz_color_params) {
        note(self);
    };
    device->fill_image = [](fz_context *, fz_device *self, fz_image *, fz_matrix, float, fz_color_params) {
        note(self);
    };
    device->fill_image_mask = [](fz_context *, fz_device *self, fz_image *, fz_matrix, fz_colorspace *,
                                  const float *, float, fz_color_params) { note(self); };
}

#endif
