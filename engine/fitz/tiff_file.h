// TIFF files in memory, for libtiff.
#ifndef ENGINE_FITZ_TIFF_FILE_H
#define ENGINE_FITZ_TIFF_FILE_H

#include <cstddef>
#include <tiffio.h>

// At its picture of that number, from 0; null when it has none. The bytes must stay until TIFFClose.
TIFF *kw_open_tiff(const unsigned char *data, size_t size, int picture);

#endif
