// MuPDF remembers fonts and shadings by the objects that they were made of. Some of these are known to a
// field's own view alone, or to a document that goes on without them. When it compares them with those of
// another page it looks for them in the document's index, which ends before them, and writes behind its end.
// Can go once it looks at the length.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_get_xref_entry);

pdf_xref_entry *__wrap_pdf_get_xref_entry(fz_context *ctx, pdf_document *pdf, int number)
{
    const int known = pdf->max_xref_len, needed = number + 1;
    if (needed > known && number < PDF_MAX_OBJECT_NUMBER) {
        pdf->xref_index = fz_realloc_array(ctx, pdf->xref_index, size_t(needed), int);
        std::fill(pdf->xref_index + known, pdf->xref_index + needed, 0);
        pdf->max_xref_len = needed;
    }
    return __real_pdf_get_xref_entry(ctx, pdf, number);
}
