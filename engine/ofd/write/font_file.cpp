/*
 * Builds a complete OpenType font in memory from the outlines of chosen glyphs. ofd_new_font_file
 * adds an empty glyph first and then one for each entry of the plan, so the place in Parts::glyphs
 * is the number in the file. addGlyph lets MuPDF walk an outline, whose callbacks turn it into a
 * Type 2 program through Program. assemble then derives the tables from these glyphs, the plan's
 * characters and the metrics, and HarfBuzz joins them. The glyph count is repeated in several
 * tables and has to agree between them.
 */
#include "engine/ofd/write/font_file.h"

#include "engine/fitz/character_map.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/font_bytes.h"
#include "engine/fitz/letter_shape.h"

#include <algorithm>
#include <cmath>
#include <hb.h>
#include <map>
#include <string>

namespace {

const int em = 1000;
const size_t mostArguments = 46; // that an operator of a glyph program may take

// ---- bytes ----

constexpr auto put = kw_add_number;

// A number as glyph programs and dictionaries have it.
void putOperand(std::string *out, int value)
{
    // Small values take one byte, those up to 1131 on either side of zero two, the rest three. So
    // 0 becomes 139, and 500 becomes 248 136, as 500 - 108 = 392 = 1 * 256 + 136.
    if (value >= -107 && value <= 107) {
        put(out, unsigned(value + 139), 1);
    } else if (value >= 108 && value <= 1131) {
        put(out, unsigned(value - 108) + (247 << 8), 2);
    } else if (value <= -108 && value >= -1131) {
        put(out, unsigned(-value - 108) + (251 << 8), 2);
    } else {
        // This form holds 16 bits with a sign. The clamps on widths and coordinates keep them
        // within it.
        put(out, 28, 1);
        put(out, unsigned(value), 2);
    }
}

// An INDEX of CFF: the count, the size of an offset, one offset more than there are items, then
// the items. Offsets count from 1, so items of 3 and 2 bytes give 1, 4 and 6. An empty one is just
// its count.
void putIndex(std::string *out, const std::vector<std::string> &items)
{
    put(out, unsigned(items.size()), 2);
    if (items.empty())
        return;
    unsigned offset = 1;
    put(out, 4, 1);
    put(out, offset, 4);
    for (const std::string &item : items)
        put(out, offset += unsigned(item.size()), 4);
    for (const std::string &item : items)
        *out += item;
}

// ---- glyphs ----

// A path as a program for one glyph. Steps of one kind share an operator.
struct Program {
    std::string bytes;
    // Distances from point to point that wait here, since an operator follows its arguments.
    std::vector<int> arguments;
    int pending = 0; // the operator of the arguments
    // The last point as rounded. Steps are taken from it, so that rounding does not add up along a
    // path.
    int x = 0, y = 0;

    void finish()
    {
        for (const int argument : arguments)
            putOperand(&bytes, argument);
        if (pending)
            bytes += char(pending);
        arguments.clear();
        pending = 0;
    }
    void step(int operation, std::initializer_list<float> points)
    {
        // Seven curves fill 42 arguments; an eighth would make 48 and gets a new operator. Lines
        // share one for up to 23 points.
        if (pending != operation || arguments.size() + points.size() > mostArguments)
            finish();
        pending = operation;
        for (auto point = points.begin(); point != points.end(); point += 2) {
            const int toX = rounded(point[0]), toY = rounded(point[1]);
            arguments.push_back(toX - x);
            arguments.push_back(toY - y);
            x = toX;
            y = toY;
        }
    }
    // Two points are at most 30000 apart this way, which still fits the 16 bits of an operand.
    static int rounded(float value) { return int(std::lround(std::clamp(value, -15000.f, 15000.f))); }
};

enum { MOVE = 21, LINE = 5, CURVE = 8, END = 14 };

// A move takes just one point, so it is finished at once; a second one would otherwise add its
// arguments to the first. The null entries at the end let MuPDF break other kinds of segments down
// into these.
const fz_path_walker walker = { [](fz_context *, void *to, float x, float y) {
                                   static_cast<Program *>(to)->finish();
                                   static_cast<Program *>(to)->step(MOVE, { x, y });
                                   static_cast<Program *>(to)->finish();
                               },
    [](fz_context *, void *to, float x, float y) {
        static_cast<Program *>(to)->step(LINE, { x, y });
    },
    [](fz_context *, void *to, float x1, float y1, float x2, float y2, float x3, float y3) {
        static_cast<Program *>(to)->step(CURVE, { x1, y1, x2, y2, x3, y3 });
    },
    [](fz_context *, void *) {}, // shapes close by themselves
    nullptr, nullptr, nullptr, nullptr };

struct Glyph {
    int width = 0;
    std::string program;
};

// What the file is made of while the source font is asked, which may raise.
struct Parts {
    std::vector<Glyph> glyphs;
    // Here and not local to addGlyph: MuPDF raises by longjmp, which runs no destructors.
    Program program;
    // Has an area from the start, so that a font of blanks has one too.
    fz_rect box = { 0, 0, 1, 1 };
    std::string file;
};

// A letter with a shape of its own is copied from that. One without is the source's glyph,
// stretched sideways only. The caller drops the path, which may be null.
fz_path *newOutline(fz_context *ctx, fz_font *font, int number, const ofd_drawn_letter *letter)
{
    const fz_matrix size = fz_scale(em, em);
    if (!letter)
        return fz_outline_glyph(ctx, font, number, size);
    if (!letter->shape)
        return fz_outline_glyph(ctx, font, letter->glyph, fz_pre_scale(size, letter->stretch, 1));
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx) kw_append_path(ctx, path, letter->shape, size);
    fz_catch(ctx)
    {
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    return path;
}

// A negative number gives a glyph without width or shape. One whose outline is null still keeps
// its width, so that letters behind it stay in place.
void addGlyph(
    fz_context *ctx, fz_font *font, int number, Parts *parts, const ofd_drawn_letter *letter = nullptr)
{
    Glyph &glyph = parts->glyphs.emplace_back();
    parts->program = Program();
    if (number >= 0) {
        glyph.width = std::clamp(
            int(std::lround((letter ? letter->width : fz_advance_glyph(ctx, font, number, 0)) * em)), 0,
            30000);
        fz_path *path = newOutline(ctx, font, number, letter);
        if (path) {
            parts->box = fz_union_rect(parts->box, fz_bound_path(ctx, path, nullptr, fz_identity));
            fz_walk_path(ctx, path, &walker, &parts->program);
            fz_drop_path(ctx, path);
        }
    }
    parts->program.finish();
    // The width stands before the arguments of the first operator. It is left out when 0, the
    // default that outlines() sets; else it counts from a nominal width, which is 0 as well, so
    // 500 is written as 500.
    if (glyph.width)
        putOperand(&glyph.program, glyph.width);
    glyph.program += parts->program.bytes + char(END);
}

// ---- tables ----

// A dictionary entry whose value is an offset, always as long.
void putOffset(std::string *out, size_t offset)
{
    // The fixed five bytes let outlines() compute offsets before the dictionary that holds them is
    // written.
    put(out, 29, 1);
    put(out, unsigned(offset), 4);
}

// Makes the CFF table. Its pieces are found by offsets from its beginning, so the sums below must
// follow the order in which the last line joins them.
std::string outlines(const Parts &parts, const std::string &name)
{
    const unsigned ownStrings = 391; // behind those that every reader knows
    const size_t count = parts.glyphs.size();
    std::vector<std::string> programs, names;
    for (const Glyph &glyph : parts.glyphs)
        programs.push_back(glyph.program);
    for (size_t i = 1; i < count; ++i)
        names.push_back("g" + std::to_string(i));
    std::string head("\1\0\4\4", 4), strings, charset, glyphs;
    putIndex(&head, { name });
    putIndex(&strings, names);
    put(&strings, 0, 2); // no shared subroutines
    if (count > 1) {
        // With glyphs 0 to 3, the names g1 to g3 are strings 391 to 393: the range starts at 391
        // and has 2 more. Glyph 0 is not listed.
        put(&charset, 2, 1); // one range
        put(&charset, ownStrings, 2);
        put(&charset, unsigned(count) - 2, 2);
    }
    putIndex(&glyphs, programs);
    std::string settings; // widths are written with each glyph
    putOperand(&settings, 0);
    settings += char(20);

    // In the order of the entries below: an offset takes 5 bytes, an operator 1, and the size of
    // the settings, which is 2, takes 1.
    const size_t topLength = 5 + 1 + 5 + 1 + 1 + 5 + 1;
    // Where the charset begins. The INDEX around the dictionary adds 2 bytes for its count, 1 for
    // the offset size and 8 for two offsets; `strings` already includes the empty INDEX of
    // subroutines.
    const size_t after = head.size() + 2 + 1 + 8 + topLength + strings.size();
    std::string top;
    putOffset(&top, count > 1 ? after : 0);
    top += char(15);
    putOffset(&top, after + charset.size());
    top += char(17);
    putOperand(&top, int(settings.size()));
    putOffset(&top, after + charset.size() + glyphs.size());
    top += char(18);
    putIndex(&head, { top });
    return head + strings + charset + glyphs + settings;
}

struct Metrics {
    int ascent, descent; // the latter below 0
    bool bold, italic;
};

std::string names(const std::string &name, const Metrics &metrics)
{
    const int ids[] = { 1, 2, 4, 6 }; // family, style, full name, PostScript name
    // Where others stand in for letters that it lacks, they get its style by this name.
    const char *const styles[] = { "Regular", "Bold", "Italic", "Bold Italic" };
    std::string records, texts;
    for (const int id : ids) {
        const std::string text = id == 2 ? styles[metrics.bold + 2 * metrics.italic] : name;
        for (const unsigned value :
            { 3u, 1u, 0x409u, unsigned(id), 2 * unsigned(text.size()), unsigned(texts.size()) })
            put(&records, value, 2);
        for (const char letter : text)
            put(&texts, (unsigned char)letter, 2);
    }
    std::string table;
    for (const unsigned value : { 0u, 4u, 6 + unsigned(records.size()) })
        put(&table, value, 2);
    return table + records + texts;
}

std::string head(const fz_rect &box, const Metrics &metrics)
{
    std::string table;
    for (const unsigned value : { 0x10000u, 0x10000u, 0u, 0x5f0f3cf5u })
        put(&table, value, 4);
    put(&table, 3, 2);
    put(&table, em, 2);
    table.append(16, '\0'); // dates
    for (const float side : { box.x0, box.y0, box.x1, box.y1 })
        put(&table, unsigned(std::lround(std::clamp(side, -15000.f, 15000.f))), 2);
    put(&table, unsigned(metrics.bold | metrics.italic << 1), 2);
    for (const unsigned value : { 8u, 2u, 0u, 0u })
        put(&table, value, 2);
    return table;
}

std::string horizontalHead(const Metrics &metrics, unsigned count)
{
    std::string table;
    put(&table, 0x10000, 4);
    put(&table, unsigned(metrics.ascent), 2);
    put(&table, unsigned(metrics.descent), 2);
    put(&table, 0, 2);
    put(&table, em, 2); // widest advance
    table.append(6, '\0');
    put(&table, 1, 2); // upright caret
    table.append(14, '\0');
    // As many as there are glyphs, since assemble writes a width for each of them.
    put(&table, count, 2);
    return table;
}

// Needs at least one character, which assemble sees to; else the first would lie above the last.
// Characters beyond 16 bits count as 0xffff: 0x41 and 0x20000 give a range of 0x41 to 0xffff.
std::string systemMetrics(const ofd_font_plan &plan, const Metrics &metrics)
{
    int first = 0xffff, last = 0;
    for (const auto &[character, glyph] : plan.characters) {
        first = std::min(first, character);
        last = std::max(last, std::min(character, 0xffff));
    }
    std::string table;
    for (const unsigned value : { 4u, unsigned(em) / 2, metrics.bold ? 700u : 400u, 5u, 0u })
        put(&table, value, 2);
    for (const unsigned value : { 650u, 600u, 0u, 75u, 650u, 600u, 0u, 350u, 50u, 300u, 0u })
        put(&table, value, 2);
    table.append(10 + 16, '\0'); // kind of letters, ranges of characters
    table += "KWPW";
    put(&table, metrics.bold || metrics.italic ? unsigned(metrics.bold << 5 | metrics.italic) : 0x40, 2);
    for (const int value :
        { first, last, metrics.ascent, metrics.descent, 0, metrics.ascent, -metrics.descent })
        put(&table, unsigned(value), 2);
    table.append(8, '\0');
    for (const unsigned value : { 500u, 700u, 0u, 32u, 1u })
        put(&table, value, 2);
    return table;
}

// Takes the plan by value, since it may add a blank to it.
void assemble(Parts *parts, const std::string &name, ofd_font_plan plan, const Metrics &metrics)
{
    if (plan.characters.empty()) // browsers refuse a font without any
        plan.characters[' '] = 0;
    const unsigned count = unsigned(parts->glyphs.size());
    std::string widths, limits, post;
    for (const Glyph &glyph : parts->glyphs)
        put(&widths, unsigned(glyph.width) << 16, 4);
    put(&limits, 0x5000, 4);
    put(&limits, count, 2);
    put(&post, 0x30000, 4);
    post.append(4, '\0');
    put(&post, unsigned(-100 * 65536 + 50), 4); // underline
    post.append(20, '\0');
    const struct {
        const char *tag;
        const std::string bytes;
    } tables[] = { { "CFF ", outlines(*parts, name) }, { "OS/2", systemMetrics(plan, metrics) },
        { "cmap",
            kw_new_character_table(std::map<unsigned, int>(plan.characters.begin(), plan.characters.end())) },
        { "head", head(parts->box, metrics) }, { "hhea", horizontalHead(metrics, count) }, { "hmtx", widths },
        { "maxp", limits }, { "name", names(name, metrics) }, { "post", post } };
    hb_face_t *face = hb_face_builder_create();
    for (const auto &table : tables) {
        // The blobs point into `tables` without a copy, so those strings must live until
        // hb_face_reference_blob has joined the file. The face holds its own reference to a blob.
        hb_blob_t *blob = hb_blob_create(
            table.bytes.data(), unsigned(table.bytes.size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
        hb_face_builder_add_table(face, hb_tag_from_string(table.tag, -1), blob);
        hb_blob_destroy(blob);
    }
    hb_blob_t *file = hb_face_reference_blob(face);
    unsigned length = 0;
    const char *bytes = hb_blob_get_data(file, &length);
    // When HarfBuzz has no memory the blob is empty, and so is the file; ofd_new_font_file raises
    // on that.
    parts->file.assign(bytes ? bytes : "", length);
    hb_blob_destroy(file);
    hb_face_destroy(face);
}

// Font programs know only these letters in names.
std::string plainName(const char *name)
{
    // "Sim Sun,Bold" becomes "SimSunBold".
    std::string plain;
    for (; *name; ++name)
        if (isalnum((unsigned char)*name) || *name == '-')
            plain += *name;
    return plain.empty() ? "Font" : plain.substr(0, 60);
}

} // namespace

fz_buffer *ofd_new_font_file(fz_context *ctx, fz_font *font, const char *name, const ofd_font_plan &plan)
{
    return kw_with_new<Parts>(ctx, [=, &plan](Parts *parts) {
        // Must come first: plan.glyphs[i] then gets the number i + 1, by which plan.characters
        // names it.
        addGlyph(ctx, font, -1, parts);
        for (size_t i = 0; i < plan.glyphs.size(); ++i) {
            const auto letter = plan.letters.find(plan.glyphs[i]);
            addGlyph(
                ctx, font, plan.glyphs[i], parts, letter == plan.letters.end() ? nullptr : &letter->second);
        }
        const bool open = font->ft_face; // else nothing but its name may be left
        const float above = open ? fz_font_ascender(ctx, font) : 0.88f,
                    below = open ? fz_font_descender(ctx, font) : 0.12f;
        // Heights stay within 500 to 2000 and depths within 100 to 1000, whatever the font claims.
        // The depth may come with either sign.
        const Metrics metrics = { int(std::clamp(above, 0.5f, 2.f) * em),
            -int(std::clamp(std::fabs(below), 0.1f, 1.f) * em), bool(fz_font_is_bold(ctx, font)),
            bool(fz_font_is_italic(ctx, font)) };
        assemble(parts, plainName(name), plan, metrics);
        if (parts->file.empty())
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "no memory for a font file");
        return fz_new_buffer_from_copied_data(
            ctx, reinterpret_cast<const unsigned char *>(parts->file.data()), parts->file.size());
    });
}
