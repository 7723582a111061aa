#ifndef ENGINE_MUPDF_ACTUAL_TEXT_H
#define ENGINE_MUPDF_ACTUAL_TEXT_H

#include "engine/fitz/mupdf.h"

// Has a new processor that draws tell the letters that the drawing states beside its signs.
void kw_read_actual_text(pdf_processor *processor);

#endif
