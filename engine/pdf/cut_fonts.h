// The fonts of a document list the letters of all its pages, mostly in the order in which they can be read: a
// name that a mask covers, or on a page that stays behind, would go along with every other page.
#ifndef ENGINE_PDF_CUT_FONTS_H
#define ENGINE_PDF_CUT_FONTS_H

#include "engine/pdf/shown_codes.h"

#include <string>

// Takes from these fonts all that they say of letters which are not shown. The pages stay as they are. Left
// whole are fonts that forms may need for what is filled in, and those that would not show the same
// afterwards. It may raise.
void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, const kw_pdf_shown_codes *shown);
// The same for pages (from 0) that share no fonts with others.
void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, int first, int count);

// A ToUnicode map without the characters of other codes, the same when it has none. Empty when it cannot be
// understood.
std::string kw_cut_characters(const std::string &map, const std::set<unsigned> &codes);

#endif
