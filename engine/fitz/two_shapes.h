// Fonts say in several tables which shape belongs to a letter, and each program has its own way to choose
// one. And the program of a letter may choose its shape by chance.
#ifndef ENGINE_FITZ_TWO_SHAPES_H
#define ENGINE_FITZ_TWO_SHAPES_H

#include "engine/fitz/mupdf.h"

enum kw_letters_found { BY_CODE, BY_NAME, BY_CHANCE };

// Whether a letter has several shapes in this font file, so that the same text says one thing here and
// another elsewhere. `found_by`: some readers choose by the names of shapes, too; or the letter itself may
// change. `names`: what a document calls its 256 codes. Never raises: a font that cannot be read shows nothing.
bool kw_has_two_shapes(fz_context *ctx, fz_buffer *file, kw_letters_found found_by = BY_CODE,
    const char *const *names = nullptr);

#endif
