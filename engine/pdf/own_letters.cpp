/*
 * Cuts the lists of letters in copied fonts down to the codes whose glyphs were shown.
 * kw_pdf_note_letters gathers fonts of the source with the numbers of their copies, and runs the
 * page to learn its glyphs; calls for further pages add to the same record.
 * kw_pdf_keep_noted_letters then writes new lists into the copies, and kw_pdf_drop_letters lets go
 * of fonts and glyphs at the end.
 */
#include "engine/pdf/own_letters.h"

#include <cstdio>

namespace {

// One that is a rule, as that of recognised text, tells of no page.
bool tellsLetters(const pdf_font_desc *font)
{
    // Up to four ranges count as a rule: a single one that maps all codes to themselves is left as
    // it is.
    const pdf_cmap *letters = font->to_unicode;
    return letters && font->encoding && letters->rlen + letters->xlen + letters->mlen > 4;
}

// Filled up with zeros: 0x41 with 4 digits gives 0041.
void addHex(std::string *text, unsigned value, int digits)
{
    char hex[16];
    snprintf(hex, sizeof hex, "%0*X", digits, value);
    *text += hex;
}

void addLetter(std::string *text, int letter)
{
    // Beyond 16 bits a letter takes two units of UTF-16. For 0x1F600 the rest is 0xF600: 0x3D
    // gives D83D, the remaining 0x200 gives DE00.
    if (letter > 0xffff) {
        addHex(text, 0xd800 + unsigned(letter - 0x10000) / 0x400, 4);
        letter = 0xdc00 + (letter - 0x10000) % 0x400;
    }
    addHex(text, unsigned(letter), 4);
}

// One entry for each code of `bytes` bytes whose glyph was shown.
std::vector<std::string> entriesOf(fz_context *ctx, pdf_font_desc *font, int bytes, const kw_glyph_map &shown)
{
    std::vector<std::string> entries;
    // Tries every code, 256 or 65536 of them, so `bytes` has to be 1 or 2.
    for (unsigned code = 0; code < 1u << 8 * bytes; ++code) {
        // A code leads to an id and this to a glyph. The letters are looked up by the id, but the
        // entry is written for the code. Codes that share a shown glyph all stay.
        const int id = pdf_lookup_cmap(font->encoding, code);
        int letters[256];
        if (id < 0 || !shown.count(pdf_font_cid_to_gid(ctx, font, id)))
            continue;
        const int count = pdf_lookup_cmap_full(font->to_unicode, unsigned(id), letters);
        if (count <= 0)
            continue;
        // With two bytes, code 0x41 for the letter A becomes <0041> <0041>.
        std::string entry = "<";
        addHex(&entry, code, 2 * bytes);
        entry += "> <";
        for (int i = 0; i < count; ++i)
            addLetter(&entry, letters[i]);
        entries.push_back(entry + ">\n");
    }
    return entries;
}

std::string newMap(fz_context *ctx, pdf_font_desc *font, int bytes, const kw_glyph_map &shown)
{
    const std::vector<std::string> entries = entriesOf(ctx, font, bytes, shown);
    // The range has to be as wide as the codes in the entries, or readers would split the text
    // differently.
    const std::string ends = bytes == 1 ? "<00> <FF>" : "<0000> <FFFF>";
    std::string text = "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n/CIDSystemInfo "
                       "<</Registry (Adobe) /Ordering (UCS) /Supplement 0>> def\n/CMapName /Letters def\n"
                       "/CMapType 2 def\n1 begincodespacerange\n"
        + ends + "\nendcodespacerange\n";
    const size_t most = 100; // in one list
    // 250 entries become lists of 100, 100 and 50.
    for (size_t first = 0; first < entries.size(); first += most) {
        const size_t end = std::min(entries.size(), first + most);
        text += std::to_string(end - first) + " beginbfchar\n";
        for (size_t i = first; i < end; ++i)
            text += entries[i];
        text += "endbfchar\n";
    }
    return text + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

} // namespace

void kw_pdf_note_letters(
    fz_context *ctx, kw_pdf_letters *letters, fz_page *page, pdf_obj *resources, pdf_graft_map *map)
{
    pdf_document *const source = pdf_page_from_fz_page(ctx, page)->doc;
    // Starts the walk afresh from these resources, whatever an earlier page left there.
    letters->walk.open.assign(1, { resources, KIND_RESOURCES });
    kw_pdf_find_part(ctx, &letters->walk, [&](const kw_pdf_part &part) {
        // Taken are fonts that are objects of their own and have a stream of letters. Type 3 fonts
        // are passed over.
        if (part.kind != KIND_FONT || !pdf_is_indirect(ctx, part.object)
            || pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Type3))
            || !pdf_is_stream(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(ToUnicode))))
            return false;
        pdf_font_desc *font = pdf_load_font(ctx, source, nullptr, part.object);
        if (tellsLetters(font)) {
            pdf_obj *own = pdf_graft_mapped_object(ctx, map, part.object);
            // The record takes over the font if its copy is new there. Otherwise the pointer stays
            // set and the font is dropped below, so that each is held once.
            if (letters->fonts.emplace(pdf_to_num(ctx, own), font).second)
                font = nullptr;
            pdf_drop_obj(ctx, own);
        }
        pdf_drop_font(ctx, font);
        return false;
    });
    // Running the page is spared if no font, of this page or an earlier one, needs it.
    if (letters->fonts.empty())
        return;
    fz_device *device = kw_new_glyph_device(ctx, &letters->shown);
    fz_try(ctx)
    {
        fz_run_page(ctx, page, device, fz_identity, nullptr);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_keep_noted_letters(fz_context *ctx, kw_pdf_letters *letters, pdf_document *pdf)
{
    for (const auto &[number, font] : letters->fonts) {
        // The first range tells the width for all codes; without ranges it is one byte.
        const int bytes = font->encoding->codespace_len > 0 ? font->encoding->codespace[0].n : 1;
        // Such a font keeps its whole list: three bytes would mean trying 16777216 codes.
        if (bytes > 2)
            continue;
        // On the heap, since a raise below would jump past its destructor.
        std::string *map = new std::string(newMap(ctx, font, bytes, letters->shown[font->font]));
        pdf_obj *own = nullptr;
        fz_buffer *text = nullptr;
        fz_var(own);
        fz_var(text);
        fz_try(ctx)
        {
            own = pdf_new_indirect(ctx, pdf, number, 0);
            text = fz_new_buffer_from_copied_data(
                ctx, reinterpret_cast<const unsigned char *>(map->data()), map->size());
            // The stream is replaced within its object, so the font's entry needs no change.
            pdf_obj *stream = pdf_dict_get(ctx, own, PDF_NAME(ToUnicode));
            pdf_update_stream(ctx, pdf, stream, text, 0);
        }
        fz_always(ctx)
        {
            delete map;
            fz_drop_buffer(ctx, text);
            pdf_drop_obj(ctx, own);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

void kw_pdf_drop_letters(fz_context *ctx, kw_pdf_letters *letters)
{
    for (const auto &[number, font] : letters->fonts)
        pdf_drop_font(ctx, font);
    // Emptied as well, so that dropping twice doesn't release a font twice.
    letters->fonts.clear();
    kw_drop_shown_glyphs(ctx, &letters->shown);
}
