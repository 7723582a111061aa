// From the text, offsets and glyph lists of a text element to placed glyphs.
#include "engine/ofd/run/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/shaping.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <hb.h>
#include <map>

static const size_t mostCharacters = 1 << 18; // of one text object

// ---- attributes ----

// Numbers may stand close: "g 3 2.5", "G3,2.5" and "1 2" are all written.
void ofd_parse_text_deltas(const char *text, size_t limit, std::vector<float> &out)
{
    const auto skipBlanks = [&text] { text += strspn(text, " ,\t\r\n"); };
    const auto number = [&](float *value) {
        skipBlanks();
        const char *end = text;
        *value = ofd_parse_float(text, &end);
        const bool found = end != text;
        text = end;
        return found;
    };
    while (text && out.size() < limit) {
        float value = 0, count = 1;
        skipBlanks();
        if (*text == 'g' || *text == 'G') {
            ++text;
            if (!number(&count))
                return;
        }
        if (!number(&value))
            return;
        if (count > 0)
            out.insert(out.end(), size_t(std::min(count, float(limit - out.size()))), value);
    }
}

// ---- glyph lists ----

namespace {

// A CGTransform: that many characters are shown by these glyphs.
struct GlyphList {
    int count;
    std::vector<int> glyphs;
};
typedef std::map<int, GlyphList> GlyphLists; // by the place of the first character

struct Slot {
    int unicode, glyph; // -1 as in ofd_glyph; glyph 0: by the character
    bool advances;
};

struct TextCode {
    std::vector<Slot> slots;
    std::vector<float> dx, dy; // one for each step between slots that advance
    bool spread;
};

} // namespace

static void readGlyphList(ofd_xml *element, int base, GlyphLists &out)
{
    GlyphList list;
    int start = ofd_int_attribute(element, "CodePosition", 0);
    // Between two text codes, some programs count from the next one's first character.
    if (start < base)
        start += base;
    list.count = std::max(ofd_int_attribute(element, "CodeCount", 1), 1);
    ofd_xml *glyphs = fz_xml_find_down(element, "Glyphs");
    const char *text = kw_xml_get_text(fz_xml_down(glyphs));
    const int count = ofd_int_attribute(element, "GlyphCount", 0);
    while (text && *text) {
        char *end = nullptr;
        const long glyph = strtol(text, &end, 10);
        if (end == text) {
            ++text;
            continue;
        }
        if (count > 0 && int(list.glyphs.size()) >= count)
            break;
        list.glyphs.push_back(glyph > 0 && glyph < 0x7fffffff ? int(glyph) : 0);
        text = end;
    }
    if (!list.glyphs.empty())
        out[start] = list;
}

// One slot for each character, or for each glyph where a character is shown by several. offsets is how many
// the document gives: some programs write one for each character of a ligature, some one for each glyph.
static void fillSlots(
    const char *text, int *position, const GlyphLists &lists, size_t offsets, TextCode &code)
{
    std::vector<int> characters;
    characters.reserve(std::min(strlen(text), mostCharacters));
    while (*text && characters.size() < mostCharacters) {
        int rune = 0;
        text += fz_chartorune(&rune, text);
        characters.push_back(rune);
    }
    const int first = *position, end = first + int(characters.size());
    *position = end;
    size_t joined = 0; // characters without a glyph of their own
    for (auto list = lists.lower_bound(first); list != lists.end() && list->first < end; ++list) {
        const size_t room = size_t(end - list->first), count = std::min(size_t(list->second.count), room);
        joined += count - std::min(list->second.glyphs.size(), count);
    }
    code.slots.reserve(characters.size());
    const bool byGlyph = joined && offsets > 0 && offsets + joined + 1 <= characters.size();
    for (int i = first; i < end;) {
        const auto at = lists.find(i);
        const GlyphList *found = at == lists.end() ? nullptr : &at->second;
        const int count = found ? std::min(found->count, end - i) : 1;
        const int glyphs = found ? int(found->glyphs.size()) : 1;
        for (int n = 0; n < std::max(count, glyphs); ++n) {
            const int unicode = n < count ? characters[size_t(i - first + n)] : -1;
            const int glyph = !found ? 0 : n < glyphs ? found->glyphs[size_t(n)] : -1;
            if (unicode != '\r' && unicode != '\n')
                code.slots.push_back({ unicode, glyph, glyph >= 0 || !byGlyph });
        }
        i += count;
    }
}

// Missing offsets repeat the last one given; without any there is no step.
static void fillOffsets(const char *text, size_t count, std::vector<float> &out)
{
    out.reserve(count);
    ofd_parse_text_deltas(text, count, out);
    out.resize(count, out.empty() ? 0.0f : out.back());
}

static size_t countOffsets(ofd_xml *element)
{
    std::vector<float> x, y;
    ofd_parse_text_deltas(fz_xml_att(element, "DeltaX"), 65536, x);
    ofd_parse_text_deltas(fz_xml_att(element, "DeltaY"), 65536, y);
    return std::max(x.size(), y.size());
}

static void readTextCode(ofd_xml *element, const char *text, int *position, const GlyphLists &lists,
    const ofd_text_style &style, TextCode &code)
{
    fillSlots(text, position, lists, lists.empty() ? 0 : countOffsets(element), code);
    size_t steps = 0;
    for (const Slot &slot : code.slots)
        steps += slot.advances;
    steps = steps ? steps - 1 : 0;
    fillOffsets(fz_xml_att(element, "DeltaX"), steps, code.dx);
    fillOffsets(fz_xml_att(element, "DeltaY"), steps, code.dy);
    code.spread = !fz_xml_att(element, "DeltaX") && !fz_xml_att(element, "DeltaY");
    // Text that reads to the left or upwards is written with offsets of either sign.
    if (style.read_direction == 180)
        for (float &dx : code.dx)
            dx = -std::fabs(dx);
    if (style.read_direction == 270)
        for (float &dy : code.dy)
            dy = -std::fabs(dy);
}

// ---- the hidden keyword ----

static void appendCharacters(const char *text, std::vector<int> &out)
{
    while (text && *text) {
        int rune = 0;
        text += fz_chartorune(&rune, text);
        if (rune != '\r' && rune != '\n')
            out.push_back(rune);
    }
}

static std::vector<int> charactersOf(ofd_xml *object)
{
    std::vector<int> characters;
    for (ofd_xml *code = fz_xml_find_down(object, "TextCode"); code;
         code = fz_xml_find_next(code, "TextCode"))
        appendCharacters(kw_xml_get_text(code), characters);
    return characters;
}

// The characters that stand beside an object, at least count of them if there are so many.
static std::vector<int> neighbours(ofd_xml *element, size_t count, bool before)
{
    std::vector<int> found;
    for (int objects = 0; element && found.size() < count && objects < 1000; ++objects) {
        element = before ? fz_xml_prev(element) : fz_xml_next(element);
        if (!fz_xml_is_tag(element, "TextObject"))
            continue;
        const std::vector<int> characters = charactersOf(element);
        found.insert(before ? found.begin() : found.end(), characters.begin(), characters.end());
    }
    return found;
}

// Shows "*" in place of the characters of a keyword, also when it runs over several text objects.
static void hideKeyword(const std::string &keyword, ofd_xml *element, std::vector<ofd_glyph> &glyphs)
{
    std::vector<int> hidden;
    appendCharacters(keyword.c_str(), hidden);
    if (hidden.empty())
        return;
    std::vector<int> text = neighbours(element, hidden.size() - 1, true);
    const size_t own = text.size();
    for (const ofd_glyph &glyph : glyphs)
        if (glyph.unicode >= 0)
            text.push_back(glyph.unicode);
    const std::vector<int> after = neighbours(element, hidden.size() - 1, false);
    text.insert(text.end(), after.begin(), after.end());

    std::vector<bool> masked(text.size());
    for (auto at = text.begin();; at += long(hidden.size())) {
        at = std::search(at, text.end(), hidden.begin(), hidden.end());
        if (at == text.end())
            break;
        std::fill_n(masked.begin() + (at - text.begin()), hidden.size(), true);
    }
    size_t character = own;
    bool before = false;
    for (ofd_glyph &glyph : glyphs) {
        const bool hide = glyph.unicode < 0 ? before : masked[character];
        character += glyph.unicode >= 0;
        before = hide;
        if (!hide)
            continue;
        bool joined = glyph.glyph < 0; // then the glyph before would show it
        glyph.glyph = 0;
        glyph.unicode = glyph.unicode < 0 ? -1 : '*';
        for (ofd_glyph *part = &glyph; joined && part > glyphs.data();) {
            --part;
            joined = part->glyph < 0;
            part->glyph = 0;
            part->unicode = '*';
        }
    }
}

// ---- placing ----

static void placeTextCode(const TextCode &code, int index, float *x, float *y, ofd_text_layout *layout)
{
    size_t step = 0;
    if (layout->glyphs.empty()) // most objects have one code
        layout->glyphs.reserve(code.slots.size());
    for (size_t i = 0; i < code.slots.size();) {
        // Characters of a ligature without offsets of their own share its room.
        size_t end = i + 1;
        while (end < code.slots.size() && !code.slots[end].advances)
            ++end;
        const bool moves = code.slots[i].advances && step < code.dx.size();
        const float dx = moves ? code.dx[step] / float(end - i) : 0;
        const float dy = moves ? code.dy[step] / float(end - i) : 0;
        step += moves;
        for (; i < end; ++i) {
            layout->glyphs.push_back({ nullptr, code.slots[i].glyph, code.slots[i].unicode, index, *x, *y, dx,
                dy, code.spread, 0, 1, 0, false });
            *x += dx;
            *y += dy;
        }
    }
}

// Reads all that needs no font. Never raises.
static void readText(ofd_xml *element, ofd_text_layout *layout)
{
    GlyphLists lists;
    int codes = 0;
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child))
        codes += fz_xml_is_tag(child, "TextCode");
    if (codes == 1)
        for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child))
            if (fz_xml_is_tag(child, "CGTransform"))
                readGlyphList(child, 0, lists);
    int position = 0, index = 0;
    float x = 0, y = 0, startX = 0, startY = 0;
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child)) {
        if (codes > 1 && fz_xml_is_tag(child, "CGTransform"))
            readGlyphList(child, position, lists);
        if (!fz_xml_is_tag(child, "TextCode"))
            continue;
        const char *text = kw_xml_get_text(fz_xml_down(child));
        if (text && (*text == '\n' || *text == '\r')) // an XML formatter's line and indent
            text += strspn(text, " \t\r\n");
        x = startX = ofd_float_attribute(child, "X", startX);
        y = startY = ofd_float_attribute(child, "Y", startY);
        if (text && *text && layout->glyphs.size() < mostCharacters) {
            TextCode code;
            readTextCode(child, text, &position, lists, layout->style, code);
            placeTextCode(code, index, &x, &y, layout);
        }
        ++index;
    }
}

// The room of a Latin letter where the document tells none, but its missing font is known; else 0.
static float knownRoom(const ofd_text_style &style, const ofd_glyph &glyph)
{
    const bool half = style.font->half_letters && glyph.unicode >= ' ' && kw_is_latin(glyph.unicode);
    return half ? style.size * style.hscale / 2 : 0;
}

static bool isLatin(const ofd_glyph &glyph)
{
    return glyph.unicode > ' ' && kw_is_latin(glyph.unicode) && glyph.advance > 0;
}

// Whether all letters of the missing font are half as wide as they are high, as far as their steps tell it. A
// single one proves nothing: so is many a "c".
static bool areHalfWide(const ofd_text_layout *layout)
{
    const ofd_text_style &style = layout->style;
    const float em = style.size * style.hscale, half = em / 2;
    bool isTyped = true; // with the stand-in, whose widths the steps are
    bool tells = style.font->half_letters;
    for (const ofd_glyph &glyph : layout->glyphs) {
        const float step = std::hypot(glyph.dx, glyph.dy);
        if (!isLatin(glyph) || step <= 0 || glyph.spread)
            continue;
        if (std::fabs(step - half) >= half * 0.04f)
            return false;
        isTyped = isTyped && std::fabs(step - glyph.advance) < em / 500;
        tells = tells || std::fabs(glyph.advance - half) > half / 5;
    }
    return tells && !isTyped;
}

// A stand-in's letter fits the room that the document leaves for the missing font's.
static void fitGlyph(const ofd_text_style &style, bool half_wide, const ofd_glyph *before, ofd_glyph *glyph)
{
    if (!style.font->missing || !isLatin(*glyph))
        return;
    const float em = style.size * style.hscale, half = em / 2;
    float room = std::hypot(glyph->dx, glyph->dy);
    if (room <= 0 && before && !glyph->spread && kw_is_latin(before->unicode)) // the last letter
        room = half_wide ? half : glyph->advance * before->stretch;
    if (room <= 0)
        room = knownRoom(style, *glyph);
    if (room <= 0)
        return;
    if (room < glyph->advance)
        glyph->stretch = std::max(room / glyph->advance, 0.5f);
    else if (style.font->half_width && style.char_direction == 0 && std::fabs(room - half) < half * 0.04f)
        glyph->indent = (room - glyph->advance) / 2;
    if (glyph->stretch < 0.99f || glyph->indent > em / 100) {
        float &least = style.font->rooms.emplace(glyph->unicode, room / em).first->second;
        least = std::min(least, room / em);
    }
}

static void spreadGlyphs(ofd_text_layout *layout)
{
    const ofd_text_style &style = layout->style;
    const int way = style.read_direction ? style.read_direction : style.char_direction;
    const bool upright = (way - style.char_direction) % 180; // below each other
    const fz_point along = fz_transform_vector(fz_make_point(1, 0), fz_rotate(float(way)));
    float behind = 0;
    int code = -1;
    for (ofd_glyph &glyph : layout->glyphs) {
        if (glyph.code != code)
            behind = 0;
        code = glyph.code;
        if (!glyph.spread)
            continue;
        const float known = knownRoom(style, glyph);
        float width = known > 0 ? known : glyph.advance;
        if (known > 0)
            style.font->rooms.emplace(glyph.unicode, 0.5f);
        if (width <= 0 && glyph.glyph >= 0 && glyph.unicode >= 0)
            width = (glyph.unicode < 128 ? 0.5f : 1) * style.size * style.hscale;
        if (upright)
            width = style.size;
        glyph.dx = along.x * width;
        glyph.dy = along.y * width;
        glyph.x += along.x * behind;
        glyph.y += along.y * behind;
        behind += width;
    }
}

static bool standsAbove(int unicode)
{
    return hb_unicode_general_category(hb_unicode_funcs_get_default(), hb_codepoint_t(unicode))
        == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK;
}

// A name that a sign is missing from would look like a shorter one: where no font has it, a box is left, one
// for a letter and what stands above it.
static void chooseBox(fz_context *ctx, ofd_document *doc, const ofd_text_style &style,
    const ofd_glyph *before, ofd_glyph *glyph)
{
    if (kw_is_unseen(glyph->unicode) || kw_changes_neighbours(glyph->unicode))
        return;
    glyph->boxed = true;
    glyph->glyph = -1;
    if (!before || !before->boxed || !standsAbove(glyph->unicode))
        glyph->glyph = ofd_encode_character(
            ctx, doc, style.font, style.weight, style.italic, ofd_empty_box, &glyph->font);
}

static void chooseGlyphs(fz_context *ctx, ofd_document *doc, ofd_text_layout *layout)
{
    const ofd_text_style &style = layout->style;
    fz_font *font = ofd_styled_font(ctx, doc, style.font, style.weight, style.italic);
    const bool byCharacter = std::all_of(layout->glyphs.begin(), layout->glyphs.end(),
        [](const ofd_glyph &glyph) { return glyph.glyph == 0 && glyph.unicode >= 0; });
    for (ofd_glyph &glyph : layout->glyphs) {
        if (glyph.glyph < 0)
            continue;
        glyph.font = font;
        if (glyph.glyph > 0 && style.font->missing)
            style.font->foreign_glyphs = true;
        glyph.glyph = ofd_listed_glyph(style.font, font, glyph.glyph);
        if (!glyph.glyph && glyph.unicode >= 0)
            glyph.glyph = ofd_encode_character(
                ctx, doc, style.font, style.weight, style.italic, glyph.unicode, &glyph.font);
        const ofd_glyph *const before = &glyph == layout->glyphs.data() ? nullptr : &glyph - 1;
        if (glyph.glyph <= 0) {
            glyph.font = font;
            chooseBox(ctx, doc, style, before, &glyph);
        }
        if (glyph.glyph <= 0) {
            glyph.font = nullptr;
            continue;
        }
        glyph.advance = fz_advance_glyph(ctx, glyph.font, glyph.glyph, 0) * style.size * style.hscale;
    }
    const bool halfWide = style.font->missing && areHalfWide(layout);
    for (ofd_glyph &glyph : layout->glyphs)
        fitGlyph(style, halfWide, &glyph == layout->glyphs.data() ? nullptr : &glyph - 1, &glyph);
    if (byCharacter)
        ofd_shape_letters(ctx, layout);
    spreadGlyphs(layout);
}

int ofd_char_direction(ofd_xml *element)
{
    // Letters of a negative size are upside down, most often under a matrix that turns them back.
    return ofd_int_attribute(element, "CharDirection", 0)
        + (ofd_float_attribute(element, "Size", 0) < 0 ? 180 : 0);
}

ofd_text_layout *ofd_layout_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    const float size = ofd_float_attribute(element, "Size", 0);
    if (size == 0)
        return nullptr;
    ofd_text_layout *layout = new ofd_text_layout;
    const char *italic = fz_xml_att(element, "Italic");
    ofd_text_style &style = layout->style;
    style.size = std::fabs(size);
    style.hscale = ofd_float_attribute(element, "HScale", 1);
    if (style.hscale <= 0)
        style.hscale = 1;
    style.weight = std::clamp(ofd_int_attribute(element, "Weight", 0), 0, 1000);
    style.read_direction = ofd_int_attribute(element, "ReadDirection", 0);
    style.char_direction = ofd_char_direction(element);
    readText(element, layout);
    if (!doc->hidden_keyword.empty())
        hideKeyword(doc->hidden_keyword, element, layout->glyphs);
    if (layout->glyphs.empty()) {
        delete layout;
        return nullptr;
    }
    fz_try(ctx)
    {
        style.font = ofd_load_font_res(ctx, doc, page, fz_xml_att(element, "Font"));
        style.italic = italic ? !ofd_is_false(italic) : style.font->italic;
        chooseGlyphs(ctx, doc, layout);
    }
    fz_catch(ctx)
    {
        delete layout;
        fz_rethrow(ctx);
    }
    return layout;
}

void ofd_drop_text_layout(ofd_text_layout *layout) { delete layout; }

float ofd_text_width(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    ofd_text_layout *layout = nullptr;
    fz_var(layout);
    fz_try(ctx) layout = ofd_layout_text(ctx, doc, page, element);
    fz_catch(ctx) fz_warn(ctx, "a text cannot be measured: %s", fz_caught_message(ctx));
    float begin = 0, end = 0;
    for (size_t i = 0; layout && i < layout->glyphs.size(); ++i) {
        const ofd_glyph &glyph = layout->glyphs[i];
        begin = i ? std::min(begin, glyph.x) : glyph.x;
        end = std::max(i ? end : glyph.x, glyph.x + glyph.advance * glyph.stretch);
    }
    ofd_drop_text_layout(layout);
    return end - begin;
}
