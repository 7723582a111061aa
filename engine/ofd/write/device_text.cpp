// Text objects. A run of glyphs on one line becomes one object, with the place of every character.
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/device.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>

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

// Behind a glyph come the further characters that it shows (without a glyph), or the further glyphs of its
// character.
int endOfGroup(const Run &run, int item)
{
    const fz_text_item *items = run.span->items;
    int end = item + 1;
    while (end < run.span->len && (items[end].gid < 0 || items[end].ucs == -1))
        ++end;
    return end;
}

float advanceOf(fz_context *ctx, const Run &run, int item)
{
    const int glyph = run.span->items[item].gid;
    return glyph < 0 ? 0 : fz_advance_glyph(ctx, run.span->font, glyph, 0) * run.size;
}

// The end of the run that begins at `run->from`: where the line ends, or leaves a gap such as between
// columns.
void findEnd(fz_context *ctx, Run *run)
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
        if (std::fabs(aside) > 0.02f || step > room + run->size || step < -run->size / 2)
            return;
        before = at;
        last = run->to;
        run->to = endOfGroup(*run, run->to);
    }
}

// ---- glyph lists ----

// Whether readers find the glyph by its character alone. The first glyph of a character is the one.
bool isFoundByCharacter(const Run &run, int item)
{
    const fz_text_item &it = run.span->items[item];
    const int character = ofd_xml_character(it.ucs), glyph = ofd_glyph_of(run.font, it.gid);
    if (endOfGroup(run, item) != item + 1 || character == 0xfffd)
        return false;
    return run.font->plan.characters.emplace(character, glyph).first->second == glyph;
}

void putGlyphs(fz_context *ctx, fz_buffer *out, const Run &run)
{
    int position = 0;
    for (int item = run.from; item < run.to;) {
        if (run.span->items[item].gid < 0 || isFoundByCharacter(run, item)) {
            position += run.span->items[item].ucs != -1;
            ++item;
            continue;
        }
        // Glyphs of one character each share a list; others have their own.
        int end = endOfGroup(run, item);
        const bool single = end == item + 1;
        while (single && end < run.to && endOfGroup(run, end) == end + 1 && run.span->items[end].gid >= 0
            && !isFoundByCharacter(run, end))
            ++end;
        int characters = 0, glyphs = 0;
        for (int i = item; i < end; ++i) {
            characters += run.span->items[i].ucs != -1 || i == item;
            glyphs += run.span->items[i].gid >= 0;
        }
        fz_append_printf(ctx, out,
            "<ofd:CGTransform CodePosition=\"%d\" CodeCount=\"%d\" GlyphCount=\"%d\"><ofd:Glyphs>", position,
            characters, glyphs);
        for (int i = item; i < end; ++i)
            if (run.span->items[i].gid >= 0)
                ofd_put_number(ctx, out, ofd_glyph_of(run.font, run.span->items[i].gid));
        --out->len;
        fz_append_string(ctx, out, "</ofd:Glyphs>\n</ofd:CGTransform>\n");
        position += characters;
        item = end;
    }
}

// ---- characters and places ----

// The place of a character on the line. Those that share a glyph share its room.
double along(fz_context *ctx, const Run &run, int item, int group)
{
    const fz_point place = placeOf(run, group);
    if (run.span->wmode)
        return double(place.y);
    const float part = float(item - group) / float(endOfGroup(run, group) - group);
    return double(place.x + (part > 0 ? part * advanceOf(ctx, run, group) : 0));
}

// Equal steps are counted: "g 3 2.5".
void putStep(fz_context *ctx, fz_buffer *out, int64_t step, int count)
{
    if (count > 2) {
        fz_append_string(ctx, out, "g ");
        ofd_put_number(ctx, out, count);
        count = 1;
    }
    while (count-- > 0)
        ofd_put_number(ctx, out, double(step) / thousandths);
}

void putSteps(fz_context *ctx, fz_buffer *out, const Run &run)
{
    int64_t before = 0, step = 0;
    int count = 0, characters = 0, group = run.from;
    for (int item = run.from; item < run.to; ++item) {
        if (item >= endOfGroup(run, group))
            group = item;
        if (run.span->items[item].ucs == -1 && item != group)
            continue;
        // Steps follow the rounded places, so that errors do not add up.
        const int64_t at = std::llround(along(ctx, run, item, group) * thousandths);
        if (characters++ > 0) {
            if (count == 0 && characters == 2)
                fz_append_string(ctx, out, run.span->wmode ? " DeltaY=\"" : " DeltaX=\"");
            if (count && step != at - before) {
                putStep(ctx, out, step, count);
                count = 0;
            }
            step = at - before;
            ++count;
        }
        before = at;
    }
    if (count) {
        putStep(ctx, out, step, count);
        out->data[out->len - 1] = '"';
    }
}

void putText(fz_context *ctx, fz_buffer *out, const Run &run)
{
    const fz_point start = placeOf(run, run.from);
    fz_append_string(ctx, out, "<ofd:TextCode");
    ofd_put_attribute(ctx, out, "X", { start.x });
    ofd_put_attribute(ctx, out, "Y", { start.y });
    putSteps(ctx, out, run);
    fz_append_byte(ctx, out, '>');
    for (int item = run.from; item < run.to; ++item)
        if (run.span->items[item].ucs != -1 || item == run.from)
            ofd_put_character(ctx, out, run.span->items[item].ucs);
    fz_append_string(ctx, out, "</ofd:TextCode>\n</ofd:TextObject>\n");
}

void putRun(fz_context *ctx, ofd_page_device *device, const Run &run, fz_rect bounds, const char *fill,
    const char *line, const fz_stroke_state *stroke, float scale)
{
    fz_buffer *out = device->out;
    fz_append_string(ctx, out, "<ofd:TextObject");
    ofd_put_attribute(ctx, out, "ID", ofd_new_id(device->resources));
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
    if (fill)
        fz_append_printf(ctx, out, "<ofd:FillColor%s></ofd:FillColor>\n", fill);
    if (line)
        fz_append_printf(ctx, out, "<ofd:StrokeColor%s></ofd:StrokeColor>\n", line);
    if (run.seen && run.font->embed)
        putGlyphs(ctx, out, run);
    putText(ctx, out, run);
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
        run.span = span;
        run.seen = seen;
        if (span->len == 0 || !readMatrix(span, ctm, &run))
            continue;
        run.font = ofd_font_of(ctx, device->resources, span->font);
        run.font->used |= seen;
        for (run.from = 0; run.from < span->len; run.from = run.to) {
            findEnd(ctx, &run);
            putRun(ctx, device, run, bounds, fill, line, stroke, fz_matrix_expansion(ctm));
        }
    }
}
