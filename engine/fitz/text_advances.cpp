/*
 * Measures a text character by character, for a size of 1. For a family that is not installed but
 * is known for half-wide letters, a fixed rule gives the widths; otherwise the opened face is
 * asked, and a guess from the character's code stays where it has no answer. A caller who hands in
 * the same kw_text_face again saves opening the font.
 */
#include "engine/fitz/text_advances.h"

#include "engine/fitz/font_list.h"
#include "engine/fitz/font_rules.h"

#include <mupdf/ucdn.h>

// Null when there is none that can be read.
static fz_font *openFont(fz_context *ctx, const char *family)
{
    kw_font_request request;
    request.name = family;
    kw_font_match match = FONT_NONE;
    const kw_font_face *face = kw_lookup_font(request, &match);
    fz_font *font = nullptr;
    fz_var(font);
    fz_try(ctx) font = face ? kw_new_system_font(ctx, face, 0, false) : fz_new_cjk_font(ctx, FZ_ADOBE_GB);
    fz_catch(ctx) fz_warn(ctx, "the widths of a text are guessed: %s", fz_caught_message(ctx));
    return font;
}

bool kw_has_half_letters(const char *family)
{
    kw_font_request request;
    request.name = family;
    kw_font_match match = FONT_NONE;
    kw_lookup_font(request, &match);
    const kw_font_kind *kind = match == FONT_INSTALLED ? nullptr : kw_font_kind_of(kw_font_key(family));
    return kind && kind->half_width;
}

float kw_letter_room(int character)
{
    const bool isMark = character > 127
        && ucdn_get_general_category(uint32_t(character)) == UCDN_GENERAL_CATEGORY_MN;
    return isMark ? 0 : kw_is_latin(character) ? 0.5f : 1;
}

std::vector<float> kw_text_advances(fz_context *ctx, const char *family, const char *text, kw_text_face *face)
{
    kw_text_face own = {};
    kw_text_face &used = face ? *face : own;
    // `known` is set even when the font is null, so a family that cannot be opened is not tried
    // again for each line.
    if (!used.known || used.family != family) {
        fz_drop_font(ctx, used.font);
        used = { family, openFont(ctx, family), true };
    }
    fz_font *const font = used.font;
    const bool halves = kw_has_half_letters(family);
    std::vector<float> advances;
    while (*text) {
        int character;
        text += fz_chartorune(&character, text);
        float width = halves ? kw_letter_room(character) : character < 0x2e80 ? 0.5f : 1; // or the face tells
        fz_try(ctx)
        {
            // Glyph 0 means that the face lacks the character; then the guess above stays, such as
            // 0.5 for A and 1 for U+4E00.
            if (const int glyph = font && !halves ? fz_encode_character(ctx, font, character) : 0)
                width = fz_advance_glyph(ctx, font, glyph, 0);
        }
        fz_catch(ctx) fz_warn(ctx, "the width of character %d is guessed", character);
        advances.push_back(width);
    }
    // Null when the caller gave a face, whose font then stays with him.
    fz_drop_font(ctx, own.font);
    return advances;
}
