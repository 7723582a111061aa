// The characters of a page that MuPDF itself draws: PDF, XPS, EPUB.
#ifndef ENGINE_PDF_TEXT_H
#define ENGINE_PDF_TEXT_H

#include "engine/pdf/letters.h"
#include "engine/records/text.h"

// What the page itself says, and what was filled into its fields, as far as they show it. A new record;
// raises.
kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page);
// Of any page, what a file of its text gets: the annotations, too, and nothing that a mask touches.
kwpw_text *kw_page_text_out(fz_context *ctx, fz_page *page, bool as_picture = false);

// What the page itself says, or one of its fields and annotations, masks or not; `annots`: the page with all
// of these. A page that cannot be read raises: it must not pass for one without text. The cookie is that of
// kw_run_in_time: together they have the time of one page.
kw_letters *kw_new_letters(
    fz_context *ctx, fz_page *page, fz_cookie *cookie, pdf_annot *annot = nullptr, bool annots = false);

#endif
