// Which letters of its fonts a page draws, also where nobody sees them: on hidden layers, in fields that are
// not ticked, behind a scan.
#ifndef ENGINE_PDF_SHOWN_CODES_H
#define ENGINE_PDF_SHOWN_CODES_H

#include "engine/pdf/entries.h"

#include <map>
#include <set>
#include <unordered_set>

// So many strings in a row that a drawing shows in one font, by the number of its object; 0: in none.
struct kw_pdf_shown_strings {
    int font, count;
    size_t length; // of all of them, in bytes

    bool operator==(const kw_pdf_shown_strings &other) const
    {
        return font == other.font && count == other.count && length == other.length;
    }
};

struct kw_pdf_shown_codes {
    std::map<int, std::set<unsigned>> fonts; // the codes, by the number of the font's object
    std::unordered_set<int> read;            // drawings whose codes are known
    std::set<int> borrowers; // drawings that use fonts of those they stand in: each page reads them anew
    std::map<int, std::vector<kw_pdf_shown_strings>> drawings; // by their objects; a page's by the page
    std::set<int> mixed; // fonts of strings that a drawing shows in others, too, where it is shown again
    bool spaces = false; // blanks may have more room than their letter (Tw)
    bool unsure = false; // something could not be read
    kw_pdf_part_walk walk;
};

// Adds what the page, all its annotations and all that they draw with show. It may raise.
void kw_pdf_add_shown_codes(fz_context *ctx, pdf_document *pdf, pdf_obj *page, kw_pdf_shown_codes *shown);

#endif
