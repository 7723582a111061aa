// Devices that look at the text of a drawing, however it is painted.
#ifndef ENGINE_FITZ_TAKE_TEXT_H
#define ENGINE_FITZ_TAKE_TEXT_H

#include "engine/fitz/mupdf.h"

// All text comes to `take(ctx, device, text, ctm)`.
template <auto take> void kw_take_text(fz_device *device)
{
    // MuPDF holds plain function pointers, so these lambdas capture nothing; `take` is a template
    // argument and is known inside them without that. Colour, opacity and stroke are dropped on
    // the way.
    device->fill_text = [](fz_context *ctx, fz_device *own, const fz_text *text, fz_matrix ctm,
                            fz_colorspace *, const float *, float,
                            fz_color_params) { take(ctx, own, text, ctm); };
    device->stroke_text = [](fz_context *ctx, fz_device *own, const fz_text *text, const fz_stroke_state *,
                              fz_matrix ctm, fz_colorspace *, const float *, float,
                              fz_color_params) { take(ctx, own, text, ctm); };
    // Text that only bounds later drawing is handed over too, and nothing is remembered of the
    // clip itself.
    device->clip_text = [](fz_context *ctx, fz_device *own, const fz_text *text, fz_matrix ctm, fz_rect) {
        take(ctx, own, text, ctm);
    };
    device->clip_stroke_text = [](fz_context *ctx, fz_device *own, const fz_text *text,
                                   const fz_stroke_state *, fz_matrix ctm,
                                   fz_rect) { take(ctx, own, text, ctm); };
    // The parameters are already those of `take`, so it stands in the slot itself and needs
    // exactly this signature.
    device->ignore_text = take;
}

#endif
