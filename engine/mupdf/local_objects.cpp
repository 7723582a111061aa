// MuPDF makes pictures for form fields that have none, out of objects that only the field's own view knows,
// and remembers their fonts by these objects. When it compares them with the fonts of another page it looks
// for them in the document's index, which ends before them, and writes behind its end. Can go once it looks
// at the length.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>

KW_REDIRECT(pdf_annot_pop_local_xref);

void __wrap_pdf_annot_pop_local_xref(fz_context *ctx, pdf_annot *annot)
{
    __real_pdf_annot_pop_local_xref(ctx, annot);
    pdf_document *pdf = pdf_annot_page(ctx, annot)->doc;
    const int known = pdf->max_xref_len, needed = pdf->local_xref ? pdf->local_xref->num_objects + 1 : 0;
    if (needed <= known)
        return;
    pdf->xref_index = fz_realloc_array(ctx, pdf->xref_index, size_t(needed), int);
    std::fill(pdf->xref_index + known, pdf->xref_index + needed, 0);
    pdf->max_xref_len = needed;
}
