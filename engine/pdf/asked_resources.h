// Pages share lists of resources, where each finds the pictures, fonts and forms that it draws by their
// names. Some programs write one list for a whole document: who takes a page out of it would take the
// pictures of all others along, unseen. The same holds for scans in JBIG2: many pages share one list of the
// signs that stand on them, in the order of reading. Such a picture becomes one without a list.
#ifndef ENGINE_PDF_ASKED_RESOURCES_H
#define ENGINE_PDF_ASKED_RESOURCES_H

#include "engine/pdf/entries.h"

// What the drawing of a page, form, pattern or Type 3 font asks for; a new reference. It may raise.
pdf_obj *kw_pdf_new_asked_resources(fz_context *ctx, pdf_document *pdf, const kw_pdf_part &drawing);

// Whether some drawing that the part leads to lists more than it asks for. `walk` remembers what has been
// looked at. It may raise.
bool kw_pdf_lists_unasked(
    fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, const kw_pdf_part &part);

// Leaves the part, and all that it leads to, nothing but what is asked for. Others that have the same lists
// keep them. `whole`: all pages that share signs came along, and show all, so scans keep theirs. It may
// raise.
void kw_pdf_keep_asked(
    fz_context *ctx, pdf_document *pdf, kw_pdf_part_walk *walk, const kw_pdf_part &part, bool whole = false);
// Gives a picture these pixels: as a fax where that suits black and white, else packed.
void kw_pdf_put_rows(fz_context *ctx, pdf_document *pdf, pdf_obj *picture, fz_buffer *rows);
// All pages. Of their scans only those get signs of their own that shared them with one that is gone.
void kw_pdf_keep_asked(fz_context *ctx, pdf_document *pdf);

#endif
