// Names of the standard of which one bit is wrong: no program writes them.
#ifndef ENGINE_FITZ_PDF_NAMES_H
#define ENGINE_FITZ_PDF_NAMES_H

#include <cstdint>

// `sum`: of the name, as pdf_words.h makes it.
bool kw_pdf_is_misspelt(uint64_t sum);

#endif
