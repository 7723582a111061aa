// Names of the standard of which one bit is wrong: no program writes them. Where people choose names, for
// fonts and pictures, they may differ from one in their first letter's case.
#ifndef ENGINE_FITZ_PDF_NAMES_H
#define ENGINE_FITZ_PDF_NAMES_H

#include <cstdint>

// `sum`: of the name, as pdf_words.h makes it.
enum kw_pdf_spelling { KW_SPELT_WELL, KW_OTHER_CASE, KW_WRONG_BIT };
kw_pdf_spelling kw_pdf_spelling_of(uint64_t sum);

#endif
