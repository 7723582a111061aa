/*
 * Collects which glyphs of which fonts a document shows, together with their characters, and cuts
 * font files down to them. A device that paints nothing passes its texts to `note`, which fills
 * the caller's map and takes one reference for each font in it, so the map has to be emptied with
 * `kw_drop_shown_glyphs`. HarfBuzz then does the cutting in `subset`, either of the whole file or
 * of the table "CFF " alone. Before a result goes out, FreeType counts the points of its glyphs
 * against those of the whole font, and a cut that differs is answered with null. For a bare table
 * the old glyph numbers are written back as character IDs, so that text keeps finding its glyphs.
 */
#include "engine/fitz/font_subset.h"

#include "engine/fitz/font_bytes.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/take_text.h"

#include <cstring>
#include <ft2build.h>
#include <hb-subset.h>
#include FT_FREETYPE_H

namespace {

// `super` has to stay the first member, because `note` casts the device it gets to this type. The
// map belongs to the caller and must outlive the device.
struct glyph_device {
    fz_device super;
    kw_shown_glyphs *glyphs;
};

void note(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix)
{
    kw_shown_glyphs &glyphs = *reinterpret_cast<glyph_device *>(device)->glyphs;
    for (const fz_text_span *span = text->head; span; span = span->next) {
        const auto [entry, isNew] = glyphs.try_emplace(span->font);
        // One reference for each key of the map, however often the font is shown:
        // `kw_drop_shown_glyphs` gives back just one.
        if (isNew)
            fz_keep_font(ctx, span->font);
        for (int i = 0; i < span->len;) {
            // Read before the next line moves `i` on to the following sign. That call is also why
            // the loop has no step of its own.
            std::u32string &characters = entry->second[span->items[i].gid];
            const kw_sign_letters letters = kw_letters_of_sign(span, &i);
            // Fonts show what nobody sees as a blank. Without blanks, lines would be single words for who
            // only asks the font.
            const int vowelSeparator = 0x180e, first = characters.empty() ? 0 : int(characters[0]);
            const bool isBlank = letters.count == 1 && letters.all[0] == ' ';
            // The first characters noted for a glyph stay, with one exception: a plain blank
            // replaces an unseen character. A glyph shown first for a no-break space and later for
            // U+0020 ends up as U+0020, while one noted as "A" stays "A". An entry that is still
            // empty takes whatever comes.
            if (!first || (isBlank && (kw_is_unseen(first) || first == vowelSeparator)))
                characters.assign(letters.all, size_t(letters.count));
        }
        // Such an entry arises when a span begins with an item of glyph -1; further on,
        // `kw_letters_of_sign` adds these items to the sign before. Left in, -1 would be handed to
        // HarfBuzz as a huge glyph number.
        entry->second.erase(-1); // letters without a sign
    }
}

struct font_table : kw_font_bytes {
    // An INDEX: where its first item begins, and where it ends itself.
    size_t skipIndex(size_t place, size_t *first) const
    {
        // Two bytes of count, one byte for the size of an offset, then count + 1 offsets. With
        // `place` 4, one item and offsets of one byte, `data` is 8 and the item begins at 9; a
        // last offset of 11 puts the end at 19.
        const unsigned count = at(place, 2), size = at(place + 2, 1);
        // An empty INDEX is nothing but its count. `first` stays as it was, which `readHead`
        // relies on: its `at` remains 0 and the loop does not run.
        if (count == 0 || size < 1 || size > 4)
            return place + 2;
        const size_t data = place + 2 + size_t(count + 1) * size; // offsets count from 1
        *first = data + 1;
        return data + at(place + 3 + size_t(count) * size, int(size));
    }
};

// What stands at the head of a table "CFF ": where the operands are that tell the places of the rest.
struct cff_head {
    size_t ids = 0;
    bool has_ids = false;
};

cff_head readHead(const font_table &font)
{
    cff_head head;
    size_t at = 0, unused = 0, operand = 0;
    // Byte 2 holds the length of the header. The inner call skips the INDEX of names behind it,
    // the outer one finds the first dictionary in the INDEX that follows.
    const size_t dictEnd = font.skipIndex(font.skipIndex(font.at(2, 1), &unused), &at);
    // Operands stand before their operator, so the place of the latest operand is kept until an
    // operator tells what it was for.
    while (at > 0 && at < dictEnd && at < font.length) {
        const unsigned byte = font.at(at, 1);
        if (byte == 12) { // two-byte operators
            // 12 30 is the operator ROS, which marks a font whose glyphs are found by character
            // IDs.
            head.has_ids |= font.at(at + 1, 1) == 30;
            at += 2;
        } else if (byte < 22) {
            // Operator 15 gives the place of the charset, the list of IDs. What is kept is where
            // that operand stands, not its value, so that it can be overwritten.
            if (byte == 15)
                head.ids = operand;
            ++at;
        } else {
            operand = at;
            if (byte == 30) // a decimal number ends with a half byte of 15
                while (++at < font.length && (font.data[at] & 15) != 15) { }
            // Steps over the operand by its first byte: 28 has two more bytes, 29 has four, 247 to
            // 254 have one. After a decimal number `at` is on its last byte, so 1 is right there,
            // too.
            at += byte == 28 ? 3 : byte == 29 ? 5 : byte >= 247 && byte < 255 ? 2 : 1;
        }
    }
    return head;
}

} // namespace

kw_sign_letters kw_letters_of_sign(const fz_text_span *span, int *at)
{
    kw_sign_letters letters = {};
    // Leaves out zero, negative values and what lies beyond Unicode, and stops at the 16 places of
    // `all`. The count can therefore be 0.
    const auto add = [&letters](int character) {
        if (character > 0 && character <= 0x10ffff && letters.count < int(std::size(letters.all)))
            letters.all[letters.count++] = char32_t(character);
    };
    // The first item is taken whatever its glyph, so `at` always moves on and loops over a span
    // come to an end. `at` must be below `span->len` on entry.
    do {
        const int character = span->items[*at].ucs;
        const char *ligature = kw_ligature_letters(character);
        if (!ligature)
            add(kw_radical_letter(character));
        while (ligature && *ligature)
            add(*ligature++);
    } while (++*at < span->len && span->items[*at].gid < 0);
    return letters;
}

void kw_drop_shown_glyphs(fz_context *ctx, kw_shown_glyphs *glyphs)
{
    for (const auto &[font, shown] : *glyphs)
        fz_drop_font(ctx, font);
    // Emptied, the map holds no font that was given back, and a second call does nothing.
    glyphs->clear();
}

fz_device *kw_new_glyph_device(fz_context *ctx, kw_shown_glyphs *glyphs)
{
    glyph_device *device = fz_new_derived_device(ctx, glyph_device);
    device->glyphs = glyphs;
    kw_take_text<note>(&device->super);
    return &device->super;
}

// With a table's name only that table.
static fz_buffer *subset(fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs,
    const char *table, std::vector<int> *numbers)
{
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, font, &data);
    // The blob borrows the bytes of `font` without a copy, so the buffer must stay unchanged until
    // the blob is destroyed below.
    hb_blob_t *blob = hb_blob_create(
        reinterpret_cast<const char *>(data), unsigned(length), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t *whole = hb_face_create(blob, unsigned(face));
    hb_subset_input_t *input = hb_subset_input_create_or_fail();
    hb_subset_plan_t *plan = nullptr;
    hb_face_t *part = nullptr;
    // HarfBuzz answers unreadable data with an empty face instead of null, hence the look at the
    // number of glyphs.
    if (input && hb_face_get_glyph_count(whole) > 0) {
        // Without `numbers` the glyphs stay where they were and the gaps are empty. With it they
        // close up: of glyphs 36 and 68 come 1 and 2 behind glyph 0, and `numbers` becomes 0, 36,
        // 68.
        hb_subset_input_set_flags(
            input, HB_SUBSET_FLAGS_NOTDEF_OUTLINE | (numbers ? 0 : HB_SUBSET_FLAGS_RETAIN_GIDS));
        // Most glyphs are placed one by one, and what joins and shifts them is never read.
        hb_set_t *const dropped = hb_subset_input_set(input, HB_SUBSET_SETS_DROP_TABLE_TAG);
        for (const char *unused : { "GSUB", "GPOS", "GDEF", "BASE", "VORG", "vhea", "vmtx" })
            hb_set_add(dropped, hb_tag_from_string(unused, -1));
        for (const auto &[glyph, characters] : glyphs) {
            hb_set_add(hb_subset_input_glyph_set(input), unsigned(glyph));
            for (const char32_t character : characters) {
                // Characters matter only for whole fonts that keep their numbers. There a single
                // letter that changes its shape is enough to keep the three tables that join
                // letters, for the entire font.
                if (numbers || table || !kw_changes_shape(int(character)))
                    continue;
                hb_set_add(hb_subset_input_unicode_set(input), character);
                for (const char *joining : { "GSUB", "GPOS", "GDEF" })
                    hb_set_del(dropped, hb_tag_from_string(joining, -1));
            }
        }
        plan = hb_subset_plan_create_or_fail(whole, input);
        part = plan ? hb_subset_plan_execute_or_fail(plan) : nullptr;
    }
    hb_blob_t *result = nullptr;
    if (part)
        result = table ? hb_face_reference_table(part, hb_tag_from_string(table, -1))
                       : hb_face_reference_blob(part);
    if (part && numbers) {
        // The map belongs to the plan, so it is read before the plan goes. New glyphs without an
        // old number get 0.
        const hb_map_t *old = hb_subset_plan_new_to_old_glyph_mapping(plan);
        numbers->clear();
        for (unsigned i = 0; i < hb_face_get_glyph_count(part); ++i)
            numbers->push_back(hb_map_has(old, i) ? int(hb_map_get(old, i)) : 0);
    }
    unsigned resultLength = 0;
    const char *bytes = result ? hb_blob_get_data(result, &resultLength) : nullptr;
    fz_buffer *buffer = nullptr;
    fz_var(buffer);
    // The calls to HarfBuzz above do not raise; copying the result may, and what they made has to
    // be released either way.
    fz_try(ctx)
    {
        if (resultLength > 0)
            buffer = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(bytes), resultLength);
    }
    fz_always(ctx)
    {
        // Some of these are null when a step above failed, which HarfBuzz's destroy functions
        // accept.
        hb_blob_destroy(result);
        hb_face_destroy(part);
        hb_subset_plan_destroy(plan);
        hb_subset_input_destroy(input);
        hb_face_destroy(whole);
        hb_blob_destroy(blob);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return buffer;
}

static int pointsOf(const fz_font *font, int glyph)
{
    // Unscaled outlines need no size set on the face. A glyph that cannot be loaded counts as -1,
    // so one that fails in both fonts passes as equal.
    const FT_Face face = static_cast<FT_Face>(font->ft_face);
    return FT_Load_Glyph(face, FT_UInt(glyph), FT_LOAD_NO_SCALE) ? -1 : face->glyph->outline.n_points;
}

// HarfBuzz breaks off outlines of more than 10,000 words, such as hatched drawings. `numbers`: the old ones
// of the glyphs; empty when they are the same.
static bool keepsOutlines(fz_context *ctx, fz_buffer *whole, int face, const kw_glyph_map &glyphs,
    fz_buffer *part, const std::vector<int> &numbers)
{
    fz_font *before = nullptr, *after = nullptr;
    bool keeps = true;
    fz_var(before);
    fz_var(after);
    fz_var(keeps);
    fz_try(ctx)
    {
        before = fz_new_font_from_buffer(ctx, nullptr, whole, face, 0);
        after = fz_new_font_from_buffer(ctx, nullptr, part, 0, 0);
        // Glyph 0 is not compared. With `numbers` 0, 36, 68 the old glyph 36 is held against the
        // new 1, and 68 against 2.
        for (size_t i = 1; i < numbers.size(); ++i)
            keeps = keeps && pointsOf(before, numbers[i]) == pointsOf(after, int(i));
        if (numbers.empty())
            for (const auto &[glyph, characters] : glyphs)
                keeps = keeps && pointsOf(before, glyph) == pointsOf(after, glyph);
    }
    fz_always(ctx)
    {
        fz_drop_font(ctx, after);
        fz_drop_font(ctx, before);
    }
    // A part that FreeType cannot open is as useless as one that lost points, so the error ends
    // here and is not passed on.
    fz_catch(ctx)
    {
        fz_warn(ctx, "a font stays whole: %s", fz_caught_message(ctx));
        keeps = false;
    }
    return keeps;
}

// Takes it over; null when a glyph has lost something.
static fz_buffer *checked(fz_context *ctx, fz_buffer *whole, int face, const kw_glyph_map &glyphs,
    fz_buffer *part, const std::vector<int> &numbers)
{
    if (!part || keepsOutlines(ctx, whole, face, glyphs, part, numbers))
        return part;
    fz_drop_buffer(ctx, part);
    return nullptr;
}

fz_buffer *kw_subset_font(
    fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs, std::vector<int> *numbers)
{
    // `numbers` may be filled even when the check then answers null, so the returned buffer alone
    // tells of success.
    fz_buffer *const part = subset(ctx, font, face, glyphs, nullptr, numbers);
    return checked(ctx, font, face, glyphs, part, numbers ? *numbers : std::vector<int>());
}

bool kw_set_cff_ids(fz_context *ctx, fz_buffer *table, const std::vector<int> &ids)
{
    font_table font;
    unsigned char *data = nullptr;
    font.length = fz_buffer_storage(ctx, table, &data);
    font.data = data;
    const cff_head head = readHead(font);
    const size_t place = head.ids + 1; // of a number in four bytes
    // Only an operand of the five-byte form (29 and four bytes) can take any place without moving
    // the bytes behind it. Without a charset operator `head.ids` is 0, where the table's version
    // stands instead of 29.
    if (!head.has_ids || font.at(head.ids, 1) != 29 || place + 4 > font.length)
        return false;
    // The new list will begin at the present end: 70000 is written as 00 01 11 70. This comes
    // before the appending, which may move the buffer's bytes and leave `data` dangling.
    for (int i = 0; i < 4; ++i)
        data[place + size_t(i)] = (unsigned char)(font.length >> 8 * (3 - i));
    // The 0 is the format of the list; two bytes for each glyph follow. IDs 0, 36, 68 append 00 00
    // 24 00 44. The former list stays in the table, but nothing points to it.
    fz_append_byte(ctx, table, 0); // a list of them all, but for the first glyph
    for (size_t i = 1; i < ids.size(); ++i)
        fz_append_int16_be(ctx, table, ids[i]);
    return true;
}

fz_buffer *kw_subset_cff(fz_context *ctx, fz_buffer *font, int face, const kw_glyph_map &glyphs)
{
    // On the heap, because an error of MuPDF jumps past destructors; `fz_always` deletes it.
    std::vector<int> *numbers = new std::vector<int>;
    fz_buffer *table = nullptr;
    fz_var(table);
    fz_try(ctx)
    {
        table = subset(ctx, font, face, glyphs, "CFF ", numbers);
        if (table && !kw_set_cff_ids(ctx, table, *numbers)) {
            fz_drop_buffer(ctx, table);
            // Null before the second cut: if that raises, `fz_catch` would otherwise drop the same
            // buffer twice.
            table = nullptr;
            // Without IDs to carry the old numbers, the glyphs themselves have to keep them.
            table = subset(ctx, font, face, glyphs, "CFF ", nullptr);
        }
    }
    fz_always(ctx) delete numbers;
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, table);
        fz_rethrow(ctx);
    }
    return checked(ctx, font, face, glyphs, table, {}); // FreeType, too, finds glyphs by their IDs there
}
