// A picture that a PDF document shows in many places stands once in its file.
#ifndef ENGINE_PDF_SHARED_IMAGES_H
#define ENGINE_PDF_SHARED_IMAGES_H

#include "engine/fitz/mupdf.h"

// MuPDF's device adds a picture anew each time it is drawn: a logo once for every page, a watermark once for
// every tile. Here they give way to the same ones that the document has already.
void kw_pdf_share_images(fz_context *ctx, pdf_document *pdf, pdf_obj *resources);

#endif
