// Seals of a PDF document that its pages show though its form no longer knows their signatures.
#ifndef ENGINE_PDF_UNLISTED_H
#define ENGINE_PDF_UNLISTED_H

#include "engine/fitz/mupdf.h"

// Whoever changes a sealed document may take the signature away by a later revision, so that nobody checks
// it, and leave the picture. Older revisions still have the field signed. It may raise.
int kw_pdf_count_unlisted_signatures(fz_context *ctx, pdf_document *pdf);

#endif
