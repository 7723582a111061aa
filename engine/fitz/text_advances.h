// How wide the characters of a text are.
#ifndef ENGINE_FITZ_TEXT_ADVANCES_H
#define ENGINE_FITZ_TEXT_ADVANCES_H

#include "engine/fitz/mupdf.h"

#include <vector>

// One a character, in the face that this family's name finds, for a size of 1.
std::vector<float> kw_text_advances(fz_context *ctx, const char *family, const char *text);

#endif
