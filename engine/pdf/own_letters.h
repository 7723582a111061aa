// The fonts of a document hold the letters of all its pages, often in the order in which these can be read:
// they would tell of pages that stay behind, and of what masks cover.
#ifndef ENGINE_PDF_OWN_LETTERS_H
#define ENGINE_PDF_OWN_LETTERS_H

#include "engine/fitz/mupdf.h"

// What stands on the page itself, to be written with fonts that know only its letters. Null when none of its
// document's fonts is there, or when it would look otherwise: then it can only be handed over as it is.
fz_display_list *kw_pdf_record_own_letters(fz_context *ctx, pdf_page *page, const char *layers);
bool kw_pdf_has_layers(fz_context *ctx, pdf_document *pdf);

#endif
