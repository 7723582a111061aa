// What masks cover on all pages of a document, some of which leave it. Letters are as they are compared,
// without blanks and signs.
#ifndef ENGINE_RECORDS_COVERED_TEXT_H
#define ENGINE_RECORDS_COVERED_TEXT_H

#include "engine/fitz/mupdf.h"

#include <map>
#include <set>
#include <string>
#include <vector>

struct kw_covered_text {
    fz_document *source = nullptr;
    bool paper = false;                    // else what is covered on the screen
    std::set<int> pages, masked, pictures; // from 1: that leave; with masks; with a mask over a picture
    std::u32string letters;
    std::vector<size_t> order;                     // of all places in them, by what follows there
    std::set<std::pair<char32_t, char32_t>> edges; // letters side by side, one of them covered
    std::set<std::u32string> words;                // of which a mask covers the most part
    // What was asked for: the letters that a page shows, and whether any page without masks shows some.
    mutable std::map<int, std::u32string> read;
    mutable std::map<std::u32string, bool> shown;

    kw_covered_text() = default;
    kw_covered_text(kw_covered_text &&) = default; // a copy would have to read all pages again
    kw_covered_text &operator=(kw_covered_text &&) = default;
};

#endif
