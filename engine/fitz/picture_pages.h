// A picture file as a document: each of its pictures is a page as large as it is on paper.
#ifndef ENGINE_FITZ_PICTURE_PAGES_H
#define ENGINE_FITZ_PICTURE_PAGES_H

#include "engine/fitz/mupdf.h"

// Raises where MuPDF knows no such picture.
fz_document *kw_open_picture(fz_context *ctx, fz_stream *stream);

#endif
