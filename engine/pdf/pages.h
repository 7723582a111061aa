// Changing the pages of a PDF document. Places count from 0. A loaded page stays that page throughout: its
// fz_page::number follows, and is -1 once the page was deleted.
#ifndef ENGINE_PDF_PAGES_H
#define ENGINE_PDF_PAGES_H

#include "engine/fitz/mupdf.h"
#include "engine/records/covered_text.h"

#include <string>
#include <vector>

// Whoever opens a document, or a copy, goes on with this: a file may claim any number of pages, and name
// objects that it has lost. The document counts as unchanged.
void kw_pdf_mend_opened(fz_context *ctx, pdf_document *pdf);

void kw_pdf_insert_empty_page(fz_context *ctx, pdf_document *pdf, int at, fz_rect box);
// With its form fields. Links to it stay until kw_pdf_remove_dead_links, which looks at all pages: before
// saving. False when it is still there, because the document lists it twice.
bool kw_pdf_remove_page(fz_context *ctx, pdf_document *pdf, int at);

// An annotation that goes must not be kept by the tags that name it.
void kw_pdf_untag_annot(fz_context *ctx, pdf_document *pdf, pdf_obj *annot);
// Takes a field out of the form, with the groups that held only it. Its page keeps it.
void kw_pdf_remove_field(fz_context *ctx, pdf_document *pdf, pdf_obj *field);
// What repeats the content of a page: words of its tags, unless other pages share them, its small picture,
// and what other programs keep with it for themselves.
void kw_pdf_forget_copies(fz_context *ctx, pdf_document *pdf, pdf_obj *page);
void kw_pdf_remove_dead_links(fz_context *ctx, pdf_document *pdf);
void kw_pdf_move_page(fz_context *ctx, pdf_document *pdf, int from, int to);
// The copy has annotations of its own. Form fields stay with the first page, and the copy shows what stands
// in them; signatures are seen on the first page alone.
void kw_pdf_copy_page(fz_context *ctx, pdf_document *pdf, int from, int to);
// From another document (pages from 1), with the look of its signatures, with its layers and form fields, and
// with the links between these pages. All of them come, or none when it raises.
// `added` is called after each. `covered` gets what masks cover there (covered_text.h).
typedef void kw_pdf_page_added(fz_context *ctx, void *user);
void kw_pdf_import_pages(fz_context *ctx, pdf_document *pdf, int to, pdf_document *source,
    const std::vector<int> &pages, kw_pdf_page_added *added = nullptr, void *user = nullptr,
    kw_covered_text *covered = nullptr);

#endif
