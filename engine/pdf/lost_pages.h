// Pages that a damaged PDF document names, and has no more. MuPDF writes nothing where a name leads nowhere: in
// the list of pages most programs end there, and show none of those behind it; and a page without its content
// would pass for a blank one.
#ifndef ENGINE_PDF_LOST_PAGES_H
#define ENGINE_PDF_LOST_PAGES_H

#include "engine/fitz/mupdf.h"

// Before the document is written anew: has a page stand there, and content, that nobody can read.
void kw_pdf_mark_lost_pages(fz_context *ctx, pdf_document *pdf);

#endif
