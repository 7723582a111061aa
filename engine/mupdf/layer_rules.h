#ifndef ENGINE_MUPDF_LAYER_RULES_H
#define ENGINE_MUPDF_LAYER_RULES_H

#include "engine/fitz/mupdf.h"

// Has a new processor that draws end a text where a layer begins or ends within it.
void kw_part_text_by_layers(pdf_processor *processor);

#endif
