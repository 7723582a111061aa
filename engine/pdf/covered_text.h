// What masks cover on the pages that leave their document. A title or a bookmark that repeats it stays
// behind, too, and where they cover a part of a picture, every one does: nobody knows what it says.
#ifndef ENGINE_PDF_COVERED_TEXT_H
#define ENGINE_PDF_COVERED_TEXT_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

// Adds the page's covered words, each on a line of its own and without blanks. Raises.
void kw_add_covered_text(fz_context *ctx, fz_page *page, std::string *covered);
void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, std::string *covered); // from 1
// Whether the text says something of that, or is part of it.
bool kw_repeats_covered(const std::string &covered, const char *text);

#endif
