#ifndef ENGINE_MUPDF_LETTER_BOUNDS_H
#define ENGINE_MUPDF_LETTER_BOUNDS_H

// While a thread reads a PDF page for its text alone, all letters reach everywhere.
inline thread_local bool kw_reads_letters;

#endif
