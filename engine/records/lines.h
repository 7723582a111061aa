// Programs draw a line in pieces and in any order, or the cells of a table in one go. Where the letters stand
// says what a line is, and how it is read.
#ifndef ENGINE_RECORDS_LINES_H
#define ENGINE_RECORDS_LINES_H

#include "engine/records/text.h"

// Makes lines of the pieces in which a page was drawn, in the order in which they are read. `room` between
// words gets the blanks that many programs don't draw.
void ofd_join_lines(kwpw_text *text, bool room);
// Whether both share a row, as text and a watermark behind it don't.
bool ofd_in_one_row(const fz_rect &a, const fz_rect &b);

#endif
