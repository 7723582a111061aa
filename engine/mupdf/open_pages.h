#ifndef ENGINE_MUPDF_OPEN_PAGES_H
#define ENGINE_MUPDF_OPEN_PAGES_H

#include "engine/fitz/mupdf.h"

// As the page is now; fz_load_links has none.
fz_link *kw_pdf_load_links(fz_context *ctx, pdf_page *page);

// Has MuPDF draw the comments and fields of the page that have no looks. It forgets these drawings with every
// change of the document.
void kw_pdf_renew_looks(fz_context *ctx, pdf_page *page);

// Forgetting those of thousands takes long. Before a change they can be set aside, to be dropped when there is
// time, but before the document. What is aside already stays.
void kw_pdf_set_looks_aside(fz_context *ctx, pdf_document *pdf, pdf_xref **aside);
void kw_pdf_drop_looks(fz_context *ctx, pdf_xref **aside);

#endif
