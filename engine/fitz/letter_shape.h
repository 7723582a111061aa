// The outlines of letters, whatever kind of font they come from.
#ifndef ENGINE_FITZ_LETTER_SHAPE_H
#define ENGINE_FITZ_LETTER_SHAPE_H

#include "engine/fitz/mupdf.h"

// A new path, or null. Browsers write most Chinese fonts as Type 3 fonts, where each letter is a little
// drawing: those that are nothing but one filled shape in the colour of the text, or one picture of such a
// shape, have an outline, too.
fz_path *kw_new_letter_shape(fz_context *ctx, fz_font *font, int glyph, fz_matrix matrix);
// Adds one path to another.
void kw_append_path(fz_context *ctx, fz_path *path, const fz_path *more, fz_matrix matrix = fz_identity);
// Whether the path is one upright rectangle, or nothing at all.
bool kw_is_rectangle(fz_context *ctx, const fz_path *path, fz_matrix matrix);

// A number for what a glyph looks like, whatever its own is.
uint64_t kw_glyph_look(const fz_font *font, int glyph);

#endif
