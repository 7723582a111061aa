// Earlier states of a PDF document, which its file still has before what later programs appended (incremental
// updates).
#ifndef ENGINE_PDF_REVISIONS_H
#define ENGINE_PDF_REVISIONS_H

#include "engine/fitz/mupdf.h"

// Whether `ask()` says yes of any, from the latest on: meanwhile MuPDF reads the document as it was then. The
// pages must not be asked for: it knows them from the present state. It may raise.
template <class Ask> bool kw_pdf_was_so(fz_context *ctx, pdf_document *pdf, const Ask &ask)
{
    const int base = pdf->xref_base;
    bool was = false;
    fz_var(was);
    fz_try(ctx)
    {
        for (pdf->xref_base = base + 1; !was && pdf->xref_base < pdf->num_xref_sections; ++pdf->xref_base)
            was = ask();
    }
    fz_always(ctx) pdf->xref_base = base;
    fz_catch(ctx) fz_rethrow(ctx);
    return was;
}

#endif
