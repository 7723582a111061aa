// Hebrew and Arabic, which are read from right to left: how a line is read that is seen.
#ifndef ENGINE_RECORDS_RIGHT_TO_LEFT_H
#define ENGINE_RECORDS_RIGHT_TO_LEFT_H

#include "engine/records/text.h"

enum ofd_letter_kind { LEFT, RIGHT, NUMBER, SIGN, NEUTRAL, MARK }; // a sign may belong to a number

ofd_letter_kind ofd_kind_of(int code);
// 1 for letters and digits that are read from the left, -1 from the right, 0 for what goes with its
// neighbours.
int ofd_reading_direction(int code);

struct ofd_seen_letter {
    kwpw_char character;
    ofd_letter_kind kind; // a mark has that of its letter
    int held;             // its place in the file
    float middle;
    int order; // of a letter and its marks, which have one place
};
typedef std::vector<ofd_seen_letter> ofd_seen_line; // from left to right

// The direction that a line tells by itself: 1, -1 from the right, or 0.
int ofd_line_direction(const ofd_seen_line &line);
// Puts its letters in the order in which they are read. `behindArabic`: the line above ends with such
// letters.
void ofd_read_line(ofd_seen_line *line, bool fromRight, bool behindArabic);

// Files hold brackets as what they do, or as they look. `lines`: the letters of a page that are read from the
// right.
void ofd_turn_brackets(const std::vector<std::vector<int *>> &lines);

#endif
