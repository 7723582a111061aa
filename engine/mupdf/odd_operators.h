// Operators of a drawing that make no sense where they stand.
#ifndef ENGINE_MUPDF_ODD_OPERATORS_H
#define ENGINE_MUPDF_ODD_OPERATORS_H

#include "engine/fitz/mupdf.h"

// Has a new processor that draws pass over them.
void kw_pass_over_odd_operators(pdf_processor *processor);

#endif
