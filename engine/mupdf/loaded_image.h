// Mends a picture of a PDF document that was just loaded.
#ifndef ENGINE_MUPDF_LOADED_IMAGE_H
#define ENGINE_MUPDF_LOADED_IMAGE_H

#include "engine/fitz/mupdf.h"

void kw_read_lab_samples(fz_context *ctx, pdf_obj *dict, fz_image *image); // color_spaces.cpp
void kw_cut_out_color(fz_context *ctx, fz_image *image);                   // cut_out_color.cpp

#endif
