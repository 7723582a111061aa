// Operators of a drawing that make no sense where they stand.
#ifndef ENGINE_MUPDF_ODD_OPERATORS_H
#define ENGINE_MUPDF_ODD_OPERATORS_H

#include "engine/fitz/mupdf.h"

// The numbers before the operator that was read last. MuPDF takes the first ones of too many.
struct kw_operands {
    static const int most = 6;
    float first[most], last[most]; // the latter in turn
    int count;
    bool complete; // the operator was read
    int nested;    // lists and dictionaries that are open

    void add(float value)
    {
        count = complete ? 0 : count;
        complete = false;
        if (count < most)
            first[count] = value;
        last[count++ % most] = value;
    }
    void end()
    {
        count = complete ? 0 : count;
        complete = true;
        nested = 0;
    }
    void forget()
    {
        count = 0;
        complete = true;
    }
};
inline thread_local kw_operands kw_read_operands;

// Has a new processor that draws pass over them.
void kw_pass_over_odd_operators(pdf_processor *processor);

#endif
