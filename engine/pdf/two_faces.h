// Pages that show one thing on the screen and another on paper, or at another time: nobody knows which of
// them was signed.
#ifndef ENGINE_PDF_TWO_FACES_H
#define ENGINE_PDF_TWO_FACES_H

#include "engine/fitz/mupdf.h"

// The first such page, from 1; 0 when there is none. Comments and buttons may be left out on paper, as long
// as no text comes to light. It may raise.
int kw_pdf_find_two_faced_page(fz_context *ctx, pdf_document *pdf);

// Whether that action, or one that follows it, shows or hides something. It may raise.
bool kw_pdf_shows_or_hides(fz_context *ctx, pdf_obj *action);

#endif
