// Cutting fonts down to the glyphs that a document shows.
#ifndef ENGINE_FITZ_FONT_SUBSET_H
#define ENGINE_FITZ_FONT_SUBSET_H

#include "engine/fitz/mupdf.h"

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

// Glyphs with the characters that each shows: none when they are unknown, several for a ligature.
typedef std::map<int, std::u32string> kw_glyph_map;
// The glyphs that were shown of each font. Holds a reference to each.
typedef std::unordered_map<fz_font *, kw_glyph_map> kw_shown_glyphs;
void kw_drop_shown_glyphs(fz_context *ctx, kw_shown_glyphs *glyphs);

// What one sign of a text shows. Behind its glyph come the further characters.
struct kw_sign_letters {
    char32_t all[16];
    int count;
};
// Of the sign at `at`, which goes on to the next one.
kw_sign_letters kw_letters_of_sign(const fz_text_span *span, int *at);

// Draws nothing and notes the glyphs of every text.
fz_device *kw_new_glyph_device(fz_context *ctx, kw_shown_glyphs *glyphs);

// The font file with only these glyphs; null when it cannot be cut. They keep their numbers, or close up:
// then `numbers` gets the old one of each.
fz_buffer *kw_subset_font(fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs,
    std::vector<int> *numbers = nullptr);
// The same of the table "CFF " alone, where the old numbers are found as character IDs.
fz_buffer *kw_subset_cff(fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs);
// Gives each glyph of such a table its ID. False when the table knows no IDs: there glyph numbers serve.
bool kw_set_cff_ids(fz_context *ctx, fz_buffer *table, const std::vector<int> &ids);

#endif
