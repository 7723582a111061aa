// Where a new signature shows its seal on the pages of a PDF document. As in ofd/sign/place.h, but page_id is
// the page's number, and boxes are in points of the page as it is shown.
#ifndef ENGINE_PDF_SIGN_PLACE_H
#define ENGINE_PDF_SIGN_PLACE_H

#include "engine/ofd/sign/place.h"

ofd_stamp_list kw_pdf_place_on_pages(
    fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request, const std::vector<int> &pages);
bool kw_pdf_place_cross_page(fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps);
ofd_stamp_list kw_pdf_place_on_keyword(fz_context *ctx, pdf_document *pdf, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only);

int kw_pdf_page_total(fz_context *ctx, pdf_document *pdf); // 0 when they cannot be counted

#endif
