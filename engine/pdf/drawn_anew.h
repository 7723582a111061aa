// Pages that aren't plain (plain.h) are drawn anew by this system, as a window shows them.
#ifndef ENGINE_PDF_DRAWN_ANEW_H
#define ENGINE_PDF_DRAWN_ANEW_H

#include "engine/pdf/plain.h"

// Puts drawings of ours in place of these, in lines and letters where PDF's can say it, else as pictures with
// the text below them. `original`: the document before any page was drawn anew. `as_pictures`: all of them.
// It may raise.
void kw_pdf_draw_anew(
    fz_context *ctx, pdf_document *original, pdf_document *pdf, const kw_pdf_oddities &odd, bool as_pictures);
// Whether the page (from 1) says the same in both, with all that lies on it. `as_picture`: in the other one
// it is one, with paler lines. It may raise.
bool kw_pdf_looks_the_same(
    fz_context *ctx, pdf_document *one, pdf_document *other, int page, bool as_picture = false);

#endif
