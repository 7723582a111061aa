// What the name of a font tells about it, and which installed families stand in for fonts that are missing.
#ifndef ENGINE_FITZ_FONT_RULES_H
#define ENGINE_FITZ_FONT_RULES_H

#include "engine/fitz/mupdf.h"

#include <string>

// 100 to 900, or 0 when the name has no word for it.
uint16_t ofd_font_weight_from_name(const char *name);

// Names are compared in this form: UTF-8 in lower case without blanks, commas, hyphens and underscores, and
// without the mark of a font subset ("ABCDEF+").
std::string kw_font_key(const std::string &name);
// A document's own name for a font in UTF-8, without the mark of a subset; never empty.
std::string kw_font_own_name(const char *name);
// Takes the words for a style ("bold", "italic", "regular", "psmt" ...) from the end of a key.
std::string kw_font_key_family(const std::string &key, bool *bold, bool *italic);

// A row of the table of substitutes.
struct kw_font_kind {
    const char *words;    // separated by "|": the kind of every font whose key holds one
    const char *families; // separated by "|": installed families to take, the best first
    int weight;           // 0: as requested
    bool half_width;      // the kind's Latin letters and digits are half as wide as its Chinese characters
};

// The first row that fits the key, or null.
const kw_font_kind *kw_font_kind_of(const std::string &key);
const kw_font_kind *kw_font_kind_default(bool serif, int script);

// The character that a code of a missing symbol font stands for, such as a ticked box of Wingdings; else the
// code.
int kw_symbol_character(const std::string &key, int code);

// Stands for a further sign of the letter before (U+2060, which nobody sees): each sign has a place of its
// own.
const int kw_no_letter = 0x2060;

// Blanks, and marks without a shape.
bool kw_is_unseen(int character);
// Those that only tell their neighbours how they join or run.
bool kw_is_joiner(int character);
// The same, and what chooses a letter's shape.
bool kw_changes_neighbours(int character);

// The letters of a ligature that has a code of its own, such as U+FB01, which nobody searches for. Null for
// other characters.
const char *kw_ligature_letters(int character);

// Fonts draw the radical U+2F45 and the letter U+65B9 with one glyph, and programs that know only the glyph
// write down the radical, which nobody searches for. Answers the letter, or the character itself.
int kw_radical_letter(int character);
// Vietnamese ones, too.
bool kw_is_latin(int character);
// Whether it is as wide as it is high, as Chinese, Japanese and Korean letters and their stops are.
bool kw_is_full_width(int character);
// Whether its font has to say how it joins its neighbours, or it is read from the right. No list of advances
// places such letters.
bool kw_changes_shape(int character);
bool kw_changes_shape(const char *text); // any of its characters
// The bracket or stop whose form for vertical lines has a code of its own, such as U+FE35.
int kw_upright_letter(int character);
// The names of a face, null without a font file behind the font.
const char *kw_font_style_name(fz_font *font);
const char *kw_font_format_name(fz_font *font);

#endif
