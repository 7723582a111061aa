// What MuPDF leaves out of the borders of comments and links (annot_borders.cpp).
#ifndef ENGINE_MUPDF_ANNOT_BORDERS_H
#define ENGINE_MUPDF_ANNOT_BORDERS_H

#include "engine/fitz/mupdf.h"

// For those who draw the annotations of a page one by one. usage is "View" or "Print".
void kw_pdf_run_link_borders(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, const char *usage);

#endif
