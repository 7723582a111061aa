// What the pages of a PDF document, and what they lead to, draw in proper words (proper_drawing.h).
#ifndef ENGINE_PDF_CLEAR_DRAWINGS_H
#define ENGINE_PDF_CLEAR_DRAWINGS_H

#include "engine/mupdf/stored_streams.h"

#include <vector>

struct kw_pdf_drawing_doubts {
    // One of the drawings ends here in its middle, where the standard knows no end: who signed it may have
    // seen more.
    bool end_early;
    int far_page; // the first one, from 1, that draws from far places (far_places.h); 0 when there is none
};
// `known`: streams by object number, as kw_pdf_places has them, which need not be looked for then. It may
// raise.
kw_pdf_drawing_doubts kw_pdf_doubt_drawings(
    fz_context *ctx, pdf_document *pdf, const std::vector<kw_pdf_stored_stream> *known = nullptr);

// Whether all of them are proper. It may raise.
bool kw_pdf_has_clear_drawings(fz_context *ctx, pdf_document *pdf);

struct kw_pdf_page_look {
    int page; // from 0
    unsigned char digest[16];
};
using kw_pdf_page_looks = std::vector<kw_pdf_page_look>;

// Puts what MuPDF has read in place of the others, and notes what the pages that have them looked like. It
// may raise.
void kw_pdf_clear_drawings(fz_context *ctx, pdf_document *pdf, kw_pdf_page_looks *looks);
// The first page, from 1, that looks otherwise in what was written of the document; 0 when there is none.
int kw_pdf_find_changed_look(fz_context *ctx, pdf_document *pdf, const kw_pdf_page_looks &looks);

#endif
