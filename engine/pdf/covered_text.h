// A title, a bookmark or a remark that repeats what masks cover, or a part of it that nobody can read beside
// them, stays behind, too. Where they cover a part of a picture, nobody knows what that says: then only those
// go along that can be read on their page beside the masks.
#ifndef ENGINE_PDF_COVERED_TEXT_H
#define ENGINE_PDF_COVERED_TEXT_H

#include "engine/fitz/mupdf.h"
#include "engine/records/covered_text.h"

#include <vector>

// Adds what the masks on these pages (from 1) cover. Raises.
void kw_add_covered_text(
    fz_context *ctx, fz_document *source, const std::vector<int> &pages, kw_covered_text *covered);
// Whether a title says something of that, or is part of it. `page`: the one of the source that it stands for,
// from 1; 0: none.
bool kw_tells_covered(
    fz_context *ctx, fz_document *source, int page, const kw_covered_text &covered, const char *title);
// The same for what nobody reads on pages, such as an address. `partly`: also when it repeats a piece.
bool kw_repeats_covered(const kw_covered_text &covered, const char *said, bool partly = true);

#endif
