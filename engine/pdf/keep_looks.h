// Forms that leave it to each reader to draw their fields.
#ifndef ENGINE_PDF_KEEP_LOOKS_H
#define ENGINE_PDF_KEEP_LOOKS_H

#include "engine/fitz/mupdf.h"

// Gives the fields of `copy` the looks that they have here, in the document that it was made from, and takes
// that wish out of its form: readers who follow it show no seals. It may raise.
void kw_pdf_keep_looks(fz_context *ctx, pdf_document *pdf, pdf_document *copy);

#endif
