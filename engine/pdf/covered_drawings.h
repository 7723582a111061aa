// What drawings say beside what they show: words that are stated of their signs, remarks of programs, and the
// names of fonts, inks and other resources.
#ifndef ENGINE_PDF_COVERED_DRAWINGS_H
#define ENGINE_PDF_COVERED_DRAWINGS_H

#include "engine/pdf/covered_text.h"

// Takes out of the drawings of these pages, which were copied to `first` (from 0), what masks cover on others.
// Names get new ones. It may raise.
void kw_pdf_forget_in_drawings(fz_context *ctx, pdf_document *pdf, int first, const std::vector<int> &pages,
    const kw_covered_text &covered);

#endif
