// Pictures in PDF documents, and those that pages had last (added_image.cpp).
#ifndef ENGINE_MUPDF_ADDED_IMAGE_H
#define ENGINE_MUPDF_ADDED_IMAGE_H

#include "engine/fitz/mupdf.h"

// MuPDF asks for a picture to be packed each time it is drawn: a letterhead for every page. While somebody
// adds pages with this, a picture that it still has is there already.
struct kw_added_images {
    struct {
        fz_image *image;
        pdf_obj *object;
    } last[8] = {};
    size_t next = 0;
};

// On this thread, until the same is called with null.
void kw_use_added_images(kw_added_images *images);
void kw_drop_added_images(fz_context *ctx, kw_added_images *images);

// How its bytes are packed; of several ways one after the other, their list. A photo that was packed once more
// loses that first.
pdf_obj *kw_pdf_filter_of(fz_context *ctx, pdf_document *pdf, pdf_obj *picture);
// Takes from a photo what its camera has written into it. Whatever becomes a picture of a document has gone
// through this.
void kw_pdf_make_plain(fz_context *ctx, pdf_document *pdf, pdf_obj *picture);

#endif
