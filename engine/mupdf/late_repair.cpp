// MuPDF forgets changes when it has to read a damaged file anew, and tells nobody. This notes that it did.
// Can go once MuPDF keeps them.
#include "engine/mupdf/document_state.h"

extern "C" {
void __real_pdf_repair_xref(fz_context *ctx, pdf_document *pdf);
void __wrap_pdf_repair_xref(fz_context *ctx, pdf_document *pdf);
}

void __wrap_pdf_repair_xref(fz_context *ctx, pdf_document *pdf)
{
    const bool isLate = !pdf->repair_attempted && pdf_has_unsaved_changes(ctx, pdf);
    fz_try(ctx) __real_pdf_repair_xref(ctx, pdf);
    fz_always(ctx)
    {
        if (isLate)
            pdf->repair_attempted = kw_pdf_mixed_up;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
