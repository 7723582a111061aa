// Form fields show their values even where the file leaves drawing them to its reader.
#ifndef ENGINE_PDF_FIELDS_H
#define ENGINE_PDF_FIELDS_H

#include "engine/fitz/mupdf.h"

// As fz_load_page, for documents of all kinds. The document itself does not change.
fz_page *pdf_load_filled_page(fz_context *ctx, fz_document *doc, int index);

#endif
