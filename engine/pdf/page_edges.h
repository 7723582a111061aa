// Pages may draw beyond their edge: one half of a sheet that was scanned as a whole, a long picture on
// several pages, a photo of which a part was cropped away. Nobody sees it there, and everybody who gets the
// page has it.
#ifndef ENGINE_PDF_PAGE_EDGES_H
#define ENGINE_PDF_PAGE_EDGES_H

#include "engine/ofd/package.h"

// Takes that from pages (from 0) that share no pictures with others. They look as before. It may raise.
// `whole`: all pages came along, as they were; then only those are looked at that may reach so far. Answers
// whether letters have gone, which fonts still have.
bool kw_pdf_cut_edges(fz_context *ctx, pdf_document *pdf, int first, int count, bool whole);
// Whether the page was cropped, or draws more than text.
bool kw_pdf_may_reach_far(fz_context *ctx, pdf_obj *page);
// Whether the page, of whatever document, draws a letter or a part of a picture where nobody sees it.
bool kw_draws_beyond_edge(fz_context *ctx, fz_page *page);
bool kw_draws_beyond_edge(fz_context *ctx, fz_display_list *list); // of such a page
// Whether pages of a package cannot leave it as they are: masks, or the edge of one, hide something. From 1.
bool kw_hides_something(fz_context *ctx, ofd_document *doc, const std::vector<int> &pages);
// Takes it from a finished file of sheets of paper, where windows are cut for the pages: text beside these
// goes, too, and fonts keep the letters that show. `partial`: not all of the document's pages were printed, or
// not as they are. It may raise.
void kw_pdf_cut_sheets(fz_context *ctx, const char *path, bool partial);

#endif
