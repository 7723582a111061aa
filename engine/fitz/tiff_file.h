// TIFF files in memory, for libtiff.
#ifndef ENGINE_FITZ_TIFF_FILE_H
#define ENGINE_FITZ_TIFF_FILE_H

#include "engine/fitz/mupdf.h"

#include <cstddef>
#include <tiffio.h>

// At its picture of that number, from 0; null when it has none. The bytes must stay until TIFFClose.
TIFF *kw_open_tiff(const unsigned char *data, size_t size, int picture);

// A scan in black and white stays one, of bits: a fax keeps its bytes, and none is unpacked before it is
// drawn. Null for other pictures, and without `unpacks` for all that are no fax in one piece
// (mupdf/tiff_pictures.cpp).
fz_image *kw_new_scan_of_tiff(
    fz_context *ctx, const unsigned char *data, size_t size, int picture, bool unpacks);

// Packs rows of bits, of which those that are set are black, as a fax (Group 4, without any head). Answers
// its size; 0 when it needs more room. MuPDF does the same, ten times as slowly.
size_t kw_pack_fax(unsigned char *rows, int width, int height, unsigned char *fax, size_t room);

#endif
