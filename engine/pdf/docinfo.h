// What a PDF document says of itself.
#ifndef ENGINE_PDF_DOCINFO_H
#define ENGINE_PDF_DOCINFO_H

#include "engine/fitz/mupdf.h"
#include "engine/records/covered_text.h"

#include <string>

// "Title", "Author", "Subject", "Keywords", "Creator", "CreationDate" or "ModDate", dates in local time.
// False when the document says nothing. Never raises.
bool kw_pdf_get_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, std::string *value);
// Raises when it cannot.
void kw_pdf_set_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, const char *value);
// Takes over what another document says of itself, but nothing of its `covered` text (covered_text.h).
void kw_pdf_copy_doc_info(
    fz_context *ctx, pdf_document *pdf, fz_document *source, const kw_covered_text &covered);

// Hands over what a PDF document or a package says of itself under names that only its author gave, in UTF-8.
typedef void kw_take_info(fz_context *ctx, void *user, const char *name, const char *value);
void kw_each_custom_info(fz_context *ctx, fz_document *source, kw_take_info *take, void *user);

// Before saving: a document that was changed says when, unless it is signed.
void kw_pdf_renew_mod_date(fz_context *ctx, pdf_document *pdf);

#endif
