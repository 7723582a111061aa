// What a PDF document lacks of what it was written with. To the standard, a name that leads nowhere is
// nothing, and honest programs leave such names behind: they count where the tables of the file are broken,
// for then nobody can tell them from what was lost.
#ifndef ENGINE_PDF_DAMAGE_H
#define ENGINE_PDF_DAMAGE_H

#include "engine/fitz/mupdf.h"
#include "engine/records/damage.h"

// Both may raise. What is packed has a sum: KW_ALL unpacks all that pages show, as does the second one.
void kw_pdf_find_damage(fz_context *ctx, pdf_document *pdf, kw_damage_search search, kw_losses *found);
void kw_pdf_find_page_damage(
    fz_context *ctx, pdf_document *pdf, const std::vector<int> &pages, kw_losses *found); // from 1

// Whether a drawing that has no sum, for it is not packed, has words with a wrong bit. May raise.
bool kw_pdf_is_drawing_torn(fz_context *ctx, pdf_obj *stream);

// Where the last whole state of a file ends that is cut off behind it; 0 where it is not.
int64_t kw_pdf_find_whole_end(fz_context *ctx, const pdf_document *pdf);
// Before the document is written anew: what of them can be read gets a sum of its own. Pictures that are
// packed in their own way stay as they are.
void kw_pdf_mend_torn_streams(fz_context *ctx, pdf_document *pdf);

#endif
