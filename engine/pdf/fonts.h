// The fonts of a PDF document.
#ifndef ENGINE_PDF_FONTS_H
#define ENGINE_PDF_FONTS_H

#include "engine/ofd/run/fonts.h"

// Adds each font that pages and annotations name, once. A page that cannot be read is left out. Never raises.
void kw_pdf_collect_font(fz_context *ctx, pdf_document *pdf, std::vector<kwpw_font *> *fonts);
// Whether the page, or a comment on it, names a font that its file doesn't bring. It may raise.
bool kw_pdf_lacks_fonts(fz_context *ctx, pdf_obj *page);
void kw_pdf_drop_fonts(fz_context *ctx, std::vector<kwpw_font *> *fonts);

// What a font dictionary says about the letters, without the font itself.
struct kw_pdf_font_style {
    char family[128];
    int weight;
    bool italic, mono;
};
void kw_pdf_read_font_style(fz_context *ctx, pdf_obj *font, kw_pdf_font_style *style);

#endif
