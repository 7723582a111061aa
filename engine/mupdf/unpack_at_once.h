// Unpacks a stream of a PDF file at once, which takes a third of the time that MuPDF does it in by pieces.
#ifndef ENGINE_MUPDF_UNPACK_AT_ONCE_H
#define ENGINE_MUPDF_UNPACK_AT_ONCE_H

#include "engine/fitz/mupdf.h"

#include <cstdint>

// What was just opened, and where in the file it lies; the length is 0 where nobody knows it.
void kw_note_stored(const fz_stream *stream, fz_stream *file, int64_t begin, size_t length);
// What is packed in there; null unless that is what was noted last, of usual size and without a fault. It may
// raise.
fz_stream *kw_unpack_at_once(fz_context *ctx, const fz_stream *stream);

#endif
