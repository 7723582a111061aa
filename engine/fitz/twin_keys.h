// Dictionaries that have an entry twice: some programs take the first one, some the last.
#ifndef ENGINE_FITZ_TWIN_KEYS_H
#define ENGINE_FITZ_TWIN_KEYS_H

#include "engine/fitz/mupdf.h"

// Whether one that begins here has different values for a key: in the first object alone, or in all to the
// end. It may raise.
bool kw_pdf_has_twin_keys(fz_context *ctx, fz_stream *stream, bool in_first);

#endif
