#ifndef ENGINE_FITZ_WORD_PICTURES_H
#define ENGINE_FITZ_WORD_PICTURES_H

#include "engine/fitz/mupdf.h"

// Writes a picture for word processors as large as it shows on its page. `packed`: a JPEG or PNG file.
void kw_write_word_picture(fz_context *ctx, fz_device *to, fz_buffer *packed, fz_matrix matrix,
    decltype(fz_device::fill_image) write);

#endif
