// How wide the characters of a text are.
#ifndef ENGINE_FITZ_TEXT_ADVANCES_H
#define ENGINE_FITZ_TEXT_ADVANCES_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

// The face that was last asked, for who asks for line after line. Whoever keeps one drops its font.
struct kw_text_face {
    std::string family;
    fz_font *font; // null: none can be read
    bool known;
};
// One a character, in the face that this family's name finds, for a size of 1.
std::vector<float> kw_text_advances(
    fz_context *ctx, const char *family, const char *text, kw_text_face *face = nullptr);
// The room of a character in Chinese fonts, which have Russian and Greek letters as wide as their own.
float kw_letter_room(int character);
// Whether Latin letters are half as wide as Chinese characters there: those of a missing font take the room
// that they have where it is installed.
bool kw_has_half_letters(const char *family);

#endif
