// Signing PDF documents. The shown document stays as it is: a copy is signed, and the caller puts the signed
// file in its place.
#ifndef ENGINE_PDF_SIGN_H
#define ENGINE_PDF_SIGN_H

#include "engine/ofd/sign/sign.h"

// The stamps are those of kw_pdf_sheets. 0 and the bytes of the signed file, to which the document's own
// bytes were appended unless it was new or rewritten; or an error code, and provider->message says why. The
// password is that with which the document was opened, if any.
int kw_pdf_sign(fz_context *ctx, pdf_document *pdf, const std::string &password, ofd_provider *provider,
    const ofd_sign_request &request, fz_stream **signed_file);
// The bytes of the file without that signature. 0 or an error code.
int kw_pdf_withdraw_signature(
    fz_context *ctx, pdf_document *pdf, const std::string &password, int id, fz_stream **file);

// The same document from what was written of it. May raise.
pdf_document *kw_pdf_open_stream(fz_context *ctx, fz_stream *stream, const char *password);

// Where seals can stand: page_id is the page's number, and boxes are in points of the page as it is shown.
ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf);

#endif
