// Fonts say in several tables which shape belongs to a letter, and each program has its own way to choose
// one.
#ifndef ENGINE_FITZ_TWO_SHAPES_H
#define ENGINE_FITZ_TWO_SHAPES_H

#include "engine/fitz/mupdf.h"

// Whether the tables of this font file have different shapes for a letter or a digit, so that the same text
// says one thing here and another elsewhere. Never raises: a font that cannot be read shows nothing.
bool kw_has_two_shapes(fz_context *ctx, fz_buffer *file);

#endif
