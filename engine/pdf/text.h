// The characters of a page that MuPDF itself draws: PDF, XPS, EPUB.
#ifndef ENGINE_PDF_TEXT_H
#define ENGINE_PDF_TEXT_H

#include "engine/records/text.h"

kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page); // a new record; raises

#endif
