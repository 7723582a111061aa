/*
 * Turns laid-out characters into the glyphs that HarfBuzz picks for them, in the order in which
 * they are seen. A TextCode without offsets whose letters change their shape is cut into pieces by
 * MuPDF's bidi code and again where the font changes; the pieces are put in visual order and
 * shaped one after another, while a pen position in the shared state tells where the next glyph
 * stands. The line is built level and turned at the end. Other TextCodes pass through unchanged.
 */
#include "engine/ofd/run/shaping.h"

#include "engine/fitz/font_rules.h"

#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb.h>

namespace {

// Characters of one font, script and direction.
struct Piece {
    size_t first, count;
    int level; // odd: from the right
};

struct Shaping {
    const ofd_text_style *style;
    std::vector<uint32_t> codes; // of one TextCode
    std::vector<Piece> pieces;
    std::vector<ofd_glyph> glyphs; // of the whole layout, in the order in which they are seen
    float x, y;                    // where the next one stands, were the line level
};

} // namespace

static void addPiece(const uint32_t *fragment, size_t count, int level, int, void *data)
{
    // The pointer lies in codes, so its distance from the start is the index; codes must not grow
    // during the bidi call.
    Shaping *shaping = static_cast<Shaping *>(data);
    shaping->pieces.push_back({ size_t(fragment - shaping->codes.data()), count, level });
}

static void splitByFont(Shaping *shaping, const ofd_glyph *letters)
{
    std::vector<Piece> pieces;
    // Each piece starts a new one, even with the font of the piece before, as their levels may
    // differ. Fonts A A B in one piece give 2 letters, then 1.
    for (const Piece &piece : shaping->pieces)
        for (size_t i = piece.first; i < piece.first + piece.count; ++i)
            if (i > piece.first && letters[i].font == letters[i - 1].font)
                ++pieces.back().count;
            else
                pieces.push_back({ i, 1, piece.level });
    shaping->pieces.swap(pieces);
}

// What is read from the right within a line, and what is not within that.
static void orderAsSeen(std::vector<Piece> &pieces)
{
    int deepest = 0;
    for (const Piece &piece : pieces)
        deepest = std::max(deepest, piece.level);
    // Every run at or above the level is reversed, the deepest level first. With levels 0 1 2 1,
    // pieces A B C D become A D C B. Letters within a piece are not turned here but when it is
    // placed or shaped.
    for (int level = deepest; level > 0; --level)
        for (auto from = pieces.begin(); from != pieces.end();) {
            const auto isInside = [level](const Piece &piece) { return piece.level >= level; };
            from = std::find_if(from, pieces.end(), isInside);
            const auto to = std::find_if_not(from, pieces.end(), isInside);
            std::reverse(from, to);
            from = to;
        }
}

static void placeAsTheyAre(Shaping *shaping, const Piece &piece, const ofd_glyph *letters)
{
    for (size_t i = 0; i < piece.count; ++i) {
        ofd_glyph glyph = letters[piece.first + (piece.level % 2 ? piece.count - 1 - i : i)];
        glyph.x = shaping->x;
        glyph.y = shaping->y;
        shaping->x += glyph.advance > 0 ? glyph.advance : shaping->style->size * shaping->style->hscale / 2;
        shaping->glyphs.push_back(glyph);
    }
}

// The glyphs of a buffer, each group with the characters that it shows.
static void addGlyphs(
    Shaping *shaping, const Piece &piece, const ofd_glyph *letters, hb_buffer_t *buffer, float scale)
{
    unsigned count = 0;
    const hb_glyph_info_t *infos = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t *places = hb_buffer_get_glyph_positions(buffer, nullptr);
    const float across = scale * shaping->style->hscale;
    for (unsigned first = 0, end = 0; first < count; first = end) {
        const unsigned start = infos[first].cluster;
        while (end < count && infos[end].cluster == start)
            ++end;
        // A group's characters end where the next group in reading order starts. From the right
        // that is the group before, as clusters then fall: clusters 2 0 in a piece of 3 give the
        // first group 3 - 2 = 1 character and the second 2 - 0 = 2.
        const unsigned next = piece.level % 2 ? (first ? infos[first - 1].cluster : unsigned(piece.count))
                                              : (end < count ? infos[end].cluster : unsigned(piece.count));
        const unsigned characters = next > start ? next - start : 1, shapes = end - first;
        // Letters that stand above each other are one glyph, and the vowel behind them another.
        const unsigned joined = characters > shapes ? characters - shapes : 0;
        // The first shape, then the characters without one, then the other shapes. 3 characters
        // and 2 shapes make joined 1: i = 0 takes shape 0, i = 1 gets glyph -1, i = 2 takes shape
        // 1. Surplus shapes get the character -1.
        for (unsigned i = 0; i < shapes + joined; ++i) {
            ofd_glyph glyph = letters[piece.first + start + std::min(i, characters - 1)];
            glyph.unicode = i < characters ? glyph.unicode : -1;
            glyph.x = shaping->x;
            glyph.y = shaping->y;
            glyph.stretch = 1;
            glyph.indent = glyph.advance = 0;
            if (i == 0 || i > joined) {
                const unsigned shape = first + (i ? i - joined : 0);
                const hb_glyph_position_t &place = places[shape];
                glyph.glyph = int(infos[shape].codepoint);
                glyph.x += float(place.x_offset) * across;
                // Font units run upwards, the object's millimetres downwards; hscale leaves the
                // height alone.
                glyph.y -= float(place.y_offset) * scale;
                glyph.advance = float(place.x_advance) * across;
                shaping->x += glyph.advance;
            } else {
                glyph.glyph = -1;
                glyph.font = nullptr;
            }
            shaping->glyphs.push_back(glyph);
        }
    }
}

static void shapePiece(fz_context *ctx, Shaping *shaping, const Piece &piece, const ofd_glyph *letters)
{
    fz_font *font = letters[piece.first].font;
    FT_Face face = font ? static_cast<FT_Face>(fz_font_ft_face(ctx, font)) : nullptr;
    if (!face || !font->buffer) {
        placeAsTheyAre(shaping, piece, letters);
        return;
    }
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, font->buffer, &data);
    // The blob borrows the font's bytes without a copy, so it must not outlive the font's buffer.
    hb_blob_t *blob = hb_blob_create(
        reinterpret_cast<const char *>(data), unsigned(length), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t *shapes = hb_face_create(blob, unsigned(face->face_index & 0xffff));
    hb_font_t *sized = hb_font_create(shapes);
    hb_buffer_t *buffer = hb_buffer_create();
    hb_buffer_add_utf32(buffer, shaping->codes.data() + piece.first, int(piece.count), 0, int(piece.count));
    // Set before the guess, which fills in just what is still unset; else the script and not the
    // bidi level would decide.
    hb_buffer_set_direction(buffer, piece.level % 2 ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_guess_segment_properties(buffer);
    hb_shape(sized, buffer, nullptr, 0);
    // A new HarfBuzz font is scaled to its units per em: 500 of 1000 units at size 4 are 2 mm.
    addGlyphs(shaping, piece, letters, buffer, shaping->style->size / float(hb_face_get_upem(shapes)));
    hb_buffer_destroy(buffer);
    hb_font_destroy(sized);
    hb_face_destroy(shapes);
    hb_blob_destroy(blob);
}

// Before the ending of a Mongolian word, which looks otherwise behind it.
static const int narrowBlank = 0x202f;
static const int wordJoiner = 0x2060; // without a shape or room

static void shapeCode(fz_context *ctx, Shaping *shaping, ofd_glyph *letters, size_t count)
{
    shaping->codes.clear();
    shaping->pieces.clear();
    for (size_t i = 0; i < count; ++i) {
        shaping->codes.push_back(uint32_t(letters[i].unicode));
        const bool joins = letters[i].unicode == narrowBlank
            || (!letters[i].font && (letters[i].boxed || kw_is_joiner(letters[i].unicode)));
        // Takes the neighbour's font, or splitByFont would cut the word here and its letters would
        // not join. The first letter looks ahead to the second, which count > 1 makes sure of.
        if (joins && count > 1)
            letters[i].font = letters[i ? i - 1 : 1].font;
    }
    fz_bidi_direction direction = FZ_BIDI_NEUTRAL;
    fz_bidi_fragment_text(ctx, shaping->codes.data(), count, &direction, addPiece, shaping, 0);
    // After the bidi run, which needs the real characters. A letter with a box is shaped as that
    // box; one without a box of its own becomes a word joiner.
    for (size_t i = 0; i < count; ++i)
        if (letters[i].boxed)
            shaping->codes[i] = letters[i].glyph > 0 ? ofd_empty_box : wordJoiner;
    splitByFont(shaping, letters);
    orderAsSeen(shaping->pieces);
    shaping->x = letters[0].x;
    shaping->y = letters[0].y;
    const size_t first = shaping->glyphs.size();
    for (const Piece &piece : shaping->pieces)
        shapePiece(ctx, shaping, piece, letters);
    // Turns the level line about the first letter's origin, which stays where it is.
    const fz_matrix turned = fz_pre_translate(
        fz_pre_rotate(fz_translate(letters[0].x, letters[0].y), float(shaping->style->char_direction)),
        -letters[0].x, -letters[0].y);
    for (size_t i = first; i < shaping->glyphs.size(); ++i) {
        ofd_glyph &glyph = shaping->glyphs[i];
        const fz_point place = fz_transform_point_xy(glyph.x, glyph.y, turned);
        glyph.x = place.x;
        glyph.y = place.y;
        // The places are final: with spread set, the layout would move the glyphs by their widths
        // once more.
        glyph.spread = false;
    }
}

void ofd_shape_letters(fz_context *ctx, ofd_text_layout *layout)
{
    std::vector<ofd_glyph> &letters = layout->glyphs;
    const bool shaped = std::any_of(letters.begin(), letters.end(),
        [](const ofd_glyph &letter) { return letter.spread && kw_changes_shape(letter.unicode); });
    if (!shaped || layout->style.char_direction != layout->style.read_direction)
        return;
    Shaping *shaping = new Shaping{ &layout->style, {}, {}, {}, 0, 0 };
    fz_try(ctx)
    {
        for (size_t first = 0, end = 0; first < letters.size(); first = end) {
            bool changes = false;
            for (; end < letters.size() && letters[end].code == letters[first].code; ++end)
                changes = changes || kw_changes_shape(letters[end].unicode);
            if (changes && letters[first].spread)
                shapeCode(ctx, shaping, &letters[first], end - first);
            else
                shaping->glyphs.insert(
                    shaping->glyphs.end(), letters.begin() + long(first), letters.begin() + long(end));
        }
        // The first swap leaves the unshaped letters in shaping->glyphs, the second hands them to
        // written.
        layout->glyphs.swap(shaping->glyphs);
        layout->written.swap(shaping->glyphs);
    }
    fz_always(ctx) delete shaping;
    fz_catch(ctx) fz_rethrow(ctx);
}
