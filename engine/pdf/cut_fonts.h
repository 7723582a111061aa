// The fonts of a document list the letters of all its pages, mostly in the order in which they can be read: a
// name that a mask covers, or on a page that stays behind, would go along with every other page. So what
// leaves has fonts of its own letters, which get new numbers, by Unicode.
#ifndef ENGINE_PDF_CUT_FONTS_H
#define ENGINE_PDF_CUT_FONTS_H

#include "engine/pdf/shown_codes.h"

#include <string>

// Takes from these fonts all that they say of letters which are not shown. The pages look and read as before,
// and their texts have the new codes. Left whole are fonts that others may fill in a form with, and those
// that would not show the same afterwards. It may raise.
void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, kw_pdf_shown_codes *shown);
// The same for pages (from 0) that share no fonts with others.
void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, int first, int count);

#endif
