/*
 * Turns fitz drawing calls into OFD page objects, appended as XML text to one buffer. While a
 * recording is open, a call is handed to the recording's device; otherwise it goes to the
 * backdrop, if there is one, and is then written. Long clips, masks, tiles and groups with an
 * effect open a recording; its depth counts what has been entered since, and the end call that
 * brings it to zero closes it. Other clips and groups push an entry on the device's clip stack, so
 * begin and end calls must come in pairs. Once the device has an error or wants a backdrop,
 * nothing more is drawn.
 */
#include "engine/ofd/write/device.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/letter_shape.h"
#include "engine/fitz/seen_picture.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/ofd/write/resource_writer.h"
#include "engine/ofd/write/xml_text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// The cast holds because the fz_device is the first member of ofd_page_device, as
// fz_new_derived_device requires.
ofd_page_device *self(fz_device *device) { return reinterpret_cast<ofd_page_device *>(device); }

// ---- where calls go ----

bool isOver(const ofd_page_device *device) { return device->wants_backdrop || device->error; }

// Enters a clip, mask or group of the recording. What lies too deep is cut by those above it.
void enter(ofd_recording *recording, fz_rect clip = fz_infinite_rect)
{
    // The depth goes up even where no clip is stored, so that endRecorded counts down to zero at
    // the right end call. The first level is 1 and is cut by clips[0], which must be set by then.
    if (++recording->depth < OFD_DEEPEST_GROUP)
        recording->clips[recording->depth] = fz_intersect_rect(recording->clips[recording->depth - 1], clip);
}

// Gathers what the recording holds while it is made: the area of all objects, how many there are,
// and whether two of them may overlap.
void noteObject(ofd_recording *recording, fz_rect bounds)
{
    // Below the deepest level with a clip of its own, the last one stored applies.
    bounds = fz_intersect_rect(bounds, recording->clips[std::min(recording->depth, OFD_DEEPEST_GROUP - 1)]);
    // What the clips hide entirely does not count, neither as an object nor in the bounds.
    if (fz_is_empty_rect(bounds))
        return;
    // Places are kept for 16 objects. With the seventeenth there is no slot left that later ones
    // could be compared with, so from then on the recording counts as overlapping, whatever the
    // rectangles say.
    const int known = std::min(recording->objects, 16);
    for (int i = 0; i < known && !recording->overlaps; ++i)
        recording->overlaps = !fz_is_empty_rect(fz_intersect_rect(recording->places[i], bounds));
    if (known < 16)
        recording->places[known] = bounds;
    else
        recording->overlaps = true;
    recording->bounds = fz_union_rect(recording->bounds, bounds);
    // A picture stays noted only until the next object that counts. fillImage sets it again once
    // draw() has come through here.
    recording->image = nullptr;
    ++recording->objects;
}

// Hands an object on to the recording, or to the backdrop and then writes it. `place` gives its bounds.
template <class PassOn, class Place, class Write>
void draw(fz_context *ctx, fz_device *super, const PassOn &passOn, const Place &place, const Write &write)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    ofd_write_object(ctx, device, [&] {
        if (device->recording) {
            passOn(device->recording->device);
            // The bounds are worked out here only when recording; the `write` callbacks that need
            // them ask for them again.
            noteObject(device->recording, place());
            return;
        }
        if (device->backdrop)
            passOn(ofd_backdrop_device(device->backdrop));
        write(device);
    });
}

// ---- paths ----

bool isSeen(const ofd_page_device *device, fz_rect bounds)
{
    // Lines and shapes without width show, too.
    const fz_rect clip = device->clips[device->clip_count - 1].bounds;
    // The comparisons let equal edges pass, since an intersection would be empty for a flat shape:
    // a level line with y0 = y1 = 50 shows in a clip from 0 to 100. The clip itself must have an
    // area, or nothing shows.
    return bounds.x0 <= clip.x1 && bounds.x1 >= clip.x0 && bounds.y0 <= clip.y1 && bounds.y1 >= clip.y0
        && clip.x0 < clip.x1 && clip.y0 < clip.y1;
}

// Leaves the start tag open: the caller adds its attributes and the closing bracket, then the
// clips, and endPath does the rest.
void beginPath(fz_context *ctx, ofd_page_device *device)
{
    fz_append_string(ctx, device->out, "<ofd:PathObject");
    ofd_put_attribute(ctx, device->out, "ID", ofd_new_object_id(ctx, device->resources));
    ofd_put_boundary(ctx, device);
}

// joinLines looks for exactly these bytes at the end of the previous line and cuts them off, so
// endPath must write nothing after them.
const char pathEnd[] = "</ofd:AbbreviatedData>\n</ofd:PathObject>\n";

// Answers where its points begin.
size_t endPath(fz_context *ctx, ofd_page_device *device, const char *color, const char *value,
    const fz_path *path, fz_matrix ctm, int decimals = 3)
{
    fz_buffer *out = device->out;
    fz_append_printf(ctx, out, "<ofd:%s%s></ofd:%s>\n<ofd:AbbreviatedData>", color, value, color);
    // Taken after the colour, so that all that tells how the path is drawn lies before it and can
    // be compared as one piece of text.
    const size_t points = out->len;
    ofd_put_path(ctx, out, path, ctm, decimals);
    fz_append_string(ctx, out, pathEnd);
    return points;
}

void fillPath(fz_context *ctx, fz_device *super, const fz_path *path, int even_odd, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const auto place = [&] { return fz_bound_path(ctx, path, nullptr, ctm); };
    draw(
        ctx, super,
        [&](fz_device *to) { fz_fill_path(ctx, to, path, even_odd, ctm, colorspace, color, alpha, params); },
        place,
        [&](ofd_page_device *device) {
            const fz_rect bounds = place();
            // Returns before an ID is taken. The backdrop has had the path by now, seen or not.
            if (!isSeen(device, bounds) || alpha <= 0)
                return;
            char value[96];
            ofd_color_text(ctx, device, colorspace, color, alpha, params, value);
            beginPath(ctx, device);
            // An OFD path is stroked unless told otherwise and fills by the nonzero rule, so the
            // stroke is turned off in both cases and the rule is named only for even-odd.
            fz_append_string(ctx, device->out,
                even_odd ? " Fill=\"true\" Stroke=\"false\" Rule=\"Even-Odd\">"
                         : " Fill=\"true\" Stroke=\"false\">");
            ofd_put_clips(ctx, device, bounds);
            endPath(ctx, device, "FillColor", value, path, ctm);
        });
}

// The last line stands at `at`, and behind its ID and place, at `pen`, how it is drawn and where its points
// begin. Plans have millions of them: from some size of the page on, those that follow each other with one
// pen become one object, or nobody could read them again. Who draws such an object goes through all the area
// that it reaches over: lines that lie apart stay so while there is room.
void joinLines(ofd_page_device *device, size_t at, size_t pen, size_t points, fz_rect bounds)
{
    // Offsets in the page text: joining starts beyond 16 MiB for lines that together reach over
    // less than 10000 square millimetres, and beyond 64 MiB for the others. A joint area of 200 by
    // 40 is 8000 and counts as near; 200 by 60 is 12000 and has to wait for the higher limit. An
    // object that has grown to 8 KiB takes no more lines.
    const size_t many = 16 << 20, most = 64 << 20, longest = 8 << 10, end = sizeof pathEnd - 1;
    const float near = 100 * 100; // square millimetres
    const fz_rect joined = fz_union_rect(device->line_bounds, bounds);
    const bool isNear = (joined.x1 - joined.x0) * (joined.y1 - joined.y0) < near;
    fz_buffer *out = device->out;
    const size_t length = out->len - points;
    // The previous line must end just where this one starts, so anything written in between
    // prevents joining. The text from `pen` to `points` holds the matrix, the stroke, the clips
    // and the colour; if it is the same byte for byte, the points alone differ. The lengths are
    // compared first, so that memcmp stays within both pens.
    if (at > (isNear ? many : most) && at == device->line_end && points - pen == device->pen_length
        && at - device->line_at < longest && !memcmp(out->data + at - end, pathEnd, end)
        && !memcmp(out->data + pen, out->data + device->pen_at, device->pen_length)) {
        // The end tags of the previous object become one blank, and the new points move up behind
        // it. Everything between goes, with the new start tag and its ID, which then remains
        // unused. The moved text brings its own end tags, so the object is closed again and the
        // next line can join it in turn. The two ranges may overlap, hence memmove.
        out->data[at - end] = ' ';
        memmove(out->data + at - end + 1, out->data + points, length);
        out->len = at - end + 1 + length;
        device->line_bounds = joined;
    } else {
        // A new object begins, and later lines are measured against this one. While lines are
        // being joined, line_at and the pen stay those of the first line.
        device->line_bounds = bounds;
        device->line_at = at;
        device->pen_at = pen;
        device->pen_length = points - pen;
    }
    // Needed in both cases: it is how the next call sees whether its line follows directly.
    device->line_end = out->len;
}

void strokePath(fz_context *ctx, fz_device *super, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix ctm, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    const auto place = [&] { return fz_bound_path(ctx, path, stroke, ctm); };
    draw(
        ctx, super,
        [&](fz_device *to) { fz_stroke_path(ctx, to, path, stroke, ctm, colorspace, color, alpha, params); },
        place,
        [&](ofd_page_device *device) {
            const fz_rect bounds = place();
            if (!isSeen(device, bounds) || alpha <= 0)
                return;
            char value[96];
            ofd_color_text(ctx, device, colorspace, color, alpha, params, value);
            // Three offsets split the object for joinLines: `at` before the start tag, `pen`
            // behind its ID and boundary, `points` where the path data begins.
            const size_t at = device->out->len;
            beginPath(ctx, device);
            const size_t pen = device->out->len;
            // If the matrix leaves the pen round, the points are written in page coordinates and
            // the stroke gets the scale: under a plain doubling, the points are doubled and the
            // factor is 2. Otherwise the points and the stroke stay as they are, with factor 1,
            // and the CTM attribute distorts both when the page is shown.
            const float scale = fz_matrix_expansion(ctm);
            const bool uniform = ofd_is_pen_round(stroke, ctm);
            if (!uniform)
                ofd_put_attribute(ctx, device->out, "CTM", { ctm.a, ctm.b, ctm.c, ctm.d, ctm.e, ctm.f }, 6);
            ofd_put_stroke(ctx, device->out, stroke, uniform ? scale : 1);
            fz_append_byte(ctx, device->out, '>');
            ofd_put_clips(ctx, device, bounds);
            // Points that a CTM will enlarge need more decimals, because their rounding error
            // grows with them: at a scale of 100, an error of 0.0005 would become 0.05 on the
            // page. With six decimals it stays below 0.0001.
            const size_t points = endPath(ctx, device, "StrokeColor", value, path,
                uniform ? ctm : fz_identity, uniform || scale < 1 ? 3 : 6);
            // Where translucent lines cross, both show; what has a meaning keeps its own number.
            if (!strstr(value, "Alpha") && !fz_user_context(ctx))
                joinLines(device, at, pen, points, bounds);
        });
}

// ---- text ----

// What was cropped away does not show. Blanks have no place.
bool isOnPage(fz_context *ctx, const ofd_page_device *device, const fz_text *text, fz_matrix ctm)
{
    // Compared with the first clip, which is the page itself, not with the current one: text that
    // an inner clip hides is still written.
    const fz_rect place = fz_bound_text(ctx, text, nullptr, ctm);
    return fz_is_empty_rect(place) || !fz_is_empty_rect(fz_intersect_rect(place, device->clips->bounds));
}

// One span of such letters is enough; drawLetters sorts out the spans again.
bool isDrawn(fz_context *ctx, ofd_page_device *device, const fz_text *text)
{
    for (const fz_text_span *span = text->head; span; span = span->next)
        if (ofd_is_drawn(ctx, device->resources, span))
            return true;
    return false;
}

// The letters of a text that are little drawings.
void drawLetters(fz_context *ctx, ofd_page_device *device, const fz_text *text, fz_matrix ctm,
    const unsigned char rgb[3], float alpha)
{
    const float color[3] = { rgb[0] / 255.f, rgb[1] / 255.f, rgb[2] / 255.f };
    const float *const before = device->color;
    const float alphaBefore = device->alpha;
    for (const fz_text_span *span = text->head; span; span = span->next) {
        // A text can mix both kinds of font. Spans that are not drawings are passed over here.
        const int count = ofd_is_drawn(ctx, device->resources, span) ? span->len : 0;
        for (int i = 0; i < count; ++i) {
            fz_font *font = span->font;
            const int glyph = span->items[i].gid;
            // A Type 3 font has 256 slots for its glyphs, so numbers outside 0 to 255 must not
            // reach the lists. A slot without a list has nothing to draw.
            if (glyph < 0 || !font->t3procs || glyph > 255 || !font->t3lists || !font->t3lists[glyph])
                continue;
            // The span's matrix gives size and slant, and the item gives the place of this letter.
            // The page matrix is applied after both.
            fz_matrix matrix = span->trm;
            matrix.e = span->items[i].x;
            matrix.f = span->items[i].y;
            // Glyphs marked as masks have no colour of their own and take that of the text. The
            // others keep the colours that they set themselves.
            if (font->t3flags[glyph] & FZ_DEVFLAG_MASK)
                device->color = color;
            // Multiplied, since such a letter may stand within another: 0.5 within 0.5 gives 0.25.
            device->alpha = alphaBefore * alpha;
            // The glyph's drawing comes back to this same device, so its paths and pictures pass
            // through the functions here and become objects of their own.
            fz_run_t3_glyph(ctx, font, glyph, fz_concat(matrix, ctm), &device->super);
            device->color = before;
            device->alpha = alphaBefore;
        }
    }
}

void forgetFilled(fz_context *ctx, ofd_page_device *device)
{
    // The kept reference matters for strokeText, which compares pointers: while it is held, no
    // other text can turn up at the same address.
    fz_drop_text(ctx, device->filled);
    device->filled = nullptr;
}

// Letters that are drawings follow the text that they belong to.
void writeLetters(fz_context *ctx, ofd_page_device *device, const fz_text *text, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    ofd_write_object(ctx, device, [&] {
        unsigned char rgb[3];
        ofd_color_bytes(ctx, device, colorspace, color, params, rgb);
        ofd_backdrop *const backdrop = device->backdrop;
        device->backdrop = nullptr; // it has the text already
        drawLetters(ctx, device, text, ctm, rgb, alpha);
        device->backdrop = backdrop;
    });
}

void fillText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    ofd_page_device *const device = self(super);
    // Set only where the text is really written. In a recording it stays false, as these letters
    // are then part of the recorded text.
    bool letters = false;
    draw(
        ctx, super,
        [&](fz_device *to) { fz_fill_text(ctx, to, text, ctm, colorspace, color, alpha, params); },
        [&] { return fz_bound_text(ctx, text, nullptr, ctm); },
        [&](ofd_page_device *) {
            // Comes before the check of the page, so that a fill further back cannot be taken for
            // the one that a stroke belongs to.
            forgetFilled(ctx, device);
            if (!isOnPage(ctx, device, text, ctm))
                return;
            ofd_color_text(ctx, device, colorspace, color, alpha, params, device->fill);
            // Where strokeText cuts the buffer back to, if the same text is stroked next. The
            // colour stays in device->fill for that case, too.
            device->filled_at = device->out->len;
            // Without alpha the text gets no colour, but it is still written and can be found.
            ofd_write_text(ctx, device, text, ctm, alpha > 0 ? device->fill : nullptr, nullptr, nullptr);
            device->filled = fz_keep_text(ctx, text);
            device->filled_ctm = ctm;
            letters = isDrawn(ctx, device, text);
        });
    if (letters)
        writeLetters(ctx, device, text, ctm, colorspace, color, alpha, params);
}

void strokeText(fz_context *ctx, fz_device *super, const fz_text *text, const fz_stroke_state *stroke,
    fz_matrix ctm, fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    ofd_page_device *const device = self(super);
    bool letters = false;
    draw(
        ctx, super,
        [&](fz_device *to) { fz_stroke_text(ctx, to, text, stroke, ctm, colorspace, color, alpha, params); },
        [&] { return fz_bound_text(ctx, text, stroke, ctm); },
        [&](ofd_page_device *) {
            if (!isOnPage(ctx, device, text, ctm))
                return;
            char value[96];
            ofd_color_text(ctx, device, colorspace, color, alpha, params, value);
            // Text that was just filled is written once, with both colours.
            const bool again = device->filled == text && !memcmp(&device->filled_ctm, &ctm, sizeof ctm);
            // The same text object under the same matrix: what was written from its fill on is cut
            // off, and the text is written anew with the stored fill and this stroke.
            if (again)
                device->out->len = device->filled_at;
            ofd_write_text(ctx, device, text, ctm, again ? device->fill : nullptr, value, stroke);
            // Done once the fill has been used, so that a second stroke of the same text is
            // written by itself and does not cut off the first.
            forgetFilled(ctx, device);
            letters = isDrawn(ctx, device, text);
        });
    if (letters)
        writeLetters(ctx, device, text, ctm, colorspace, color, alpha, params);
}

void ignoreText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm)
{
    // The only trace of unseen text in a recording: its place is given as empty, so noteObject
    // does not count it.
    if (self(super)->recording)
        ++self(super)->recording->texts;
    draw(
        ctx, super, [&](fz_device *to) { fz_ignore_text(ctx, to, text, ctm); }, [] { return fz_empty_rect; },
        [&](ofd_page_device *device) {
            if (isOnPage(ctx, device, text, ctm))
                ofd_write_text(ctx, device, text, ctm, nullptr, nullptr, nullptr);
        });
}

// ---- clips ----

// Every object within a clip repeats its shape, unless they share one unit.
bool isLong(fz_context *ctx, const fz_path *path, const fz_text *text)
{
    int pieces = 0;
    for (const fz_text_span *span = text ? text->head : nullptr; span; span = span->next)
        pieces += span->len * 20;
    static const fz_path_walker counter = { [](fz_context *, void *count, float, float) {
                                               ++*static_cast<int *>(count);
                                           },
        [](fz_context *, void *count, float, float) { ++*static_cast<int *>(count); },
        [](fz_context *, void *count, float, float, float, float, float, float) {
            *static_cast<int *>(count) += 3;
        },
        [](fz_context *, void *) {}, nullptr, nullptr, nullptr, nullptr };
    // The walker leaves out the optional calls; fitz then reports such segments as plain lines and
    // curves, so they are counted, too.
    if (path)
        fz_walk_path(ctx, path, &counter, &pieces);
    return pieces > 100;
}

// Opens a clip here, and in the recording or the backdrop.
template <class PassOn>
void clip(fz_context *ctx, fz_device *super, const PassOn &passOn, int kind, const fz_path *path,
    const fz_text *text, const fz_stroke_state *stroke, int even_odd, fz_matrix ctm)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    // Starts from the clip above, so that its bounds and rectangle carry over. The shape, path,
    // text and stroke belong to that clip and are cleared, or they would be dropped twice.
    ofd_clip made = *ofd_top_clip(device);
    made.shape = nullptr;
    made.path = nullptr;
    made.text = nullptr;
    made.stroke = nullptr;
    made.kind = kind;
    made.ctm = ctm;
    made.even_odd = even_odd;
    // Both flags are meant for the next clip alone. They are read and cleared before anything
    // else, so that clips within this one are treated as usual.
    const bool apart = device->take_apart, leaveOut = device->leave_out_clip;
    device->take_apart = device->leave_out_clip = false;
    bool pushed = false;
    fz_var(made);
    fz_var(pushed);
    ofd_write_object(ctx, device, [&] {
        // Within a recording the clip stack of the page stays as it is; only the depth tells that
        // a clip is open, and popClip goes by the same test.
        if (device->recording) {
            passOn(device->recording->device);
            enter(device->recording, path ? fz_bound_path(ctx, path, stroke, ctm) : fz_infinite_rect);
            pushed = true;
            return;
        }
        // The clip has no shape and inherits its limits. It is pushed all the same, because its
        // pop will come and must find an entry of its own.
        if (leaveOut) {
            made.kind = CLIP_NONE;
            made.exact = true;
            ofd_push_clip(ctx, device, made);
            pushed = true;
            return;
        }
        const fz_rect bounds = text ? fz_bound_text(ctx, text, stroke, ctm)
                                    : fz_bound_path(ctx, path, stroke, ctm);
        // `bounds` shrinks with any shape, `rect` only with an exact rectangle. A clip to 10..100
        // sets both; a circle within it that spans 20..60 narrows the bounds to 20..60, but leaves
        // the rectangle at 10..100, as the circle's own shape is still needed.
        made.exact = kind == CLIP_PATH && kw_is_rectangle(ctx, path, ctm);
        made.bounds = fz_intersect_rect(made.bounds, bounds);
        if (made.exact)
            made.rect = fz_intersect_rect(made.rect, bounds);
        // These references go with the clip, either to the clip stack or to the shape of the
        // recording below.
        made.path = path ? fz_keep_path(ctx, path) : nullptr;
        made.text = text ? fz_keep_text(ctx, text) : nullptr;
        made.stroke = stroke ? fz_keep_stroke_state(ctx, stroke) : nullptr;
        // A long shape is recorded with its content instead of being repeated for each object. Not
        // if it is being taken apart just now, nor beyond the greatest depth: then it is pushed
        // like a short one.
        if (!apart && !made.exact && device->depth < OFD_DEEPEST_GROUP && isLong(ctx, path, text)) {
            ofd_begin_recording(ctx, device);
            device->recording->clip = true;
            device->recording->shape = made;
            passOn(device->recording->device);
            enter(device->recording);
            pushed = true;
            return;
        }
        if (device->backdrop)
            passOn(ofd_backdrop_device(device->backdrop));
        ofd_push_clip(ctx, device, made);
        pushed = true;
    });
    if (!pushed && !device->error)
        device->error = FZ_ERROR_GENERIC; // the pops would no longer fit
}

void clipPath(
    fz_context *ctx, fz_device *super, const fz_path *path, int even_odd, fz_matrix ctm, fz_rect scissor)
{
    clip(
        ctx, super, [&](fz_device *to) { fz_clip_path(ctx, to, path, even_odd, ctm, scissor); }, CLIP_PATH,
        path, nullptr, nullptr, even_odd, ctm);
}

void clipStrokePath(fz_context *ctx, fz_device *super, const fz_path *path, const fz_stroke_state *stroke,
    fz_matrix ctm, fz_rect scissor)
{
    clip(
        ctx, super, [&](fz_device *to) { fz_clip_stroke_path(ctx, to, path, stroke, ctm, scissor); },
        CLIP_STROKE, path, nullptr, stroke, 0, ctm);
}

// What fills the letters is drawn within their shapes; the text itself is kept, unseen.
void keepClipText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm)
{
    ofd_page_device *device = self(super);
    // Either flag means that this clip comes round again, and its text must not be written twice.
    const bool again = device->take_apart || device->leave_out_clip; // of a recording
    if (!device->recording && !again && !isOver(device))
        ofd_write_object(
            ctx, device, [&] { ofd_write_text(ctx, device, text, ctm, nullptr, nullptr, nullptr); });
}

// Letters that are little drawings have no shape to clip to: they are a mask.
template <class PassOn>
void clipLetters(fz_context *ctx, fz_device *super, const PassOn &passOn, const fz_text *text,
    const fz_stroke_state *stroke, fz_matrix ctm)
{
    ofd_page_device *device = self(super);
    // Opens a recording at depth 1, which the matching popClip ends. The text goes into the mask,
    // so keepClipText is not called for it.
    if (!isOver(device) && !device->recording && isDrawn(ctx, device, text)) {
        ofd_write_object(ctx, device, [&] {
            ofd_begin_recording(ctx, device);
            device->recording->masks = true;
            device->recording->area = fz_bound_text(ctx, text, stroke, ctm);
            passOn(device->recording->device);
            enter(device->recording);
        });
        return;
    }
    // Must come before clip(), which clears the flags that it looks at and pushes the new clip:
    // the unseen text belongs outside of that.
    keepClipText(ctx, super, text, ctm);
    clip(ctx, super, passOn, stroke ? CLIP_STROKED_TEXT : CLIP_TEXT, nullptr, text, stroke, 0, ctm);
}

void clipText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm, fz_rect scissor)
{
    clipLetters(
        ctx, super, [&](fz_device *to) { fz_clip_text(ctx, to, text, ctm, scissor); }, text, nullptr, ctm);
}

void clipStrokeText(fz_context *ctx, fz_device *super, const fz_text *text, const fz_stroke_state *stroke,
    fz_matrix ctm, fz_rect scissor)
{
    clipLetters(
        ctx, super, [&](fz_device *to) { fz_clip_stroke_text(ctx, to, text, stroke, ctm, scissor); }, text,
        stroke, ctm);
}

// Ends a clip, mask or group that is part of the recording; the outermost one ends that, too.
template <class PassOn> void endRecorded(fz_context *ctx, ofd_page_device *device, const PassOn &passOn)
{
    // The end call is passed on first, while the recording is still open. A group within a
    // recorded clip takes the depth from 2 to 1 and goes on recording; the pop of the clip takes
    // it to 0 and ends it.
    ofd_write_object(ctx, device, [&] { passOn(device->recording->device); });
    if (--device->recording->depth == 0)
        ofd_end_recording(ctx, device);
}

void popClip(fz_context *ctx, fz_device *super)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    if (device->recording) {
        endRecorded(ctx, device, [&](fz_device *to) { fz_pop_clip(ctx, to); });
        return;
    }
    // The backdrop has its own clip stack, which got this clip when it was pushed, so both are
    // popped together.
    if (device->backdrop)
        ofd_write_object(ctx, device, [&] { fz_pop_clip(ctx, ofd_backdrop_device(device->backdrop)); });
    ofd_pop_page_clip(ctx, device);
}

// ---- masks and groups ----

void clipImageMask(fz_context *ctx, fz_device *super, fz_image *mask, fz_matrix ctm, fz_rect scissor)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    ofd_write_object(ctx, device, [&] {
        // Only a mask that opens the recording is noted as its mask. One further in is passed on
        // like any other call.
        if (!device->recording) {
            ofd_begin_recording(ctx, device);
            device->recording->masks = true;
            device->recording->mask = fz_keep_image(ctx, mask);
        }
        fz_clip_image_mask(ctx, device->recording->device, mask, ctm, scissor);
        // A picture fills the unit square under its matrix, so nothing shows outside of that.
        enter(device->recording, fz_transform_rect(fz_unit_rect, ctm));
    });
}

void beginMask(fz_context *ctx, fz_device *super, fz_rect area, int luminosity, fz_colorspace *colorspace,
    const float *color, fz_color_params params)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    ofd_write_object(ctx, device, [&] {
        if (!device->recording) {
            ofd_begin_recording(ctx, device);
            device->recording->masks = true;
        }
        fz_begin_mask(ctx, device->recording->device, area, luminosity, colorspace, color, params);
        // One level stands for the mask and for what is drawn through it: endMask does not touch
        // the depth, and popClip takes it back.
        enter(device->recording);
    });
}

void endMask(fz_context *ctx, fz_device *super)
{
    ofd_page_device *device = self(super);
    if (device->recording && !isOver(device)) // what follows is drawn through it until the next pop
        ofd_write_object(ctx, device, [&] { fz_end_mask(ctx, device->recording->device); });
}

void beginGroup(fz_context *ctx, fz_device *super, fz_rect area, fz_colorspace *colorspace, int isolated,
    int knockout, int blend, float alpha)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    // The flag holds for this group alone and is cleared at once. Groups that lie too deep are
    // treated alike: their objects are written straight to the page.
    const bool takenApart = device->take_apart || device->depth >= OFD_DEEPEST_GROUP;
    device->take_apart = false;
    if (blend == device->own_blend)
        blend = FZ_BLEND_NORMAL;
    // A group of no effect, such as the one round a whole page, is no group.
    const bool hasNone = blend == FZ_BLEND_NORMAL && alpha >= 1 && !knockout,
               isApart = isolated && hasNone && device->backdrop && device->out->len;
    // An isolated group without effect still counts if there is a backdrop and something has been
    // written. The group round a whole page comes while the buffer is empty and so falls through
    // to here. An entry without a shape is pushed for it, only so that endGroup has one to pop.
    if (!device->recording && (takenApart || (hasNone && !isApart))) {
        ofd_write_object(ctx, device, [&] {
            ofd_clip made = *ofd_top_clip(device);
            made.kind = CLIP_NONE;
            made.exact = true;
            made.shape = nullptr;
            made.path = nullptr;
            made.text = nullptr;
            made.stroke = nullptr;
            ofd_push_clip(ctx, device, made);
        });
        return;
    }
    ofd_write_object(ctx, device, [&] {
        // Only the outermost group leaves its alpha with the recording. Those further in are
        // passed on with theirs, but if one of them blends, the whole recording is marked as
        // blending.
        if (!device->recording) {
            ofd_begin_recording(ctx, device);
            device->recording->alpha = alpha;
            device->recording->blends = blend != FZ_BLEND_NORMAL;
            device->recording->isolated = isApart;
        } else if (blend != FZ_BLEND_NORMAL) {
            device->recording->blends = true;
        }
        fz_begin_group(ctx, device->recording->device, area, colorspace, isolated, knockout, blend, alpha);
        enter(device->recording);
    });
}

void endGroup(fz_context *ctx, fz_device *super)
{
    ofd_page_device *device = self(super);
    if (isOver(device))
        return;
    // Unlike popClip, this leaves the backdrop alone, since beginGroup did not tell it of the
    // group.
    if (device->recording)
        endRecorded(ctx, device, [&](fz_device *to) { fz_end_group(ctx, to); });
    else
        ofd_pop_page_clip(ctx, device);
}

int beginTile(fz_context *ctx, fz_device *super, fz_rect area, fz_rect view, float x_step, float y_step,
    fz_matrix ctm, int id)
{
    ofd_page_device *device = self(super);
    // For fitz, an answer other than 0 means that the cell is known already and will not be drawn
    // again. It can only come from the device of a recording; a tile that opens one answers 0 and
    // so gets its content.
    int known = 0;
    if (isOver(device))
        return 0;
    fz_var(known);
    ofd_write_object(ctx, device, [&] {
        if (device->recording) {
            known = fz_begin_tile_id(ctx, device->recording->device, area, view, x_step, y_step, ctm, id);
            // The whole tiled area counts as one object. The cells are not compared with each
            // other, so they are taken to overlap.
            noteObject(device->recording, fz_transform_rect(area, ctm)); // what follows is one cell
            device->recording->overlaps = true;
        } else {
            // The tile call itself is not passed on: the recording then holds a single cell, and
            // how it repeats is kept beside it.
            ofd_begin_recording(ctx, device);
            ofd_recording *recording = device->recording;
            recording->tile = true;
            recording->area = area;
            recording->view = view;
            recording->x_step = x_step;
            recording->y_step = y_step;
            recording->ctm = ctm;
        }
        enter(device->recording);
    });
    return known;
}

void endTile(fz_context *ctx, fz_device *super)
{
    ofd_page_device *device = self(super);
    if (!device->recording || isOver(device))
        return;
    // The tile that opened the recording stands at depth 1. Its begin call was not passed on, so
    // its end call must not be either; tiles further in need theirs.
    const bool own = device->recording->tile && device->recording->depth == 1;
    endRecorded(ctx, device, [&](fz_device *to) {
        if (!own)
            fz_end_tile(ctx, to);
    });
}

// ---- pictures and shadings ----

// Runs `write(image)` with what shows of the picture.
template <class Write>
void writeSeen(
    fz_context *ctx, const ofd_page_device *device, fz_image *image, fz_matrix ctm, const Write &write)
{
    // The callers write the result under the full matrix, so the new picture must stand for the
    // same unit square as the old one.
    const fz_rect part = kw_seen_part(ctm, ofd_top_clip(const_cast<ofd_page_device *>(device))->bounds);
    kw_with(ctx, ofd_new_seen_picture(ctx, image, part), fz_drop_image, write);
}

void fillShade(
    fz_context *ctx, fz_device *super, fz_shade *shade, fz_matrix ctm, float alpha, fz_color_params params)
{
    draw(
        ctx, super, [&](fz_device *to) { fz_fill_shade(ctx, to, shade, ctm, alpha, params); },
        [&] { return fz_bound_shade(ctx, shade, ctm); },
        [&](ofd_page_device *device) { ofd_write_shade(ctx, device, shade, ctm, alpha, params); });
}

void fillImage(
    fz_context *ctx, fz_device *super, fz_image *image, fz_matrix ctm, float alpha, fz_color_params params)
{
    draw(
        ctx, super, [&](fz_device *to) { fz_fill_image(ctx, to, image, ctm, alpha, params); },
        [&] { return fz_transform_rect(fz_unit_rect, ctm); },
        [&](ofd_page_device *device) {
            // Asked before the picture is given an ID, so that one outside the clip does not get
            // into the resources.
            if (!isSeen(device, fz_transform_rect(fz_unit_rect, ctm)))
                return;
            writeSeen(ctx, device, image, ctm, [=](fz_image *seen) {
                int mask = 0;
                const int id = ofd_image_id(ctx, device->resources, seen, nullptr, &mask);
                ofd_write_image(ctx, device, id, mask, ctm, alpha);
            });
        });
    // Comes after draw(), because noteObject clears the picture for each object that counts, this
    // one included.
    if (ofd_recording *recording = self(super)->recording) {
        recording->image = image;
        recording->image_ctm = ctm;
        recording->image_alpha = alpha;
    }
}

void fillImageMask(fz_context *ctx, fz_device *super, fz_image *image, fz_matrix ctm,
    fz_colorspace *colorspace, const float *color, float alpha, fz_color_params params)
{
    draw(
        ctx, super,
        [&](fz_device *to) { fz_fill_image_mask(ctx, to, image, ctm, colorspace, color, alpha, params); },
        [&] { return fz_transform_rect(fz_unit_rect, ctm); },
        [&](ofd_page_device *device) {
            if (!isSeen(device, fz_transform_rect(fz_unit_rect, ctm)))
                return;
            unsigned char rgb[3];
            ofd_color_bytes(ctx, device, colorspace, color, params, rgb);
            // The colour goes into the stencil, so no separate mask is named when it is written,
            // hence the 0.
            writeSeen(ctx, device, image, ctm, [&](fz_image *seen) {
                ofd_write_image(
                    ctx, device, ofd_stencil_id(ctx, device->resources, seen, rgb), 0, ctm, alpha);
            });
        });
}

void dropDevice(fz_context *ctx, fz_device *super)
{
    // Also runs for a device that was only half made. The resource writer and both buffers belong
    // to the caller and are not dropped.
    ofd_page_device *device = self(super);
    while (device->clip_count > 0)
        ofd_drop_clip(ctx, &device->clips[--device->clip_count]);
    fz_free(ctx, device->clips);
    forgetFilled(ctx, device);
    ofd_drop_recording(ctx, device->recording);
    ofd_drop_backdrop(ctx, device->backdrop);
}

} // namespace

fz_device *ofd_new_page_device(fz_context *ctx, ofd_resource_writer *resources, fz_buffer *out,
    fz_buffer *units, float width, float height, bool backdrop)
{
    // The memory comes zeroed, so there is no error, recording, backdrop or filled text yet. The
    // drop function is set before anything that can throw.
    ofd_page_device *device = fz_new_derived_device(ctx, ofd_page_device);
    fz_device &super = device->super;
    super.drop_device = dropDevice;
    super.fill_path = fillPath;
    super.stroke_path = strokePath;
    super.clip_path = clipPath;
    super.clip_stroke_path = clipStrokePath;
    super.fill_text = fillText;
    super.stroke_text = strokeText;
    super.clip_text = clipText;
    super.clip_stroke_text = clipStrokeText;
    super.ignore_text = ignoreText;
    super.fill_shade = fillShade;
    super.fill_image = fillImage;
    super.fill_image_mask = fillImageMask;
    super.clip_image_mask = clipImageMask;
    super.pop_clip = popClip;
    super.begin_mask = beginMask;
    super.end_mask = endMask;
    super.begin_group = beginGroup;
    super.end_group = endGroup;
    super.begin_tile = beginTile;
    super.end_tile = endTile;
    device->resources = resources;
    device->out = out;
    device->units = units;
    device->width = width;
    device->height = height;
    // Zero would make all drawn letters vanish, as drawLetters multiplies by it.
    device->alpha = 1;
    fz_try(ctx)
    {
        // The page is the first clip and stays at the bottom of the stack. isOnPage reads it
        // there, and clips made later start as a copy of the one above them, so none reaches
        // beyond the page.
        ofd_clip page = {};
        page.exact = true;
        page.rect = page.bounds = fz_make_rect(0, 0, width, height);
        ofd_push_clip(ctx, device, page);
        if (backdrop)
            device->backdrop = ofd_new_backdrop(ctx, width, height);
    }
    fz_catch(ctx)
    {
        // Takes along what has been made so far, by way of dropDevice; the caller gets the error
        // and no device.
        fz_drop_device(ctx, &super);
        fz_rethrow(ctx);
    }
    return &super;
}
