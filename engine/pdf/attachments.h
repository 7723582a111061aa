// Files embedded in a PDF document.
#ifndef ENGINE_PDF_ATTACHMENTS_H
#define ENGINE_PDF_ATTACHMENTS_H

#include "engine/records/attachment.h"

// Those that the document lists, and those that are pinned to its pages alone: these go with their
// annotation.
int kw_pdf_count_attachments(fz_context *ctx, pdf_document *pdf);
// New, or null. Without `pins` only of the first ones: for the others all pages are looked through.
kwpw_attachment *kw_pdf_get_attachment(fz_context *ctx, pdf_document *pdf, int position, bool pins);
kwpw_attachment *kw_pdf_new_attachment(fz_context *ctx, pdf_obj *file); // of a file specification
kwpw_attachment *kw_pdf_find_attachment(
    fz_context *ctx, pdf_document *pdf, int id); // as links name it, or the pin's
// Whether it is one of those, and not only pinned to a page.
bool kw_pdf_lists_file(fz_context *ctx, pdf_document *pdf, pdf_obj *file);
// The attachment then has the file that it was stored as.
void kw_pdf_add_attachment(fz_context *ctx, pdf_document *pdf, kwpw_attachment *attachment, int conflict);
int kw_pdf_remove_attachment(fz_context *ctx, pdf_document *pdf, int position);
bool kw_pdf_is_pin(fz_context *ctx, pdf_obj *annot); // an annotation that holds a file

#endif
