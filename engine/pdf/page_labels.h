// The names of pages that viewers show ("iv", "A-3"): each goes with its page. Places count from 0, and the
// page list has been changed before.
#ifndef ENGINE_PDF_PAGE_LABELS_H
#define ENGINE_PDF_PAGE_LABELS_H

#include "engine/fitz/mupdf.h"
#include "engine/records/covered_text.h"

#include <vector>

// A new page is called by its place, a copy as the original is.
void kw_pdf_label_inserted(fz_context *ctx, pdf_document *pdf, int at);
void kw_pdf_label_deleted(fz_context *ctx, pdf_document *pdf, int at);
void kw_pdf_label_moved(fz_context *ctx, pdf_document *pdf, int from, int to);
void kw_pdf_label_copied(fz_context *ctx, pdf_document *pdf, int from, int to);
// These pages (from 1) of the source stand in the document from `to` on. Letters before the number stay
// behind that repeat `covered` text (covered_text.h).
void kw_pdf_labels_imported(fz_context *ctx, pdf_document *pdf, int to, pdf_document *source,
    const std::vector<int> &pages, const kw_covered_text &covered);

#endif
