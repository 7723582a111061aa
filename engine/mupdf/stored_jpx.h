// MuPDF unpacks the JPEG 2000 pictures of PDF documents and forgets the bytes (stored_jpx.cpp).
#ifndef ENGINE_MUPDF_STORED_JPX_H
#define ENGINE_MUPDF_STORED_JPX_H

#include "engine/fitz/mupdf.h"

// Whether pictures that this thread loads keep them. It costs time where they are only shown.
void kw_keep_jpx_bytes(bool keep);

// Larger photos are not always decoded whole (torn_pictures.cpp).
const int64_t kw_most_whole_pixels = 100000000;
// What a JPEG file says itself, of which the head may be enough. False when it does not.
bool kw_read_jpeg_size(fz_context *ctx, const fz_buffer *file, int *width, int *height);

#endif
