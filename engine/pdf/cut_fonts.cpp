#include "engine/pdf/cut_fonts.h"

#include "engine/fitz/cut_font.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_subset.h"
#include "engine/pdf/save.h"

#include <cstring>
#include <ft2build.h>
#include <utility>
#include FT_FREETYPE_H
#include FT_CID_H

namespace {

using Codes = std::set<unsigned>;

struct Font {
    pdf_obj *object = nullptr; // a reference
    pdf_font_desc *loaded = nullptr;
    const Codes *codes = nullptr;
    bool whole = false;
};

struct Map { // to characters
    pdf_obj *stream = nullptr;
    bool whole = false;
    Codes codes;
};

struct File {
    pdf_obj *descriptor = nullptr, *key = nullptr;
    std::vector<Font *> fonts;
    bool whole = false;
    std::set<int> glyphs;
    std::set<std::string> names;
};

struct Cut {
    pdf_document *pdf;
    std::vector<Font> fonts;
    std::map<int, File> files; // by the numbers of their streams
    std::map<int, Map> maps;   // likewise
    std::set<int> whole;       // fonts
};

FT_Face faceOf(const Font &font) { return static_cast<FT_Face>(font.loaded->font->ft_face); }

pdf_obj *lettersOf(fz_context *ctx, pdf_obj *font)
{
    pdf_obj *const part = pdf_array_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(DescendantFonts)), 0);
    return part ? part : font;
}

// What a user fills in may need any letter.
void findFormFonts(fz_context *ctx, Cut *cut)
{
    pdf_obj *const fonts = pdf_dict_getp(ctx, pdf_trailer(ctx, cut->pdf), "Root/AcroForm/DR/Font");
    for (int i = 0; i < pdf_dict_len(ctx, fonts); ++i)
        cut->whole.insert(pdf_to_num(ctx, pdf_dict_get_val(ctx, fonts, i)));
}

int glyphOf(fz_context *ctx, const Font &font, unsigned code)
{
    const int id = pdf_lookup_cmap(font.loaded->encoding, code);
    return id < 0 ? -1 : pdf_font_cid_to_gid(ctx, font.loaded, id);
}

// ---- what the codes of simple fonts are called ----

struct Names {
    const char *known[256] = {};
};

pdf_obj *differencesOf(fz_context *ctx, pdf_obj *font)
{
    return pdf_dict_get(ctx, pdf_dict_get(ctx, font, PDF_NAME(Encoding)), PDF_NAME(Differences));
}

template <class Steps> void eachDifference(fz_context *ctx, pdf_obj *font, const Steps &steps)
{
    pdf_obj *const list = differencesOf(ctx, font);
    for (int i = 0, code = 0; i < pdf_array_len(ctx, list); ++i) {
        pdf_obj *const item = pdf_array_get(ctx, list, i);
        if (pdf_is_int(ctx, item))
            code = pdf_to_int(ctx, item);
        else if (pdf_is_name(ctx, item))
            steps(code++, item);
    }
}

void readNames(fz_context *ctx, pdf_obj *font, Names *names)
{
    pdf_obj *const encoding = pdf_dict_get(ctx, font, PDF_NAME(Encoding));
    pdf_obj *const base = pdf_is_name(ctx, encoding) ? encoding
                                                     : pdf_dict_get(ctx, encoding, PDF_NAME(BaseEncoding));
    pdf_load_encoding(names->known, base ? pdf_to_name(ctx, base) : "StandardEncoding");
    eachDifference(ctx, font, [=](int code, pdf_obj *name) {
        if (code >= 0 && code < 256)
            names->known[code] = pdf_to_name(ctx, name);
    });
}

// Programs look for a letter in one or the other table of a TrueType font: each that they may find stays.
void addOtherReadings(fz_context *ctx, const Font &font, std::set<int> *glyphs)
{
    Names names;
    readNames(ctx, font.object, &names);
    const FT_Face face = faceOf(font);
    const FT_CharMap before = face->charmap;
    for (int map = 0; map < face->num_charmaps; ++map) {
        if (FT_Set_Charmap(face, face->charmaps[map]))
            continue;
        for (const unsigned code : *font.codes) {
            const char *const name = code < 256 ? names.known[code] : nullptr;
            const int character = name ? fz_unicode_from_glyph_name(name) : 0;
            for (const unsigned each : { code, 0xf000 + code, unsigned(character) })
                glyphs->insert(int(FT_Get_Char_Index(face, each)));
            if (name)
                glyphs->insert(int(FT_Get_Name_Index(face, const_cast<char *>(name))));
        }
    }
    if (before)
        FT_Set_Charmap(face, before);
}

// ---- finding what is needed ----

void addMap(fz_context *ctx, Cut *cut, const Font &font)
{
    pdf_obj *const map = pdf_dict_get(ctx, font.object, PDF_NAME(ToUnicode));
    if (!pdf_is_stream(ctx, map))
        return;
    Map &all = cut->maps[pdf_to_num(ctx, map)];
    all.stream = map;
    all.whole |= font.whole;
    all.codes.insert(font.codes->begin(), font.codes->end());
}

void addFile(fz_context *ctx, Cut *cut, Font *font)
{
    pdf_obj *const descriptor = pdf_dict_get(ctx, lettersOf(ctx, font->object), PDF_NAME(FontDescriptor));
    for (pdf_obj *key : { PDF_NAME(FontFile), PDF_NAME(FontFile2), PDF_NAME(FontFile3) }) {
        pdf_obj *const stream = pdf_dict_get(ctx, descriptor, key);
        if (!pdf_is_stream(ctx, stream))
            continue;
        File &file = cut->files[pdf_to_num(ctx, stream)];
        file.whole |= font->whole || !font->loaded || !font->loaded->is_embedded || !faceOf(*font)
            || (file.key && file.key != key);
        file.descriptor = descriptor;
        file.key = key;
        file.fonts.push_back(font);
        if (file.whole)
            return;
        for (const unsigned code : *font->codes)
            file.glyphs.insert(glyphOf(ctx, *font, code));
        if (lettersOf(ctx, font->object) == font->object && FT_IS_SFNT(faceOf(*font)))
            addOtherReadings(ctx, *font, &file.glyphs);
        return;
    }
}

void addFont(fz_context *ctx, Cut *cut, Font *font, int number, const Codes &codes)
{
    font->codes = &codes;
    font->object = pdf_new_indirect(ctx, cut->pdf, number, 0);
    font->whole = cut->whole.count(number);
    fz_try(ctx)
    {
        if (!pdf_dict_get(ctx, font->object, PDF_NAME(CharProcs)))
            font->loaded = pdf_load_font(ctx, cut->pdf, nullptr, font->object);
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "a font stays whole: %s", fz_caught_message(ctx));
        font->whole = true;
    }
    addMap(ctx, cut, *font);
    addFile(ctx, cut, font);
}

// ---- the files ----

void readGlyphNames(File *file)
{
    char name[128];
    const FT_Face face = faceOf(*file->fonts.front());
    for (const int glyph : file->glyphs)
        if (glyph >= 0 && !FT_Get_Glyph_Name(face, FT_UInt(glyph), name, sizeof name))
            file->names.insert(name);
}

// The short form of a font, whose glyphs may have IDs in place of names. `shown` gets their numbers, and has
// them kept.
fz_buffer *newCutCff(fz_context *ctx, const File &file, fz_buffer *bytes, std::set<int> *shown)
{
    const FT_Face face = faceOf(*file.fonts.front());
    FT_Bool hasIds = 0;
    FT_Get_CID_Is_Internally_CID_Keyed(face, &hasIds);
    const int count = kw_count_cff_glyphs(bytes);
    bool numbered = shown;
    for (const Font *font : file.fonts)
        numbered |= !hasIds && lettersOf(ctx, font->object) != font->object;
    std::vector<int> *const ids = new std::vector<int>;
    kw_glyph_map *const glyphs = new kw_glyph_map;
    fz_buffer *cut = nullptr;
    fz_var(cut);
    fz_try(ctx)
    {
        for (int glyph = 0; glyph < count; ++glyph) {
            FT_UInt id = 0;
            if (hasIds)
                FT_Get_CID_From_Glyph_Index(face, FT_UInt(glyph), &id);
            ids->push_back(int(id));
            if (!file.glyphs.count(hasIds ? int(id) : glyph))
                continue;
            (*glyphs)[glyph];
            if (shown)
                shown->insert(glyph);
        }
        if (glyphs->size() < ids->size())
            cut = kw_cut_cff(ctx, bytes, *glyphs, *ids, numbered);
    }
    fz_always(ctx)
    {
        delete glyphs;
        delete ids;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return cut;
}

bool cutOpenType(fz_context *ctx, const File &file, std::string *text)
{
    const auto [from, length] = kw_find_cff(*text);
    std::set<int> *const shown = new std::set<int>;
    fz_buffer *table = nullptr, *cut = nullptr;
    bool done = false;
    fz_var(table);
    fz_var(cut);
    fz_var(done);
    fz_try(ctx)
    {
        table = fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(text->data()) + from, length);
        cut = newCutCff(ctx, file, table, shown);
        done = cut
            && kw_replace_cff(text, std::string(reinterpret_cast<const char *>(cut->data), cut->len), *shown);
    }
    fz_always(ctx)
    {
        delete shown;
        fz_drop_buffer(ctx, cut);
        fz_drop_buffer(ctx, table);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return done;
}

fz_buffer *newCutFile(fz_context *ctx, File *file, fz_buffer *bytes, size_t lengths[3])
{
    if (bytes->len > 4 && !bytes->data[1] && bytes->data[0] == 1)
        return newCutCff(ctx, *file, bytes, nullptr);
    std::string *const text = new std::string(reinterpret_cast<const char *>(bytes->data), bytes->len);
    fz_buffer *cut = nullptr;
    fz_var(cut);
    fz_try(ctx)
    {
        const bool isCut = file->key == PDF_NAME(FontFile) ? kw_cut_type1(text, file->names, lengths)
            : kw_find_cff(*text).second                    ? cutOpenType(ctx, *file, text)
                                                           : kw_cut_true_type(text, file->glyphs);
        if (isCut)
            cut = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(text->data()), text->size());
        if (isCut && !lengths[0])
            lengths[0] = text->size();
    }
    fz_always(ctx) delete text;
    fz_catch(ctx) fz_rethrow(ctx);
    return cut;
}

uint64_t lookOf(FT_Face face, int glyph)
{
    const int plain = FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING
        | FT_LOAD_IGNORE_TRANSFORM; // whoever drew it last
    if (glyph < 0 || FT_Load_Glyph(face, FT_UInt(glyph), plain))
        return 1;
    uint64_t sum = uint64_t(face->glyph->metrics.horiAdvance);
    const FT_Outline &outline = face->glyph->outline;
    for (int i = 0; i < outline.n_points; ++i)
        for (const long part : { outline.points[i].x, outline.points[i].y, long(outline.tags[i] & 3) })
            sum = (sum ^ uint64_t(part)) * 0x100000001b3;
    return sum;
}

// Reads it anew, as whoever gets the file does.
bool showsSame(fz_context *ctx, Cut *cut, const Font &font)
{
    pdf_remove_item(ctx, font.loaded->storable.drop, font.object);
    pdf_font_desc *const anew = pdf_load_font(ctx, cut->pdf, nullptr, font.object);
    const Font now = { font.object, anew, font.codes };
    bool same = anew->is_embedded && faceOf(now);
    fz_try(ctx) for (const unsigned code : *font.codes) same = same
        && lookOf(faceOf(font), glyphOf(ctx, font, code)) == lookOf(faceOf(now), glyphOf(ctx, now, code));
    fz_always(ctx) pdf_drop_font(ctx, anew);
    fz_catch(ctx) fz_rethrow(ctx);
    return same;
}

void putFile(fz_context *ctx, Cut *cut, const File &file, fz_buffer *bytes, const size_t lengths[3])
{
    pdf_obj *const stream = pdf_dict_get(ctx, file.descriptor, file.key);
    pdf_obj *const keys[] = { PDF_NAME(Length1), PDF_NAME(Length2), PDF_NAME(Length3) };
    for (int i = 0; i < 3; ++i)
        if (lengths[i])
            pdf_dict_put_int(ctx, stream, keys[i], int64_t(lengths[i]));
    kw_pdf_put_packed(ctx, cut->pdf, stream, bytes);
}

// The names once more, beside the file.
void putNames(fz_context *ctx, const File &file)
{
    const char key[] = "CharSet";
    if (!pdf_dict_gets(ctx, file.descriptor, key))
        return;
    fz_buffer *const list = fz_new_buffer(ctx, 256);
    pdf_obj *names = nullptr;
    fz_var(names);
    fz_try(ctx)
    {
        for (const std::string &name : file.names)
            fz_append_printf(ctx, list, "/%s", name.c_str());
        names = pdf_new_string(ctx, reinterpret_cast<const char *>(list->data), list->len);
        pdf_dict_puts(ctx, file.descriptor, key, names);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, names);
        fz_drop_buffer(ctx, list);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void cutFile(fz_context *ctx, Cut *cut, File *file)
{
    pdf_obj *const stream = pdf_dict_get(ctx, file->descriptor, file->key);
    size_t lengths[3] = {}, before[3] = {};
    pdf_obj *const keys[] = { PDF_NAME(Length1), PDF_NAME(Length2), PDF_NAME(Length3) };
    for (int i = 0; i < 3; ++i)
        before[i] = size_t(pdf_dict_get_int(ctx, stream, keys[i]));
    readGlyphNames(file);
    fz_buffer *const bytes = pdf_load_stream(ctx, stream);
    fz_buffer *part = nullptr;
    bool same = true;
    fz_var(part);
    fz_var(same);
    fz_try(ctx)
    {
        part = newCutFile(ctx, file, bytes, lengths);
        if (part) {
            putFile(ctx, cut, *file, part, lengths);
            for (const Font *font : file->fonts)
                same = same && showsSame(ctx, cut, *font);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, part);
    fz_catch(ctx)
    {
        fz_warn(ctx, "a font stays whole: %s", fz_caught_message(ctx));
        same = false;
    }
    fz_try(ctx)
    {
        if (same) {
            putNames(ctx, *file);
        } else {
            putFile(ctx, cut, *file, bytes, before);
            for (const Font *font : file->fonts)
                pdf_remove_item(ctx, font->loaded->storable.drop, font->object);
        }
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- the lists ----

void cutMap(fz_context *ctx, Cut *cut, pdf_obj *map, const Codes &codes)
{
    fz_buffer *const bytes = pdf_load_stream(ctx, map);
    std::string *const text = new std::string(reinterpret_cast<const char *>(bytes->data), bytes->len);
    fz_buffer *part = nullptr;
    fz_var(part);
    fz_try(ctx)
    {
        *text = kw_cut_characters(*text, codes);
        if (!text->empty()
            && text->compare(0, text->npos, reinterpret_cast<char *>(bytes->data), bytes->len)) {
            part = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(text->data()), text->size());
            kw_pdf_put_packed(ctx, cut->pdf, map, part);
        }
    }
    fz_always(ctx)
    {
        delete text;
        fz_drop_buffer(ctx, part);
        fz_drop_buffer(ctx, bytes);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Letters that are little drawings go with their names. From the names of all letters programs guess what
// numbers in them mean, and how large such drawings are: so there are stand-ins, in other fonts one of a
// kind.
void cutNames(fz_context *ctx, Cut *cut, const Font &font)
{
    pdf_obj *const all = pdf_dict_get(ctx, font.object, PDF_NAME(CharProcs));
    if (!differencesOf(ctx, font.object))
        return;
    pdf_obj *encoding = pdf_copy_dict(ctx, pdf_dict_get(ctx, font.object, PDF_NAME(Encoding)));
    pdf_obj *list = nullptr, *letters = nullptr;
    fz_var(list);
    fz_var(letters);
    fz_try(ctx)
    {
        int next = -1;
        bool cuts = false;
        const char *others[] = { "space", "g0" };
        list = pdf_new_array(ctx, cut->pdf, 16);
        letters = pdf_new_dict(ctx, cut->pdf, 16);
        eachDifference(ctx, font.object, [&](int code, pdf_obj *name) {
            const bool seen = font.codes->count(unsigned(code));
            const char *&other = others[strpbrk(pdf_to_name(ctx, name), "0123456789") != nullptr];
            cuts |= !seen && strcmp(pdf_to_name(ctx, name), ".notdef");
            if (!seen && (!other || !strcmp(pdf_to_name(ctx, name), ".notdef")))
                return;
            if (code != next)
                pdf_array_push_int(ctx, list, code);
            next = code + 1;
            if (seen)
                pdf_array_push(ctx, list, name);
            else
                pdf_array_push_drop(
                    ctx, list, pdf_new_name(ctx, std::exchange(other, all ? other : nullptr)));
            if (pdf_obj *const letter = seen ? pdf_dict_get(ctx, all, name) : nullptr)
                pdf_dict_put(ctx, letters, name, letter);
        });
        pdf_dict_put(ctx, encoding, PDF_NAME(Differences), list);
        if (cuts)
            pdf_dict_put(ctx, font.object, PDF_NAME(Encoding), encoding);
        if (cuts && all)
            pdf_dict_put(ctx, font.object, PDF_NAME(CharProcs), letters);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, letters);
        pdf_drop_obj(ctx, list);
        pdf_drop_obj(ctx, encoding);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// A page is worth more than what its fonts may tell.
template <class Steps> void attempt(fz_context *ctx, const Steps &steps)
{
    fz_try(ctx) steps();
    fz_catch(ctx) fz_warn(ctx, "a font stays whole: %s", fz_caught_message(ctx));
}

void cutAll(fz_context *ctx, Cut *cut, const kw_pdf_shown_codes *shown)
{
    static const Codes none;
    findFormFonts(ctx, cut);
    cut->fonts.resize(shown->fonts.size() + cut->whole.size());
    Font *font = cut->fonts.data();
    for (const auto &[number, codes] : shown->fonts)
        addFont(ctx, cut, font++, number, codes);
    for (const int number : cut->whole) // one may have its letters from the same file as a page's
        if (number && !shown->fonts.count(number))
            addFont(ctx, cut, font++, number, none);
    cut->fonts.resize(size_t(font - cut->fonts.data()));
    for (auto &[number, file] : cut->files)
        if (!file.whole)
            attempt(ctx, [&, entry = &file] { cutFile(ctx, cut, entry); });
    for (const auto &[number, map] : cut->maps)
        if (!map.whole)
            attempt(ctx, [&, entry = &map] { cutMap(ctx, cut, entry->stream, entry->codes); });
    for (const Font &each : cut->fonts) {
        if (!each.whole)
            attempt(ctx, [&] { cutNames(ctx, cut, each); });
        if (each.loaded) // it has been changed since
            pdf_remove_item(ctx, each.loaded->storable.drop, each.object);
    }
}

} // namespace

void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, const kw_pdf_shown_codes *shown)
{
    if (shown->unsure)
        return;
    Cut *const cut = new Cut;
    cut->pdf = pdf;
    fz_try(ctx) cutAll(ctx, cut, shown);
    fz_always(ctx)
    {
        for (const Font &font : cut->fonts) {
            pdf_drop_font(ctx, font.loaded);
            pdf_drop_obj(ctx, font.object);
        }
        delete cut;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_cut_fonts(fz_context *ctx, pdf_document *pdf, int first, int count)
{
    kw_with_new<kw_pdf_shown_codes>(ctx, [=](kw_pdf_shown_codes *shown) {
        for (int page = first; page < first + count && !shown->unsure; ++page)
            kw_pdf_add_shown_codes(ctx, pdf, pdf_lookup_page_obj(ctx, pdf, page), shown);
        kw_pdf_cut_fonts(ctx, pdf, shown);
    });
}
