// Packed streams have a sum, and JPEG data tells when its codes make no sense. MuPDF goes on without a word.
#ifndef ENGINE_MUPDF_WRONG_SUMS_H
#define ENGINE_MUPDF_WRONG_SUMS_H

// Whether this thread has unpacked something damaged since it was last asked.
bool kw_take_wrong_sum();

#endif
