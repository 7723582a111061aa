// What is plain: each reader that goes by the letter of ISO 32000-2 draws the same, whenever it does, at any
// size, on the screen and on paper. One list says which entries and values a document may have for that
// (plain.cpp); what it does not name isn't plain.
#ifndef ENGINE_PDF_PLAIN_H
#define ENGINE_PDF_PLAIN_H

#include "engine/fitz/mupdf.h"
#include "engine/records/findings.h"

#include <climits>
#include <string>
#include <vector>

enum kw_pdf_plainness {
    IS_PLAIN,
    IS_DRAWN,  // honest programs write it: it is drawn anew for paper and below seals, and no reason to doubt
    IS_MASKED, // on the screen or on paper alone, by this program
    IS_SEEN_OTHERWISE, // by others
};

struct kw_pdf_odd {
    int page;         // from 1; 0: the document
    pdf_obj *drawing; // the page, or looks of an annotation; null: to draw it anew would not help
    kw_pdf_plainness what;
    std::string rule; // for the user
};
using kw_pdf_oddities = std::vector<kw_pdf_odd>;

// Adds all that isn't plain. `first` to `last`: these pages alone; `only_doubts`: what is drawn anew may be
// left out. It may raise.
void kw_pdf_find_odd(fz_context *ctx, pdf_document *pdf, kw_pdf_oddities *found, int first = 1,
    int last = INT_MAX, bool only_doubts = false);

// The same as doubts of who has signed it, page by page; those are left out that a first seal puts right, as
// long as nobody `has_signed`. Answers the first such page, from 1, or 0. It may raise.
int kw_pdf_doubt_pages(fz_context *ctx, pdf_document *pdf, bool has_signed, kw_findings *found);

#endif
