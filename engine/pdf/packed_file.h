// PDF files whose small objects lie together in packed streams (7.5.7). MuPDF reads them, and writes none:
// a document with many links or tags would leave twice as large as it came.
#ifndef ENGINE_PDF_PACKED_FILE_H
#define ENGINE_PDF_PACKED_FILE_H

#include "engine/fitz/mupdf.h"

// Writes a document that has just been written, and isn't encrypted, in that form. It may raise.
void kw_pdf_write_packed(fz_context *ctx, pdf_document *pdf, fz_output *out);

#endif
