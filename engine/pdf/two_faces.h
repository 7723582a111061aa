// Pages that show one thing on the screen and another on paper, at another time, or to those who draw them by
// the letter of ISO 32000-2: nobody knows which of them was signed.
#ifndef ENGINE_PDF_TWO_FACES_H
#define ENGINE_PDF_TWO_FACES_H

#include "engine/pdf/entries.h"

// The first such page, from 1; 0 when there is none. Comments and buttons may be left out on paper, as long
// as no text comes to light. What drawings say is asked elsewhere (clear_drawings.h). It may raise.
int kw_pdf_find_two_faced_page(fz_context *ctx, pdf_document *pdf);
// Whether that annotation shows something on paper alone, or with a layer. It may raise.
bool kw_pdf_is_two_faced_annot(fz_context *ctx, pdf_obj *annot);

// Whether actions below the object show or hide something. It may raise.
bool kw_pdf_shows_or_hides(fz_context *ctx, pdf_obj *object, kw_pdf_kind kind);

#endif
