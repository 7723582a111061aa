#ifndef ENGINE_MUPDF_LAYER_RULES_H
#define ENGINE_MUPDF_LAYER_RULES_H

#include "engine/fitz/mupdf.h"

// It reads once which layers are hidden: when a document was opened, or its layers have changed.
void kw_pdf_read_layers(fz_context *ctx, pdf_document *pdf);
int kw_pdf_count_layers(fz_context *ctx, pdf_document *pdf);

// Has a new processor that draws end a text where a layer begins or ends within it.
void kw_part_text_by_layers(pdf_processor *processor);

#endif
