/*
 * Turns a Font element into the fonts its text is drawn with, and characters or numbers written in
 * the document into their glyphs. Building a resource tries its own font file first; without a
 * usable one, a system font stands in. Styled fonts are made when asked for and remembered in the
 * resource, while system fonts are shared through the document's font list. Variants and that list
 * own fonts; base, choices and others only borrow them. The last part walks the declared fonts by
 * ID, loading them the same way as text does.
 */
#include "engine/ofd/run/fonts.h"

#include "engine/fitz/font_rules.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"

#include <algorithm>
#include <ft2build.h>
#include FT_CID_H
#include FT_FREETYPE_H
#include FT_TRUETYPE_IDS_H
#include <iconv.h>
#include <mupdf/ucdn.h>

static FT_Face faceOf(const fz_font *font) { return font ? static_cast<FT_Face>(font->ft_face) : nullptr; }

// ---- characters of embedded fonts ----

// Programs embed fonts with all kinds of character maps, or none. Chooses the most telling one.
static int selectCharmap(FT_Face face)
{
    // A null face takes this branch too and comes out as CHARMAP_NONE. Selecting also makes the
    // map the active one of the face, and later lookups by code go through it.
    if (!face || FT_Select_Charmap(face, FT_ENCODING_UNICODE) == 0)
        return face ? CHARMAP_UNICODE : CHARMAP_NONE;
    static const struct {
        int platform, encoding, charmap;
    } order[] = {
        { 3, 4, CHARMAP_BIG5 },
        { 3, 3, CHARMAP_GBK },
        { 3, 0, CHARMAP_SYMBOL },
        { 1, 0, CHARMAP_ROMAN },
    };
    // The wanted maps form the outer loop, so their order decides and not that of the font's
    // tables: a font with both a Big5 and a GBK map gets Big5.
    for (const auto &wanted : order)
        for (int i = 0; i < face->num_charmaps; ++i)
            if (face->charmaps[i]->platform_id == wanted.platform
                && face->charmaps[i]->encoding_id == wanted.encoding
                && FT_Set_Charmap(face, face->charmaps[i]) == 0)
                return wanted.charmap;
    // With this answer glyphOf finds nothing in the embedded font, and ofd_encode_character goes
    // on to another one.
    return CHARMAP_NONE;
}

// The character's code in a Chinese character set, or 0.
static int multibyteCode(const char *charset, int unicode)
{
    const iconv_t converter = iconv_open(charset, "UCS-4LE");
    if (converter == iconv_t(-1))
        return 0;
    // iconv reads these four bytes as they lie in memory, lowest first, which fits the UCS-4LE
    // above on little-endian machines.
    uint32_t code = uint32_t(unicode);
    unsigned char bytes[4] = {};
    char *in = reinterpret_cast<char *>(&code), *out = reinterpret_cast<char *>(bytes);
    size_t inLeft = sizeof code, outLeft = sizeof bytes;
    const bool done = iconv(converter, &in, &inLeft, &out, &outLeft) != size_t(-1);
    iconv_close(converter);
    const size_t length = sizeof bytes - outLeft;
    // Two bytes are joined with the first one high, as the font's map counts them: U+4E00 is D2 BB
    // in GBK and gives 0xd2bb, while "A" stays 0x41. A character outside the set gives 0.
    return !done || length > 2 ? 0 : length == 2 ? bytes[0] << 8 | bytes[1] : bytes[0];
}

static int glyphOf(fz_context *ctx, const ofd_font_res *res, fz_font *font, int unicode)
{
    // The charmap describes the embedded file alone. Comparing buffers tells fonts made from that
    // file from any other font passed in, which is asked by Unicode.
    if (!res->embedded || font->buffer != res->bytes)
        return fz_encode_character(ctx, font, unicode);
    int glyph = 0;
    switch (res->charmap) {
    case CHARMAP_GBK:
        return fz_encode_character(ctx, font, multibyteCode("GBK", unicode));
    case CHARMAP_BIG5:
        return fz_encode_character(ctx, font, multibyteCode("BIG5", unicode));
    case CHARMAP_ROMAN:
        // Mac Roman agrees with Unicode only in its ASCII half, so higher characters are left to
        // another font.
        return unicode < 128 ? fz_encode_character(ctx, font, unicode) : 0;
    case CHARMAP_NONE:
        return 0;
    default:
        glyph = fz_encode_character(ctx, font, unicode);
        // Symbol maps often keep their glyphs from 0xf000 on, so "A", 0x41, is tried again as
        // 0xf041. Only characters up to 255 have such a twin.
        return glyph || unicode > 255 ? glyph : fz_encode_character(ctx, font, 0xf000 + unicode);
    }
}

std::map<unsigned, int> ofd_font_characters(const ofd_font_res *res)
{
    std::map<unsigned, int> all;
    const FT_Face face = faceOf(res->base);
    // Works the other way round from glyphOf: it walks the codes of the chosen map and turns them
    // back into Unicode. Without a base font or a usable map the loop never starts and the result
    // is empty.
    const int charmap = selectCharmap(face);
    const char *const charset = charmap == CHARMAP_GBK ? "GBK" : charmap == CHARMAP_BIG5 ? "BIG5" : nullptr;
    const iconv_t converter = charset ? iconv_open("UCS-4LE", charset) : iconv_t(-1);
    FT_UInt glyph = 0;
    for (FT_ULong code = charmap ? FT_Get_First_Char(face, &glyph) : 0; glyph;
         code = FT_Get_Next_Char(face, code, &glyph)) {
        uint32_t character = uint32_t(code);
        if (charset) {
            // A code below 256 is a single byte, so reading starts past the empty high byte: 0x41
            // is read as 41, but 0xd2bb as D2 BB.
            char bytes[] = { char(code >> 8), char(code) }, *in = bytes + (code < 256),
                 *out = reinterpret_cast<char *>(&character);
            size_t inLeft = code < 256 ? 1 : 2, outLeft = sizeof character;
            // Codes that do not convert to one whole character are passed over; the walk goes on
            // with the next code.
            if (converter == iconv_t(-1)
                || iconv(converter, &in, &inLeft, &out, &outLeft) == size_t(-1) || outLeft)
                continue;
        }
        if (charmap == CHARMAP_ROMAN && code >= 128)
            continue;
        all[character] = int(glyph);
        // The twin of glyphOf's second try: 0xf041 is also listed as 0x41. emplace leaves an entry
        // that is already there alone.
        if (!charset && code >> 8 == 0xf0) // a code of its own comes first
            all.emplace(character & 0xff, int(glyph));
    }
    if (converter != iconv_t(-1))
        iconv_close(converter);
    return all;
}

int ofd_listed_glyph(ofd_font_res *res, const fz_font *font, int number)
{
    if (!font || number <= 0 || res->missing)
        return 0;
    const FT_Face face = faceOf(font);
    if (!face || !FT_IS_CID_KEYED(face) || FT_IS_SFNT(face))
        return number < font->glyph_count ? number : 0;
    // A bare CID-keyed font is asked for character identifiers. Documents give those, or places in the font.
    if (res->identifiers.empty())
        for (int place = 0; place < font->glyph_count; ++place) {
            // The list is built at the first request and kept in the resource. An identifier that
            // cannot be read stays 0.
            FT_UInt identifier = 0;
            FT_Get_CID_From_Glyph_Index(face, FT_UInt(place), &identifier);
            res->identifiers.push_back(int(identifier));
            res->known_identifiers.insert(int(identifier));
        }
    // Identifiers win over places. In a font whose glyphs have the identifiers 0, 34 and 57, the
    // number 34 is taken as it is, while 2 is no identifier and means the third place, 57.
    if (res->known_identifiers.count(number))
        return number;
    return size_t(number) < res->identifiers.size() ? res->identifiers[size_t(number)] : 0;
}

// ---- fonts ----

static fz_font *findVariant(
    const std::vector<ofd_font_variant> &variants, const kw_font_face *face, bool bold, bool italic)
{
    for (const ofd_font_variant &variant : variants)
        if (variant.face == face && variant.bold == bold && variant.italic == italic)
            return variant.font;
    return nullptr;
}

static ofd_font_list *listOf(ofd_document *doc)
{
    if (!doc->fonts)
        doc->fonts = new ofd_font_list;
    return doc->fonts;
}

// Font resources that fall back to the same face share one font, and with it its glyphs.
static fz_font *systemFont(
    fz_context *ctx, ofd_document *doc, const kw_font_face *face, int weight, bool italic)
{
    std::vector<ofd_font_variant> &fonts = listOf(doc)->system;
    // Only what the face itself lacks makes a variant of its own. On a face of weight 700,
    // requests for 400 and for 700 both come to bold = false and share one font.
    const bool bold = weight >= 600 && face->weight < 600;
    italic = italic && !face->italic;
    fz_font *font = findVariant(fonts, face, bold, italic);
    if (!font) {
        font = kw_new_system_font(ctx, face, weight, italic);
        // From here the list owns the font; ofd_drop_font_list gives it back.
        fonts.push_back({ face, bold, italic, font });
    }
    return font;
}

// MuPDF's own Chinese font, for machines without one.
static fz_font *lastFont(fz_context *ctx, ofd_document *doc)
{
    std::vector<ofd_font_variant> &fonts = listOf(doc)->system;
    // systemFont is called only with a real face, so a null face in the same list can stand for
    // this font.
    fz_font *font = findVariant(fonts, nullptr, false, false);
    if (!font) {
        font = fz_new_cjk_font(ctx, FZ_ADOBE_GB);
        fonts.push_back({ nullptr, false, false, font });
    }
    return font;
}

// MuPDF brings plain faces for the scripts of the world; they go with its context.
static fz_font *builtInFont(fz_context *ctx, ofd_document *doc, int unicode)
{
    // The font found here is not entered in the document's list, since that list drops all it
    // holds and this one is not the document's to drop.
    fz_font *font = fz_load_fallback_font(
        ctx, int(ucdn_get_script(uint32_t(unicode))), FZ_LANG_UNSET, 1, 0, 0);
    return font ? font : lastFont(ctx, doc);
}

static fz_font *embeddedFont(fz_context *ctx, ofd_font_res *res, int weight, bool italic)
{
    // The first call comes from readFontFile, while base is still null. It asks for no style, so
    // the unknown style flags make no difference.
    const FT_Face face = faceOf(res->base);
    const bool bold = weight >= 600 && !(face && face->style_flags & FT_STYLE_FLAG_BOLD);
    italic = italic && !(face && face->style_flags & FT_STYLE_FLAG_ITALIC);
    fz_font *font = findVariant(res->variants, nullptr, bold, italic);
    if (!font) {
        font = fz_new_font_from_buffer(ctx, res->name.c_str(), res->bytes, 0, 0);
        // Each variant opens the file anew and has its own face, so the map must be selected for
        // each of them and not just for the first.
        res->charmap = selectCharmap(faceOf(font));
        fz_font_flags(font)->fake_bold = bold;
        fz_font_flags(font)->fake_italic = italic;
        res->variants.push_back({ nullptr, bold, italic, font });
    }
    return font;
}

static kw_font_request requestOf(const ofd_font_res *res, int weight, bool italic)
{
    kw_font_request request;
    request.name = res->name.c_str();
    request.family = res->family.c_str();
    request.weight = weight;
    request.italic = italic;
    request.serif = res->serif;
    return request;
}

fz_font *ofd_styled_font(fz_context *ctx, ofd_document *doc, ofd_font_res *res, int weight, bool italic)
{
    // Choices are kept under the weight as asked for, before 0 is resolved. A bold resource may
    // thus hold 0 and 700 as two entries that lead to the same font.
    for (const ofd_font_choice &choice : res->choices)
        if (choice.weight == weight && choice.italic == italic)
            return choice.font;
    // Only the weight falls back to the resource; italic is used as passed, so the caller must
    // bring in the resource's own.
    const int wanted = weight > 0 ? weight : res->bold ? 700 : 0;
    fz_font *font = nullptr;
    if (res->embedded) {
        font = embeddedFont(ctx, res, wanted, italic);
    } else {
        kw_font_match match = FONT_NONE;
        const kw_font_face *face = kw_lookup_font(requestOf(res, wanted, italic), &match);
        font = face ? systemFont(ctx, doc, face, wanted, italic) : lastFont(ctx, doc);
    }
    // Recorded only once the font exists: if making it raises, nothing is remembered and the next
    // request tries again.
    res->choices.push_back({ weight, italic, font });
    return font;
}

int ofd_encode_character(fz_context *ctx, ofd_document *doc, ofd_font_res *res, int weight, bool italic,
    int unicode, fz_font **font)
{
    if (res->symbols)
        unicode = kw_symbol_character(kw_font_key(res->name), unicode);
    // *font comes in as the styled font and is replaced only when another font takes over. Callers
    // must draw with what it holds afterwards.
    const int glyph = glyphOf(ctx, res, *font, unicode);
    if (glyph > 0)
        return glyph;
    // Blanks and marks without a shape need none; private codes mean something else in every font.
    if ((unicode >= 0xe000 && unicode < 0xf900) || unicode >= 0xf0000 || kw_is_unseen(unicode))
        return 0;
    if (weight <= 0)
        weight = res->bold ? 700 : 0;
    // Character and style share one number, with the style in the two lowest bits: U+4E00 in bold
    // is 0x4e00 * 4 + 2 = 0x13802. Weights differ only by being below 600 or not.
    const int key = unicode * 4 + (weight >= 600 ? 2 : 0) + (italic ? 1 : 0);
    const auto known = res->others.find(key);
    fz_font *other = nullptr;
    if (known != res->others.end()) {
        other = known->second;
    } else {
        const kw_font_request request = requestOf(res, weight, italic);
        kw_font_match match = FONT_NONE;
        const kw_font_face *face = kw_lookup_font(request, &match);
        // The face that suits the request is preferred, as it keeps the look of the text. Only
        // when it lacks the character is one sought by the character.
        if (!kw_face_has_character(face, unicode))
            face = kw_lookup_font_for_character(request, unicode);
        other = face ? systemFont(ctx, doc, face, weight, italic) : builtInFont(ctx, doc, unicode);
        // The map only borrows the font, so dropFontRes leaves it alone.
        res->others[key] = other;
    }
    if (!other)
        return 0;
    *font = other;
    return fz_encode_character(ctx, other, unicode);
}

// ---- the resource ----

static bool isSet(ofd_xml *element, const char *name)
{
    const char *value = fz_xml_att(element, name);
    // A missing attribute counts as not set, but any value that is not recognised as false counts
    // as set.
    return value && !ofd_is_false(value);
}

static void dropFontRes(fz_context *ctx, void *built)
{
    ofd_font_res *res = static_cast<ofd_font_res *>(built);
    if (!res)
        return;
    // Only the variants are owned. Dropping base, choices or others as well would release fonts
    // twice.
    for (const ofd_font_variant &variant : res->variants)
        fz_drop_font(ctx, variant.font);
    fz_drop_buffer(ctx, res->bytes);
    delete res;
}

static ofd_font_res *newFontRes(ofd_xml *element)
{
    // With a null element each field takes its absent value. That makes the default record, whose
    // id 0 sets it apart from declared fonts.
    const auto text = [element](const char *name, const char *absent) {
        const char *value = fz_xml_att(element, name);
        return std::string(value ? value : absent);
    };
    ofd_font_res *res = new ofd_font_res;
    res->id = atoi(text("ID", "0").c_str());
    res->name = text("FontName", "");
    res->family = text("FamilyName", "");
    res->bold = isSet(element, "Bold");
    res->italic = isSet(element, "Italic");
    res->serif = isSet(element, "Serif");
    return res;
}

static void lookUpSystemFont(fz_context *ctx, ofd_document *doc, ofd_font_res *res)
{
    kw_font_match match = FONT_NONE;
    kw_lookup_font(requestOf(res, res->bold ? 700 : 0, res->italic), &match);
    res->missing = match != FONT_INSTALLED;
    const kw_font_kind *kind = kw_font_kind_of(kw_font_key(res->name));
    // Tries one sample code: if the table for this name changes it, the codes of the font need
    // translating. An installed font needs none of this.
    res->symbols = res->missing && kw_symbol_character(kw_font_key(res->name), 0xf0b7) != 0xf0b7;
    // An unknown font is assumed to have half-width letters, but half_letters is set only when its
    // kind is known and says so.
    res->half_width = res->missing && (!kind || kind->half_width);
    res->half_letters = res->half_width && kind;
    res->base = ofd_styled_font(ctx, doc, res, 0, res->italic);
}

static void readFontFile(fz_context *ctx, ofd_document *doc, const ofd_res *found, ofd_font_res *res)
{
    ofd_xml *file = fz_xml_find_down(found->element, "FontFile");
    const char *name = kw_xml_get_text(fz_xml_down(file));
    if (!name)
        return;
    // The counter is compared before and after the read to learn whether this very file was
    // damaged.
    const int torn = doc->torn_reads;
    fz_try(ctx)
    {
        res->bytes = ofd_read_res_file(ctx, doc, found->base, name);
        res->torn = doc->torn_reads != torn;
        if (res->bytes) {
            // embedded is set last. If the bytes make no font, it stays false and buildFontRes
            // looks for a system font instead.
            res->base = embeddedFont(ctx, res, 0, false);
            res->embedded = true;
        }
    }
    fz_catch(ctx)
    {
        // This error must reach the caller: swallowed here, it would let buildFontRes settle on a
        // substitute for a file that can be had later.
        if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER)
            fz_rethrow(ctx);
        fz_warn(ctx, "font file '%s' cannot be used: %s", name, fz_caught_message(ctx));
    }
}

static void *buildFontRes(fz_context *ctx, ofd_document *doc, const ofd_res *found)
{
    ofd_font_res *res = newFontRes(found->element);
    fz_try(ctx)
    {
        readFontFile(ctx, doc, found, res);
        if (!res->embedded)
            lookUpSystemFont(ctx, doc, res);
    }
    fz_catch(ctx)
    {
        dropFontRes(ctx, res);
        fz_rethrow(ctx);
    }
    return res;
}

static const ofd_res_kind fontKind = { "Fonts", buildFontRes, dropFontRes, nullptr };

ofd_font_res *ofd_load_font_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id)
{
    void *built = id ? ofd_load_res(ctx, doc, page, &fontKind, id) : nullptr;
    if (built) {
        doc->torn_reads += static_cast<ofd_font_res *>(built)->torn; // each page lacks it
        return static_cast<ofd_font_res *>(built);
    }
    ofd_font_list *list = listOf(doc);
    if (!list->fallback) {
        ofd_font_res *res = newFontRes(nullptr);
        fz_try(ctx) lookUpSystemFont(ctx, doc, res);
        fz_catch(ctx)
        {
            dropFontRes(ctx, res);
            fz_rethrow(ctx);
        }
        // Stored only when complete, so a failed lookup leaves no half-made record behind.
        list->fallback = res;
    }
    return list->fallback;
}

// ---- the declared fonts ----

// The IDs of all declared fonts, in the order of the walk. Careless producers give two fonts one number: the
// first is meant wherever it is named.
static std::vector<int> declaredFonts(fz_context *ctx, ofd_document *doc)
{
    std::vector<int> ids;
    std::unordered_set<int> known;
    for (const std::string &path : doc->active ? doc->active->resource_files() : std::vector<std::string>()) {
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
        for (ofd_xml *font = fz_xml_down(fonts); font; font = fz_xml_next(font)) {
            // IDs that are missing, zero or negative are left out, which frees 0 to mean the start
            // or the end of the walk.
            const int id = ofd_int_attribute(font, "ID", 0);
            if (id > 0 && known.insert(id).second)
                ids.push_back(id);
        }
        ofd_drop_entry(ctx, entry);
    }
    return ids;
}

int ofd_count_fonts(fz_context *ctx, ofd_document *doc) { return int(declaredFonts(ctx, doc).size()); }

// The ID at that place, or 0 past the end.
static int declaredFont(fz_context *ctx, ofd_document *doc, int after)
{
    // With the IDs 3, 7, 5, after 0 comes 3, after 3 comes 7, and after 5 comes 0. An ID that is
    // not in the list also gives 0.
    const std::vector<int> ids = declaredFonts(ctx, doc);
    auto next = after ? std::find(ids.begin(), ids.end(), after) : ids.begin();
    if (after && next != ids.end())
        ++next;
    return next == ids.end() ? 0 : *next;
}

// A font whose ID is no such number cannot be named, and what stands in for it has none.
static ofd_font_res *fontAfter(fz_context *ctx, ofd_document *doc, int after)
{
    while (const int id = declaredFont(ctx, doc, after)) {
        char text[16];
        snprintf(text, sizeof text, "%d", id);
        ofd_font_res *font = ofd_load_font_res(ctx, doc, nullptr, text);
        // The default record has id 0 and can never match here, so a font that failed to load is
        // passed over. The IDs are distinct, so the walk moves on each time and ends.
        if (font->id == id)
            return font;
        after = id;
    }
    return nullptr;
}

ofd_font_res *ofd_first_font(fz_context *ctx, ofd_document *doc) { return fontAfter(ctx, doc, 0); }

ofd_font_res *ofd_next_font(fz_context *ctx, ofd_document *doc, ofd_font_res *res)
{
    return res ? fontAfter(ctx, doc, res->id) : nullptr;
}

void ofd_drop_font_list(fz_context *ctx, ofd_document *doc)
{
    if (!doc->fonts)
        return;
    dropFontRes(ctx, doc->fonts->fallback);
    for (const ofd_font_variant &variant : doc->fonts->system)
        fz_drop_font(ctx, variant.font);
    delete doc->fonts;
    // Cleared so that a second call does nothing.
    doc->fonts = nullptr;
}
