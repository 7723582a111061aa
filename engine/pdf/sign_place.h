// Where a new signature shows its seal on the pages of a PDF document: page_id is the page's number, and
// boxes are in points of the page as it is shown.
#ifndef ENGINE_PDF_SIGN_PLACE_H
#define ENGINE_PDF_SIGN_PLACE_H

#include "engine/ofd/sign/place.h"

ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf);

#endif
