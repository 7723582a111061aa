#ifndef ENGINE_MUPDF_OPEN_PAGES_H
#define ENGINE_MUPDF_OPEN_PAGES_H

#include "engine/fitz/mupdf.h"

// Has MuPDF draw the comments and fields of the page that have no looks. It forgets these drawings with every
// change of the document.
void kw_pdf_renew_looks(fz_context *ctx, pdf_page *page);

#endif
