/*
 * Gives a package font files with just the glyphs that its texts show. ofd_embed_fonts adds files
 * for fonts that are only named, and ofd_remove_embedded_fonts takes them out again. ofd_begin_cut
 * prepares smaller copies of fonts that the package holds and keeps them in doc->cut; ofd_cut_part
 * swaps them in while parts are written, until ofd_end_cut, or ofd_cut_for_good puts them into the
 * document. Both ways learn the glyphs by running the texts through a noting device. A font with
 * new glyph numbers and the lists that name these numbers have to change together.
 */
#include "engine/ofd/write/fonts_subset.h"

#include "engine/fitz/character_map.h"
#include "engine/fitz/cut_font.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/font_subset.h"
#include "engine/fitz/letter_shape.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/font_file.h"
#include "engine/ofd/write/version_files.h"

#include <algorithm>
#include <ft2build.h>
#include <unordered_set>
#include <utility>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H

// Goes down to the children first, then takes a node with a Font attribute as a text object and
// sends it to the device, which notes its glyphs. Nothing is drawn, so the place on the page does
// not matter. A null node has neither children nor attributes and notes nothing.
static void noteTexts(fz_context *ctx, ofd_document *doc, ofd_xml *node, fz_device *device)
{
    for (ofd_xml *child = fz_xml_down(node); child; child = fz_xml_next(child))
        noteTexts(ctx, doc, child, device);
    if (!fz_xml_att(node, "Font"))
        return;
    fz_text *text = nullptr;
    fz_var(text);
    fz_try(ctx)
    {
        text = ofd_new_text(ctx, doc, nullptr, node);
        fz_ignore_text(ctx, device, text, fz_identity);
    }
    fz_always(ctx) fz_drop_text(ctx, text);
    // The error ends here, so that one broken text does not keep the glyphs of the others from
    // being noted.
    fz_catch(ctx) fz_warn(ctx, "a text shows nothing: %s", fz_caught_message(ctx)); // nor on its page
}

// Parts that name glyphs by their numbers, with the IDs of the fonts.
using Lists = std::unordered_map<std::string, std::unordered_set<std::string>>;

// Notes a part only if one of its texts has a CGTransform. Texts without one are found by their
// characters and need no change when glyphs get new numbers.
static void noteLists(ofd_xml *node, const std::string &part, Lists *lists)
{
    const char *const font = fz_xml_att(node, "Font");
    if (font && fz_xml_find_down(node, "CGTransform"))
        (*lists)[part].insert(font);
    for (ofd_xml *child = fz_xml_down(node); child; child = fz_xml_next(child))
        noteLists(child, part, lists);
}

using Parts = std::vector<std::string>;

// What is hidden counts, too: it may be shown again. `lists` may be null.
static void noteGlyphs(
    fz_context *ctx, ofd_document *doc, const Parts &parts, kw_shown_glyphs *glyphs, Lists *lists)
{
    fz_device *device = kw_new_glyph_device(ctx, glyphs);
    // The keyword is taken out of the document while the texts are read, so that they come out
    // whole, and is put back even after an error. The string is on the heap because an error jumps
    // past destructors.
    std::string *hidden = new std::string;
    hidden->swap(doc->hidden_keyword);
    fz_try(ctx)
    {
        for (const std::string &part : parts) {
            // Parts that are not XML have no entry, and the steps below take null for that.
            ofd_entry *entry = ofd_is_xml_name(part.c_str()) ? ofd_read_entry(ctx, doc, part.c_str())
                                                             : nullptr;
            if (lists && entry)
                noteLists(entry->xml, ofd_part_name(doc, part), lists);
            // The inner try drops the entry of this part before an error goes on to the outer one,
            // which knows nothing of it.
            fz_try(ctx) noteTexts(ctx, doc, entry ? entry->xml : nullptr, device);
            fz_always(ctx) ofd_drop_entry(ctx, entry);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        fz_close_device(ctx, device);
    }
    fz_always(ctx)
    {
        hidden->swap(doc->hidden_keyword);
        delete hidden;
        fz_drop_device(ctx, device);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Of all that the package says anywhere.
static void noteGlyphs(fz_context *ctx, ofd_document *doc, kw_shown_glyphs *glyphs)
{
    // The list of parts lives in kw_with_new and not on the stack, since reading the parts may
    // raise.
    kw_with_new<Parts>(ctx, [=](Parts *parts) {
        *parts = ofd_readable_parts(ctx, doc);
        noteGlyphs(ctx, doc, *parts, glyphs, nullptr);
    });
}

// The same of parts that are as the archive has them: most are, each time that a long document is saved.
struct ofd_stored_letters {
    // Compared by address in isStillTrue. The reference keeps that address from being given to
    // another archive.
    fz_archive *archive = nullptr; // kept
    // Parts that were already changed when the glyphs were noted. Their glyphs are not in here;
    // noteGlyphsAgain reads these parts each time.
    std::unordered_set<std::string> changed;
    kw_shown_glyphs glyphs;
    Lists lists;
};

void ofd_drop_stored_letters(fz_context *ctx, ofd_document *doc)
{
    // The document lets go of it first, so that it never points to something half freed.
    ofd_stored_letters *const stored = std::exchange(doc->stored_letters, nullptr);
    if (!stored)
        return;
    kw_drop_shown_glyphs(ctx, &stored->glyphs);
    fz_drop_archive(ctx, stored->archive);
    delete stored;
}

// A part that was merely decrypted says the same as in the archive.
static bool isChanged(const ofd_entry *entry)
{
    return entry->state != ENTRY_CLEAN && entry->state != ENTRY_DECRYPTED;
}

// Parts that were changed since may have got words, but lost none.
static bool isStillTrue(fz_context *ctx, ofd_document *doc)
{
    // The stored glyphs may be too many, but not of words that are gone, or a cut font would still
    // hold their letters. Added words do no harm, as noteGlyphsAgain reads the changed parts once
    // more. Entries in `changed` are passed over, because the store holds nothing of them.
    const ofd_stored_letters *const stored = doc->stored_letters;
    bool isTrue = stored && stored->archive == doc->archive;
    for (size_t i = 0; i < doc->entries.size() && isTrue; ++i)
        isTrue = !isChanged(doc->entries[i]) || stored->changed.count(doc->entries[i]->path)
            || !ofd_loses_words(ctx, doc, *doc->entries[i]);
    return isTrue;
}

// Fills the store anew from the parts that are unchanged now. `parts` is an empty list of the
// caller's, which outlives an error.
static void noteStored(fz_context *ctx, ofd_document *doc, Parts *parts)
{
    ofd_drop_stored_letters(ctx, doc);
    ofd_stored_letters *const stored = doc->stored_letters = new ofd_stored_letters;
    stored->archive = doc->archive ? fz_keep_archive(ctx, doc->archive) : nullptr;
    for (const ofd_entry *entry : doc->entries)
        if (isChanged(entry))
            stored->changed.insert(entry->path);
    for (const std::string &part : ofd_readable_parts(ctx, doc))
        if (!stored->changed.count(part))
            parts->push_back(part);
    fz_try(ctx) noteGlyphs(ctx, doc, *parts, &stored->glyphs, &stored->lists);
    fz_catch(ctx)
    {
        // A store that is half filled would pass isStillTrue the next time and leave out letters
        // that are shown.
        ofd_drop_stored_letters(ctx, doc);
        fz_rethrow(ctx);
    }
}

// Starts from the stored glyphs and adds those of the changed parts, so that a long document with
// one edited page has just that page read again. `glyphs` and `lists` are overwritten, so they
// should be empty before.
static void noteGlyphsAgain(fz_context *ctx, ofd_document *doc, kw_shown_glyphs *glyphs, Lists *lists)
{
    if (!isStillTrue(ctx, doc))
        kw_with_new<Parts>(ctx, [=](Parts *parts) { noteStored(ctx, doc, parts); });
    kw_with_new<Parts>(ctx, [=](Parts *parts) {
        const ofd_stored_letters &stored = *doc->stored_letters;
        for (const std::string &part : ofd_readable_parts(ctx, doc)) {
            const auto cached = doc->entry_index.find(part);
            // Two kinds are read: parts that the store left out, and parts that were changed after
            // it was made. The latter are in the store as well, with their former words, which
            // isStillTrue has found not to be lost.
            if (stored.changed.count(part) || (cached != doc->entry_index.end() && isChanged(cached->second)))
                parts->push_back(part);
        }
        *glyphs = stored.glyphs;
        // Copying the map copies bare pointers. Both maps are dropped in the end, so this one
        // needs references of its own.
        for (const auto &font : *glyphs)
            fz_keep_font(ctx, font.first);
        *lists = stored.lists;
        noteGlyphs(ctx, doc, *parts, glyphs, lists);
    });
}

// Where the file of a font resource may lie: beside the other files of its resource file.
static std::string newPath(fz_context *ctx, ofd_document *doc, const std::string &file, ofd_xml *root,
    const char *id, const char *suffix)
{
    // For the ID "12" this is font_12.otf or font_12.ttf. Only the number of the ID gets into the
    // name.
    const std::string name = "font_" + std::to_string(atoi(id)) + suffix;
    return ofd_free_part(ctx, doc, ofd_resolve_path(ofd_resource_base(file, root), name.c_str()));
}

// Never raises. Takes the bytes over.
static void addFontFile(fz_context *ctx, ofd_document *doc, const std::string &file, ofd_entry *entry,
    ofd_xml *element, fz_buffer *bytes, ofd_embedded_fonts *added)
{
    // The first four bytes tell the kind: OTTO stands for CFF outlines, which go by .otf.
    const bool postscript = bytes->len > 4 && !memcmp(bytes->data, "OTTO", 4);
    const char *id = fz_xml_att(element, "ID");
    const std::string path = newPath(ctx, doc, file, entry->xml, id, postscript ? ".otf" : ".ttf");
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, path.c_str(), bytes));
    // Only the name behind the last slash is written, since newPath has put the file where the
    // resource file looks for it. Without a slash rfind gives npos, and npos + 1 is 0, so the
    // whole path is taken.
    ofd_set_child_text(ctx, element, "FontFile", path.c_str() + path.rfind('/') + 1);
    // The state is noted before the next line changes it; ofd_remove_embedded_fonts puts it back.
    // For a second font of the same resource file it is ENTRY_CHANGED already.
    added->push_back({ file, id, path, entry->state });
    ofd_set_entry_state(entry, ENTRY_CHANGED);
}

// The face to embed for a resource: its own, or the bold or slanted one when nothing else is shown. It gets
// the characters of the other styles, too, which are made from it later; else those texts would mix two
// fonts. Null when no text uses the resource.
static fz_font *shownFace(fz_context *ctx, const ofd_font_res *font, kw_shown_glyphs *glyphs)
{
    // Changes `glyphs`: the face that is returned gains the characters of the other choices. If
    // the base is not shown but a bold and a slanted face are, the one that comes first in
    // `choices` is taken, and the letters of the other are looked up in it.
    fz_font *face = glyphs->count(font->base) ? font->base : nullptr;
    for (const ofd_font_choice &choice : font->choices) {
        const auto shown = glyphs->find(choice.font);
        if (shown == glyphs->end() || shown->first == face)
            continue;
        if (!face)
            face = shown->first;
        else
            for (const auto &[other, characters] : shown->second)
                for (const char32_t character : characters)
                    if (const int glyph = fz_encode_character(ctx, face, int(character)))
                        glyphs->at(face).emplace(glyph, std::u32string(1, character));
    }
    return face;
}

// The stand-in's letters with the widths of the missing font's, by which the texts are placed. Null where
// those of the stand-in will do.
static fz_buffer *newFittedFont(
    fz_context *ctx, const ofd_font_res *font, fz_font *shown, const kw_glyph_map &glyphs)
{
    const fz_font_flags_t *const flags = fz_font_flags(shown);
    if (font->rooms.empty() || flags->fake_bold || flags->fake_italic)
        return nullptr;
    // On the heap, as the calls below may raise. It owns the letter shapes, which are dropped in
    // any case at the end.
    ofd_font_plan *const plan = new ofd_font_plan;
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        bool joins = false; // by tables that a new file would lack
        for (const auto &[glyph, characters] : glyphs) {
            plan->glyphs.push_back(glyph);
            for (const char32_t character : characters) {
                joins = joins || kw_changes_shape(int(character));
                // The size just after the push is the number in the new file, which counts from 1.
                // emplace lets the first glyph of a character win.
                plan->characters.emplace(int(character), int(plan->glyphs.size()));
            }
            // Widths are known by character, so a glyph that shows several, such as a ligature,
            // keeps its own.
            const auto room = characters.size() == 1 ? font->rooms.find(int(characters[0]))
                                                     : font->rooms.end();
            if (room == font->rooms.end())
                continue;
            // A letter is made narrower but not wider, and what room is left is shared between its
            // sides. With a width of 0.8 and a room of 0.5 it shrinks to 0.625 and is not moved.
            // With a width of 0.6 and a room of 1 it keeps its form and moves by 0.2.
            const float width = fz_advance_glyph(ctx, shown, glyph, 0),
                        stretch = std::min(room->second / width, 1.f);
            // Should there be no shape, the font writer falls back on the glyph and its stretch.
            plan->letters[glyph] = { kw_new_letter_shape(ctx, shown, glyph,
                                         { stretch, 0, 0, 1, (room->second - width * stretch) / 2, 0 }),
                room->second, glyph, stretch };
        }
        if (!joins)
            bytes = ofd_new_font_file(ctx, shown, font->name.c_str(), *plan);
    }
    fz_always(ctx)
    {
        for (const auto &[glyph, letter] : plan->letters)
            fz_drop_path(ctx, letter.shape);
        delete plan;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return bytes;
}

static void embedFontsOf(fz_context *ctx, ofd_document *doc, const std::string &file, kw_shown_glyphs *glyphs,
    ofd_embedded_fonts *added)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
    ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
    fz_try(ctx)
    {
        for (ofd_xml *element = fz_xml_down(fonts); element; element = fz_xml_next(element)) {
            const char *id = fz_xml_att(element, "ID");
            // A font without an ID cannot be named by a text, and one with a file needs none.
            if (!id || fz_xml_find_down(element, "FontFile"))
                continue;
            const ofd_font_res *font = ofd_load_font_res(ctx, doc, nullptr, id);
            // Reading the whole package takes long, so it waits until a font turns up that lacks a
            // file. The map is shared with the resource files that follow.
            if (glyphs->empty())
                noteGlyphs(ctx, doc, glyphs);
            // Glyph numbers of the missing font mean nothing in the one that stands in for it.
            fz_font *shown = font->embedded || font->foreign_glyphs ? nullptr : shownFace(ctx, font, glyphs);
            if (!shown)
                continue;
            // FreeType keeps the number of a named instance in the upper bits; the lower 16 are
            // the place of the face in its collection.
            const int face = int(static_cast<FT_Face>(shown->ft_face)->face_index & 0xffff);
            fz_buffer *bytes = newFittedFont(ctx, font, shown, glyphs->at(shown));
            // Without bytes from either way the resource stays as it is, a font that is only
            // named.
            if (!bytes)
                bytes = kw_subset_font(ctx, shown->buffer, face, glyphs->at(shown));
            if (bytes)
                addFontFile(ctx, doc, file, entry, element, bytes, added);
        }
    }
    fz_always(ctx) ofd_drop_entry(ctx, entry);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- fonts of fewer letters ----

namespace {

// A font of the package, once it is cut.
struct Cut {
    const ofd_font_res *font = nullptr;
    kw_glyph_map shown;                 // glyphs that texts show, with what they say
    std::map<unsigned, int> characters; // with their new glyphs
    std::vector<int> glyphs;            // in their new order
    // Empty after a cut that kept the numbers, for fonts whose letters join. renumber then leaves
    // the lists alone.
    std::map<int, int> numbers;         // old, new; empty: they are the same
    // Held here so that it is freed with the Cut if making a buffer of it raises.
    std::string bytes;
};

} // namespace

struct ofd_cut {
    std::map<std::string, Cut> fonts;                   // by their IDs
    // Holds one reference to each buffer, which dropCut gives back.
    std::unordered_map<std::string, fz_buffer *> files; // by ofd_part_name
    Lists lists;                                        // that name such fonts
    std::unordered_set<std::string> own; // IDs and files of fonts that single pages list for themselves
    // Whether `own`, `lists` and the shown glyphs have been gathered, which is done once for all
    // resource files.
    bool noted = false;
};

namespace {

bool isSame(const fz_buffer *a, const fz_buffer *b)
{
    return a && b && a->len == b->len && !memcmp(a->data, b->data, a->len);
}

// By Unicode: the old numbers may tell in which order the letters stood in a text.
void giveNewNumbers(Cut *cut)
{
    // Sorted by text, then by the value of kw_glyph_look, and by the old number only where both
    // are equal. Glyph 90 for "a", 40 for "b" and 7 for "c" become 1, 2 and 3. Glyph 0 is left
    // out, as it keeps its number.
    std::vector<std::pair<std::pair<std::u32string, uint64_t>, int>> order;
    for (const auto &[glyph, text] : cut->shown)
        if (glyph > 0)
            order.push_back({ { text, kw_glyph_look(cut->font->base, glyph) }, glyph });
    std::sort(order.begin(), order.end());
    for (const auto &[letter, glyph] : order) {
        cut->glyphs.push_back(glyph);
        cut->numbers[glyph] = int(cut->glyphs.size());
    }
    for (const auto &[glyph, text] : cut->shown)
        if (text.size() == 1 && cut->numbers.count(glyph))
            cut->characters[text[0]] = cut->numbers[glyph];
    // Comes second, so that the font's own table has the last word where it and the texts disagree
    // about a character.
    for (const auto &[character, glyph] : ofd_font_characters(cut->font)) // several may have the same
        if (cut->numbers.count(glyph))
            cut->characters[character] = cut->numbers[glyph];
}

// Letters that join need the rules of their font, which know them by its numbers.
bool joins(const fz_font *font, const kw_glyph_map &shown)
{
    // With no buffer and a length of 0, FreeType only reports how long the table is, and 0 as its
    // result means that there is one. Both are needed: substitution rules in the font, and a shown
    // letter that they could change.
    FT_ULong rules = 0;
    return !FT_Load_Sfnt_Table(
               static_cast<FT_Face>(font->ft_face), FT_MAKE_TAG('G', 'S', 'U', 'B'), 0, nullptr, &rules)
        && std::any_of(shown.begin(), shown.end(), [](const auto &entry) {
               return std::any_of(entry.second.begin(), entry.second.end(),
                   [](char32_t letter) { return kw_changes_shape(int(letter)); });
           });
}

// Whether it has only these letters, by Unicode: as it was cut before.
bool isCut(const Cut &cut)
{
    // The shown glyphs must be 1, 2, 3 and so on without a gap, their texts in order, and the font
    // must have no more. Three letters need a glyph_count of 4. If the second is no longer shown,
    // glyph 3 meets a count of 2, and the font is cut again. This relies on the map going through
    // the glyphs in ascending order.
    const std::u32string *last = nullptr;
    int count = 1; // with the one for what is missing
    for (const auto &[glyph, text] : cut.shown) {
        if (glyph <= 0)
            continue;
        if (glyph != count++ || (last && text < *last))
            return false;
        last = &text;
    }
    return count == cut.font->base->glyph_count;
}

// The lists name the new numbers. Answers whether there were any.
bool renumber(fz_context *ctx, ofd_xml *node, const ofd_cut &letters)
{
    const char *const id = fz_xml_att(node, "Font");
    const auto found = id ? letters.fonts.find(id) : letters.fonts.end();
    const Cut *const cut = found == letters.fonts.end() || found->second.numbers.empty() ? nullptr
                                                                                         : &found->second;
    bool any = false;
    for (ofd_xml *child = fz_xml_down(node); child; child = fz_xml_next(child)) {
        // Only the CGTransform children of a text whose font got new numbers are rewritten. Other
        // nodes are searched further down, as texts may lie at any depth.
        if (!cut || !fz_xml_is_tag(child, "CGTransform")) {
            any |= renumber(ctx, child, letters);
            continue;
        }
        ofd_xml *const list = fz_xml_find_down(child, "Glyphs");
        const char *at = kw_xml_get_text(list);
        std::string numbers;
        // Where no number begins, strtol leaves `end` at `at`, and the loop goes on by one
        // character. With 90, 40 and 7 now being 1, 2 and 3, the list "40 7 90" becomes "2 3 1".
        for (char *end = nullptr; at && *at; at = end == at ? at + 1 : end) {
            const long number = strtol(at, &end, 10);
            if (end == at)
                continue;
            const auto known = cut->numbers.find(
                ofd_listed_glyph(const_cast<ofd_font_res *>(cut->font), cut->font->base, int(number)));
            // A glyph without a new number becomes 0 and is not left out, so that the list stays
            // as long as its GlyphCount says.
            numbers += (numbers.empty() ? "" : " ")
                + std::to_string(known == cut->numbers.end() ? 0 : known->second);
        }
        kw_xml_set_text(ctx, list, numbers.c_str());
        any = true;
    }
    return any;
}

fz_buffer *newBuffer(fz_context *ctx, const std::string &bytes)
{
    return fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(bytes.data()), bytes.size());
}

// Null when it cannot be cut, when it is, or when no text uses it. It may have been loaded several times.
fz_buffer *newCutFont(fz_context *ctx, Cut *cut, const kw_shown_glyphs *glyphs)
{
    const ofd_font_res *const font = cut->font;
    // A file that was loaded several times has several faces, so they are matched by their bytes
    // and not by address. What one of them shows must be in the font for all.
    for (const auto &[face, letters] : *glyphs)
        if (isSame(face->buffer, font->bytes))
            cut->shown.insert(letters.begin(), letters.end());
    if (cut->shown.empty() || !font->base || isCut(*cut))
        return nullptr;
    // The rules of such a font know glyphs by their old numbers, so it is cut without new ones, or
    // left whole if its characters are not found by Unicode.
    if (joins(font->base, cut->shown))
        return font->charmap == CHARMAP_UNICODE ? kw_subset_font(ctx, font->bytes, 0, cut->shown) : nullptr;
    giveNewNumbers(cut);
    // Packs the glyphs of a TrueType font as they are. An empty result leads to the way below,
    // which draws the outlines into a new font. Both take cut->glyphs in the same order, so
    // cut->numbers holds for either.
    cut->bytes = kw_pack_true_type(
        std::string(reinterpret_cast<const char *>(font->bytes->data), font->bytes->len), cut->glyphs,
        kw_new_character_table(cut->characters));
    if (!cut->bytes.empty())
        return newBuffer(ctx, cut->bytes);
    return kw_with_new<ofd_font_plan>(ctx, [=](ofd_font_plan *plan) {
        plan->glyphs = cut->glyphs;
        plan->characters.insert(cut->characters.begin(), cut->characters.end());
        return ofd_new_font_file(ctx, font->base, font->name.c_str(), *plan);
    });
}

// What another document or version of the package shows, or a signature holds that can still be good.
bool isFixed(fz_context *ctx, ofd_document *doc, const std::string &part)
{
    return ofd_shown_by_others(ctx, doc).count(part)
        || (!doc->signatures.empty() && ofd_is_held(ctx, doc, { part }));
}

std::string fontPart(
    fz_context *ctx, ofd_document *doc, const std::string &file, const ofd_entry *entry, const char *name)
{
    return ofd_part_name(doc, ofd_resource_part(ctx, doc, ofd_resource_base(file, entry->xml), name));
}

void noteOwnFonts(fz_context *ctx, ofd_document *doc, std::unordered_set<std::string> *own)
{
    // Pages and templates can name resource files of their own. Both the IDs and the files of the
    // fonts in there are noted: a page may use an ID for another font than the document does, or
    // share a font file with it.
    std::vector<std::string> pages;
    for (const fixpage *fix : doc->pages)
        pages.push_back(fix->path);
    for (const ofd_template_page &page : doc->templates)
        pages.push_back(ofd_template_path(ctx, doc, std::to_string(page.id).c_str()));
    for (const std::string &page : pages)
        for (const std::string &name :
            std::vector<std::string>(ofd_facts_of(ctx, doc, page).page_resources)) {
            const std::string file = ofd_part_path(ctx, doc, ofd_path_folder(page), name.c_str());
            const ofd_tree tree(ctx, doc, file);
            for (ofd_xml *font : kw_xml_children(fz_xml_find_down(tree.root, "Fonts"), "Font")) {
                const char *const id = fz_xml_att(font, "ID"),
                                  *const part = kw_xml_get_text(fz_xml_find_down(font, "FontFile"));
                if (id)
                    own->insert(id);
                if (part)
                    own->insert(ofd_part_name(
                        doc, ofd_resource_part(ctx, doc, ofd_resource_base(file, tree.root), part)));
            }
        }
}

void cutFontsOf(
    fz_context *ctx, ofd_document *doc, const std::string &file, kw_shown_glyphs *glyphs, ofd_cut *letters)
{
    // Goes through the fonts of one resource file and puts those that can be cut into `letters`.
    // The document stays as it is; only ofd_cut_part and ofd_cut_for_good apply the result.
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
    ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
    fz_try(ctx)
    {
        for (ofd_xml *element = fz_xml_down(fonts); element; element = fz_xml_next(element)) {
            const char *id = fz_xml_att(element, "ID");
            const char *name = kw_xml_get_text(fz_xml_find_down(element, "FontFile"));
            const ofd_font_res *font = id && name ? ofd_load_font_res(ctx, doc, nullptr, id) : nullptr;
            // Fixed fonts are sorted out before the texts are read, so a package with nothing to
            // cut is spared that.
            if (!font || !font->embedded || isFixed(ctx, doc, fontPart(ctx, doc, file, entry, name)))
                continue;
            if (!std::exchange(letters->noted, true)) {
                noteOwnFonts(ctx, doc, &letters->own);
                noteGlyphsAgain(ctx, doc, glyphs, &letters->lists);
            }
            if (letters->own.count(id) || letters->own.count(fontPart(ctx, doc, file, entry, name)))
                continue; // what shows of them, only these pages know
            Cut *const cut = &letters->fonts[id];
            cut->font = font;
            fz_buffer *const bytes = newCutFont(ctx, cut, glyphs);
            if (!bytes) {
                // A font that stays whole must not be left in `fonts`, or mayChangeLists would
                // take its lists for changing.
                letters->fonts.erase(id);
                continue;
            }
            fz_buffer *&part = letters->files[fontPart(ctx, doc, file, entry, name)];
            fz_drop_buffer(ctx, part); // two may name one file
            part = bytes;
        }
    }
    fz_always(ctx) ofd_drop_entry(ctx, entry);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Only lists that name glyphs of these fonts change. Answers whether all of them may.
bool mayChangeLists(fz_context *ctx, ofd_document *doc, ofd_cut *letters)
{
    // One list that is fixed forbids the whole cut: its numbers would stay while those in the font
    // change, and it would show other letters. Lists that name no cut font are erased, so that
    // ofd_is_cut does not answer for them.
    bool may = true;
    for (auto list = letters->lists.begin(); list != letters->lists.end();) {
        const bool changes = std::any_of(list->second.begin(), list->second.end(),
            [=](const std::string &font) { return letters->fonts.count(font); });
        may = may && !(changes && isFixed(ctx, doc, list->first));
        list = changes ? std::next(list) : letters->lists.erase(list);
    }
    return may;
}

void dropCut(fz_context *ctx, ofd_cut *letters)
{
    for (const auto &file : letters->files)
        fz_drop_buffer(ctx, file.second);
    delete letters;
}

} // namespace

// `steps(file, glyphs)` for each list of resources. The first that needs the glyphs notes them.
template <class Steps> static void eachList(fz_context *ctx, ofd_document *doc, const Steps &steps)
{
    if (!doc->active)
        return;
    // On the heap, as the steps may raise; it is dropped after the last resource file.
    kw_shown_glyphs *glyphs = new kw_shown_glyphs;
    fz_try(ctx)
    {
        for (const std::string &file : doc->active->document_res)
            steps(file, glyphs);
        for (const std::string &file : doc->active->public_res)
            steps(file, glyphs);
    }
    fz_always(ctx)
    {
        kw_drop_shown_glyphs(ctx, glyphs);
        delete glyphs;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_embed_fonts(fz_context *ctx, ofd_document *doc, ofd_embedded_fonts *added)
{
    // An added file changes its resource file, so a document with signatures gets none.
    if (doc->signatures.empty())
        eachList(ctx, doc, [=](const std::string &file, kw_shown_glyphs *glyphs) {
            embedFontsOf(ctx, doc, file, glyphs, added);
        });
}

void ofd_begin_cut(fz_context *ctx, ofd_document *doc)
{
    // Does not raise: on an error there is a warning and no cut. An earlier cut must have been
    // ended before, because doc->cut is set without looking at what it held.
    ofd_cut *const letters = new ofd_cut;
    bool done = false;
    // Set inside the try and read behind it, so it has to survive the jump of an error.
    fz_var(done);
    fz_try(ctx)
    {
        eachList(ctx, doc, [=](const std::string &file, kw_shown_glyphs *glyphs) {
            cutFontsOf(ctx, doc, file, glyphs, letters);
        });
        done = !letters->files.empty() && mayChangeLists(ctx, doc, letters);
    }
    fz_catch(ctx) fz_warn(ctx, "fonts stay whole: %s", fz_caught_message(ctx));
    if (done)
        doc->cut = letters;
    else
        dropCut(ctx, letters);
}

// Frees the prepared fonts and lists. Without a cut it does nothing.
void ofd_end_cut(fz_context *ctx, ofd_document *doc)
{
    if (doc->cut)
        dropCut(ctx, std::exchange(doc->cut, nullptr));
}

// True for the font files and for the parts with glyph lists, since both are written differently
// during a cut.
bool ofd_is_cut(ofd_document *doc, const std::string &path)
{
    const std::string name = doc->cut ? ofd_part_name(doc, path) : "";
    return doc->cut && (doc->cut->files.count(name) || doc->cut->lists.count(name));
}

// Takes over `bytes` and returns a buffer that the caller owns: the same one if the part is not
// touched by the cut, else the smaller font or the XML with new numbers.
fz_buffer *ofd_cut_part(fz_context *ctx, ofd_document *doc, const std::string &path, fz_buffer *bytes)
{
    if (!bytes || !ofd_is_cut(doc, path))
        return bytes;
    const auto file = doc->cut->files.find(ofd_part_name(doc, path));
    fz_buffer *written = nullptr;
    if (file != doc->cut->files.end()) {
        written = fz_keep_buffer(ctx, file->second);
    } else {
        // Works on a tree of its own, parsed from the bytes, so that the open document keeps its
        // old numbers along with its whole fonts. If no list was rewritten, the bytes go out just
        // as they came.
        ofd_xml *const root = ofd_parse_bytes(ctx, bytes->data, bytes->len);
        written = root && renumber(ctx, root, *doc->cut) ? kw_xml_to_buffer(ctx, root)
                                                         : fz_keep_buffer(ctx, bytes);
        kw_drop_xml_tree(ctx, root);
    }
    fz_drop_buffer(ctx, bytes);
    return written;
}

void ofd_cut_for_good(fz_context *ctx, ofd_document *doc)
{
    // A new cut is made only when words were lost. One that is already in doc->cut is applied in
    // any case.
    if (ofd_has_lost_words(ctx, doc))
        ofd_begin_cut(ctx, doc);
    ofd_cut *const letters = std::exchange(doc->cut, nullptr);
    if (!letters)
        return;
    // Comes before ofd_drop_resources, because renumber still asks the loaded fonts what a listed
    // number means.
    for (const auto &list : letters->lists) {
        ofd_entry *const entry = ofd_read_entry_push(ctx, doc, nullptr, list.first.c_str());
        if (entry && renumber(ctx, entry->xml, *letters))
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        ofd_drop_entry(ctx, entry);
    }
    // The entry takes over a reference, and dropCut gives back the one that the cut holds.
    for (const auto &[part, bytes] : letters->files)
        ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, part.c_str(), fz_keep_buffer(ctx, bytes)));
    dropCut(ctx, letters);
    // The loaded fonts still have the old glyph numbers, while the lists now name the new ones.
    ofd_drop_resources(ctx, doc); // fonts are loaded anew
}

void ofd_remove_embedded_fonts(fz_context *ctx, ofd_document *doc, const ofd_embedded_fonts &added)
{
    // Backwards, as the states were noted in turn. For two fonts in one clean resource file they
    // are ENTRY_CLEAN and ENTRY_CHANGED; undone from the end, the file is clean again at last.
    for (auto font = added.rbegin(); font != added.rend(); ++font) {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, font->resource_file.c_str());
        ofd_xml *fonts = entry ? fz_xml_find_down(entry->xml, "Fonts") : nullptr;
        ofd_xml *element = kw_xml_find_child_by_attribute(fonts, "ID", font->id.c_str());
        if (ofd_xml *file = fz_xml_find_down(element, "FontFile"))
            kw_xml_remove(ctx, file);
        if (entry)
            entry->state = font->state;
        ofd_drop_entry(ctx, entry);
        if (ofd_entry *file = ofd_lookup_entry(doc, font->path.c_str())) {
            ofd_forget_entry(ctx, doc, file);
            ofd_drop_entry(ctx, file);
        }
    }
}
