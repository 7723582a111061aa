// Operators of a drawing that make no sense where they stand. What draws and what writes get the same from
// here, so that a page that is written anew (engine/pdf/written_drawing.h) shows what the window showed.
#ifndef ENGINE_MUPDF_ODD_OPERATORS_H
#define ENGINE_MUPDF_ODD_OPERATORS_H

#include "engine/fitz/mupdf.h"

// The numbers before an operator. MuPDF takes the first ones of too many.
struct kw_operands {
    static const int most = 6;
    float first[most], last[most]; // the latter in turn
    int count;

    void add(float value)
    {
        if (count < most)
            first[count] = value;
        last[count++ % most] = value;
    }
};
inline thread_local kw_operands kw_read_operands; // of the operator that was read last

// Has a new processor pass over them, one that draws or one that writes.
void kw_pass_over_odd_operators(pdf_processor *processor);
void kw_write_no_odd_operators(pdf_processor *processor);

#endif
