/*
 * Puts its own functions in place of some of those of MuPDF's PDF writing device; they call the
 * former ones through real and then correct the content buffer or what the device remembers of its
 * graphics state. Both sides work on the same memory, as Writer and State are laid over the
 * device's own structs. Bytes are cut off or moved, and remembered values are set so that the
 * device writes an operator again or leaves it out. Each thread remembers the text it filled last,
 * since a stroke of it may follow. kw_pdf_complete_writer comes before the drawing,
 * kw_pdf_share_resources after it.
 */
#include "engine/mupdf/pdf_writer.h"

#include "engine/fitz/text_map.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <utility>

namespace {

const fz_device *real; // MuPDF's functions

// Laid by a cast over the device's own state, so the order, types and sizes of the fields have to
// match the linked MuPDF exactly. In the pairs, index 0 is for filling and 1 for stroking.
struct State {
    fz_buffer *out;
    void (*on_pop)();
    pdf_obj *form; // that is written
    fz_matrix ctm;
    fz_colorspace *spaces[2]; // to fill and to stroke with
    float colours[2][4];
    float alphas[2];
    fz_stroke_state *stroke;
    int font;
    float font_size;
    int text_mode;
    int knockout;
};

struct Writer { // how it begins
    fz_device super;
    pdf_document *pdf;
    pdf_obj *resources;
    int in_text, forms, masks;
    int state_count, state_room;
    State *states;

    // Needs at least one state on the stack. The device pushes and pops states, so fetch this
    // again after such a call, as beginTile does after begin_group.
    State &now() { return states[state_count - 1]; }
};

// With which a cell is drawn, whatever stood before (ISO 32000-2, 8.4.1).
void beginAnew(fz_context *ctx, State *state)
{
    for (const int i : { 0, 1 }) {
        state->spaces[i] = fz_device_gray(ctx);
        state->colours[i][0] = 0;
        state->alphas[i] = 1;
    }
    fz_drop_stroke_state(ctx, state->stroke);
    state->stroke = nullptr;
    state->font = -1;
    state->text_mode = 0;
}

// Groups and masks are drawn with the opacity that was set last, and begin without one (ISO 32000-2, 11.6.6).
void makeOpaque(fz_context *ctx, fz_device *device)
{
    State &now = reinterpret_cast<Writer *>(device)->now();
    if (now.alphas[0] == 1)
        return;
    // Filling an empty path with opacity 1 makes the device write the new opacity and then the
    // painting operator, which is cut off below. This holds only while that operator comes last
    // and is exactly "f" with a line end, as for the nonzero rule asked for here.
    const float black = 0;
    fz_path *nothing = fz_new_path(ctx);
    fz_try(ctx) device->fill_path(
        ctx, device, nothing, 0, now.ctm, fz_device_gray(ctx), &black, 1, fz_default_color_params);
    fz_always(ctx) fz_drop_path(ctx, nothing);
    fz_catch(ctx) fz_rethrow(ctx);
    now.out->len -= strlen("f\n");
}

// The device takes the area as it stands on the page for one in the units of what is drawn there.
fz_rect areaHere(fz_device *device, fz_rect area)
{
    return fz_transform_rect(area, fz_invert_matrix(reinterpret_cast<Writer *>(device)->now().ctm));
}

// ---- patterns ----

// The cell becomes a form, placed so that its units are those of the pattern.
int beginTile(fz_context *ctx, fz_device *device, fz_rect area, fz_rect view, float x_step, float y_step,
    fz_matrix ctm, int)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, path, area.x0, area.y0, area.x1, area.y1);
        // The clip brings the device to the pattern's matrix, so that the form begun below counts
        // in the pattern's units. It also pushes a state, which endTile pops again.
        device->clip_path(ctx, device, path, 0, ctm, fz_infinite_rect);
    }
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    makeOpaque(ctx, device);
    // Called through real, since the replaced begin_group would take the view for an area on the
    // page and convert it, though it is in these units already.
    real->begin_group(ctx, device, view, nullptr, 0, 0, FZ_BLEND_NORMAL, 1);
    pdf_obj *const form = writer->now().form;
    // The steps and the area wait in the form's dictionary until endTile, where fillWithItself
    // reads them and takes them out again.
    pdf_dict_put_real(ctx, form, PDF_NAME(XStep), double(x_step));
    pdf_dict_put_real(ctx, form, PDF_NAME(YStep), double(y_step));
    pdf_dict_put_rect(ctx, form, PDF_NAME(Rect), area);
    beginAnew(ctx, &writer->now());
    fz_append_string(ctx, writer->now().out, "0 Tr 0 g 0 G\n"); // it begins as what shows it (8.7.3.1)
    // 0 says that no finished cell is at hand, so the caller goes on to draw the content, which
    // lands in the form.
    return 0;
}

// The form shows the pattern that was drawn into it.
void fillWithItself(fz_context *ctx, Writer *writer, pdf_obj *form)
{
    // The pattern takes over the form's bytes, box and steps, and the form is left with one
    // rectangle that is filled with it. The bytes have to be loaded before pdf_update_stream
    // replaces them.
    pdf_obj *pattern = pdf_new_dict(ctx, writer->pdf, 8), *added = nullptr;
    fz_buffer *cell = nullptr, *filled = nullptr;
    fz_var(added);
    fz_var(cell);
    fz_var(filled);
    fz_try(ctx)
    {
        for (pdf_obj *key : { PDF_NAME(PatternType), PDF_NAME(PaintType), PDF_NAME(TilingType) })
            pdf_dict_put_int(ctx, pattern, key, 1);
        for (pdf_obj *key : { PDF_NAME(BBox), PDF_NAME(XStep), PDF_NAME(YStep) })
            pdf_dict_put(ctx, pattern, key, pdf_dict_get(ctx, form, key));
        cell = pdf_load_raw_stream(ctx, form);
        added = pdf_add_stream(ctx, writer->pdf, cell, pattern, 0);
        char name[32];
        fz_snprintf(name, sizeof name, "Pattern/Pat%d", pdf_to_num(ctx, added));
        pdf_dict_putp(ctx, writer->resources, name, added);

        const fz_rect area = pdf_dict_get_rect(ctx, form, PDF_NAME(Rect));
        filled = fz_new_buffer(ctx, 128);
        // The rectangle is written as corner and size: an area from (10, 20) to (110, 70) gives
        // "10 20 100 50 re".
        fz_append_printf(ctx, filled, "/Pattern cs /Pat%d scn %g %g %g %g re f\n", pdf_to_num(ctx, added),
            area.x0, area.y0, area.x1 - area.x0, area.y1 - area.y0);
        pdf_update_stream(ctx, writer->pdf, form, filled, 0);
        pdf_dict_put_rect(ctx, form, PDF_NAME(BBox), area);
        for (pdf_obj *key : { PDF_NAME(XStep), PDF_NAME(YStep), PDF_NAME(Rect), PDF_NAME(Group) })
            pdf_dict_del(ctx, form, key);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, filled);
        fz_drop_buffer(ctx, cell);
        pdf_drop_obj(ctx, added);
        pdf_drop_obj(ctx, pattern);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void endTile(fz_context *ctx, fz_device *device)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    // end_group has to come first, as it writes the stream that fillWithItself loads. It also
    // gives up the state that holds the form, hence a reference of our own.
    pdf_obj *form = pdf_keep_obj(ctx, writer->now().form);
    fz_try(ctx)
    {
        device->end_group(ctx, device);
        device->pop_clip(ctx, device);
        fillWithItself(ctx, writer, form);
    }
    fz_always(ctx) pdf_drop_obj(ctx, form);
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- letters ----

// The text that was filled last, as long as nothing has come after it.
struct Filled {
    const fz_text *text;
    fz_matrix ctm;
    fz_colorspace *space;
    float colour[FZ_MAX_COLORS];
    float alpha;
    const fz_buffer *out;
    size_t begin, end; // there
    // What strokeText puts back when it cuts the filled text off again; else the device would
    // leave out operators that went with it.
    State before;
    int in_text;
};
thread_local Filled filled;

thread_local const kw_shown_glyphs *known;

// True if the sign needs no text of its own: it has no glyph or no letters, nothing is recorded
// for its font or glyph, or the record equals the letters. A glyph recorded as a blank but used
// here for another mark gives false. The caller checks that known is not null.
bool saysFont(const fz_text_span *span, int sign, const kw_sign_letters &letters)
{
    const auto font = known->find(span->font);
    if (span->items[sign].gid < 0 || letters.count == 0 || font == known->end())
        return true;
    const auto glyph = font->second.find(span->items[sign].gid);
    return glyph == font->second.end() || glyph->second.empty()
        || !glyph->second.compare(0, glyph->second.npos, letters.all, size_t(letters.count));
}

// Around what has been written of a text (ISO 32000-2, 14.9.4). `letterAt`: 0 behind the last one.
template <class LetterAt> void state(fz_context *ctx, fz_buffer *out, size_t begin, const LetterAt &letterAt)
{
    const char start[] = "BT\n";
    // The mark closes inside the text, so it has to open there too: behind the BT if this piece
    // wrote one, else at its beginning. Places are kept as offsets, since appending may move the
    // data.
    const auto first = out->data + begin, end = out->data + out->len,
               text = std::search(first, end, start, start + 3);
    const size_t place = text == end ? begin : size_t(text + 3 - out->data), written = out->len;
    fz_append_string(ctx, out, "/Span<</ActualText<feff");
    for (int i = 0; letterAt(i); ++i)
        kw_append_utf16(ctx, out, unsigned(letterAt(i)));
    fz_append_string(ctx, out, ">>>BDC\n");
    // The opening mark was appended last and is now turned to the front of the piece: "BT,
    // letters, mark" becomes "BT, mark, letters", and EMC closes it.
    std::rotate(out->data + place, out->data + written, out->data + out->len);
    fz_append_string(ctx, out, "EMC\n");
}

// Nobody sees them, and the device divides by their size.
bool hasNoSize(const fz_text_span *span) { return fz_matrix_expansion(span->trm) < 1e-6f; }

// Where the letters end that stand one below the other, from there on.
int endOfColumn(const fz_text_span *span, int at)
{
    // With letters of size 10, the next one may stand up to 2.5 to the side and 16 along the
    // column, forwards or back. The cross product with the direction gives the first distance, the
    // dot product the second.
    const float size = fz_matrix_expansion(span->trm), farthest = 1.6f * size;
    const fz_point down = fz_normalize_vector({ span->trm.c, span->trm.d });
    const fz_text_item *last = &span->items[at];
    while (++at < span->len) {
        const fz_text_item *const next = &span->items[at];
        const float x = next->x - last->x, y = next->y - last->y;
        if (next->gid >= 0 // else it belongs to the one before
            && (std::fabs(x * down.y - y * down.x) > size / 4
                || std::fabs(x * down.x + y * down.y) > farthest))
            break;
        last = next->gid >= 0 ? next : last;
    }
    return at;
}

// By `draw`, which gets the text's parts one after the other.
template <class Draw> void drawText(fz_context *ctx, fz_device *device, const fz_text *text, const Draw &draw)
{
    fz_buffer *const out = reinterpret_cast<Writer *>(device)->now().out;
    for (const fz_text_span *span = text->head; span; span = span->next) {
        if (hasNoSize(span))
            continue;
        int drawn = 0;
        // Draws the items from drawn up to end, if there are any. The span and the text are copies
        // on the stack that share the caller's items, so draw must not hold on to them.
        const auto drawTo = [&](int end) {
            fz_text_span part = *span;
            const fz_text piece = { 1, &part, &part };
            part.next = nullptr;
            part.wmode = 0; // the fonts that it writes know no other, and it takes each letter's room twice
            part.items += drawn;
            part.len = end - drawn;
            drawn = end;
            if (part.len > 0)
                draw(&piece);
        };
        while (span->wmode && drawn < span->len) { // readers take each letter for a line
            const size_t begin = out->len;
            const fz_text_item *const first = span->items + drawn;
            const int end = endOfColumn(span, drawn), count = end - drawn;
            drawTo(end);
            state(ctx, out, begin, [=](int i) { return i < count ? first[i].ucs : 0; });
        }
        for (int next = drawn; known && next < span->len;) {
            const int sign = next;
            const kw_sign_letters letters = kw_letters_of_sign(span, &next);
            // Signs that need nothing are only passed over, and the next drawTo writes them in one
            // go. If just the fourth of six differs, three are written, then that one within its
            // mark, and the last two behind the loop.
            if (saysFont(span, sign, letters))
                continue;
            drawTo(sign);
            const size_t begin = out->len;
            drawTo(next);
            state(ctx, out, begin, [&](int i) { return i < letters.count ? letters.all[i] : 0; });
        }
        drawTo(span->len);
    }
}

void endText(fz_context *ctx, Writer *writer)
{
    if (writer->in_text)
        fz_append_string(ctx, writer->now().out, "ET\n");
    writer->in_text = 0;
}

// No text changes its place otherwise than by its own operators (ISO 32000-2, 8.2).
void endOtherText(fz_context *ctx, Writer *writer, const fz_matrix &ctm)
{
    if (memcmp(&writer->now().ctm, &ctm, sizeof ctm))
        endText(ctx, writer);
}

void fillText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm, fz_colorspace *space,
    const float *colour, float alpha, fz_color_params params)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    endOtherText(ctx, writer, ctm);
    const State &now = writer->now();
    // The text is kept only to be compared by address. The beginning is taken after endOtherText,
    // so that cutting back to it leaves an ET in place; the end stays 0 until all is written.
    filled = { text, ctm, space, {}, alpha, now.out, now.out->len, 0, now, writer->in_text };
    std::copy_n(colour, fz_colorspace_n(ctx, space), filled.colour);
    drawText(ctx, device, text,
        [&](const fz_text *part) { real->fill_text(ctx, device, part, ctm, space, colour, alpha, params); });
    filled.end = filled.out->len;
}

// No path is left to be painted: only what the line looks like.
void setLine(fz_context *ctx, fz_device *device, const fz_stroke_state *stroke, fz_matrix ctm,
    fz_colorspace *space, const float *colour, float alpha, fz_color_params params)
{
    fz_path *nothing = fz_new_path(ctx);
    fz_try(ctx) device->stroke_path(ctx, device, nothing, stroke, ctm, space, colour, alpha, params);
    fz_always(ctx) fz_drop_path(ctx, nothing);
    fz_catch(ctx) fz_rethrow(ctx);
    reinterpret_cast<Writer *>(device)->now().out->len -= strlen("S\n");
}

// Letters that were filled just now are written again, as both.
void strokeText(fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *stroke,
    fz_matrix ctm, fz_colorspace *space, const float *colour, float alpha, fz_color_params params)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    const int fillsAndLines = 2;
    fz_buffer *const out = writer->now().out;
    const bool both = filled.text == text && filled.out == out && filled.end == out->len
        && !memcmp(&filled.ctm, &ctm, sizeof ctm);
    if (both) {
        out->len = filled.begin;
        writer->now() = filled.before;
        writer->in_text = filled.in_text;
    }
    setLine(ctx, device, stroke, ctm, space, colour, alpha, params); // it ends the text
    if (!both)
        return drawText(ctx, device, text, [&](const fz_text *part) {
            real->stroke_text(ctx, device, part, stroke, ctm, space, colour, alpha, params);
        });
    fz_append_printf(ctx, out, "%d Tr\n", fillsAndLines);
    // With 0 noted, fill_text does not write "0 Tr", which would undo the 2. The true mode is
    // noted afterwards, so that the next plain text sets it back.
    writer->now().text_mode = 0; // the device asks for it
    drawText(ctx, device, text, [&](const fz_text *part) {
        real->fill_text(ctx, device, part, ctm, filled.space, filled.colour, filled.alpha, params);
    });
    writer->now().text_mode = fillsAndLines;
}

// The device knows no text that nobody sees.
void ignoreText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    // With 0 noted, the device puts no mode of its own behind "3 Tr". The one from before, such as
    // 2 after outlined letters, is written and noted again at the end.
    const int mode = std::exchange(writer->now().text_mode, 0);
    endText(ctx, writer);
    fz_append_string(ctx, writer->now().out, "3 Tr\n");
    drawText(ctx, device, text, [&](const fz_text *part) { real->ignore_text(ctx, device, part, ctm); });
    endText(ctx, writer);
    fz_append_printf(ctx, writer->now().out, "%d Tr\n", mode);
    writer->now().text_mode = mode;
}

// ---- stencils ----

// The device saves its state before them, and forgets that it has done so.
void fillImageMask(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm, fz_colorspace *space,
    const float *colour, float alpha, fz_color_params params)
{
    Writer *const writer = reinterpret_cast<Writer *>(device);
    const State before = writer->now();
    real->fill_image_mask(ctx, device, image, ctm, space, colour, alpha, params);
    // Whoever reads the page is back at the old colour once the saved state returns. If the
    // stencil's colour stayed noted, a next fill in that colour would be written without it.
    writer->now() = before;
}

} // namespace

void kw_pdf_complete_writer(fz_device *device, const kw_shown_glyphs *letters)
{
    // Copied at the first call only and used for all later devices. So the first one has to come
    // with MuPDF's own functions: with replaced ones, real would lead back to the replacements
    // without end.
    static const fz_device functions = *device;
    real = &functions;
    known = letters;
    device->fill_text = fillText;
    device->stroke_text = strokeText;
    device->ignore_text = ignoreText;
    device->fill_image_mask = fillImageMask;
    device->begin_group = [](fz_context *ctx, fz_device *own, fz_rect area, fz_colorspace *space,
                              int isolated, int knockout, int blend, float alpha) {
        makeOpaque(ctx, own);
        real->begin_group(ctx, own, areaHere(own, area), space, isolated, knockout, blend, alpha);
    };
    device->begin_mask = [](fz_context *ctx, fz_device *own, fz_rect area, int luminosity,
                             fz_colorspace *space, const float *backdrop, fz_color_params params) {
        makeOpaque(ctx, own);
        real->begin_mask(ctx, own, areaHere(own, area), luminosity, space, backdrop, params);
    };
    device->begin_tile = beginTile;
    device->end_tile = endTile;
}

void kw_pdf_share_resources(fz_context *ctx, pdf_document *pdf, pdf_obj *resources)
{
    pdf_obj *shared = nullptr;
    fz_var(shared);
    fz_try(ctx) for (pdf_obj *list : { PDF_NAME(XObject), PDF_NAME(Pattern) })
    {
        pdf_obj *objects = pdf_dict_get(ctx, resources, list);
        for (int i = 0; i < pdf_dict_len(ctx, objects); ++i) {
            pdf_obj *object = pdf_dict_get_val(ctx, objects, i);
            if (pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Image))
                || pdf_dict_get(ctx, object, PDF_NAME(Resources)))
                continue;
            // Made an object only when the first form needs it, then shared by reference. The
            // resources list these very forms, so copies inside them would have no end.
            if (!shared)
                shared = pdf_add_object(ctx, pdf, resources);
            pdf_dict_put(ctx, object, PDF_NAME(Resources), shared);
        }
    }
    fz_always(ctx) pdf_drop_obj(ctx, shared);
    fz_catch(ctx) fz_rethrow(ctx);
}
