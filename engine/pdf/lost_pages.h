// Pages that a damaged PDF document names, and has no more. MuPDF writes nothing where a name leads nowhere:
// in the list of pages most programs end there, and show none of those behind it; and a page without its
// content would pass for a blank one.
#ifndef ENGINE_PDF_LOST_PAGES_H
#define ENGINE_PDF_LOST_PAGES_H

#include "engine/fitz/mupdf.h"

// Before the document is written anew: has a page stand there, and content, that nobody can read. Other
// objects that cannot be read are left out, as they were when the document was shown.
void kw_pdf_mark_lost_pages(fz_context *ctx, pdf_document *pdf);

// After opening: no new object may get the number of one that a repaired file has lost, for whatever names
// that one would take the new one for it.
void kw_pdf_reserve_lost_numbers(fz_context *ctx, pdf_document *pdf);

#endif
