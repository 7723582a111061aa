// How wide the characters of a text are.
#ifndef ENGINE_FITZ_TEXT_ADVANCES_H
#define ENGINE_FITZ_TEXT_ADVANCES_H

#include "engine/fitz/mupdf.h"

#include <vector>

// One a character, in the face that this family's name finds, for a size of 1.
std::vector<float> kw_text_advances(fz_context *ctx, const char *family, const char *text);
// Whether Latin letters are half as wide as Chinese characters there: those of a missing font take the room
// that they have where it is installed.
bool kw_has_half_letters(const char *family);

#endif
