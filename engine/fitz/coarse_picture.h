// Pictures of a few pixels that cover much of a page. MuPDF walks over their pixels in steps of a 65536th, so
// that the last ones would stand points away from their place, and elsewhere at each zoom.
#ifndef ENGINE_FITZ_COARSE_PICTURE_H
#define ENGINE_FITZ_COARSE_PICTURE_H

#include "engine/fitz/mupdf.h"

// The part of such a picture that is seen on the sheet, with the pixels that the device has there, and where
// that part stands; else the picture itself. The caller drops it.
fz_image *kw_new_steady_picture(
    fz_context *ctx, fz_image *picture, fz_matrix *matrix, fz_matrix to_device, fz_rect sheet);

#endif
