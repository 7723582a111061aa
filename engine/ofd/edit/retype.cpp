/*
 * Works out how a text object's own font can show a new text, then writes that text, names what
 * the font lacks, or builds a fuller font file. The object is first laid out as it still stands,
 * because its old glyphs and those of its neighbours are the evidence for which glyph shows which
 * character. From this comes one number for each typed character: a glyph to name, or a mark that
 * the font finds it, lacks it, or shows it by the glyph before. Writing the text puts these
 * numbers into the XML beside the positions, and may happen twice when the boundary has to grow.
 * The layout and the numbers live only while the step handed to withGlyphs runs.
 */
#include "engine/ofd/edit/retype.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/font_rules.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/font_file.h"

#include <algorithm>
#include <cmath>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <map>

// Bounds the walk through the font's character map in planFont; characters noted from layouts are
// added before it and don't count.
static const int mostCharactersOfFont = 8000;
// Counts places in the block from its start, the object itself and those that aren't text
// included. Every text object looked at costs a layout of its own.
static const size_t mostNeighbours = 200;

namespace {

// Else a glyph that the document has to name.
enum { FOUND_BY_FONT = 0, LACKING = -1, JOINED = -2 /* shown by the glyph before */ };

// For an embedded font characters, kept and glyphs run parallel, with one entry for each typed
// code point; otherwise kept stays empty.
struct Typed {
    std::unordered_map<int, int> named;     // glyphs of the characters that are there
    std::map<std::vector<int>, int> joined; // the same of several characters each, such as "ffi"
    std::vector<int> characters, kept, glyphs;
    std::string text, x, y; // as they are written
};

} // namespace

// A glyph and the entries of -1 behind it are one group. If glyph 57 shows "ffi", the layout has
// 57, -1, -1, and the key f, f, i leads to 57.
static void noteNamed(const ofd_text_layout *layout, Typed *typed)
{
    const std::vector<ofd_glyph> &glyphs = layout->glyphs;
    for (size_t i = 0, next; i < glyphs.size(); i = next) {
        std::vector<int> characters = { glyphs[i].unicode };
        for (next = i + 1; next < glyphs.size() && glyphs[next].glyph == -1; ++next)
            characters.push_back(glyphs[next].unicode);
        // A glyph number means something only in the font it was taken from, so glyphs drawn from
        // other font data are passed over, and so is glyph 0, which stands for a missing one.
        if (!glyphs[i].font || glyphs[i].font->buffer != layout->style.font->bytes || glyphs[i].glyph <= 0
            || glyphs[i].unicode <= 0)
            continue;
        // emplace keeps the first glyph noted for a character, so the order in which layouts are
        // noted decides between several.
        if (characters.size() > 1)
            typed->joined.emplace(characters, glyphs[i].glyph);
        else
            typed->named.emplace(glyphs[i].unicode, glyphs[i].glyph);
    }
}

// The longest characters that one glyph shows from there on; the end when there are none.
static std::map<std::vector<int>, int>::const_iterator joinedAt(const Typed &typed, size_t place)
{
    auto longest = typed.joined.end();
    for (auto known = typed.joined.begin(); known != typed.joined.end(); ++known) {
        const std::vector<int> &characters = known->first;
        // The length is compared first, which keeps std::equal from reading past the end of the
        // typed characters.
        if (characters.size() <= typed.characters.size() - place
            && std::equal(characters.begin(), characters.end(), typed.characters.begin() + long(place))
            && (longest == typed.joined.end() || characters.size() > longest->first.size()))
            longest = known;
    }
    return longest;
}

// Many programs write each character as an object of its own: what one shows, its neighbours can show, too.
static void noteNeighbours(fz_context *ctx, kwpw_object *object, const ofd_text_layout *layout, Typed *typed)
{
    const std::vector<kwpw_object *> &objects = object->block->objects;
    for (size_t i = 0; i < objects.size() && i < mostNeighbours; ++i) {
        if (objects[i] == object || objects[i]->kind != KWPW_OBJECT_TEXT)
            continue;
        ofd_text_layout *other = ofd_layout_text(ctx, object->page->doc, object->page, objects[i]->element);
        // Glyph numbers can be shared only between objects of the same font resource.
        if (other && other->style.font == layout->style.font)
            noteNamed(other, typed);
        ofd_drop_text_layout(other);
    }
}

// What stands before and behind the place that was typed at keeps its very glyphs: a font may have several
// for one character, and documents often don't know the character.
static void keepGlyphs(const ofd_text_layout *layout, Typed *typed)
{
    // Compares old and new text from both ends. From "abcd" to "abXd" the head is 2 and the tail
    // 1, so a, b and d keep their glyphs and X gets FOUND_BY_FONT, to be looked up later.
    std::vector<int> before, shown;
    for (const ofd_glyph &glyph : layout->glyphs) {
        const bool own = glyph.font && glyph.font->buffer == layout->style.font->bytes;
        if (glyph.unicode >= 0) {
            before.push_back(glyph.unicode);
            shown.push_back(glyph.glyph == -1 ? int(JOINED) : own ? glyph.glyph : int(FOUND_BY_FONT));
        }
    }
    const std::vector<int> &now = typed->characters;
    const size_t most = std::min(before.size(), now.size());
    size_t head = 0, tail = 0;
    while (head < most && before[head] == now[head])
        ++head;
    // Leaving out the head keeps the two from overlapping: from "aa" to "aaa" the head takes both
    // old characters and the tail stays 0.
    while (tail < most - head && before[before.size() - 1 - tail] == now[now.size() - 1 - tail])
        ++tail;
    // A glyph for several characters is kept whole or not at all. With "ffi" as one glyph and
    // "ffx" typed, the head is 2, but place 2 is JOINED, so it goes back to 0.
    while (head > 0 && head < shown.size() && shown[head] == JOINED)
        --head;
    // Likewise a tail can't start with characters whose glyph stands before it: from "ffi" to
    // "xfi" it shrinks from 2 to 0.
    while (tail > 0 && shown[shown.size() - tail] == JOINED)
        --tail;
    typed->kept.assign(now.size(), FOUND_BY_FONT);
    std::copy_n(shown.begin(), head, typed->kept.begin());
    std::copy_n(shown.end() - long(tail), tail, typed->kept.end() - long(tail));
}

// Of one character; FOUND_BY_FONT when the font gives that glyph by itself.
static int findGlyph(
    fz_context *ctx, ofd_document *doc, const ofd_text_style &style, int character, int wanted)
{
    fz_font *const own = ofd_styled_font(ctx, doc, style.font, style.weight, style.italic);
    fz_font *font = own;
    // The encoder may answer with another font than the object's own; comparing the two afterwards
    // tells whether the own font has the character.
    const int found = ofd_encode_character(
        ctx, doc, style.font, style.weight, style.italic, character, &font);
    // A wanted glyph is named unless the own font arrives at the same one. If 57 is wanted and the
    // font finds 57, nothing needs naming; if it finds another, the answer is 57.
    if (wanted > 0)
        return font == own && found == wanted ? int(FOUND_BY_FONT) : wanted;
    return font == own ? FOUND_BY_FONT : LACKING;
}

// How the object's font comes to show a text. Its own layout is still that of the old one.
static void findGlyphs(
    fz_context *ctx, kwpw_object *object, const ofd_text_layout *layout, const char *text, Typed *typed)
{
    while (*text) {
        int character = 0;
        text += fz_chartorune(&character, text);
        typed->characters.push_back(character);
    }
    // Without an embedded font no glyph is named and none counts as lacking, and the maps stay
    // empty.
    if (!layout || !layout->style.font->embedded) {
        typed->glyphs.assign(typed->characters.size(), FOUND_BY_FONT);
        return;
    }
    // The object's own layout goes before its neighbours, so that its glyphs win where they
    // differ.
    noteNamed(layout, typed);
    noteNeighbours(ctx, object, layout, typed);
    keepGlyphs(layout, typed);
    // The next place is the number of glyphs so far, since one round may settle several
    // characters: three joined ones at place 4 bring the size to 7, and the loop goes on there.
    for (size_t i = 0; i < typed->characters.size(); i = typed->glyphs.size()) {
        const int kept = typed->kept[i], character = typed->characters[i];
        const bool joins = i + 1 < typed->kept.size() && typed->kept[i + 1] == JOINED;
        const auto joined = kept ? typed->joined.end() : joinedAt(*typed, i);
        const auto named = typed->named.find(character);
        // Tested before all else, so that even a kept glyph gives way here.
        if (kw_changes_shape(character)) { // an embedded font has lost what it knew of that
            typed->glyphs.push_back(LACKING);
        } else if (kept == JOINED || joins) {
            typed->glyphs.push_back(kept);
        } else if (joined != typed->joined.end()) {
            typed->glyphs.push_back(joined->second);
            typed->glyphs.resize(i + joined->first.size(), JOINED);
        } else {
            // A kept glyph goes before one seen elsewhere for the same character; 0 leaves the
            // choice to the font.
            const int wanted = kept ? kept : named == typed->named.end() ? 0 : named->second;
            typed->glyphs.push_back(findGlyph(ctx, object->page->doc, layout->style, character, wanted));
        }
    }
}

// The steps run inside the try, so that an error thrown in them still frees the layout and typed.
// Neither may be held on to after the steps return.
template <class Steps>
static void withGlyphs(fz_context *ctx, kwpw_object *object, const char *text, const Steps &steps)
{
    ofd_text_layout *layout = nullptr;
    Typed *typed = new Typed;
    fz_var(layout);
    fz_try(ctx)
    {
        layout = ofd_layout_text(ctx, object->page->doc, object->page, object->element);
        findGlyphs(ctx, object, layout, text, typed);
        steps(layout, typed);
    }
    fz_always(ctx)
    {
        ofd_drop_text_layout(layout);
        delete typed;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// The offsets of one direction; empty when there are none.
static std::string offsetsOf(const std::vector<float> &places)
{
    std::string text;
    bool any = false;
    for (size_t i = 1; i < places.size(); ++i) {
        // Rounding to four decimals makes tiny differences 0. Places 0, 3.5 and 7 give two offsets
        // of 3.5; the first place has none, as it is written to X or Y.
        const float offset = std::round((places[i] - places[i - 1]) * 1e4f) / 1e4f;
        any |= offset != 0;
        text += i > 1 ? " " : "";
        ofd_append_number(&text, offset);
    }
    return any ? text : std::string();
}

// The TextCode element may be the old one, so offsets that the new text doesn't need have to be
// taken away.
static void putOffsets(fz_context *ctx, ofd_xml *code, const char *name, const std::string &offsets)
{
    if (offsets.empty())
        kw_xml_remove_attribute(ctx, code, name);
    else
        kw_xml_set_attribute(ctx, code, name, offsets.c_str());
}

// Runs of named glyphs go before the text that they show.
static void nameGlyphs(fz_context *ctx, ofd_xml *code, const std::vector<int> &glyphs)
{
    // Glyphs 0, 12, 15, 0, 57, JOINED, JOINED give two elements: position 1 with two codes and the
    // glyphs "12 15", and position 4 with three codes and the one glyph "57".
    for (size_t from = 0, to; from < glyphs.size(); from = to) {
        const auto isJoined = [&](size_t place) { return place < glyphs.size() && glyphs[place] == JOINED; };
        std::string numbers;
        // A glyph that the next place joins ends the run, because it needs an element with a glyph
        // count of 1.
        for (to = from; to < glyphs.size() && glyphs[to] > 0 && !isJoined(to + 1); ++to)
            numbers += (to > from ? " " : "") + std::to_string(glyphs[to]);
        const size_t alone = to - from;
        if (!alone)
            for (++to; isJoined(to); ++to)
                numbers = std::to_string(glyphs[from]);
        if (numbers.empty())
            continue;
        const std::string position = std::to_string(from), count = std::to_string(to - from);
        ofd_xml *element = kw_xml_insert_before(ctx, code, "CGTransform",
            kw_xml_new_attribute_list(ctx, 3, "CodePosition", position.c_str(), "CodeCount", count.c_str(),
                "GlyphCount", alone ? count.c_str() : "1"));
        kw_xml_set_text(ctx, kw_xml_append_child(ctx, element, "Glyphs", nullptr), numbers.c_str());
    }
}

// Letters that the document turns one by one are turned by the matrix, as those of a line in any script.
static void turnByMatrix(fz_context *ctx, kwpw_object *object)
{
    const int turned = ofd_char_direction(object->element);
    if (!turned)
        return;
    // The matrix takes over the turn before the direction attributes go; if they stayed, the
    // letters would be turned twice.
    ofd_put_matrix(ctx, object->element, fz_pre_rotate(ofd_object_matrix(object), float(turned)));
    const float size = std::fabs(ofd_float_attribute(object->element, "Size", 0));
    kw_xml_set_attribute(ctx, object->element, "Size", ofd_numbers_text({ size }).c_str());
    for (const char *name : { "ReadDirection", "CharDirection" })
        kw_xml_remove_attribute(ctx, object->element, name);
}

// Needs one origin for each entry of glyphs, and at least one, since the first place is read
// below. It can be run again on its own result.
static int writeText(fz_context *ctx, kwpw_object *object, const char *text, const fz_point *origins,
    const std::vector<int> &glyphs)
{
    turnByMatrix(ctx, object);
    ofd_xml *code = ofd_ensure_element(ctx, object->element, "TextCode");
    if (!code || kw_xml_set_text(ctx, code, text))
        return OFD_ERROR_RESOURCE;
    // What the old text was cut to would hide the new one.
    for (const char *name : { "TextCode", "CGTransform", "Clips" })
        for (ofd_xml *old = fz_xml_find_down(object->element, name); old;) {
            // Fetched before the removal, which takes the old element out of its list.
            ofd_xml *next = fz_xml_find_next(old, name);
            if (old != code)
                kw_xml_remove(ctx, old);
            old = next;
        }
    // Computed after turnByMatrix, which may have changed the CTM. With no CTM and a boundary at
    // 20, 30, an origin of 25, 36 on the page becomes 5, 6 in the object.
    const fz_matrix toPage = fz_concat(
        ofd_parse_ctm(fz_xml_att(object->element, "CTM")), fz_translate(object->box.x0, object->box.y0));
    const fz_matrix toObject = fz_invert_matrix(toPage);
    std::vector<float> x, y;
    for (size_t i = 0; i < glyphs.size(); ++i) {
        const fz_point place = fz_transform_point(origins[i], toObject);
        x.push_back(place.x);
        y.push_back(place.y);
    }
    const bool shaped = kw_changes_shape(text)
        && std::all_of(glyphs.begin(), glyphs.end(), [](int glyph) { return glyph == FOUND_BY_FONT; });
    // Such a text gets one starting point and no offsets. The smallest x is taken because the
    // first character of a text written from right to left stands at its right end.
    if (shaped) { // from its left end on
        x = { *std::min_element(x.begin(), x.end()) };
        y.resize(1);
    }
    kw_xml_set_attribute(ctx, code, "X", ofd_numbers_text({ x[0] }).c_str());
    kw_xml_set_attribute(ctx, code, "Y", ofd_numbers_text({ y[0] }).c_str());
    putOffsets(ctx, code, "DeltaX", offsetsOf(x));
    putOffsets(ctx, code, "DeltaY", offsetsOf(y));
    // Comes after the old CGTransform elements were removed, or the new ones would go with them.
    nameGlyphs(ctx, code, glyphs);
    return 0;
}

// Letters of some fonts reach far beyond their lines, and nothing outside its boundary is drawn. Answers
// whether that had to grow.
static bool fitBoundary(fz_context *ctx, kwpw_object *object)
{
    const fz_matrix toPage = fz_concat(
        ofd_parse_ctm(fz_xml_att(object->element, "CTM")), fz_translate(object->box.x0, object->box.y0));
    fz_path *outline = ofd_text_outline(ctx, object->page->doc, object->page, object->element);
    fz_rect all = fz_empty_rect;
    fz_try(ctx) all = fz_bound_path(ctx, outline, nullptr, toPage);
    fz_always(ctx) fz_drop_path(ctx, outline);
    fz_catch(ctx) fz_rethrow(ctx);
    // A text without outlines, such as blanks, leaves the boundary as it is. Otherwise the box
    // grows to take in both and doesn't shrink.
    if (fz_is_empty_rect(all) || fz_contains_rect(object->box, all))
        return false;
    object->box = fz_union_rect(object->box, all);
    ofd_put_boundary(ctx, object->element, object->box);
    return true;
}

int ofd_object_retype(fz_context *ctx, kwpw_object *object, const char *text, const fz_point *origins)
{
    if (object->kind != KWPW_OBJECT_TEXT || !*text)
        return OFD_ERROR_ARGUMENT;
    int code = 0;
    withGlyphs(ctx, object, text, [&](const ofd_text_layout *, Typed *typed) {
        code = writeText(ctx, object, text, origins, typed->glyphs);
        // Positions count from the corner of the boundary. If its left edge moves from 20 to 18,
        // an x of 5 has to become 7, so the text is written again from the same origins.
        if (!code && fitBoundary(ctx, object))
            code = writeText(ctx, object, text, origins, typed->glyphs);
    });
    return code ? code : ofd_object_changed(ctx, object);
}

// The answer has one character for each typed one, so places match: if only the second of three is
// lacking, it stands between two blanks. The caller owns the buffer; an object that isn't text
// gives null.
fz_buffer *ofd_object_lacks(fz_context *ctx, kwpw_object *object, const char *text)
{
    fz_buffer *lacking = nullptr;
    if (object->kind == KWPW_OBJECT_TEXT)
        withGlyphs(ctx, object, text, [&](const ofd_text_layout *, Typed *typed) {
            if (std::find(typed->glyphs.begin(), typed->glyphs.end(), LACKING) == typed->glyphs.end())
                return;
            lacking = fz_new_buffer(ctx, 16);
            for (size_t i = 0; i < typed->glyphs.size(); ++i)
                fz_append_rune(ctx, lacking, typed->glyphs[i] == LACKING ? typed->characters[i] : ' ');
        });
    return lacking;
}

// The characters that the font itself knows, as far as it has a usual number of them, and those of the text.
static void planFont(const ofd_text_layout *layout, const Typed *typed, ofd_font_plan *plan)
{
    const ofd_font_res *res = layout->style.font;
    // New glyph numbers start at 1, which leaves 0 to the missing glyph. If A is first and has
    // glyph 36, A maps to 1 and glyphs[0] is 36. A character that is already there keeps its first
    // glyph.
    const auto add = [plan](int character, int glyph) {
        if (plan->characters.emplace(character, int(plan->glyphs.size()) + 1).second)
            plan->glyphs.push_back(glyph);
    };
    // What the document shows goes in before the font's own map, so it wins where they disagree.
    for (const auto &named : typed->named)
        add(named.first, named.second);
    const FT_Face face = static_cast<FT_Face>(res->base->ft_face);
    if (!face || (res->charmap != CHARMAP_UNICODE && res->charmap != CHARMAP_SYMBOL))
        return;
    FT_UInt glyph = 0;
    FT_ULong character = FT_Get_First_Char(face, &glyph);
    for (int count = 0; glyph && count < mostCharactersOfFont; ++count) {
        // Symbol fonts keep their characters at 0xf000 and up: 0xf041 is entered as 0x41.
        add(int(character >= 0xf000 && character <= 0xf0ff ? character - 0xf000 : character), int(glyph));
        character = FT_Get_Next_Char(face, character, &glyph);
    }
}

fz_buffer *ofd_object_font_file(fz_context *ctx, kwpw_object *object, const char *name)
{
    fz_buffer *file = nullptr;
    // The empty text still makes the object and its neighbours be noted, which is all that the
    // plan takes from typed.
    if (object->kind == KWPW_OBJECT_TEXT)
        withGlyphs(ctx, object, "", [&](const ofd_text_layout *layout, Typed *typed) {
            if (!layout || !layout->style.font->embedded)
                return;
            kw_with_new<ofd_font_plan>(ctx, [&](ofd_font_plan *plan) {
                planFont(layout, typed, plan);
                // Cut fonts often tell by their name alone, and who reads the file would make them bolder.
                const ofd_font_res *res = layout->style.font;
                if (res->bold || ofd_font_weight_from_name(res->name.c_str()) >= 600)
                    fz_font_flags(res->base)->is_bold = 1;
                file = ofd_new_font_file(ctx, layout->style.font->base, name, *plan);
            });
        });
    return file;
}
