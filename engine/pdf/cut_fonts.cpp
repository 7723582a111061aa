/*
 * Cuts the fonts of a PDF down to the letters that its drawings show and, where it can, gives
 * these letters new codes. The version for a range of pages collects the shown codes and hands
 * them to the other one, which runs cutAll on a Cut that the steps share. Fonts of forms and texts
 * that can't be recoded are found first, then new font objects are made, then the contents are
 * recoded, and last the new objects take the numbers of the old ones. A font that can't be made
 * anew keeps its codes.
 */
#include "engine/pdf/cut_fonts.h"

#include "engine/fitz/character_map.h"
#include "engine/fitz/cut_font.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_bytes.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/text_map.h"
#include "engine/ofd/write/font_file.h"
#include "engine/pdf/new_codes.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <ft2build.h>
#include FT_FREETYPE_H

namespace {

// `code` is what the strings hold before, `now` what they hold afterwards; both are equal as long
// as the font keeps its codes. An id or glyph of -1 means that the font has none for this code.
struct Letter {
    unsigned code = 0, now = 0;
    int id = -1, glyph = -1; // in the old font
    std::u32string text;
    uint64_t look = 0;
    double width = 0;

    // By Unicode. What nobody can read has no order of its own.
    bool operator<(const Letter &other) const
    {
        // The old code takes no part in the order, so new codes given in this order don't repeat
        // the old one. Letters with equal texts go by their look and then by their width.
        const int order = text.compare(other.text);
        return order ? order < 0 : look != other.look ? look < other.look : width < other.width;
    }
};

// `object` and `loaded` are owned here and dropped at the end of kw_pdf_cut_fonts. After
// giveNewCodes the order of `letters` must not change: the letter at index i is glyph i + 1 in a
// closely packed file, and names and tables count on that.
struct Font {
    pdf_obj *object = nullptr; // a reference
    pdf_font_desc *loaded = nullptr;
    std::vector<Letter> letters;
    bool keeps = false; // their codes
    // The file while it is made.
    std::string bytes, characters;
    std::vector<int> glyphs;
    ofd_font_plan plan;
};

// A font has an entry in `codes` only if its codes change; strings of other fonts are left as they
// are.
struct Cut {
    pdf_document *pdf;
    kw_pdf_shown_codes *shown;
    std::map<int, Font> fonts; // by the numbers of their objects
    std::map<int, kw_pdf_new_codes> codes;
};

// Null for a font without a FreeType face, such as one made of drawings, so callers have to test
// it.
FT_Face faceOf(const pdf_font_desc *font) { return static_cast<FT_Face>(font->font->ft_face); }

bool isDrawn(fz_context *ctx, const Font &font)
{
    return pdf_dict_get(ctx, font.object, PDF_NAME(CharProcs));
}

// Null for a simple font, so this also serves as the test for a composite one. The result is
// borrowed.
pdf_obj *partOf(fz_context *ctx, pdf_obj *font)
{
    return pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
}

// ---- the letters ----

// As the page's text has it.
void readText(const pdf_font_desc *font, Letter *letter)
{
    int codes[PDF_MRANGE_CAP] = {};
    // Both tables are asked by id, not by code, and the second one only when the first has
    // nothing.
    int count = font->to_unicode ? pdf_lookup_cmap_full(font->to_unicode, unsigned(letter->id), codes) : 0;
    if (count == 0 && size_t(letter->id) < font->cid_to_ucs_len) {
        codes[0] = font->cid_to_ucs[letter->id];
        count = 1;
    }
    for (int i = 0; i < count; ++i) {
        const char *ligature = kw_ligature_letters(codes[i]); // who searches types these
        // Zero, negative numbers and the replacement character are left out, so the text stays
        // empty for a letter that can't be read.
        if (!ligature && codes[i] > 0 && codes[i] != FZ_REPLACEMENT_CHARACTER)
            letter->text += char32_t(codes[i]);
        while (ligature && *ligature)
            letter->text += char32_t(*ligature++);
    }
}

// Of a simple font; of others a number for each letter is enough to tell them apart.
void readWidths(fz_context *ctx, Font *font)
{
    pdf_obj *const widths = pdf_dict_get(ctx, font->object, PDF_NAME(Widths));
    const int first = pdf_dict_get_int(ctx, font->object, PDF_NAME(FirstChar));
    for (Letter &letter : font->letters) {
        // With FirstChar 32 the width of code 65 is at place 33. Codes outside of the array get
        // the width that the loaded font has.
        const int place = int(letter.code) - first;
        letter.width = place >= 0 && place < pdf_array_len(ctx, widths)
            ? double(pdf_array_get_real(ctx, widths, place))
            : double(pdf_lookup_hmtx(ctx, font->loaded, letter.id).w);
    }
    pdf_obj *const rows = pdf_dict_get(ctx, partOf(ctx, font->object), PDF_NAME(W));
    // Rows come in two forms: "10 [500 600]" gives ids 10 and 11 a width each and takes two items,
    // "20 30 700" gives ids 20 to 30 the same width and takes three. A simple font has no rows, so
    // its widths from above stay.
    for (int i = 0; i + 1 < pdf_array_len(ctx, rows);) {
        const int from = pdf_array_get_int(ctx, rows, i);
        pdf_obj *const list = pdf_array_get(ctx, rows, i + 1);
        const bool each = pdf_is_array(ctx, list);
        const int to = each ? from + pdf_array_len(ctx, list) - 1 : pdf_to_int(ctx, list);
        for (Letter &letter : font->letters) // in the order of their codes
            if (letter.id >= from && letter.id <= to)
                letter.width = double(each ? pdf_array_get_real(ctx, list, letter.id - from)
                                           : pdf_array_get_real(ctx, rows, i + 2));
        i += each ? 2 : 3;
    }
}

void addFont(fz_context *ctx, Cut *cut, int number, const std::set<unsigned> &codes)
{
    Font &font = cut->fonts[number];
    font.object = pdf_new_indirect(ctx, cut->pdf, number, 0);
    font.loaded = pdf_load_font(ctx, cut->pdf, nullptr, font.object);
    // This reads `mixed`, so checkTexts has to be through with all drawings before the first font
    // is added.
    font.keeps = cut->shown->mixed.count(number);
    for (const unsigned code : codes) {
        Letter &letter = font.letters.emplace_back();
        letter.code = letter.now = code;
        letter.id = pdf_lookup_cmap(font.loaded->encoding, code);
        // A code that the encoding doesn't know still stays in the list, without glyph or text, so
        // that strings which hold it can be recoded.
        if (letter.id < 0)
            continue;
        // In a font made of drawings the code itself serves as the number of the glyph.
        letter.glyph = isDrawn(ctx, font) ? int(code) : pdf_font_cid_to_gid(ctx, font.loaded, letter.id);
        letter.look = kw_glyph_look(font.loaded->font, letter.glyph);
        readText(font.loaded, &letter);
    }
    readWidths(ctx, &font);
}

// ---- the new codes ----

// Those of simple fonts, the usual ones first. One is special: blanks get more room where a text asks for it.
void numberSimple(Font *font, bool spaces)
{
    const unsigned blank = ' ';
    std::vector<unsigned> free;
    // The blank's code, 32, is left out of this list, which leaves 255 others. Letters that sort
    // as " ", "A" and "B" thus get 32, 33 and 34.
    for (const auto &[from, to] :
        { std::pair(33u, 126u), { 161u, 255u }, { 1u, 31u }, { 127u, 160u }, { 0u, 0u } })
        for (unsigned code = from; code <= to; ++code)
            free.push_back(code);
    size_t next = 0;
    bool taken = false;
    for (Letter &letter : font->letters) {
        // Word spacing applies to the one-byte code 32, whatever it looks like. Where a text uses
        // it, exactly the letter that had this code must keep it, and other blanks must not get
        // it. Otherwise the first letter that reads as a single space takes it.
        const bool isBlank = spaces ? letter.code == blank : !taken && letter.text == U" ";
        taken |= isBlank;
        letter.now = isBlank ? blank : free[std::min(next++, free.size() - 1)];
    }
}

bool isSubset(fz_context *ctx, pdf_obj *font)
{
    const char *const name = pdf_to_name(ctx, pdf_dict_get(ctx, font, PDF_NAME(BaseFont)));
    // Only the place of the plus sign is looked at, not whether six capitals stand before it.
    return strlen(name) > 7 && name[6] == '+';
}

bool isEmbedded(fz_context *ctx, const Font &font)
{
    // Drawings lie in the document itself, so they count as embedded although they have no face.
    return isDrawn(ctx, font) || (font.loaded->is_embedded && faceOf(font.loaded));
}

// Codes that stand for characters tell nothing of other texts, and some readers ask for them.
bool isCharacterCode(fz_context *ctx, const Font &font)
{
    pdf_obj *const encoding = pdf_dict_get(ctx, font.object, PDF_NAME(Encoding));
    // A named encoding other than the Identity ones, such as "UniGB-UCS2-H", ties codes to a known
    // character set. An encoding that is a stream doesn't count, nor does that of a simple font.
    if (partOf(ctx, font.object))
        return pdf_is_name(ctx, encoding) && strncmp(pdf_to_name(ctx, encoding), "Identity", 8) != 0;
    return false;
}

void giveNewCodes(fz_context *ctx, Cut *cut, int number, Font *font)
{
    // Sorted even if the codes stay, since the new file takes its glyphs in this order.
    std::sort(font->letters.begin(), font->letters.end());
    const bool composite = partOf(ctx, font->object);
    // A font that isn't embedded is found by its old codes, and a simple one has no room for more
    // than 256 letters in one byte. Fonts in `mixed` have been marked before.
    font->keeps |= !isEmbedded(ctx, *font) || isCharacterCode(ctx, *font)
        || (!composite && font->letters.size() > 256);
    if (font->keeps)
        return;
    if (!composite)
        numberSimple(font, cut->shown->spaces);
    // Code, id and glyph number become the same here, and 0 stays free for the missing glyph.
    for (size_t i = 0; composite && i < font->letters.size(); ++i)
        font->letters[i].now = unsigned(i) + 1;
    // Entered before the new font exists; cutFont takes the entry out again if making it fails.
    // The loaded font is only borrowed, so it has to live until the contents are recoded.
    kw_pdf_new_codes &codes = cut->codes[number];
    codes.font = font->loaded;
    codes.length = composite ? 2 : 1;
    for (const Letter &letter : font->letters)
        codes.codes[letter.code] = letter.now;
}

// ---- the file ----

// Of a simple font, by its codes: readers ask one or the other of these tables.
void mapCodes(Font *font)
{
    std::map<unsigned, int> codes;
    std::string plain;
    kw_add_number(&plain, 0, 2); // format
    kw_add_number(&plain, 262, 2);
    kw_add_number(&plain, 0, 2);
    plain.resize(262);
    for (size_t i = 0; i < font->letters.size(); ++i) {
        // The first letter with the new code 33 gets glyph 1 in both tables: under 0xf021 in one
        // and at byte 6 + 33 = 39 in the other. Glyph 0 stays the missing one.
        const unsigned code = font->letters[i].now & 255;
        codes[0xf000 + code] = int(i) + 1;
        plain[6 + code] = char(i + 1);
    }
    std::string &table = font->characters;
    table.clear();
    // Version 0 and two tables, then platform, encoding and offset of each: Macintosh (1, 0) at
    // 20, where this head of 4 + 2 * 8 bytes ends, and Windows symbol (3, 0) behind the 262 bytes
    // of the first, at 282.
    for (const auto &[value, size] : { std::pair(0u, 2), { 2u, 2 }, { 0x10000u, 4 }, { 20u, 4 },
             { 0x30000u, 4 }, { 20u + unsigned(plain.size()), 4 } })
        kw_add_number(&table, value, size);
    table += plain + kw_new_narrow_map(kw_character_runs(codes), 0);
}

pdf_obj *fileOf(fz_context *ctx, pdf_obj *descriptor)
{
    for (pdf_obj *key : { PDF_NAME(FontFile), PDF_NAME(FontFile2), PDF_NAME(FontFile3) })
        if (pdf_obj *const file = pdf_dict_get(ctx, descriptor, key))
            return file;
    return nullptr;
}

// Puts the new file into the descriptor. Answers whether it has TrueType's outlines.
bool putFile(fz_context *ctx, pdf_document *pdf, Font *font, pdf_obj *descriptor, bool composite)
{
    // Read before the keys are deleted. The descriptor is a copy, so the old font still has its
    // file for the comparison later on.
    kw_with(ctx, pdf_load_stream(ctx, fileOf(ctx, descriptor)), fz_drop_buffer,
        [=](fz_buffer *file) { font->bytes.assign(reinterpret_cast<const char *>(file->data), file->len); });
    for (pdf_obj *key : { PDF_NAME(FontFile), PDF_NAME(FontFile2), PDF_NAME(FontFile3) })
        pdf_dict_del(ctx, descriptor, key);
    font->glyphs.clear();
    font->plan = {};
    // Such a file has no map from ids to glyphs beside it, so the glyph has to stand at the place
    // of its id. Ids 5 and 9 give a plan of nine places, with -1 in those between; otherwise the
    // places are 1, 2, 3 and so on.
    const bool gaps = composite && font->keeps; // in a file that finds letters by their numbers alone
    for (const Letter &letter : font->letters) {
        font->glyphs.push_back(letter.glyph);
        const size_t place = gaps ? size_t(std::max(letter.id, 1)) : font->plan.glyphs.size() + 1;
        font->plan.glyphs.resize(std::max(font->plan.glyphs.size(), place), -1);
        font->plan.glyphs[place - 1] = letter.glyph;
    }
    if (!composite)
        mapCodes(font);
    // A composite font finds its glyphs through ids and gets no character table. An empty result
    // means that no TrueType file could be made, and the outlines are then written as CFF.
    font->bytes = kw_pack_true_type(font->bytes, font->glyphs, composite ? std::string() : font->characters);
    const bool trueType = !font->bytes.empty();
    if (!trueType)
        kw_with(ctx, ofd_new_font_file(ctx, font->loaded->font, "Letters", font->plan), fz_drop_buffer,
            [=](fz_buffer *made) {
                font->bytes.assign(reinterpret_cast<const char *>(made->data), made->len);
                // The PDF takes the bare CFF data here, so only that part of the file just made is
                // kept.
                const auto [from, length] = kw_find_cff(font->bytes);
                font->bytes = font->bytes.substr(from, length);
            });
    pdf_obj *const stream = pdf_add_new_dict(ctx, pdf, 4);
    // The descriptor takes over the reference, and `stream` stays usable because the descriptor
    // holds it.
    pdf_dict_put_drop(ctx, descriptor, trueType ? PDF_NAME(FontFile2) : PDF_NAME(FontFile3), stream);
    if (trueType)
        pdf_dict_put_int(ctx, stream, PDF_NAME(Length1), int64_t(font->bytes.size()));
    else
        pdf_dict_put_name(ctx, stream, PDF_NAME(Subtype), composite ? "CIDFontType0C" : "Type1C");
    // The buffer only points to the font's bytes, which must not change before this call is over.
    // putName needs them afterwards, too.
    kw_with(ctx,
        fz_new_buffer_from_shared_data(
            ctx, reinterpret_cast<const unsigned char *>(font->bytes.data()), font->bytes.size()),
        fz_drop_buffer, [=](const fz_buffer *bytes) { kw_pdf_put_packed(ctx, pdf, stream, bytes); });
    return trueType;
}

// ---- what the document says of the font ----

void putTexts(fz_context *ctx, pdf_document *pdf, const Font &font, pdf_obj *made)
{
    // The old map goes by the old codes and may list letters that are no longer shown, so it goes
    // even when no new one follows.
    pdf_dict_del(ctx, made, PDF_NAME(ToUnicode));
    if (std::all_of(font.letters.begin(), font.letters.end(),
            [](const Letter &letter) { return letter.text.empty(); }))
        return;
    // The texts are entered under the new codes, which are the old ones where the font keeps them.
    const auto texts = [&](const auto &add) {
        for (const Letter &letter : font.letters)
            add(int(letter.now), letter.text);
    };
    kw_with(
        ctx, kw_pdf_new_text_map(ctx, partOf(ctx, made), texts), fz_drop_buffer, [=](const fz_buffer *map) {
            pdf_obj *const stream = pdf_add_new_dict(ctx, pdf, 2);
            pdf_dict_put_drop(ctx, made, PDF_NAME(ToUnicode), stream);
            kw_pdf_put_packed(ctx, pdf, stream, map);
        });
}

// Letters by their codes; null for one that is not shown.
using Codes = const Letter *[256];

// The entries point into the font's letters, so these must neither move nor grow while the table
// is used.
void findCodes(const Font &font, Codes codes)
{
    std::fill_n(codes, 256, nullptr);
    for (const Letter &letter : font.letters)
        if (letter.now < 256)
            codes[letter.now] = &letter;
}

void putWidths(fz_context *ctx, const Font &font, pdf_obj *made)
{
    Codes codes;
    findCodes(font, codes);
    const auto isShown = [](const Letter *letter) { return letter; };
    // Codes between the first and the last that aren't shown get the width 0: 33 and 35 give three
    // widths with FirstChar 33. Without any letter `first` is 256 and `last` is 0, and the minimum
    // leaves a single width for code 0.
    const int first = int(std::find_if(codes, codes + 256, isShown) - codes);
    int last = 255;
    while (last > 0 && !codes[last])
        --last;
    pdf_obj *const widths = pdf_dict_put_array(ctx, made, PDF_NAME(Widths), 256);
    for (int code = std::min(first, last); code <= last; ++code)
        pdf_array_push_real(ctx, widths, codes[code] ? codes[code]->width : 0);
    pdf_dict_put_int(ctx, made, PDF_NAME(FirstChar), std::min(first, last));
    pdf_dict_put_int(ctx, made, PDF_NAME(LastChar), last);
}

// Of a composite font, by the numbers that its codes lead to.
void putWidthsById(fz_context *ctx, const Font &font, pdf_obj *part)
{
    pdf_obj *const widths = pdf_dict_put_array(ctx, part, PDF_NAME(W), int(font.letters.size()) * 2);
    // Only upright writing needs the second array. In other fonts an old one is removed, because
    // it goes by the old ids.
    pdf_obj *const upright = font.loaded->wmode ? pdf_dict_put_array(ctx, part, PDF_NAME(W2), 16) : nullptr;
    if (!upright)
        pdf_dict_del(ctx, part, PDF_NAME(W2));
    for (const Letter &letter : font.letters) {
        // With new codes the encoding is Identity, so the id equals the new code; otherwise the
        // old encoding still leads to the old id.
        const int id = font.keeps ? letter.id : int(letter.now);
        if (id < 0)
            continue;
        pdf_array_push_int(ctx, widths, id);
        pdf_array_push_real(ctx, pdf_array_push_array(ctx, widths, 1), letter.width);
        if (!upright)
            continue;
        // Looked up by the old id in the old font, but written under the new one. The order is the
        // advance, then the two parts of the origin.
        const pdf_vmtx place = pdf_lookup_vmtx(ctx, font.loaded, letter.id);
        pdf_array_push_int(ctx, upright, id);
        pdf_obj *const row = pdf_array_push_array(ctx, upright, 3);
        for (const int value : { int(place.w), int(place.x), int(place.y) })
            pdf_array_push_int(ctx, row, value);
    }
}

// Where its codes lead to other glyphs than those of their numbers.
void putGlyphNumbers(fz_context *ctx, pdf_document *pdf, const Font &font, pdf_obj *part)
{
    // With new codes the ids already are the glyph numbers.
    if (!font.keeps)
        return pdf_dict_put(ctx, part, PDF_NAME(CIDToGIDMap), PDF_NAME(Identity));
    int most = 0;
    for (const Letter &letter : font.letters)
        most = std::max(most, letter.id);
    fz_buffer *const map = fz_new_buffer(ctx, 2 * size_t(most) + 2);
    fz_try(ctx)
    {
        // A new buffer has room but no length, so the length is set by hand. Two bytes for each id
        // from 0 to the highest, and zeros, the missing glyph, for those that aren't shown.
        map->len = 2 * size_t(most) + 2;
        memset(map->data, 0, map->len);
        for (size_t i = 0; i < font.letters.size(); ++i)
            if (font.letters[i].id >= 0) {
                // High byte first. If the letters have ids 5 and 9, the map has 20 bytes, with
                // glyph 1 in bytes 10 and 11 and glyph 2 in bytes 18 and 19.
                map->data[2 * font.letters[i].id] = static_cast<unsigned char>((i + 1) >> 8);
                map->data[2 * font.letters[i].id + 1] = static_cast<unsigned char>(i + 1);
            }
        pdf_obj *const stream = pdf_add_new_dict(ctx, pdf, 2);
        pdf_dict_put_drop(ctx, part, PDF_NAME(CIDToGIDMap), stream);
        kw_pdf_put_packed(ctx, pdf, stream, map);
    }
    fz_always(ctx) fz_drop_buffer(ctx, map);
    fz_catch(ctx) fz_rethrow(ctx);
}

// "g1" and so on, as the new file calls them, or their old names.
void putNames(fz_context *ctx, const Font &font, pdf_obj *made)
{
    Codes codes;
    findCodes(font, codes);
    pdf_obj *const encoding = pdf_dict_put_dict(ctx, made, PDF_NAME(Encoding), 2);
    pdf_dict_put(ctx, encoding, PDF_NAME(Type), PDF_NAME(Encoding));
    pdf_obj *const list = pdf_dict_put_array(ctx, encoding, PDF_NAME(Differences), 32);
    for (int code = 0; code < 256; ++code) {
        if (!codes[code])
            continue;
        char name[16];
        fz_snprintf(name, sizeof name, "g%d", int(codes[code] - font.letters.data()) + 1);
        // A number is needed only where a row of codes starts, as the names behind it count on:
        // 32, 33 and 35 become "32 /g1 /g2 35 /g3".
        if (!code || !codes[code - 1])
            pdf_array_push_int(ctx, list, code);
        pdf_array_push_drop(ctx, list, pdf_new_name(ctx, name));
    }
}

// "ABCDEF+Name": programs that join files must not take one part of a font for another.
void putName(fz_context *ctx, const Font &font, pdf_obj *made, pdf_obj *part, pdf_obj *descriptor)
{
    unsigned char digest[16];
    fz_md5 state;
    fz_md5_init(&state);
    // The tag comes from the new file's bytes, so equal parts get equal tags. This has to run
    // after putFile, which makes these bytes.
    fz_md5_update(&state, reinterpret_cast<const unsigned char *>(font.bytes.data()), font.bytes.size());
    fz_md5_final(&state, digest);
    const char *name = pdf_to_name(ctx, pdf_dict_get(ctx, made, PDF_NAME(BaseFont)));
    name += isSubset(ctx, made) ? 7 : 0;
    char own[128] = "ABCDEF+";
    for (size_t i = 0; i < 6; ++i)
        own[i] = char('A' + digest[i] % 26);
    // Copied before BaseFont is replaced below, because `name` points into the old value. A name
    // that is too long is cut off at the end of the array.
    fz_strlcat(own, name, sizeof own);
    // The font, its part and the descriptor have to agree on the name.
    for (pdf_obj *holder : { made, part })
        if (holder)
            pdf_dict_put_name(ctx, holder, PDF_NAME(BaseFont), own);
    pdf_dict_put_name(ctx, descriptor, PDF_NAME(FontName), own);
}

void makeEmbedded(fz_context *ctx, pdf_document *pdf, Font *font, pdf_obj *made)
{
    pdf_obj *part = nullptr, *descriptor = nullptr;
    // The part and the descriptor are copied into objects of their own, since the old font is
    // still needed and others may refer to the same ones. Each new reference is handed to its
    // holder, which keeps the pointer valid.
    if (partOf(ctx, made)) {
        part = pdf_add_object_drop(ctx, pdf, pdf_copy_dict(ctx, partOf(ctx, made)));
        pdf_array_push_drop(ctx, pdf_dict_put_array(ctx, made, PDF_NAME(DescendantFonts), 1), part);
    }
    pdf_obj *const holder = part ? part : made;
    descriptor = pdf_add_object_drop(
        ctx, pdf, pdf_copy_dict(ctx, pdf_dict_get(ctx, holder, PDF_NAME(FontDescriptor))));
    pdf_dict_put_drop(ctx, holder, PDF_NAME(FontDescriptor), descriptor);
    for (const char *key : { "CharSet", "CIDSet" }) // the letters once more
        pdf_dict_dels(ctx, descriptor, key);
    const bool trueType = putFile(ctx, pdf, font, descriptor, part);
    putName(ctx, *font, made, part, descriptor);
    if (!part) {
        // Marked as symbolic, a simple font is read through the tables of its own file, which
        // mapCodes has written, rather than through a standard encoding.
        const int flags = pdf_dict_get_int(ctx, descriptor, PDF_NAME(Flags));
        pdf_dict_put_int(
            ctx, descriptor, PDF_NAME(Flags), (flags | PDF_FD_SYMBOLIC) & ~int(PDF_FD_NONSYMBOLIC));
        pdf_dict_put(ctx, made, PDF_NAME(Subtype), trueType ? PDF_NAME(TrueType) : PDF_NAME(Type1));
        // TrueType finds its glyphs by code in the file's tables; the other format needs the names
        // "g1" and so on in the encoding.
        if (trueType)
            pdf_dict_del(ctx, made, PDF_NAME(Encoding));
        else
            putNames(ctx, *font, made);
        return;
    }
    pdf_dict_put(ctx, part, PDF_NAME(Subtype), trueType ? PDF_NAME(CIDFontType2) : PDF_NAME(CIDFontType0));
    if (trueType)
        putGlyphNumbers(ctx, pdf, *font, part);
    else
        pdf_dict_del(ctx, part, PDF_NAME(CIDToGIDMap));
    // The old codes still go through the old encoding to the old ids, so neither the encoding nor
    // the system that the ids belong to may change.
    if (font->keeps)
        return;
    // Identity takes two bytes as the id, which fits the length of 2 and the numbers that
    // giveNewCodes has handed out.
    pdf_dict_put_name(ctx, made, PDF_NAME(Encoding), font->loaded->wmode ? "Identity-V" : "Identity-H");
    pdf_obj *const system = pdf_dict_put_dict(ctx, part, PDF_NAME(CIDSystemInfo), 3);
    pdf_dict_put_string(ctx, system, PDF_NAME(Registry), "Adobe", 5);
    pdf_dict_put_string(ctx, system, PDF_NAME(Ordering), "Identity", 8);
    pdf_dict_put_int(ctx, system, PDF_NAME(Supplement), 0);
}

// Of a font whose letters are little drawings. They get new objects as well: these are numbered, too.
void makeDrawn(fz_context *ctx, pdf_document *pdf, const Font &font, pdf_obj *made)
{
    pdf_obj *const all = pdf_dict_get(ctx, font.object, PDF_NAME(CharProcs)),
                   *const letters = pdf_dict_put_dict(ctx, made, PDF_NAME(CharProcs), 16);
    const char *names[256] = {};
    pdf_obj *const list = pdf_dict_getp(ctx, font.object, "Encoding/Differences");
    // A number sets the code and names count on from there: "65 /a /b 70 /c" names the codes 65,
    // 66 and 70. The names belong to the old font, which stays unchanged meanwhile.
    for (int i = 0, code = 0; i < pdf_array_len(ctx, list); ++i) {
        pdf_obj *const item = pdf_array_get(ctx, list, i);
        if (pdf_is_int(ctx, item))
            code = pdf_to_int(ctx, item);
        else if (code >= 0 && code < 256)
            names[code++] = pdf_to_name(ctx, item);
    }
    putNames(ctx, font, made);
    for (size_t i = 0; i < font.letters.size(); ++i) {
        const char *const known = font.letters[i].code < 256 ? names[font.letters[i].code] : nullptr;
        pdf_obj *const drawing = known ? pdf_dict_gets(ctx, all, known) : nullptr;
        char name[16];
        fz_snprintf(name, sizeof name, "g%d", int(i) + 1);
        // A letter without a drawing keeps its name in the encoding but gets no entry here.
        if (!pdf_is_stream(ctx, drawing))
            continue;
        // A drawing that serves two codes becomes two objects, one for each letter.
        pdf_obj *const own = pdf_add_object_drop(ctx, pdf, pdf_copy_dict(ctx, drawing));
        pdf_dict_puts_drop(ctx, letters, name, own);
        kw_with(ctx, pdf_load_stream(ctx, drawing), fz_drop_buffer,
            [=](const fz_buffer *bytes) { kw_pdf_put_packed(ctx, pdf, own, bytes); });
    }
}

// One that this machine has. What it lists of other letters stays behind.
void makeNamed(fz_context *ctx, const Font &font, pdf_obj *made)
{
    pdf_obj *const list = pdf_dict_getp(ctx, font.object, "Encoding/Differences");
    if (!list)
        return;
    Codes codes;
    // This looks up by `now`, which is still the old code, since fonts that aren't embedded keep
    // theirs.
    findCodes(font, codes);
    pdf_obj *const encoding = pdf_copy_dict(ctx, pdf_dict_get(ctx, font.object, PDF_NAME(Encoding)));
    pdf_dict_put_drop(ctx, made, PDF_NAME(Encoding), encoding);
    pdf_obj *const shown = pdf_dict_put_array(ctx, encoding, PDF_NAME(Differences), 32);
    for (int i = 0, code = 0; i < pdf_array_len(ctx, list); ++i) {
        pdf_obj *const item = pdf_array_get(ctx, list, i);
        if (pdf_is_int(ctx, item)) {
            // `code` moves on even when the letter isn't shown, hence the 1 taken off below. From
            // "65 /A /B /C" with 65 and 67 shown remains "65 /A 67 /C", with a number before each
            // name because rows may have gaps now.
            code = pdf_to_int(ctx, item);
        } else if (code >= 0 && code < 256 && codes[code++]) {
            pdf_array_push_int(ctx, shown, code - 1);
            pdf_array_push(ctx, shown, item);
        }
    }
}

// ---- the font in place of the old one ----

fz_rect boxOf(fz_context *ctx, const pdf_font_desc *font, int glyph)
{
    // A missing glyph, a font without a face and a glyph without an outline all give an empty box.
    fz_path *const shape = glyph < 0 || !faceOf(font) ? nullptr
                                                      : fz_outline_glyph(ctx, font->font, glyph, fz_identity);
    const fz_rect box = shape ? fz_bound_path(ctx, shape, nullptr, fz_identity) : fz_empty_rect;
    fz_drop_path(ctx, shape);
    return box;
}

bool isSame(fz_rect a, fz_rect b)
{
    // In parts of the letter's size: edges at 0.100 and 0.103 count as the same, 0.100 and 0.105
    // don't.
    const float unseen = 0.004f;
    if (fz_is_empty_rect(a) || fz_is_empty_rect(b))
        return fz_is_empty_rect(a) == fz_is_empty_rect(b) || (a.x1 - a.x0) + (b.x1 - b.x0) < 1e-3f;
    return std::fabs(a.x0 - b.x0) < unseen && std::fabs(a.y0 - b.y0) < unseen
        && std::fabs(a.x1 - b.x1) < unseen && std::fabs(a.y1 - b.y1) < unseen;
}

// As whoever gets the file reads it.
bool showsSame(fz_context *ctx, pdf_document *pdf, const Font &font, pdf_obj *made)
{
    return kw_with(ctx, pdf_load_font(ctx, pdf, nullptr, made), pdf_drop_font, [&](pdf_font_desc *anew) {
        bool same = anew->is_embedded == font.loaded->is_embedded;
        for (const Letter &letter : font.letters) {
            // The new font is asked by the new code and has to arrive at an outline with the same
            // box as the old glyph. After the first difference no more outlines are made.
            const int id = pdf_lookup_cmap(anew->encoding, letter.now);
            same = same
                && isSame(boxOf(ctx, font.loaded, letter.glyph),
                    boxOf(ctx, anew, id < 0 ? -1 : pdf_font_cid_to_gid(ctx, anew, id)));
        }
        // The number of this object is given up later on, and a font left in the store under it
        // could then be taken for another one.
        pdf_remove_item(ctx, anew->storable.drop, made);
        return same;
    });
}

// A new object, or null when it would show something else.
pdf_obj *newFont(fz_context *ctx, pdf_document *pdf, Font *font)
{
    pdf_obj *const made = pdf_add_object_drop(ctx, pdf, pdf_copy_dict(ctx, font->object));
    bool same = true;
    fz_var(same);
    fz_try(ctx)
    {
        const bool drawn = isDrawn(ctx, *font), embedded = isEmbedded(ctx, *font);
        // The kind of font decides what is made anew. Widths and texts follow, since they need the
        // part that makeEmbedded may have put in.
        if (drawn)
            makeDrawn(ctx, pdf, *font, made);
        else if (embedded)
            makeEmbedded(ctx, pdf, font, made);
        else
            makeNamed(ctx, *font, made);
        if (pdf_obj *const part = partOf(ctx, made))
            putWidthsById(ctx, *font, part);
        else if (pdf_dict_get(ctx, made, PDF_NAME(Widths)) || embedded)
            putWidths(ctx, *font, made);
        // New codes say nothing of the characters behind them, so an embedded font gets a text map
        // even if it had none.
        if (embedded || pdf_dict_get(ctx, made, PDF_NAME(ToUnicode)))
            putTexts(ctx, pdf, *font, made);
        // The comparison needs the finished object, so it comes last. Drawings have no outlines to
        // compare and skip it.
        same = drawn || showsSame(ctx, pdf, *font, made);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, made);
        fz_rethrow(ctx);
    }
    if (same)
        return made;
    pdf_drop_obj(ctx, made);
    return nullptr;
}

void replaceFont(fz_context *ctx, Cut *cut, int number, pdf_obj *made)
{
    fz_try(ctx)
    {
        // The new content goes under the old number, so whatever refers to the font needs no
        // change. Only then can the number it was made under be given up. The reference to `made`
        // is used up here, also on failure.
        pdf_update_object(ctx, cut->pdf, number, pdf_resolve_indirect(ctx, made));
        pdf_delete_object(ctx, cut->pdf, pdf_to_num(ctx, made));
    }
    fz_always(ctx) pdf_drop_obj(ctx, made);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- the texts ----

// Runs `use(content)` on all that a page or another drawing draws.
template <class Use> void withContent(fz_context *ctx, pdf_document *pdf, pdf_obj *drawing, const Use &use)
{
    // A page may have several streams as its content; they are read as one. A page without content
    // doesn't run `use` at all.
    pdf_obj *const content = pdf_is_stream(ctx, drawing) ? drawing
                                                         : pdf_dict_get(ctx, drawing, PDF_NAME(Contents));
    if (content)
        kw_with(ctx, pdf_open_contents_stream(ctx, pdf, content), fz_drop_stream,
            [&](fz_stream *stream) { kw_with(ctx, fz_read_all(ctx, stream, 1 << 14), fz_drop_buffer, use); });
}

// Texts that cannot be told from other bytes keep their codes.
void checkTexts(fz_context *ctx, Cut *cut, int number, const std::vector<kw_pdf_shown_strings> &strings)
{
    bool known = true;
    fz_var(known);
    kw_with(ctx, pdf_new_indirect(ctx, cut->pdf, number, 0), pdf_drop_obj, [&](pdf_obj *drawing) {
        withContent(ctx, cut->pdf, drawing,
            [&](fz_buffer *content) { known = kw_pdf_has_strings(ctx, content, strings); });
    });
    // If the strings aren't found again in the content, all fonts used in this drawing keep their
    // codes, for one text left behind would show other letters.
    for (const kw_pdf_shown_strings &row : strings)
        if (!known)
            cut->shown->mixed.insert(row.font);
}

void recode(fz_context *ctx, Cut *cut, int number, const std::vector<kw_pdf_shown_strings> &strings)
{
    const auto changes = [=](const kw_pdf_shown_strings &row) { return cut->codes.count(row.font); };
    // Without a font that changes its codes the content is left untouched.
    if (std::none_of(strings.begin(), strings.end(), changes))
        return;
    pdf_document *const pdf = cut->pdf;
    kw_with(ctx, pdf_new_indirect(ctx, pdf, number, 0), pdf_drop_obj, [&](pdf_obj *drawing) {
        withContent(ctx, pdf, drawing, [&](fz_buffer *content) {
            fz_buffer *const recoded = kw_pdf_new_recoded(ctx, content, strings, cut->codes);
            if (!recoded)
                return;
            kw_with(ctx, recoded, fz_drop_buffer, [=](const fz_buffer *bytes) {
                // Another drawing is a stream of its own and is overwritten in place, so it keeps
                // its number. A page gets one new stream instead.
                pdf_obj *stream = drawing;
                if (!pdf_is_stream(ctx, drawing)) { // others may have parts of a page's content, too
                    stream = pdf_add_new_dict(ctx, pdf, 2);
                    pdf_dict_put_drop(ctx, drawing, PDF_NAME(Contents), stream);
                }
                kw_pdf_put_packed(ctx, pdf, stream, bytes);
            });
        });
    });
}

// ---- all of it ----

char32_t characterOf(const pdf_font_desc *font, int id)
{
    Letter letter;
    letter.id = id;
    readText(font, &letter);
    // Ligatures and letters that can't be read give 0, which stands for no character.
    return letter.text.size() == 1 ? letter.text[0] : 0;
}

// Not all programs say of a part of a font that it is one.
bool lacksLetters(fz_context *ctx, pdf_document *pdf, pdf_obj *object)
{
    // Ten digits and the capital and small letters, 62 in all.
    const size_t all = 10 + 2 * 26;
    return kw_with(ctx, pdf_load_font(ctx, pdf, nullptr, object), pdf_drop_font, [=](pdf_font_desc *font) {
        return kw_with_new<std::set<char32_t>>(ctx, [=](std::set<char32_t> *found) {
            if (!font->is_embedded || !faceOf(font))
                return false;
            const unsigned last = partOf(ctx, object) ? 0xffff : 0xff;
            for (unsigned code = 0; code <= last && found->size() < all; ++code) {
                const int id = pdf_lookup_cmap(font->encoding, code);
                const int glyph = id < 0 ? 0 : pdf_font_cid_to_gid(ctx, font, id);
                const char32_t character = glyph > 0 ? characterOf(font, id) : 0; // else it is a box
                // The check for values below 128 comes first because isalnum takes only small
                // numbers. A glyph without an outline doesn't count as a letter.
                if (character < 128 && isalnum(int(character)) && !found->count(character)
                    && !fz_is_empty_rect(boxOf(ctx, font, glyph)))
                    found->insert(character);
            }
            return found->size() < all;
        });
    });
}

// What a user fills in may need any letter. Fonts that lack some can't serve for that anyway.
void findFormFonts(fz_context *ctx, Cut *cut, std::set<int> *whole)
{
    pdf_obj *const fonts = pdf_dict_getp(ctx, pdf_trailer(ctx, cut->pdf), "Root/AcroForm/DR/Font");
    for (int i = 0; i < pdf_dict_len(ctx, fonts); ++i) {
        pdf_obj *const font = pdf_dict_get_val(ctx, fonts, i);
        // A font that no page shows is added without codes and so loses its letters; one that is
        // already listed keeps the codes found before.
        if (isSubset(ctx, font) || lacksLetters(ctx, cut->pdf, font))
            cut->shown->fonts.try_emplace(pdf_to_num(ctx, font));
        else
            whole->insert(pdf_to_num(ctx, font));
    }
}

// A page is worth more than what its fonts may tell.
template <class Steps> void attempt(fz_context *ctx, const Steps &steps)
{
    fz_try(ctx) steps();
    fz_catch(ctx)
    {
        // Lack of memory and a stop asked for by the caller end the whole run; any other error
        // costs only the cut of this font.
        if (fz_caught(ctx) == FZ_ERROR_MEMORY || fz_caught(ctx) == FZ_ERROR_ABORT)
            fz_rethrow(ctx);
        fz_warn(ctx, "a font stays whole: %s", fz_caught_message(ctx));
    }
}

// Its codes are new only once there is a font that has them.
void cutFont(fz_context *ctx, Cut *cut, int number, std::map<int, pdf_obj *> *made)
{
    Font *const font = &cut->fonts[number];
    pdf_obj *object = nullptr;
    giveNewCodes(ctx, cut, number, font);
    fz_var(object);
    // The codes must be given before this, as the new object is written with them. On an error or
    // a visible difference `object` stays null.
    attempt(ctx, [&] { object = newFont(ctx, cut->pdf, font); });
    if (object)
        (*made)[number] = object;
    else
        cut->codes.erase(number);
}

void cutAll(fz_context *ctx, Cut *cut, std::set<int> *whole, std::map<int, pdf_obj *> *made)
{
    findFormFonts(ctx, cut, whole);
    // This has to be finished for all drawings before the first font gets codes, since a font may
    // appear in several of them.
    for (const auto &[number, strings] : cut->shown->drawings)
        if (!strings.empty())
            checkTexts(ctx, cut, number, strings);
    // Number 0 is a font without an object of its own, which couldn't be replaced by number.
    for (const auto &row : cut->shown->fonts)
        if (row.first && !whole->count(row.first))
            attempt(ctx, [&] {
                addFont(ctx, cut, row.first, row.second);
                cutFont(ctx, cut, row.first, made);
            });
    // The old fonts still stand under their numbers at this point, and only fonts that could be
    // made anew have entries in `codes`.
    for (const auto &[number, strings] : cut->shown->drawings)
        recode(ctx, cut, number, strings);
    while (!made->empty()) {
        const auto [number, object] = *made->begin();
        // Taken off the list before the call, because replaceFont drops the object even if it
        // fails, and the clean-up would drop it a second time.
        made->erase(made->begin());
        replaceFont(ctx, cut, number, object);
    }
}

} // namespace

void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, kw_pdf_shown_codes *shown)
{
    // If not all shown codes could be told, a cut might take letters that are needed, so the
    // document stays as it is.
    if (shown->unsure)
        return;
    // Held by pointers that are set before fz_try, since an error jumps out without running
    // destructors and the clean-up below has to reach them.
    Cut *const cut = new Cut{ pdf, shown, {}, {} };
    std::set<int> *const whole = new std::set<int>;
    std::map<int, pdf_obj *> *const made = new std::map<int, pdf_obj *>;
    fz_try(ctx) cutAll(ctx, cut, whole, made);
    fz_always(ctx)
    {
        for (const auto &[number, font] : cut->fonts) {
            // The store would otherwise go on giving out the old font for this number.
            if (font.loaded) // it has been changed since
                pdf_remove_item(ctx, font.loaded->storable.drop, font.object);
            pdf_drop_font(ctx, font.loaded);
            pdf_drop_obj(ctx, font.object);
        }
        // Only an error leaves entries here; after a full run the list is empty.
        for (const auto &[number, object] : *made)
            pdf_drop_obj(ctx, object);
        delete made;
        delete whole;
        delete cut;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, int first, int count)
{
    kw_with_new<kw_pdf_shown_codes>(ctx, [=](kw_pdf_shown_codes *shown) {
        // Pages count from 0 here. Their codes are collected together before anything is cut, as
        // pages may share a font. Pages outside of the range don't count, so they must not need
        // these fonts any more.
        for (int page = first; page < first + count && !shown->unsure; ++page)
            kw_pdf_add_shown_codes(ctx, pdf, pdf_lookup_page_obj(ctx, pdf, page), shown);
        kw_pdf_cut_fonts(ctx, pdf, shown);
    });
}
