// What masks cover on the pages that leave their document. A title, a bookmark or a remark that repeats it
// stays behind, too. Where they cover a part of a picture, nobody knows what that says: then only those go
// along that can be read on their page beside the masks.
#ifndef ENGINE_PDF_COVERED_TEXT_H
#define ENGINE_PDF_COVERED_TEXT_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

// Adds the page's covered words, each on a line of its own and without blanks. Raises.
void kw_add_covered_text(fz_context *ctx, fz_page *page, std::string *covered);
void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, std::string *covered); // from 1
// Whether a title says something of that, or is part of it. `page`: the one of the source that it stands for,
// from 1; 0: none.
bool kw_tells_covered(
    fz_context *ctx, fz_document *source, int page, const std::string &covered, const char *title);
// The same for what nobody reads on pages, such as an address.
bool kw_repeats_covered(const std::string &covered, const char *said);

#endif
