// The annotations of a PDF page. They are edited as those of a package are: on a sheet, the one page of a
// package of its own, which lies over the page. From there each is written into the document
// as an annotation that every reader shows.
#ifndef ENGINE_PDF_ANNOTS_H
#define ENGINE_PDF_ANNOTS_H

#include "engine/ofd/read/annots.h"

// What was drawn for an annotation that many pages have.
struct kw_pdf_common_looks {
    pdf_obj *form = nullptr;
    fz_rect box = fz_empty_rect; // in the document's units
    fz_matrix to_document = fz_identity;
};

// The sheet with what the page has now; the caller drops it before the page. handle: whose px it counts in.
ofd_page *kw_pdf_new_annot_sheet(fz_context *ctx, pdf_page *page, kwpw_document *handle);

// The page may have been turned or cropped since.
void kw_pdf_fit_annot_sheet(fz_context *ctx, pdf_page *page, ofd_page *sheet);
// The same page was read from the next state of its document, which has the same annotations.
void kw_pdf_hand_on_annots(fz_context *ctx, ofd_page *sheet, pdf_page *from, pdf_page *to);

// Puts what the sheet shows into the document, for a new annotation as for a changed one. What was drawn by
// others and is only moved keeps its looks.
void kw_pdf_write_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot);
// Adds an annotation of a package's page to the page that was made of it. `looks` is a form as large as the
// annotation.
void kw_pdf_copy_annot(fz_context *ctx, pdf_page *page, const ofd_annot *annot, pdf_obj *looks);
void kw_pdf_remove_annot(fz_context *ctx, pdf_page *page, ofd_annot *annot); // out of the document only
// After an annotation was taken off the page: whoever still names it must not keep what it said. Answers to a
// comment go on without it.
void kw_pdf_empty_annot(fz_context *ctx, pdf_page *page, pdf_obj *gone);

// Draws those that are not hidden for the time being.
void kw_pdf_run_shown_annots(
    fz_context *ctx, pdf_page *page, const ofd_page *sheet, fz_device *device, fz_cookie *cookie);

#endif
