// The outline of a PDF document, as the same tree that packages have.
#ifndef ENGINE_PDF_OUTLINE_H
#define ENGINE_PDF_OUTLINE_H

#include "engine/records/outline.h"

kwpw_outline *kw_pdf_read_outline(fz_context *ctx, pdf_document *pdf);
// Where an entry leads: the page from 1 (0: nowhere) and the point in points of the page as shown.
int kw_pdf_outline_dest(fz_context *ctx, pdf_document *pdf, const kwpw_outline *item, fz_point *point);

// Editing changes the document's objects and the tree at once.
kwpw_outline *kw_pdf_add_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, const char *title,
    kwpw_outline *item, ofd_outline_place place);
void kw_pdf_delete_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, kwpw_outline *item);
void kw_pdf_move_outline(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, kwpw_outline *item,
    kwpw_outline *parent, kwpw_outline *next);
void kw_pdf_rename_outline(fz_context *ctx, kwpw_outline *item, const char *title);
void kw_pdf_set_outline_dest(
    fz_context *ctx, pdf_document *pdf, kwpw_outline *item, int page, fz_point point);
// After the page was deleted: the entries that led to it go.
void kw_pdf_forget_outline_page(fz_context *ctx, pdf_document *pdf, kwpw_outline **first, pdf_obj *page);

#endif
