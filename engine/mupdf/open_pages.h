#ifndef ENGINE_MUPDF_OPEN_PAGES_H
#define ENGINE_MUPDF_OPEN_PAGES_H

#include "engine/fitz/mupdf.h"

// Draws those comments and fields of the page that have no looks, of which it must have one. After a change
// of the document also those of the other open pages, for MuPDF has forgotten theirs.
void kw_pdf_renew_looks(fz_context *ctx, pdf_page *page);

#endif
