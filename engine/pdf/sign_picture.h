// How a seal looks on a page of a PDF document. Both functions may raise.
#ifndef ENGINE_PDF_SIGN_PICTURE_H
#define ENGINE_PDF_SIGN_PICTURE_H

#include "engine/ofd/sign/signatures.h"

// As an image of the document, with its transparency.
pdf_obj *kw_pdf_add_seal_picture(
    fz_context *ctx, pdf_document *pdf, const unsigned char *data, size_t length);
// The part that the stamp shows. `turned` is the page's own rotation: the seal stands upright in spite of it.
pdf_obj *kw_pdf_add_stamp_appearance(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned);

#endif
