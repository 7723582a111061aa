// MuPDF breaks lines at spaces alone, and Chinese has none.
#ifndef ENGINE_PDF_TEXT_LINES_H
#define ENGINE_PDF_TEXT_LINES_H

#include "engine/fitz/mupdf.h"

// The text with breaks for lines of that many letters' height. Answers how many lines it has.
fz_buffer *kw_new_text_in_lines(fz_context *ctx, const char *text, float ems, int *lines);

#endif
