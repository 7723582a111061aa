// MuPDF's headers, for C++ files. The engine's other headers and sources include this one.
#ifndef ENGINE_FITZ_MUPDF_H
#define ENGINE_FITZ_MUPDF_H

extern "C" {
#include <mupdf/fitz.h>
#include <mupdf/pdf.h>
}

#endif
