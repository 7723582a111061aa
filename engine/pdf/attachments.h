// Files embedded in a PDF document.
#ifndef ENGINE_PDF_ATTACHMENTS_H
#define ENGINE_PDF_ATTACHMENTS_H

#include "engine/records/attachment.h"

int kw_pdf_count_attachments(fz_context *ctx, pdf_document *pdf);
kwpw_attachment *kw_pdf_get_attachment(fz_context *ctx, pdf_document *pdf, int position); // new, or null
kwpw_attachment *kw_pdf_new_attachment(fz_context *ctx, pdf_obj *file); // of a file specification
void kw_pdf_add_attachment(fz_context *ctx, pdf_document *pdf, kwpw_attachment *attachment, int conflict);
int kw_pdf_remove_attachment(fz_context *ctx, pdf_document *pdf, int position);

#endif
