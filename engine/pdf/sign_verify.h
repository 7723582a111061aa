// Checks signatures of PDF documents: their value, and what was changed in the document since.
#ifndef ENGINE_PDF_SIGN_VERIFY_H
#define ENGINE_PDF_SIGN_VERIFY_H

#include "engine/pdf/sign_records.h"

enum { PDF_CHANGED_SINCE = 2 }; // further codes: crypto/ses.h

// 0 when the value is good, covers the whole file of its time, and the pages still show the same; else a
// code. Whom to trust, the provider says: without his word for the certificate, the verdict tells so.
int pdf_verify_signature(fz_context *ctx, pdf_document *pdf, const std::string &password,
    ofd_provider *provider, ofd_signature *signature);
// What can be said of it without a check.
void pdf_describe_signature(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, ofd_signature *signature);

// Whether the document shows something else than at the end of its first `end` bytes, apart from
// further signatures. Raises when that cannot be told.
bool pdf_changed_since(fz_context *ctx, pdf_document *pdf, const char *password, int64_t end);

#endif
