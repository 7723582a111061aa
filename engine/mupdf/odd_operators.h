// Operators of a drawing that make no sense where they stand, or say more than MuPDF knows.
#ifndef ENGINE_MUPDF_ODD_OPERATORS_H
#define ENGINE_MUPDF_ODD_OPERATORS_H

#include "engine/fitz/mupdf.h"

// The numbers before an operator. MuPDF takes the first ones of too many, and gives up more than these.
struct kw_operands {
    static const int most = 32;
    float all[most];
    int count;
};
inline thread_local const kw_operands *kw_read_operands; // of the operator that was read last; null: unknown

// Has a new processor that draws pass over them.
void kw_pass_over_odd_operators(pdf_processor *processor);

// What such a processor keeps of its text; null for others.
pdf_text_object_state *kw_text_drawn_by(pdf_processor *processor);

#endif
