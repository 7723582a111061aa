// What a file leaves to its readers stands in it before its first seal, as the window shows it.
#ifndef ENGINE_PDF_STATED_H
#define ENGINE_PDF_STATED_H

#include "engine/fitz/mupdf.h"

// In a `copy` that was just written of the document: what is seen of annotations gets looks that stand on the
// page, at any zoom and on paper. It may raise.
void kw_pdf_state_looks(fz_context *ctx, pdf_document *shown, pdf_document *copy);

#endif
