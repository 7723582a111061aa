// MuPDF unpacks the JPEG 2000 pictures of PDF documents and forgets the bytes (stored_jpx.cpp).
#ifndef ENGINE_MUPDF_STORED_JPX_H
#define ENGINE_MUPDF_STORED_JPX_H

#include "engine/fitz/mupdf.h"

// Whether pictures that this thread loads keep them. It costs time where they are only shown.
void kw_keep_jpx_bytes(bool keep);

// Larger photos are not always decoded whole (torn_pictures.cpp).
const int64_t kw_most_whole_pixels = 100000000;
// What a JPEG or JPEG 2000 file says itself, of which the head may be enough.
struct kw_photo {
    int width = 0, height = 0, colours = 0; // `colours`: samples of a pixel; 0: it does not say
    bool guesses = false;                   // only the names of its components tell which colours they are
};
inline thread_local bool kw_guessed_colours = false; // of the latest JPEG (rgb_jpeg.cpp)
kw_photo kw_read_photo(fz_context *ctx, const fz_buffer *file);

#endif
