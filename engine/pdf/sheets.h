// Writes sheets of paper into a PDF file, one after another. What is in the file leaves the memory, so that
// the number of sheets does not matter.
#ifndef ENGINE_PDF_SHEETS_H
#define ENGINE_PDF_SHEETS_H

#include "engine/fitz/mupdf.h"

struct kw_pdf_sheets;

kw_pdf_sheets *kw_pdf_new_sheets(fz_context *ctx, const char *path);
// Starts an empty sheet (points) and ends the one before.
void kw_pdf_begin_sheet(fz_context *ctx, kw_pdf_sheets *sheets, float width, float height);
bool kw_pdf_has_sheet(const kw_pdf_sheets *sheets);

// Forms are pages that can be placed on sheets, several times over. They answer a new reference, and the
// matrix from the form to the page's points.
pdf_obj *kw_pdf_draw_form(
    fz_context *ctx, kw_pdf_sheets *sheets, fz_display_list *list, fz_rect bounds, fz_matrix *toPage);
// What stands on a plain page itself (plain.h), as its document has it. Nothing knows of layers.
pdf_obj *kw_pdf_import_form(fz_context *ctx, kw_pdf_sheets *sheets, pdf_page *page, fz_matrix *toPage);
// An annotation or form field with its own looks; null when it has none.
pdf_obj *kw_pdf_import_annot(fz_context *ctx, kw_pdf_sheets *sheets, pdf_annot *annot, fz_matrix *toPage);

// Points from the sheet's top left corner. Nothing of the form shows beside the clip.
void kw_pdf_sheet_add_form(
    fz_context *ctx, kw_pdf_sheets *sheets, pdf_obj *form, fz_matrix toSheet, fz_rect clip);
void kw_pdf_sheet_add_image(fz_context *ctx, kw_pdf_sheets *sheets, fz_image *image, fz_rect place);

// Ends the file. Without this it is none.
void kw_pdf_close_sheets(fz_context *ctx, kw_pdf_sheets *sheets);
// As kw_pdf_maker has it (make_pdf.h).
bool kw_pdf_skips_letters(fz_context *ctx, const kw_pdf_sheets *sheets);
void kw_pdf_drop_sheets(fz_context *ctx, kw_pdf_sheets *sheets);

// Whether MuPDF's PDF device can write all that the list shows. It leaves out the rest without a word.
bool kw_pdf_device_can_write(fz_context *ctx, fz_display_list *list);

#endif
