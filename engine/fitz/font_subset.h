// Cutting fonts down to the glyphs that a document shows.
#ifndef ENGINE_FITZ_FONT_SUBSET_H
#define ENGINE_FITZ_FONT_SUBSET_H

#include "engine/fitz/mupdf.h"

#include <map>
#include <unordered_map>

// Glyphs with the characters that they show (0 and below: unknown).
typedef std::map<int, int> kw_glyph_map;
// The glyphs that were shown of each font. Holds a reference to each.
typedef std::unordered_map<fz_font *, kw_glyph_map> kw_shown_glyphs;
void kw_drop_shown_glyphs(fz_context *ctx, kw_shown_glyphs *glyphs);

// Draws nothing and notes the glyphs of every text.
fz_device *kw_new_glyph_device(fz_context *ctx, kw_shown_glyphs *glyphs);

// The font file with only these glyphs, which keep their numbers; null when it cannot be cut. With a table's
// name ("CFF ") only that table.
fz_buffer *kw_subset_font(
    fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs, const char *table = nullptr);
// Lets the character IDs of a "CFF " table with such IDs be its glyph numbers.
void kw_number_cff_glyphs(fz_context *ctx, fz_buffer *table);

#endif
