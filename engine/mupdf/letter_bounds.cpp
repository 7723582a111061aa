// For each letter of a PDF page MuPDF looks how far its shape reaches, which only groups, patterns and clips
// ask. Fonts of Chinese letters take longer for that than the rest of reading a text. Can go once it does so
// for who asks.
#include "engine/mupdf/letter_bounds.h"

#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

KW_REDIRECT(fz_bound_glyph);

fz_rect __wrap_fz_bound_glyph(fz_context *ctx, fz_font *font, int glyph, fz_matrix matrix)
{
    return kw_reads_letters ? fz_infinite_rect : __real_fz_bound_glyph(ctx, font, glyph, matrix);
}
