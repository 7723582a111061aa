// What MuPDF draws and other programs don't, or the other way round: it is written in a way that each of them
// takes as it likes.
#ifndef ENGINE_PDF_ODD_LOOKS_H
#define ENGINE_PDF_ODD_LOOKS_H

#include "engine/fitz/mupdf.h"

#include <set>

// Whether that page (from 0) has some. `seen`: objects, by number, that were looked at for pages before. It
// may raise.
bool kw_pdf_has_odd_looks(fz_context *ctx, pdf_document *pdf, int page, std::set<int> *seen);

#endif
