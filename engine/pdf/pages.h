// Changing the pages of a PDF document. Places count from 0. A loaded page stays that page throughout: its
// fz_page::number follows, and is -1 once the page was deleted.
#ifndef ENGINE_PDF_PAGES_H
#define ENGINE_PDF_PAGES_H

#include "engine/fitz/mupdf.h"

void pdf_insert_empty_page(fz_context *ctx, pdf_document *pdf, int at, fz_rect box);
void pdf_remove_page(fz_context *ctx, pdf_document *pdf, int at);
void pdf_move_page(fz_context *ctx, pdf_document *pdf, int from, int to);
// The copy has annotations of its own; form fields and signatures stay with the first page.
void pdf_copy_page(fz_context *ctx, pdf_document *pdf, int from, int to);
// The same from another document. One map serves all pages of one source, so that they go on sharing fonts.
void pdf_import_page(
    fz_context *ctx, pdf_document *pdf, pdf_graft_map *map, int to, pdf_document *source, int from);

#endif
