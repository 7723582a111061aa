// What the file leaves to its reader. Before the first seal it is written there as the window shows it.
#ifndef ENGINE_PDF_SETTLED_H
#define ENGINE_PDF_SETTLED_H

#include "engine/fitz/mupdf.h"

// In a `copy` that was just written of the document: what is seen of annotations gets looks that stand on the
// page, at any zoom and on paper. It may raise.
void kw_pdf_settle_annots(fz_context *ctx, pdf_document *shown, pdf_document *copy);
// Pictures whose data is too short, or not packed by the letter, get the samples that are shown. It may raise.
void kw_pdf_settle_pictures(fz_context *ctx, pdf_document *pdf);

#endif
