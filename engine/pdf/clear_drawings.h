// What the pages of a PDF document, and what they lead to, draw for every program alike.
#ifndef ENGINE_PDF_CLEAR_DRAWINGS_H
#define ENGINE_PDF_CLEAR_DRAWINGS_H

#include "engine/fitz/mupdf.h"

// Whether some programs end one of the drawings early. Honest programs write no such: who signed it doesn't
// know what others see. It may raise.
bool kw_pdf_ends_drawings_early(fz_context *ctx, pdf_document *pdf);

// Whether all of them say what they say in one way only. It may raise.
bool kw_pdf_has_clear_drawings(fz_context *ctx, pdf_document *pdf);
// Those that don't say it anew, where that is possible. It may raise.
void kw_pdf_clear_drawings(fz_context *ctx, pdf_document *pdf);

#endif
