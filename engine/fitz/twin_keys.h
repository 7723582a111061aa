// Dictionaries that have an entry twice: some programs take the first one, some the last.
#ifndef ENGINE_FITZ_TWIN_KEYS_H
#define ENGINE_FITZ_TWIN_KEYS_H

#include "engine/fitz/mupdf.h"

// Whether one that begins here has different values for a key: in the first object alone, or in all to the
// end. Of a long name MuPDF reads the beginning only: lists of styles have such, so they don't count unless
// they are asked for. It may raise.
bool kw_pdf_has_twin_keys(fz_context *ctx, fz_stream *stream, bool in_first, bool long_too = false);

#endif
