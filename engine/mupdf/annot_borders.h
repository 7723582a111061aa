// What MuPDF leaves out of the borders of comments and links (annot_borders.cpp).
#ifndef ENGINE_MUPDF_ANNOT_BORDERS_H
#define ENGINE_MUPDF_ANNOT_BORDERS_H

#include "engine/fitz/mupdf.h"

struct kw_pdf_border {
    float width = 1;
    float dashes[8];
    int dash_count = 0; // 0: a full line
    bool underline = false;
};

kw_pdf_border kw_pdf_read_border(fz_context *ctx, pdf_obj *annot);
// Whether the frame of a link may be taken for something that is written or covered there: it is wide, gray
// or slender.
bool kw_pdf_says_something(fz_context *ctx, pdf_obj *link);

// For those who draw the annotations of a page one by one. usage is "View" or "Print".
void kw_pdf_run_link_borders(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, const char *usage);
// All annotations of the page, with them.
void kw_pdf_run_annots(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, const char *usage, fz_cookie *cookie);

#endif
