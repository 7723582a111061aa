// Fonts say in several tables which shape belongs to a letter, and each program has its own way to choose
// one. And the program of a letter may choose its shape by chance.
#ifndef ENGINE_FITZ_TWO_SHAPES_H
#define ENGINE_FITZ_TWO_SHAPES_H

#include "engine/fitz/mupdf.h"

// Whether a letter has several shapes in this font file, so that the same text says one thing here and
// another elsewhere. `by_codes`: the tables are asked, and what they say of the `names` of 256 codes; else the
// letters. Never raises: a font that cannot be read shows nothing.
bool kw_has_two_shapes(
    fz_context *ctx, fz_buffer *file, bool by_codes = true, const char *const *names = nullptr);

#endif
