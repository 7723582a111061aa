/*
 * Asks FreeType whether a font can show different shapes for the same text. hasOther compares what
 * the character maps give for a letter and its code; changesByChance loads each glyph repeatedly
 * with other random seeds. Two of the entry points open a font file through lookInto, which turns
 * errors into a warning and false; kw_has_one_shape works on a font that is already open.
 */
#include "engine/fitz/two_shapes.h"

#include "engine/fitz/errors.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_PARAMETER_TAGS_H

#include <algorithm>
#include <string>

namespace {

// Whether tables of the font have another shape than this for a code, or for the letter that it stands for.
// 0: the first that they have. Fonts of symbols have them beyond 0xF000.
bool hasOther(FT_Face face, FT_ULong letter, FT_ULong code, FT_UInt known)
{
    const FT_ULong ascii = 128, byte = 256;
    for (int i = 0; i < face->num_charmaps; ++i) {
        const bool isUnicode = face->charmaps[i]->encoding == FT_ENCODING_UNICODE;
        const bool isSymbol = code && code < byte;
        // A 0 is skipped. Unicode maps are asked for the letter, others for the code and for a
        // letter only if it is ASCII. Codes from 1 to 255 are also sought in the ranges for
        // symbols: 65 becomes 0xF041, 0xF141 and 0xF241.
        for (const FT_ULong sought : { isUnicode || letter < ascii ? letter : 0, isUnicode ? 0 : code,
                 isSymbol ? 0xf000 + code : 0, isSymbol ? 0xf100 + code : 0, isSymbol ? 0xf200 + code : 0 }) {
            const FT_UInt shape = !sought || FT_Set_Charmap(face, face->charmaps[i]) != 0
                ? 0
                : FT_Get_Char_Index(face, sought);
            if (shape && known && shape != known)
                return true;
            // Without a known shape the first one found becomes the measure for all later ones; a
            // map that lacks the letter says nothing.
            known = known ? known : shape;
        }
    }
    return false;
}

// Whether letters have other points when chance begins elsewhere.
bool changesByChance(FT_Face face)
{
    // Few glyphs are tried more often, many less: 1 glyph 400 times, 50 glyphs 10 times, 1000
    // glyphs twice. The max avoids a division by zero.
    const int times = std::clamp(500 / std::max(int(face->num_glyphs), 1), 2, 400); // it may change rarely
    for (FT_UInt glyph = 0; glyph < FT_UInt(face->num_glyphs); ++glyph) {
        std::string before;
        for (int i = 0; i < times; ++i) {
            FT_Int32 seed = 7919 * i + 1;
            FT_Parameter chance = { FT_PARAM_TAG_RANDOM_SEED, &seed };
            if (FT_Face_Properties(face, 1, &chance) != 0
                || FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE) != 0)
                continue;
            const FT_Outline &outline = face->glyph->outline;
            // The next load overwrites the outline in the face, so its points are copied. They are
            // in font units, unscaled.
            const std::string now(reinterpret_cast<const char *>(outline.points),
                size_t(outline.n_points) * sizeof *outline.points);
            if (i && now != before)
                return true;
            before = now;
        }
    }
    return false;
}

// Fonts that cannot be read show nothing.
template <class Look> bool lookInto(fz_context *ctx, fz_buffer *file, const Look &look)
{
    bool found = false;
    fz_var(found);
    fz_try(ctx) found = kw_with(ctx, fz_new_font_from_buffer(ctx, nullptr, file, 0, 0), fz_drop_font,
        [=](fz_font *font) { return look(static_cast<FT_Face>(fz_font_ft_face(ctx, font))); });
    fz_catch(ctx) fz_warn(ctx, "cannot look into a font: %s", fz_caught_message(ctx));
    return found;
}

} // namespace

bool kw_has_two_shapes(fz_context *ctx, fz_buffer *file)
{
    static const std::u32string letters = [] {
        std::u32string all = U"零〇一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟不";
        for (char32_t letter = '!'; letter <= '~'; ++letter)
            all += letter == '-' || letter == '\'' || letter == '`' ? '!' : letter; // honest fonts have two
        return all;
    }();
    return lookInto(ctx, file, [](FT_Face face) {
        // Each letter serves as its own code, and 0 leaves the measure to the first map that has
        // it.
        return std::any_of(letters.begin(), letters.end(),
            [=](char32_t letter) { return hasOther(face, letter, letter, 0); });
    });
}

bool kw_changes_by_chance(fz_context *ctx, fz_buffer *file) { return lookInto(ctx, file, changesByChance); }

bool kw_has_one_shape(fz_context *ctx, fz_font *font, int code, const char *name, int shown)
{
    const auto face = static_cast<FT_Face>(fz_font_ft_face(ctx, font));
    const int letter = name ? fz_unicode_from_glyph_name_strict(name) : 0;
    if (name && !FT_IS_SFNT(face)) { // 9.6.5.2; another name may mean the same letter
        const FT_UInt named = FT_Get_Name_Index(face, const_cast<char *>(name));
        char other[64] = "";
        FT_Get_Glyph_Name(face, FT_UInt(shown), other, sizeof other);
        // Either the shown glyph bears the name, or the font has no glyph of that name and the
        // shown one is called by another name for the same letter.
        return named == FT_UInt(shown)
            || (!named && letter > 0 && fz_unicode_from_glyph_name(other) == letter);
    }
    // A blank passes unseen. Without a name the letter is 0, and only the code is looked up.
    return letter == ' ' || !hasOther(face, FT_ULong(std::max(letter, 0)), FT_ULong(code), FT_UInt(shown));
}
