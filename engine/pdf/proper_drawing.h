// Whether a drawing (the content of a page, form, pattern or Type 3 glyph) keeps to ISO 32000-2, 7.2, 7.3 and
// 7.8.2: a row of operators, each behind its operands. Where it doesn't, every program makes something else
// of it. This only tells: what is shown here, MuPDF says itself (written_drawing.h).
#ifndef ENGINE_PDF_PROPER_DRAWING_H
#define ENGINE_PDF_PROPER_DRAWING_H

#include <string_view>

// What is wrong with it first, for the log; null when it is proper. A page begins in grey, others in what
// they stand in.
const char *kw_pdf_fault_in_drawing(std::string_view drawing, bool is_page);

// Whether MuPDF ends it at the word "endstream", which has no meaning there (7.8.2): others go on.
bool kw_pdf_ends_drawing_early(std::string_view drawing);

#endif
