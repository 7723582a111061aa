// Which letter each code of a font stands for is listed for all that its document shows, by many programs in
// the order of reading. Pages that leave the document take along what they show themselves.
#ifndef ENGINE_PDF_OWN_LETTERS_H
#define ENGINE_PDF_OWN_LETTERS_H

#include "engine/fitz/font_subset.h"
#include "engine/pdf/entries.h"

struct kw_pdf_letters {
    kw_shown_glyphs shown;
    std::map<int, pdf_font_desc *> fonts; // by the numbers of their copies
    kw_pdf_part_walk walk;
};

// What the page shows of the fonts that these resources name. `map` copies them. These may raise.
void kw_pdf_note_letters(
    fz_context *ctx, kw_pdf_letters *letters, fz_page *page, pdf_obj *resources, pdf_graft_map *map);
void kw_pdf_keep_noted_letters(fz_context *ctx, kw_pdf_letters *letters, pdf_document *pdf);
void kw_pdf_drop_letters(fz_context *ctx, kw_pdf_letters *letters);

#endif
