// Programs write a wrong ToUnicode map for one font; its encoding tells the characters. MuPDF believes the
// map, and asks nobody. Can go once it prefers the encoding where both speak.
//
// Without a map, the names of the letters tell, as the Adobe Glyph List has it. MuPDF
// reads but the first letter of a ligature ("f_i"), cuts the characters beyond the first 65536, and takes the
// signs of ZapfDingbats for numbers. Can go once it knows all three.
//
// Office programs fill lines by stretching Arabic words, with a sign that their map leaves out.
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

KW_REDIRECT(pdf_load_to_unicode);

namespace {

// Unicode has them in the order of the font, but for those that it had before. 0: that font has another
// order. Some programs declare the Latin one, which nobody minds.
int dingbat(const char *font, const char **names, int code)
{
    static const struct {
        int code, character;
    } others[] = { { 0x25, 0x260e }, { 0x2a, 0x261b }, { 0x2b, 0x261e }, { 0x48, 0x2605 }, { 0x6c, 0x25cf },
        { 0x6e, 0x25a0 }, { 0x73, 0x25b2 }, { 0x74, 0x25bc }, { 0x75, 0x25c6 }, { 0x77, 0x25d7 },
        { 0xa8, 0x2663 }, { 0xa9, 0x2666 }, { 0xaa, 0x2665 }, { 0xab, 0x2660 }, { 0xd5, 0x2192 },
        { 0xd6, 0x2194 }, { 0xd7, 0x2195 } };
    const auto isNamed = [names](int at, const char *name) { return names[at] && !strcmp(names[at], name); };
    const bool own = isNamed(0x34, "a20") && isNamed(0x6e, "a73"),
               latin = strstr(font, "Dingbats") && isNamed(0x34, "four") && isNamed(0x6e, "n");
    if (!names[code] || !(latin || (own && names[code][0] == 'a')))
        return 0;
    for (const auto &other : others)
        if (other.code == code)
            return other.character;
    if (code >= 0xac && code < 0xb6) // digits in circles
        return 0x2460 + code - 0xac;
    return code < 0x7f ? 0x2700 + code - 0x20 : code > 0xa0 ? 0x2700 + code - 0x40 : 0;
}

bool hasArabicLetters(pdf_cmap *map)
{
    int known[256] = {};
    for (unsigned code = 0; map && code < 256; ++code)
        if (pdf_lookup_cmap_full(map, code, known) > 0 && known[0] >= 0x620 && known[0] < 0x6d6)
            return true;
    return false;
}

// A flat bar that joins both its neighbours, as no dash does.
bool isStretch(fz_context *ctx, pdf_font_desc *font, int code)
{
    const int glyph = font->font ? pdf_font_cid_to_gid(ctx, font, code) : 0;
    fz_path *const shape = glyph > 0 ? kw_new_letter_shape(ctx, font->font, glyph, fz_identity) : nullptr;
    const fz_rect box = shape ? fz_bound_path(ctx, shape, nullptr, fz_identity) : fz_empty_rect;
    fz_drop_path(ctx, shape);
    return !fz_is_empty_rect(box) && box.y1 - box.y0 < 0.3f && box.x0 < 0.01f
        && box.x1 > fz_advance_glyph(ctx, font->font, glyph, 0) - 0.01f;
}

const int mostLetters = 8; // of one sign, as MuPDF has it

// One part of a glyph's name: from the list, or its code in hexadecimal digits. Answers the number of
// letters.
int readPart(const std::string &part, int letters[mostLetters])
{
    letters[0] = fz_unicode_from_glyph_name_strict(part.c_str());
    if (letters[0])
        return 1;
    const auto isCode = [&part](size_t from) {
        return part.find_first_not_of("0123456789ABCDEF", from) == std::string::npos;
    };
    const size_t length = part.size();
    if (part.compare(0, 3, "uni") == 0 && length > 3 && (length - 3) % 4 == 0 && isCode(3)) {
        const int count = std::min(int(length - 3) / 4, mostLetters);
        for (int i = 0; i < count; ++i)
            letters[i] = int(strtol(part.substr(3 + 4 * size_t(i), 4).c_str(), nullptr, 16));
        return count;
    }
    letters[0] = part[0] == 'u' && length > 4 && length < 8 && isCode(1)
        ? int(strtol(part.c_str() + 1, nullptr, 16))
        : 0;
    return letters[0] > 0 && letters[0] < 0x110000;
}

int readName(const std::string &name, int letters[mostLetters])
{
    const std::string parts = name.substr(0, name.find('.')) + '_';
    int count = 0;
    for (size_t from = 0, to = 0; (to = parts.find('_', from)) != std::string::npos; from = to + 1) {
        int some[mostLetters];
        const int more = to > from ? readPart(parts.substr(from, to - from), some) : 0;
        for (int i = 0; i < more && count < mostLetters; ++i)
            letters[count++] = some[i];
    }
    return count;
}

// What a letter that the map leaves out stands for, where MuPDF doesn't know it. Answers the number of
// letters.
int missing(fz_context *ctx, pdf_font_desc *font, const char *font_name, const char **names, int code,
    bool arabic, int letters[mostLetters])
{
    const int stretch = 0x640;
    letters[0] = arabic && isStretch(ctx, font, code) ? stretch : dingbat(font_name, names, code);
    if (letters[0] || !names[code])
        return letters[0] != 0;
    // Old typesetters draw their letters one by one, and number them: the codes are those of Latin text.
    const bool isDrawn = font->font && fz_font_t3_procs(ctx, font->font);
    if (isDrawn && code > ' ' && (code < 0x7f || code > 0xa0)
        && (!readName(names[code], letters) || letters[0] < ' ')) {
        letters[0] = code;
        return 1;
    }
    if (names[code][0] != 'u' && !strchr(names[code], '_'))
        return 0;
    const int count = readName(names[code], letters);
    return count > 1 || (count && letters[0] > 0xffff) ? count : 0;
}

void mapNames(fz_context *ctx, pdf_font_desc *font, const char **names)
{
    const bool arabic = hasArabicLetters(font->to_unicode);
    const char *const name = font->font ? fz_font_name(ctx, font->font) : "";
    pdf_cmap *map = nullptr;
    fz_var(map);
    fz_try(ctx)
    {
        for (int code = 0; code < 256; ++code) {
            int letters[256] = {};
            if (font->to_unicode && pdf_lookup_cmap_full(font->to_unicode, unsigned(code), letters) > 0)
                continue;
            const int count = missing(ctx, font, name, names, code, arabic, letters);
            if (!count)
                continue;
            if (!map)
                map = pdf_new_cmap(ctx);
            if (count > 1)
                pdf_map_one_to_many(ctx, map, unsigned(code), letters, size_t(count));
            else
                pdf_map_range_to_range(ctx, map, unsigned(code), unsigned(code), letters[0]);
        }
        if (map)
            pdf_sort_cmap(ctx, map);
        if (map && font->to_unicode)
            pdf_set_usecmap(ctx, map, font->to_unicode);
    }
    fz_catch(ctx)
    {
        pdf_drop_cmap(ctx, map);
        fz_rethrow(ctx);
    }
    if (!map)
        return;
    pdf_drop_cmap(ctx, font->to_unicode);
    font->to_unicode = map;
}

} // namespace

void __wrap_pdf_load_to_unicode(fz_context *ctx, pdf_document *doc, pdf_font_desc *font, const char **strings,
    char *collection, pdf_obj *cmapstm)
{
    const bool wrong = strings && font->font && !strcmp(fz_font_name(ctx, font->font), "FangSong_GB2312");
    __real_pdf_load_to_unicode(ctx, doc, font, strings, collection, wrong ? nullptr : cmapstm);
    if (strings)
        mapNames(ctx, font, strings);
}
