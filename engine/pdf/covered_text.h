// What masks cover becomes stars wherever the file says it again, in titles, bookmarks, remarks and names,
// unless a page that leaves the document shows it all the same. So it does where the masked page stays behind.
//
// Where a picture is covered, nobody knows what it says: then all of a text that belongs to the page has to
// be seen there.
#ifndef ENGINE_PDF_COVERED_TEXT_H
#define ENGINE_PDF_COVERED_TEXT_H

#include "engine/records/covered_text.h"

#include <climits>
#include <string>

// Finds what masks cover while these pages (from 1) are about to leave the document. Raises.
void kw_find_covered_text(fz_context *ctx, fz_document *source, const std::vector<int> &pages,
    kw_covered_text *covered, bool paper = false);

// The letters that a character is compared by: without accents, which may have been drawn by themselves, and
// none for signs.
void kw_add_letters(std::u32string *letters, int code);

// The pages that a text belongs to, from 1. What programs read, such as an address, belongs to none.
struct kw_text_pages {
    int first, last;
};
const kw_text_pages kw_whole_document = { 1, INT_MAX }, kw_for_programs = { 0, 0 };

// Puts the stars into the text and answers whether there are any; it may be null.
bool kw_hide_covered(fz_context *ctx, const kw_covered_text &covered, kw_text_pages pages, char *text);
// The same without changing it, for what is of no use with stars.
bool kw_tells_covered(fz_context *ctx, const kw_covered_text &covered, kw_text_pages pages, const char *text);
// Whether the page (from 1), which has no masks, draws such words where nobody sees them: white, or below a
// bar. Then it becomes a picture, too, with the annotations that may cover them.
bool kw_draws_covered(fz_context *ctx, const kw_covered_text &covered, int page);

#endif
