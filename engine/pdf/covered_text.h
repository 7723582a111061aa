// A title or a bookmark that repeats what masks cover, or a part of it that nobody can read beside them,
// stays behind, too. Remarks lose those letters only. Where masks cover a part of a picture, nobody knows
// what that says: then only those titles go along that can be read on their page beside the masks, and no
// remarks.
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
const int kw_whole_document = -1; // whose title is on the first page
bool kw_tells_covered(
    fz_context *ctx, fz_document *source, int page, const kw_covered_text &covered, const char *title);
// The same for what nobody reads on pages, such as an address. `partly`: also when it repeats a piece.
bool kw_repeats_covered(const kw_covered_text &covered, const char *said, bool partly = true);
// What a remark on this page (from 1) says beside that, with a star for each letter that is covered. Null
// when it goes along as it is; the caller frees it.
char *kw_new_remark_beside(fz_context *ctx, const kw_covered_text &covered, int page, const char *remark);

#endif
