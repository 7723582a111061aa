// Which letters of its fonts a page draws, also where nobody sees them: on hidden layers, in fields that are
// not ticked, behind a scan.
#ifndef ENGINE_PDF_SHOWN_CODES_H
#define ENGINE_PDF_SHOWN_CODES_H

#include "engine/pdf/entries.h"

#include <map>
#include <set>
#include <unordered_set>

struct kw_pdf_shown_codes {
    std::map<int, std::set<unsigned>> fonts; // the codes, by the number of the font's object
    std::unordered_set<int> read;            // drawings whose codes are known
    std::set<int> borrowers; // drawings that use fonts of those they stand in: each page reads them anew
    bool unsure = false;     // something could not be read
    kw_pdf_part_walk walk;
};

// Adds what the page, all its annotations and all that they draw with show. It may raise.
void kw_pdf_add_shown_codes(fz_context *ctx, pdf_document *pdf, pdf_obj *page, kw_pdf_shown_codes *shown);

#endif
