// The strings that a drawing shows, in other codes. All else stays as it was written.
#ifndef ENGINE_PDF_NEW_CODES_H
#define ENGINE_PDF_NEW_CODES_H

#include "engine/pdf/shown_codes.h"

#include <string>

struct kw_pdf_new_codes {
    pdf_font_desc *font; // that the strings were written for
    std::map<unsigned, unsigned> codes;
    int length; // of a new one, in bytes
};

// Whether these are the strings that stand there, so that they can be told from other bytes. It may raise.
bool kw_pdf_has_strings(
    fz_context *ctx, fz_buffer *drawing, const std::vector<kw_pdf_shown_strings> &strings);
// The drawing with the new codes of these fonts, by the numbers of their objects; null when it shows none of
// them. It may raise.
fz_buffer *kw_pdf_new_recoded(fz_context *ctx, fz_buffer *drawing,
    const std::vector<kw_pdf_shown_strings> &strings, const std::map<int, kw_pdf_new_codes> &fonts);

#endif
