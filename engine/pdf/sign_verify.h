// Checks signatures of PDF documents: their value, and what was changed in the document since.
#ifndef ENGINE_PDF_SIGN_VERIFY_H
#define ENGINE_PDF_SIGN_VERIFY_H

#include "engine/pdf/sign_records.h"

// The values that were found good or wrong in a file: each signature asks for all that come after it.
struct kw_pdf_checked_values;
void kw_pdf_drop_checked_values(fz_context *ctx, kw_pdf_checked_values **values);

// The signed bytes of a large file take long to digest. Between the first and the last of these steps others
// may use and change the document.
struct kw_pdf_digesting;
kw_pdf_digesting *kw_pdf_begin_digesting(
    fz_context *ctx, pdf_document *pdf, int id, kw_pdf_checked_values **checked); // null: there is no need
void kw_pdf_digest(kw_pdf_digesting *work);
void kw_pdf_end_digesting(fz_context *ctx, kw_pdf_digesting *work, kw_pdf_checked_values *checked);

// 0 when the value is good, covers the whole file of its time, and the pages still show the same; else a
// code. Whom to trust, the provider says: without his word for the certificate, the verdict tells so.
int kw_pdf_verify_signature(fz_context *ctx, pdf_document *pdf, const std::string &password,
    ofd_provider *provider, ofd_signature *signature, kw_pdf_checked_values **checked);
// What can be said of it without a check.
void kw_pdf_describe_signature(
    fz_context *ctx, pdf_document *pdf, ofd_provider *provider, ofd_signature *signature);

#endif
