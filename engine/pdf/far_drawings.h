#ifndef ENGINE_PDF_FAR_DRAWINGS_H
#define ENGINE_PDF_FAR_DRAWINGS_H

#include "engine/fitz/mupdf.h"

// Whether the page draws from the far places that it names (far_places.h). It may raise.
bool kw_pdf_draws_from_far(fz_context *ctx, pdf_document *pdf, pdf_obj *page);

#endif
