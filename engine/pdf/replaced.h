// What was replaced since a document was opened must not be saved with it: neither the words that its file
// has, nor those that stood in their place for a while.
#ifndef ENGINE_PDF_REPLACED_H
#define ENGINE_PDF_REPLACED_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Whether an object of the document's file no longer says all that it says there. Times do not count.
bool kw_pdf_says_less(fz_context *ctx, pdf_document *pdf);

// Appends the changes to the file's own bytes, which `out` has already, without added objects that nothing
// leads to any more (those from the number `first` on), and without those that are the same there. The latest
// table stands at that place.
void kw_pdf_append_used(fz_context *ctx, pdf_document *pdf, fz_output *out, int64_t table, int first,
    const std::vector<int> *same);

#endif
