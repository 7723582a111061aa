#include "engine/pdf/letters.h"

#include "engine/fitz/font_rules.h"
#include "engine/fitz/take_text.h"
#include "engine/records/text.h"

#include <cmath>
#include <mupdf/ucdn.h>

namespace {

struct LetterDevice {
    fz_device super;
    kw_letters *letters;
    const fz_text *latest; // may be filled first, then framed
    bool fromRight;        // the latest letter that has a direction
};

// What the letters of a span share.
struct Span {
    fz_point step, direction; // for a letter as wide as its size; the same with a length of 1
    float size;
    fz_rect reach;
    bool vertical, mirrored;
};

float along(fz_point direction, fz_point step) { return direction.x * step.x + direction.y * step.y; }

// Fonts that are made of drawings count in whatever they like: one that counts in dots has a size of next to
// nothing. Half the letters' height is their usual width.
float heightOf(const fz_font *font)
{
    float sum = 0;
    int count = 0;
    for (int i = 0; font->t3widths && i < 256; ++i)
        if (font->t3procs[i] && font->t3widths[i] != 0) {
            sum += std::fabs(font->t3widths[i]);
            ++count;
        }
    const float height = count ? 2 * sum / float(count) : 1;
    return height > 4 ? height : 1;
}

// Fonts state how far their letters reach, many for the tallest that they have. A letter's box is no higher
// than the font's size, else it would reach into the lines above and below.
Span readSpan(fz_context *ctx, const fz_text_span *span, fz_matrix ctm)
{
    const fz_matrix matrix = fz_concat(span->trm, ctm);
    const bool vertical = span->wmode;
    const fz_point step = vertical ? fz_make_point(-matrix.c, -matrix.d) : fz_make_point(matrix.a, matrix.b);
    const fz_point up = vertical ? fz_make_point(matrix.a, matrix.b) : fz_make_point(matrix.c, matrix.d);
    const float height = heightOf(span->font);
    float top = fz_font_ascender(ctx, span->font), bottom = fz_font_descender(ctx, span->font);
    if (vertical) {
        top = 1;
        bottom = 0;
    } else if (height > 1) {
        const float downwards = span->font->t3matrix.d < 0 ? -height : height;
        top = downwards * ofd_letter_top;
        bottom = downwards * ofd_letter_bottom;
    } else if (top - bottom > 1) {
        top = ofd_letter_top;
        bottom = ofd_letter_bottom;
    }
    return { step, fz_normalize_vector(step), height * fz_matrix_expansion(matrix),
        { std::min(up.x * top, up.x * bottom), std::min(up.y * top, up.y * bottom),
            std::max(up.x * top, up.x * bottom), std::max(up.y * top, up.y * bottom) },
        vertical, matrix.a * matrix.d - matrix.b * matrix.c > 0 };
}

// But for those between the stem of a Mongolian word and its ending, which choose the shapes of both.
bool isBlank(int code)
{
    if (code < 0xa0)
        return code == '\t';
    return code == 0xa0 || code == 0x1680 || (code >= 0x2000 && code <= 0x200a) || code == 0x205f
        || code == 0x3000;
}

// What is read from the right may be drawn in any order.
bool isReadFromRight(int code, bool before)
{
    const int firstHebrew = 0x590;
    if (code < firstHebrew && !before)
        return false;
    const int kind = ucdn_get_bidi_class(uint32_t(code));
    return kind == UCDN_BIDI_CLASS_R || kind == UCDN_BIDI_CLASS_AL || (before && kind != UCDN_BIDI_CLASS_L);
}

bool goesOn(const Span &span, fz_point step, bool fromRight)
{
    const float furthest = 0.8f * span.size;
    const fz_point direction = span.direction;
    return std::fabs(direction.x * step.y - direction.y * step.x) < furthest
        && (fromRight || std::fabs(along(direction, step)) <= furthest);
}

// Logos have mirrored letters, whose room is read like that of the others.
bool goesOnMirrored(const kw_letters &letters, const Span &span, fz_point to)
{
    if (!span.mirrored || letters.lines.empty())
        return false;
    const fz_point end = letters.all.back().to, direction = letters.lines.back().direction;
    return along(span.direction, direction) < -0.999f
        && std::fabs(along(direction, { to.x - end.x, to.y - end.y })) < span.size / 4;
}

void add(LetterDevice *device, const Span &span, int code, fz_point from, fz_point to)
{
    if (goesOnMirrored(*device->letters, span, to)) {
        Span seen = span;
        seen.direction = { -span.direction.x, -span.direction.y };
        seen.mirrored = false;
        return add(device, seen, code, to, from);
    }
    kw_letters &letters = *device->letters;
    device->fromRight = isReadFromRight(code, device->fromRight);
    bool begins = letters.lines.empty();
    if (!begins) {
        const kw_letter_line &line = letters.lines.back();
        const kw_letter &latest = letters.all.back();
        const bool turns = line.vertical != span.vertical || along(span.direction, line.direction) < 0.999f;
        if (!turns && latest.code == code && latest.to.x == to.x && latest.to.y == to.y)
            return; // programs make letters bold so
        begins = turns || !goesOn(span, { from.x - latest.to.x, from.y - latest.to.y }, device->fromRight);
    }
    const size_t place = letters.all.size();
    if (begins)
        letters.lines.push_back({ place, place, span.direction, span.vertical });
    letters.all.push_back({ code, false, span.size, from, to, span.reach });
    letters.lines.back().end = place + 1;
}

// Further letters of a sign stand at its end.
void addToSign(LetterDevice *device, const Span &span, int code)
{
    kw_letters &letters = *device->letters;
    const fz_point end = letters.all.back().to;
    device->fromRight = isReadFromRight(code, device->fromRight);
    letters.all.push_back({ code, true, span.size, end, end, span.reach });
    letters.lines.back().end = letters.all.size();
}

void addSpan(fz_context *ctx, LetterDevice *device, const fz_text_span *text, fz_matrix ctm)
{
    const Span span = readSpan(ctx, text, ctm);
    for (int i = 0; i < text->len && device->letters->all.size() < ofd_most_letters; ++i) {
        const fz_text_item &item = text->items[i];
        if (item.ucs == -1)
            continue;
        const char *const ligature = kw_ligature_letters(item.ucs);
        const int code = ligature ? *ligature : isBlank(item.ucs) ? ' ' : item.ucs;
        if (item.gid < 0 && !device->letters->lines.empty()) {
            addToSign(device, span, code);
        } else {
            const float width = item.gid < 0 ? 0 : fz_advance_glyph(ctx, text->font, item.gid, text->wmode);
            const fz_point at = fz_transform_point_xy(item.x, item.y, ctm),
                           step = { width * span.step.x, width * span.step.y };
            if (span.vertical)
                add(device, span, code, { at.x - step.x, at.y - step.y }, at);
            else
                add(device, span, code, at, { at.x + step.x, at.y + step.y });
        }
        for (const char *next = ligature; next && *++next;)
            addToSign(device, span, *next);
    }
}

void addText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm)
{
    auto *const device = reinterpret_cast<LetterDevice *>(super);
    if (text == device->latest)
        return;
    for (const fz_text_span *span = text->head; span; span = span->next)
        addSpan(ctx, device, span, ctm);
    fz_drop_text(ctx, device->latest);
    device->latest = fz_keep_text(ctx, text);
}

} // namespace

fz_device *kw_new_letter_device(fz_context *ctx, kw_letters *letters)
{
    auto *const device = fz_new_derived_device(ctx, LetterDevice);
    device->letters = letters;
    kw_take_text<addText>(&device->super);
    device->super.drop_device = [](fz_context *c, fz_device *own) {
        fz_drop_text(c, reinterpret_cast<LetterDevice *>(own)->latest);
    };
    return &device->super;
}
