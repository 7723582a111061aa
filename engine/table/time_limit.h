// Ends the drawing of a page that would take for ever. A few lines of PDF can call each other billions of
// times, and MuPDF asks nobody between the calls, but for memory: there the clock is read.
//
// Who reads PDF content without a limit of his own (texts, conversions, prints) gets one all the same: the
// linker hands MuPDF's calls of pdf_process_contents to us (--wrap, engine/CMakeLists.txt).
#ifndef ENGINE_TABLE_TIME_LIMIT_H
#define ENGINE_TABLE_TIME_LIMIT_H

#include "engine/fitz/mupdf.h"

// For every context that draws pages.
extern const fz_alloc_context kwpw_allocator;

// From now on this thread gets no memory once the seconds are over, and the cookie says "abort".
void kwpw_begin_time_limit(fz_cookie *cookie, int seconds);
bool kwpw_end_time_limit(); // whether they were over

#endif
