// Form fields show their values, and comments their marks, even where the file leaves drawing them to its
// reader.
#ifndef ENGINE_PDF_FIELDS_H
#define ENGINE_PDF_FIELDS_H

#include "engine/fitz/mupdf.h"

// Before a page is drawn; those of other documents stay as they are. The document itself does not change, and
// its next change takes away what was drawn here.
// True when the values name fonts that the file lacks: elsewhere they may not be seen.
bool kw_pdf_fill_fields(fz_context *ctx, fz_page *page);

// As fz_load_page, ready to be drawn.
fz_page *kw_pdf_load_filled_page(fz_context *ctx, fz_document *doc, int index);

// One that whoever reads the page sees and fills in: neither a seal, nor hidden, nor covered by a mask.
bool kw_pdf_is_filled_in(fz_context *ctx, pdf_annot *field);
// One whose text does not stand upright on the page as it is shown.
bool kw_pdf_is_turned(fz_context *ctx, pdf_annot *field);

#endif
