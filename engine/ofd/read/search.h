// Finding a text through the pages of a package.
#ifndef ENGINE_OFD_READ_SEARCH_H
#define ENGINE_OFD_READ_SEARCH_H

#include "engine/ofd/package.h"
#include "engine/records/find.h"

// Where a match stands on its page: a box round the characters of each line, in millimetres of the page as
// shown.
struct ofd_highlight {
    int page; // from 1
    std::vector<ofd_box> boxes;
};

// A search through the pages of a package. It reads a page only when the user has seen all hits before it.
struct ofd_search {
    ofd_document *doc;
    std::string text;
    bool whole_word, case_sensitive;
    int page; // searched last
    std::vector<ofd_highlight> hits;
    size_t current;
};

// On the first hit; null when the text is nowhere. Raises when a page cannot be read.
ofd_search *ofd_document_search(
    fz_context *ctx, ofd_document *doc, const char *text, bool whole_word, bool case_sensitive);
// Steps to the next hit. After the last one it answers false and stays there.
bool ofd_search_next(fz_context *ctx, ofd_search *search);
void ofd_drop_search(ofd_search *search);

#endif
