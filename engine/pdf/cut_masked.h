// What lies below the masks of a PDF page is taken out of it: the page is to become part of another file.
#ifndef ENGINE_PDF_CUT_MASKED_H
#define ENGINE_PDF_CUT_MASKED_H

#include "engine/fitz/mupdf.h"

// The page (from 0) looks as before, and its masks are part of it. Texts, pictures and annotations beside
// them stay what they are. Where a mask covers a drawing or a part of an annotation, the page becomes a
// picture as kw_run_page_out has it. A page without masks stays as it is. Raises.
void kw_pdf_cut_masked(fz_context *ctx, pdf_document *pdf, int at);

#endif
