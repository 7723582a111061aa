// Seals of PDF documents that were found wrong are struck out, doubtful ones get a small mark.
#ifndef ENGINE_PDF_STRUCK_SEALS_H
#define ENGINE_PDF_STRUCK_SEALS_H

#include "engine/fitz/mupdf.h"

// Before a page is drawn or handed on, when its form fields have their looks. The document itself does not
// change. What was found of its seals stands in the records of the latest kw_pdf_read_signatures.
void kw_pdf_mark_seals(fz_context *ctx, pdf_page *page);

// How the seal in the field is to be printed, an ofd_seal_printing.
int kw_pdf_seal_printing(fz_context *ctx, pdf_annot *widget);
// What the field shows, in gray. Text below it can still be read.
void kw_pdf_run_gray_seal(fz_context *ctx, pdf_annot *widget, fz_device *device, fz_cookie *cookie);

#endif
