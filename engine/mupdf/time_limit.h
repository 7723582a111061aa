// Ends the drawing of a page that would take for ever. A few lines of PDF can call each other billions of
// times, and MuPDF asks nobody between the calls, but for memory: there the clock is read.
//
// Who reads PDF content without a limit of his own (texts, conversions, prints) gets one all the same: the
// calls of pdf_process_contents are redirected to us. All of this can go once MuPDF looks at the cookie's
// "abort" whenever PDF content calls a form, and every reader of content can hand it a cookie.
#ifndef ENGINE_MUPDF_TIME_LIMIT_H
#define ENGINE_MUPDF_TIME_LIMIT_H

#include "engine/fitz/mupdf.h"

// For every context that draws pages.
extern const fz_alloc_context kwpw_allocator;

// From now on this thread gets no memory once the seconds are over, and the cookie says "abort".
void kwpw_begin_time_limit(fz_cookie *cookie, int seconds);
bool kwpw_end_time_limit(); // whether they were over

#endif
