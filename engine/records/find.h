// Finding a text on a page.
#ifndef ENGINE_RECORDS_FIND_H
#define ENGINE_RECORDS_FIND_H

#include "engine/records/text.h"

struct ofd_text_match {
    int first, count; // characters of the page's text
};

// All matches in reading order; they do not overlap. A match runs on from one text object to the next. A
// blank fits any run of blanks, and also the end of a text object, where many programs write none.
// whole_word: no ASCII letter may stand beside a match in ASCII, and no blank between its Chinese signs.
std::vector<ofd_text_match> ofd_find_in_text(
    const kwpw_text *text, const char *needle, bool whole_word, bool case_sensitive);

// The letters of a character as searching compares them, none for blanks and what nobody sees. Answers their
// number.
const int ofd_most_folded = 40;
int ofd_folded_letters(int code, int letters[ofd_most_folded]);

#endif
