// The beginning of a PDF file as a file of its own: the document before later programs appended
// something (incremental updates).
#ifndef ENGINE_PDF_BEGINNING_H
#define ENGINE_PDF_BEGINNING_H

#include "engine/fitz/mupdf.h"

// Reads from that file as long as it is open. May raise.
pdf_document *kw_pdf_open_beginning(fz_context *ctx, fz_stream *file, int64_t end, const char *password);

#endif
