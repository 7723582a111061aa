// Fonts say in several tables which shape belongs to a letter, and each program has its own way to choose
// one. And the program of a letter may choose its shape by chance.
#ifndef ENGINE_FITZ_TWO_SHAPES_H
#define ENGINE_FITZ_TWO_SHAPES_H

#include "engine/fitz/mupdf.h"

// Whether a letter has several shapes in this font file, so that the same text says one thing here and
// another elsewhere; or another one each time. Neither raises: a font that cannot be read shows nothing.
bool kw_has_two_shapes(fz_context *ctx, fz_buffer *file);
bool kw_changes_by_chance(fz_context *ctx, fz_buffer *file);
// Whether all of the font's tables lead to the shape that is shown for a code, which may have a name.
bool kw_has_one_shape(fz_context *ctx, fz_font *font, int code, const char *name, int shown);

#endif
