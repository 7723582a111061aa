#include "engine/fitz/two_shapes.h"

#include "engine/fitz/errors.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <string>

namespace {

// `is_named`: some readers ask for it by its name.
bool hasTwo(FT_Face face, FT_ULong letter, bool is_named)
{
    const int unicode = 0, macintosh = 1, microsoft = 3;
    FT_UInt known = 0;
    for (int i = 0; i < face->num_charmaps; ++i) {
        FT_CharMap table = face->charmaps[i];
        const int platform = table->platform_id;
        if ((platform != unicode && platform != macintosh && platform != microsoft)
            || FT_Set_Charmap(face, table) != 0)
            continue;
        FT_UInt shape = FT_Get_Char_Index(face, letter);
        if (!shape && letter < 0x100) // as fonts of symbols have them
            shape = FT_Get_Char_Index(face, 0xf000 + letter);
        if (shape && known && shape != known)
            return true;
        known = known ? known : shape;
    }
    char name[64] = "";
    if (is_named && known && FT_HAS_GLYPH_NAMES(face))
        FT_Get_Glyph_Name(face, known, name, sizeof name);
    const int named = *name ? fz_unicode_from_glyph_name_strict(name) : 0;
    return named && named != int(letter);
}

bool hasTwo(FT_Face face, bool is_named)
{
    std::u32string letters = U"零〇一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟不";
    for (char32_t letter = '!'; letter <= '~'; ++letter)
        letters += letter == '-' || letter == '\'' || letter == '`' ? '!' : letter; // honest fonts have two
    return std::any_of(letters.begin(), letters.end(),
        [=](char32_t letter) { return hasTwo(face, letter, is_named); });
}

// Whether programs that go by the code's name find another one than those that go by the code.
bool hasTwo(FT_Face face, FT_ULong code, const char *name)
{
    const int ascii = 128, stated = fz_unicode_from_glyph_name_strict(name);
    FT_UInt known = FT_HAS_GLYPH_NAMES(face) ? FT_Get_Name_Index(face, const_cast<char *>(name)) : 0;
    for (int i = 0; i < face->num_charmaps; ++i) {
        const bool isUnicode = face->charmaps[i]->encoding == FT_ENCODING_UNICODE;
        const FT_ULong letter = isUnicode || stated < ascii ? FT_ULong(std::max(stated, 0)) : 0,
                       own = isUnicode ? letter : code, symbol = isUnicode ? letter : 0xf000 + code;
        for (const FT_ULong sought : { letter, own, symbol }) {
            const FT_UInt shape = !sought || FT_Set_Charmap(face, face->charmaps[i]) != 0
                ? 0
                : FT_Get_Char_Index(face, sought);
            if (shape && known && shape != known)
                return true;
            known = known ? known : shape;
        }
    }
    return false;
}

// Each time that such a letter is loaded, chance goes on.
bool changesByChance(FT_Face face)
{
    const int times = std::clamp(4000 / std::max(int(face->num_glyphs), 1), 2, 400); // it may change rarely
    std::string before; // its points
    for (FT_UInt glyph = 0; glyph < FT_UInt(face->num_glyphs); ++glyph)
        for (int i = 0; i < times; ++i) {
            if (FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE) != 0)
                continue;
            const FT_Outline &outline = face->glyph->outline;
            const std::string now(reinterpret_cast<const char *>(outline.points),
                size_t(outline.n_points) * sizeof *outline.points);
            if (i && now != before)
                return true;
            before = now;
        }
    return false;
}

} // namespace

bool kw_has_two_shapes(fz_context *ctx, fz_buffer *file, kw_letters_found found_by, const char *const *names)
{
    bool found = false;
    fz_var(found);
    const auto look = [=](fz_font *font) {
        const auto face = static_cast<FT_Face>(fz_font_ft_face(ctx, font));
        bool two = found_by == BY_CHANCE ? changesByChance(face) : hasTwo(face, found_by == BY_NAME);
        for (FT_ULong code = 0; names && code < 256; ++code)
            two = two || (names[code] && hasTwo(face, code, names[code]));
        return two;
    };
    fz_try(ctx) found = kw_with(ctx, fz_new_font_from_buffer(ctx, nullptr, file, 0, 0), fz_drop_font, look);
    fz_catch(ctx) fz_warn(ctx, "cannot look into a font: %s", fz_caught_message(ctx));
    return found;
}
