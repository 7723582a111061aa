#ifndef ENGINE_PDF_FAR_DRAWINGS_H
#define ENGINE_PDF_FAR_DRAWINGS_H

#include "engine/fitz/mupdf.h"

// The first page, from 1, that draws from far places (far_places.h); 0 when there is none. It may raise.
int kw_pdf_find_far_page(fz_context *ctx, pdf_document *pdf);

#endif
