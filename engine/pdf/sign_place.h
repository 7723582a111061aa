// Where a new signature shows its seal on the pages of a PDF document: page_id is the page's number, and
// boxes are in points of the page as it is shown.
#ifndef ENGINE_PDF_SIGN_PLACE_H
#define ENGINE_PDF_SIGN_PLACE_H

#include "engine/ofd/sign/place.h"

ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf);

// How it looks there. Both may raise.

// As an image of the document, with its transparency.
pdf_obj *kw_pdf_add_seal_picture(
    fz_context *ctx, pdf_document *pdf, const unsigned char *data, size_t length);
// The part that the stamp shows. `turned` is the page's own rotation: the seal stands upright in spite of it.
pdf_obj *kw_pdf_add_stamp_appearance(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned);

#endif
