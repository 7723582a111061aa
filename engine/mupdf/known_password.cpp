// MuPDF opens a protected document with no password, and what it reads until it is told the right one stays
// as it came out: strings, palettes, and what a repair has looked for in packed objects. Here a document is
// opened with its password from the first byte on. Can go once MuPDF takes one along.
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/redirect.h"

#include "engine/fitz/errors.h"

KW_REDIRECT(pdf_authenticate_password);

static thread_local const char *known = nullptr; // of the document that is being opened

int __wrap_pdf_authenticate_password(fz_context *ctx, pdf_document *pdf, const char *password)
{
    const int accepted = __real_pdf_authenticate_password(ctx, pdf, password);
    return accepted || !known ? accepted : __real_pdf_authenticate_password(ctx, pdf, known);
}

pdf_document *kw_pdf_open_with_password(fz_context *ctx, fz_stream *stream, const char *password)
{
    const char *const before = known;
    pdf_document *pdf = nullptr;
    fz_var(pdf);
    known = password;
    fz_try(ctx)
    {
        pdf = pdf_open_document_with_stream(ctx, stream);
        known = nullptr;
        if (pdf_needs_password(ctx, pdf) && !pdf_authenticate_password(ctx, pdf, password))
            ofd_throw(ctx, OFD_ERROR_WRONG_PASSWORD, "the document's password is not known");
    }
    fz_always(ctx) known = before;
    fz_catch(ctx)
    {
        pdf_drop_document(ctx, pdf);
        fz_rethrow(ctx);
    }
    return pdf;
}
