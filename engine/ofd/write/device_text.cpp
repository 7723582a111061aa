// Text objects. A run of glyphs on one line becomes one object, with the place of every character.
#include "engine/fitz/font_rules.h"
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/seen_picture.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"
#include "engine/records/text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

const int thousandths = 1000; // places are written to a thousandth of a millimetre

// The glyphs [from, to) of a span, as one object writes them.
struct Run {
    const fz_text_span *span;
    int from, to;
    ofd_written_font *font;
    float size;
    fz_matrix ctm;   // of the object
    fz_matrix place; // from the span's places to the object's
    bool seen;
};

// The size in millimetres and what else the letters go through.
bool readMatrix(const fz_text_span *span, fz_matrix ctm, Run *run)
{
    const fz_matrix m = fz_concat(fz_make_matrix(span->trm.a, span->trm.b, span->trm.c, span->trm.d, 0, 0),
        fz_make_matrix(ctm.a, ctm.b, ctm.c, ctm.d, 0, 0));
    const float exact = std::hypot(m.c, m.d);
    run->size = std::round(exact * thousandths) / thousandths;
    run->ctm = fz_make_matrix(m.a / exact, m.b / exact, -m.c / exact, -m.d / exact, 0, 0);
    if (!(run->size > 0) || std::fabs(run->ctm.a * run->ctm.d - run->ctm.b * run->ctm.c) < 1e-5f)
        return false;
    run->place = fz_concat(ctm, fz_invert_matrix(run->ctm));
    return true;
}

fz_point placeOf(const Run &run, int item)
{
    return fz_transform_point_xy(run.span->items[item].x, run.span->items[item].y, run.place);
}

bool isUpright(fz_matrix m)
{
    const float exact = 5e-5f;
    return std::fabs(m.a - 1) < exact && std::fabs(m.b) < exact && std::fabs(m.c) < exact
        && std::fabs(m.d - 1) < exact;
}

// Behind a glyph come the further characters that it shows, without a glyph.
int endOfGroup(const Run &run, int item)
{
    const fz_text_item *items = run.span->items;
    int end = item + 1;
    while (end < run.span->len && items[end].gid < 0)
        ++end;
    return end;
}

float advanceOf(fz_context *ctx, const Run &run, int item)
{
    const int glyph = run.span->items[item].gid;
    const auto letter = run.font->plan.letters.find(glyph);
    if (letter != run.font->plan.letters.end())
        return letter->second.width * run.size;
    return glyph < 0 ? 0 : fz_advance_glyph(ctx, run.span->font, glyph, 0) * run.size;
}

// The end of the run that begins at `run->from`: where the line ends, or leaves a gap such as between
// columns.
bool isBeyond(const ofd_page_device *device, const Run &run, fz_matrix ctm, int item)
{
    fz_matrix letter = run.span->trm;
    letter.e = run.span->items[item].x;
    letter.f = run.span->items[item].y;
    return kw_is_letter_beyond(fz_concat(letter, ctm), device->clips->bounds);
}

void findEnd(fz_context *ctx, const ofd_page_device *device, fz_matrix ctm, Run *run)
{
    const bool vertical = run->span->wmode;
    const fz_point start = placeOf(*run, run->from);
    fz_point before = start;
    int last = run->from;
    run->to = endOfGroup(*run, run->from);
    while (run->to < run->span->len) {
        const fz_point at = placeOf(*run, run->to);
        const float aside = vertical ? at.x - start.x : at.y - start.y;
        const float step = vertical ? at.y - before.y : at.x - before.x;
        const float room = vertical ? run->size : advanceOf(ctx, *run, last);
        if (std::fabs(aside) > 0.02f || step > room + run->size || step < -run->size / 2
            || isBeyond(device, *run, ctm, run->to))
            return;
        before = at;
        last = run->to;
        run->to = endOfGroup(*run, run->to);
    }
}

// ---- characters ----

bool hasShape(fz_context *ctx, const Run &run, int glyph)
{
    const auto letter = run.font->plan.letters.find(glyph);
    const bool known = letter != run.font->plan.letters.end();
    fz_path *const own = known ? letter->second.shape : nullptr;
    fz_path *const shape = own
        ? fz_keep_path(ctx, own)
        : kw_new_letter_shape(ctx, run.span->font, known ? letter->second.glyph : glyph, fz_identity);
    const bool shows = shape && !fz_is_empty_rect(fz_bound_path(ctx, shape, nullptr, fz_identity));
    fz_drop_path(ctx, shape);
    return shows;
}

// Some files name radicals for the letters that look the same. A character may have further glyphs. Where
// letters are only numbered, one of them has the number of a blank.
int characterOf(fz_context *ctx, const Run &run, int item)
{
    const fz_text_item &it = run.span->items[item];
    if (it.ucs == -1)
        return kw_no_letter;
    const bool misnamed = run.seen && run.font->embed && it.gid >= 0 && kw_is_unseen(it.ucs)
        && hasShape(ctx, run, it.gid);
    if (misnamed)
        return 0xfffd;
    return it.ucs == '\t' ? ' ' : kw_radical_letter(it.ucs); // as some programs name the blank
}

// Whether readers find the glyph by its character alone. The first glyph of a character is the one.
bool isFoundByCharacter(fz_context *ctx, const Run &run, int item, int end)
{
    const fz_text_item &it = run.span->items[item];
    const int character = ofd_xml_character(characterOf(ctx, run, item)),
              glyph = ofd_glyph_of(run.font, it.gid);
    if (end != item + 1 || character == 0xfffd || character == kw_no_letter)
        return false;
    return run.font->plan.characters.try_emplace(character, glyph).first->second == glyph;
}

bool isBlank(int character) { return character == ' ' || character == 0xa0 || character == 0x3000; }

// Where the room behind a glyph begins, if those before reach to `end`: marks above and below letters have
// none.
float endBehind(fz_context *ctx, const Run &run, int item, float end)
{
    return std::max(end, placeOf(run, item).x + advanceOf(ctx, run, item));
}

// Between the letters of a run, by their size.
struct Gaps {
    std::vector<float> *all;
    float usual = -1, least = 0; // not asked for yet
};

void findGaps(fz_context *ctx, const Run &run, Gaps *gaps)
{
    float end = placeOf(run, run.from).x, least = run.size;
    gaps->all->clear();
    for (int item = run.from, next; (next = endOfGroup(run, item)) < run.to; item = next) {
        end = endBehind(ctx, run, item, end);
        const float gap = (placeOf(run, next).x - end) / run.size;
        least = std::min(least, gap);
        if (ofd_tells_gap(run.span->items[item].ucs, run.span->items[next].ucs))
            gaps->all->push_back(gap);
    }
    gaps->least = std::max(least, 0.f);
    gaps->usual = ofd_usual_gap(*gaps->all);
}

// Many programs leave room between words and write no blank: here it becomes one, so that words stay words.
void addBlank(
    fz_context *ctx, const Run &run, float end, int item, Gaps *gaps, std::vector<ofd_text_code> *codes)
{
    const int before = codes->back().character, next = characterOf(ctx, run, item);
    const float gap = (placeOf(run, item).x - end) / run.size;
    if (run.span->wmode || gap <= ofd_least_word_gap || isBlank(before) || isBlank(next))
        return;
    if (gaps->usual < 0)
        findGaps(ctx, run, gaps);
    // A title has room between all of its letters.
    if (gap > ofd_word_gap(before, next, gaps->usual) && gap - gaps->least > ofd_least_word_gap)
        codes->push_back({ ' ', double(end), 0, 0, false });
}

void addGroup(fz_context *ctx, const Run &run, int item, int end, std::vector<ofd_text_code> *codes)
{
    const fz_text_item *items = run.span->items;
    const fz_point place = placeOf(run, item);
    const char *letters = end == item + 1 && (!run.seen || run.font->embed)
        ? kw_ligature_letters(items[item].ucs)
        : nullptr;
    if (letters) { // as the characters that people search for
        const int count = int(strlen(letters));
        const float part = run.span->wmode ? 0 : advanceOf(ctx, run, item) / float(count);
        for (int i = 0; i < count; ++i)
            codes->push_back({ letters[i], double((run.span->wmode ? place.y : place.x) + part * float(i)),
                i ? 0 : item, i ? 0 : end, run.seen });
        return;
    }
    const bool listed = run.seen && run.font->embed && items[item].gid >= 0
        && !isFoundByCharacter(ctx, run, item, end);
    codes->push_back(
        { characterOf(ctx, run, item), double(run.span->wmode ? place.y : place.x), item, end, listed });
    // Further characters share the room of the glyph.
    const float part = run.span->wmode || end == item + 1 ? 0 : advanceOf(ctx, run, item) / float(end - item);
    for (int i = item + 1; i < end; ++i)
        codes->push_back(
            { characterOf(ctx, run, i), double(place.x + part * float(i - item)), 0, 0, listed });
}

// Such a blank marks where a word may be divided, or where its letters change their shape.
bool takesNoRoom(fz_context *ctx, const Run &run, int item)
{
    const int next = endOfGroup(run, item);
    return !run.span->wmode && next < run.to && isBlank(characterOf(ctx, run, item))
        && !isBlank(characterOf(ctx, run, next))
        && std::fabs(placeOf(run, next).x - placeOf(run, item).x) < 0.05f * run.size;
}

void readCodes(fz_context *ctx, const Run &run, Gaps gaps, std::vector<ofd_text_code> *codes)
{
    codes->clear();
    float reached = placeOf(run, run.from).x;
    for (int item = run.from; item < run.to; item = endOfGroup(run, item)) {
        if (takesNoRoom(ctx, run, item) && item > run.from)
            continue;
        if (item > run.from)
            addBlank(ctx, run, reached, item, &gaps, codes);
        addGroup(ctx, run, item, endOfGroup(run, item), codes);
        reached = endBehind(ctx, run, item, reached);
    }
}

// ---- as XML ----

void putGlyphs(fz_context *ctx, fz_buffer *out, const Run &run, const std::vector<ofd_text_code> &codes)
{
    const auto isSingle = [&](size_t i) {
        const bool goesOn = i + 1 < codes.size() && codes[i + 1].listed && !codes[i + 1].end;
        return codes[i].listed && codes[i].end == codes[i].item + 1 && !goesOn;
    };
    for (size_t i = 0; i < codes.size();) {
        size_t end = i + 1;
        if (!codes[i].listed) {
            i = end;
            continue;
        }
        // Glyphs of one character each share a list; others have their own.
        while (end < codes.size() && (isSingle(i) ? isSingle(end) : codes[end].listed && !codes[end].end))
            ++end;
        const int first = codes[i].item, last = codes[end - 1].end ? codes[end - 1].end : codes[i].end;
        int glyphs = 0;
        for (int item = first; item < last; ++item)
            glyphs += run.span->items[item].gid >= 0;
        fz_append_printf(ctx, out,
            "<ofd:CGTransform CodePosition=\"%d\" CodeCount=\"%d\" GlyphCount=\"%d\"><ofd:Glyphs>", int(i),
            int(end - i), glyphs);
        for (int item = first; item < last; ++item)
            if (run.span->items[item].gid >= 0)
                ofd_put_number(ctx, out, ofd_glyph_of(run.font, run.span->items[item].gid));
        --out->len;
        fz_append_string(ctx, out, "</ofd:Glyphs>\n</ofd:CGTransform>\n");
        i = end;
    }
}

// Equal steps are counted: "g 3 2.5".
void putStep(fz_context *ctx, fz_buffer *out, int64_t step, int count)
{
    if (count > 7) {
        fz_append_string(ctx, out, "g ");
        ofd_put_number(ctx, out, count);
        count = 1;
    }
    while (count-- > 0)
        ofd_put_number(ctx, out, double(step) / thousandths);
}

// Steps are rounded each by itself, so that a letter always has the same one and the file packs well. What
// that adds up to is made good before it can be seen.
int64_t roundStep(double step, double *error)
{
    const double unseen = 0.01;
    int64_t rounded = std::llround(step * thousandths);
    if (std::fabs(*error + step - double(rounded) / thousandths) > unseen)
        rounded = std::llround((step + *error) * thousandths);
    *error += step - double(rounded) / thousandths;
    return rounded;
}

void putSteps(fz_context *ctx, fz_buffer *out, const Run &run, const std::vector<ofd_text_code> &codes)
{
    if (codes.size() < 2)
        return;
    double error = 0;
    int64_t last = 0;
    int count = 0;
    fz_append_string(ctx, out, run.span->wmode ? " DeltaY=\"" : " DeltaX=\"");
    for (size_t i = 1; i < codes.size(); ++i) {
        const int64_t step = roundStep(codes[i].at - codes[i - 1].at, &error);
        if (count && step != last) {
            putStep(ctx, out, last, count);
            count = 0;
        }
        last = step;
        ++count;
    }
    putStep(ctx, out, last, count);
    out->data[out->len - 1] = '"';
}

void putText(fz_context *ctx, fz_buffer *out, const Run &run, const std::vector<ofd_text_code> &codes)
{
    const fz_point start = placeOf(run, run.from);
    fz_append_string(ctx, out, "<ofd:TextCode");
    ofd_put_attribute(ctx, out, "X", { start.x });
    ofd_put_attribute(ctx, out, "Y", { start.y });
    putSteps(ctx, out, run, codes);
    fz_append_byte(ctx, out, '>');
    for (const ofd_text_code &code : codes)
        ofd_put_character(ctx, out, code.character);
    fz_append_string(ctx, out, "</ofd:TextCode>\n</ofd:TextObject>\n");
}

void putRun(fz_context *ctx, ofd_page_device *device, const Run &run, fz_rect bounds, const char *fill,
    const char *line, const fz_stroke_state *stroke, float scale)
{
    fz_buffer *out = device->out;
    std::vector<ofd_text_code> &codes = device->resources->codes;
    readCodes(ctx, run, { &device->resources->gaps }, &codes);
    fz_append_string(ctx, out, "<ofd:TextObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_object_id(ctx, device->resources));
    ofd_put_boundary(ctx, device);
    if (!isUpright(run.ctm))
        ofd_put_attribute(ctx, out, "CTM", { run.ctm.a, run.ctm.b, run.ctm.c, run.ctm.d, 0, 0 }, 5);
    ofd_put_attribute(ctx, out, "Font", run.font->id);
    ofd_put_attribute(ctx, out, "Size", { run.size });
    if (!fill)
        fz_append_string(ctx, out, " Fill=\"false\"");
    if (line) {
        fz_append_string(ctx, out, " Stroke=\"true\"");
        ofd_put_stroke(ctx, out, stroke, scale);
    }
    fz_append_byte(ctx, out, '>');
    if (run.seen)
        ofd_put_clips(ctx, device, bounds);
    if (fill && strcmp(fill, " Value=\"0 0 0\"")) // text is black by itself
        fz_append_printf(ctx, out, "<ofd:FillColor%s></ofd:FillColor>\n", fill);
    if (line)
        fz_append_printf(ctx, out, "<ofd:StrokeColor%s></ofd:StrokeColor>\n", line);
    putGlyphs(ctx, out, run, codes);
    putText(ctx, out, run, codes);
}

} // namespace

fz_path *ofd_new_text_path(fz_context *ctx, const fz_text *text)
{
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx) ofd_add_text_outline(ctx, path, text);
    fz_catch(ctx)
    {
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    return path;
}

void ofd_write_text(fz_context *ctx, ofd_page_device *device, const fz_text *text, fz_matrix ctm,
    const char *fill, const char *line, const fz_stroke_state *stroke)
{
    const bool seen = fill || line;
    const fz_rect bounds = seen && ofd_is_clipped(device) ? fz_bound_text(ctx, text, stroke, ctm)
                                                          : ofd_top_clip(device)->rect;
    for (const fz_text_span *span = text->head; span; span = span->next) {
        Run run = {};
        const bool drawn = ofd_is_drawn(ctx, device->resources, span); // beside it
        const bool shapes = span->font->t3procs;
        fz_text_span joined;
        run.seen = seen && !drawn;
        if (span->len == 0)
            continue;
        run.font = (shapes && !drawn ? ofd_join_letters : ofd_join_widths)(
            ctx, device->resources, &span, &joined);
        run.span = &joined;
        if (!readMatrix(&joined, ctm, &run))
            continue;
        run.font->used |= run.seen;
        run.font->named = true;
        // Letters that are shapes of their own have no lines: they are filled with the colour of those.
        const char *const inside = drawn ? nullptr : shapes && line ? line : fill;
        for (run.from = 0; run.from < run.span->len; run.from = run.to) {
            if (isBeyond(device, run, ctm, run.from)) {
                run.to = endOfGroup(run, run.from);
                continue;
            }
            findEnd(ctx, device, ctm, &run);
            putRun(
                ctx, device, run, bounds, inside, shapes ? nullptr : line, stroke, fz_matrix_expansion(ctm));
        }
    }
}
