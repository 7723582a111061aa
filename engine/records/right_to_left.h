// Hebrew and Arabic, which are read from right to left.
#ifndef ENGINE_RECORDS_RIGHT_TO_LEFT_H
#define ENGINE_RECORDS_RIGHT_TO_LEFT_H

#include "engine/records/text.h"

// 1 for letters and digits that are read from the left, -1 from the right, 0 for what goes with its
// neighbours.
int ofd_reading_direction(int code);

// Documents hold such text as it is read or as it is seen, from left to right, and in pieces. Where the
// characters stand says how it is read: joins the pieces of a line and puts their characters in that order.
// `room` between words gets the blanks that many programs don't draw. Answers
// whether the page as a whole is read so.
bool ofd_read_from_the_right(kwpw_text *text, bool room);

#endif
