#ifndef ENGINE_MUPDF_ACTUAL_TEXT_H
#define ENGINE_MUPDF_ACTUAL_TEXT_H

#include "engine/fitz/mupdf.h"

// Has a new processor that draws tell the letters that the drawing states beside its signs.
void kw_read_actual_text(pdf_processor *processor);

// Whether texts leave that out on this thread, so that they have what the signs say alone. Answers how it
// was.
bool kw_leave_out_actual_text(bool on);

#endif
