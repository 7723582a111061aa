// What lies below the masks of a PDF page is taken out of it: the page is to become part of another file.
#ifndef ENGINE_PDF_CUT_MASKED_H
#define ENGINE_PDF_CUT_MASKED_H

#include "engine/fitz/mupdf.h"
#include "engine/records/covered_text.h"

#include <vector>

// The page (from 0) looks as before, but is drawn anew as kw_run_page_out has it: nobody can name all the ways
// in which drawings, fonts and hidden layers tell of what they draw. Links, fields and annotations beside the
// masks stay. A page without masks stays as it is, unless it `tells` what others cover; then the answer is
// false. Raises.
bool kw_pdf_cut_masked(fz_context *ctx, pdf_document *pdf, int at, bool tells);
// From now on the page (from 0) shows the form, and nothing else below its annotations. The form has the size
// of the page as it is shown, from 0, 0 upwards.
void kw_pdf_show_form(fz_context *ctx, pdf_document *pdf, int at, pdf_obj *form);
// What layers hide on these pages stays behind, for it may say again what a mask covers. It may raise.
void kw_pdf_forget_hidden_layers(fz_context *ctx, pdf_document *pdf, int first, int count);
// Takes from the annotations of these pages what is `covered` (covered_text.h). `pages`: where they stood in
// the source, from 1. The same from all that came with them, as objects from that number on.
void kw_pdf_forget_covered(fz_context *ctx, pdf_document *pdf, int first, const std::vector<int> &pages,
    const kw_covered_text &covered, int firstObject);

// With all that it says and draws, and its place in the form.
void kw_pdf_remove_annot(fz_context *ctx, pdf_page *page, pdf_annot *annot);

#endif
