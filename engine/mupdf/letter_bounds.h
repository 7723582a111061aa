#ifndef ENGINE_MUPDF_LETTER_BOUNDS_H
#define ENGINE_MUPDF_LETTER_BOUNDS_H

// While a thread takes letters as text alone, all of them reach everywhere.
inline thread_local bool kw_reads_letters;

#endif
