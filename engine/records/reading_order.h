// A page is written part by part, each above the next one or below it. A part of which the same is not true
// holds columns or cells, which are written one after the other. Letters that a font lacks, or the values of
// a form, come later, though they stand between others.
#ifndef ENGINE_RECORDS_READING_ORDER_H
#define ENGINE_RECORDS_READING_ORDER_H

#include "engine/records/text.h"

// `lines`: in the order of the file. `page`: how the cells of its tables are read: -1 from the right, 1 from
// the left, 0 so is all else.
void ofd_order_lines(std::vector<ofd_text_line> *lines, int page);

#endif
