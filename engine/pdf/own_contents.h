// Before something is cut out of a page: other pages may show the same content, and the same forms.
#ifndef ENGINE_PDF_OWN_CONTENTS_H
#define ENGINE_PDF_OWN_CONTENTS_H

#include "engine/fitz/mupdf.h"

#include <vector>

// Gives the page copies that no other page has, without the words that accompany what the masks cover in
// part. These are in the document's units.
void kw_pdf_take_own_contents(fz_context *ctx, pdf_page *page, const std::vector<fz_rect> *masks);

#endif
