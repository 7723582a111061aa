// An image and its mask as one image that carries its own transparency.
#ifndef ENGINE_FITZ_COMBINE_IMAGE_H
#define ENGINE_FITZ_COMBINE_IMAGE_H

#include "engine/fitz/mupdf.h"

// A new RGB image with alpha, shaped by the mask's brightness. Both are decoded when it is first drawn; when
// either cannot be, the image shows without its mask.
fz_image *kw_new_masked_image(fz_context *ctx, fz_image *image, fz_image *mask);
// The same for an image that has a mask. Without one, or on failure, the given image itself: the caller
// drops the answer only when it is another one.
fz_image *kw_combine_image(fz_context *ctx, fz_image *image);

#endif
