#include "engine/pdf/shown_page.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/font_subset.h"
#include "engine/fitz/paper.h"
#include "engine/mupdf/recording.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ft2build.h>
#include <map>
#include FT_FREETYPE_H

namespace {

const float finestPicture = 300, finestForLooks = 150, finestForText = 72, mostPixels = 64e6f;

// What happens to a letter: it is left out, stands below a picture that shows it, or is drawn.
enum Way : char { GONE, BELOW, DRAWN };

struct Letter {
    Way way;
    fz_rect area; // that it needs, if it shows
    bool unseen;  // by itself: a program has read it from a scan
};

// A picture hides the texts that were drawn before it.
struct Picture {
    fz_rect area;
    int texts;
};

struct Page {
    fz_display_list *list;
    const std::vector<fz_rect> *masks;
    bool draws; // letters, else the pictures show all of them
    const fz_pixmap *pixels;
    fz_matrix toPixels;
    int visible; // how much lighter or darker than the paper a letter is
    std::vector<Picture> pictures;
    std::vector<Letter> letters; // in the order in which they are drawn
    std::vector<fz_rect> read;   // where unseen ones should lie over those of the scan
    mutable std::map<fz_font *, fz_font *>
        fonts;   // what others write in place of those that stand in; references
    int upright; // more of these stand one below the other than side by side
};

// Runs `use(pixels, matrix)` with what the list shows in that box.
template <class Use>
auto withDrawn(fz_context *ctx, fz_display_list *list, fz_rect box, float finest, const Use &use)
{
    const float width = box.x1 - box.x0, height = box.y1 - box.y0;
    const float zoom = std::min(finest / 72, std::sqrt(mostPixels / std::max(1.f, width * height)));
    return kw_on_paper(
        ctx, box, zoom * std::max(width, height),
        [=](fz_device *device, fz_matrix matrix) {
            fz_run_display_list(ctx, list, device, matrix, fz_transform_rect(box, matrix), nullptr);
        },
        use);
}

// ---- which letters show ----

// The paper of a scan has a grain, which says nothing.
int visibleOn(const fz_pixmap *pixels)
{
    const int least = 16, ink = 128, times = 8;                 // hardly any two grains differ more
    const int most = 400, apart = std::max(1, pixels->w / 100); // a grain may be many pixels large
    const int right = std::max(1, pixels->w / most), down = std::max(1, pixels->h / most);
    int counts[256] = {}, all = 0, grain = 0;
    for (int y = 0; y < pixels->h; y += down)
        for (int x = apart; x < pixels->w; x += right, ++all) {
            const unsigned char *const one = pixels->samples + ptrdiff_t(y) * pixels->stride
                + ptrdiff_t(x) * pixels->n;
            ++counts[std::abs(one[0] - one[-apart * pixels->n])];
        }
    for (int below = counts[0]; below <= all / 2 && grain < 255; below += counts[grain])
        ++grain;
    return std::clamp(times * grain, least, ink);
}

fz_irect pixelsOf(const Page &page, fz_rect place)
{
    return fz_intersect_irect(fz_irect_from_rect(fz_transform_rect(place, page.toPixels)),
        { 0, 0, page.pixels->w, page.pixels->h });
}

// Else it has one colour there.
bool showsSomething(const Page &page, fz_rect place)
{
    const int most = 32; // looks along each side: letters may be huge, and many
    const fz_pixmap *const pixels = page.pixels;
    const fz_irect area = pixelsOf(page, place);
    const int right = std::max(1, (area.x1 - area.x0) / most), down = std::max(1, (area.y1 - area.y0) / most);
    const unsigned char *const first = pixels->samples + area.y0 * pixels->stride + area.x0 * pixels->n;
    for (int y = 0; y < area.y1 - area.y0; y += down)
        for (int x = 0; x < area.x1 - area.x0; x += right)
            for (int i = 0; i < pixels->n; ++i)
                if (std::abs(first[y * pixels->stride + x * pixels->n + i] - first[i]) > page.visible)
                    return true;
    return false;
}

bool isCovered(const std::vector<fz_rect> &masks, fz_rect box)
{
    return std::any_of(masks.begin(), masks.end(), [box](const fz_rect &mask) {
        return box.x0 <= mask.x1 && box.x1 >= mask.x0 && box.y0 <= mask.y1 && box.y1 >= mask.y0;
    });
}

// What was read from a scan stands unseen in the right line, but its letters not always over those that are
// seen: a line that a mask touches is covered as a whole.
bool isInCoveredLine(const std::vector<fz_rect> &masks, fz_matrix letter, bool upright)
{
    fz_matrix toLetter;
    if (fz_try_invert_matrix(&toLetter, letter))
        return true;
    const float below = -0.2f, above = 1;
    return std::any_of(masks.begin(), masks.end(), [=](const fz_rect &mask) {
        const fz_rect area = fz_transform_rect(mask, toLetter);
        return upright ? area.x0 <= above && area.x1 >= below : area.y0 <= above && area.y1 >= below;
    });
}

// How far a letter reaches. Of large fonts, as Chinese ones are, MuPDF only tells it of their largest.
fz_rect areaOf(fz_context *ctx, fz_font *font, int glyph, fz_matrix letter)
{
    fz_path *const shape = fz_font_t3_procs(ctx, font) ? nullptr : fz_outline_glyph(ctx, font, glyph, letter);
    const fz_rect area = shape ? fz_bound_path(ctx, shape, nullptr, fz_identity) : fz_empty_rect;
    fz_drop_path(ctx, shape);
    return fz_is_empty_rect(area) ? fz_bound_glyph(ctx, font, glyph, letter) : area;
}

struct Judge {
    fz_device super;
    Page *page;
    bool looks; // else the pictures are looked for
    int texts;  // so far
    const fz_text *latest;
};

Judge *judgeOf(fz_device *device) { return reinterpret_cast<Judge *>(device); }

bool isHidden(const Judge *judge, fz_point at)
{
    const std::vector<Picture> &pictures = judge->page->pictures;
    return std::any_of(pictures.begin(), pictures.end(), [=](const Picture &picture) {
        return picture.texts >= judge->texts && fz_is_point_inside_rect(at, picture.area);
    });
}

// Whether the page shows it beside the masks. Other letters may repeat what is covered: white ones, those cut
// off at the edge of their cell, or all that a program has read from a scan, put into its corner.
Letter judgeLetter(fz_context *ctx, Judge *judge, const fz_text_span *span, const fz_text_item &item,
    fz_matrix letter, bool unseen)
{
    Page &page = *judge->page;
    const fz_point at = { letter.e, letter.f };
    const fz_rect around = { -1, -0.2f, 1.5f, 1 };
    const bool drawing = fz_font_t3_procs(ctx, span->font),
               below = unseen || !page.draws || isHidden(judge, at);
    fz_rect box;
    if (unseen || isHidden(judge, at)) {
        unseen = true;
        if (item.ucs != ' ') {
            page.read.push_back(fz_transform_rect({ 0, 0, 0.5f, 0.7f }, letter));
            page.upright += (std::fabs(letter.a) < std::fabs(letter.b)) != bool(span->wmode) ? 1 : -1;
        }
        if (isInCoveredLine(*page.masks, letter, span->wmode))
            return {};
        box = fz_transform_rect(around, letter);
    } else {
        // A drawing gets the looks of a letter as wide.
        const float width = drawing ? fz_advance_glyph(ctx, span->font, item.gid, 0) : 0;
        box = fz_include_point_in_rect(areaOf(ctx, span->font, item.gid, letter), at);
        box = fz_include_point_in_rect(box, fz_transform_point_xy(width, 0, letter));
        const float hair = 0.1f, x = hair * (box.x1 - box.x0), y = hair * (box.y1 - box.y0);
        // A mask drawn by hand may graze the line above: everybody sees what that says.
        if (isCovered(*page.masks, { box.x0 + x, box.y0 + y, box.x1 - x, box.y1 - y }))
            return {};
    }
    // Of what is cut off a part may show, and the letter by itself would show all.
    const fz_rect shown = fz_intersect_rect(box, fz_device_current_scissor(ctx, &judge->super));
    if (item.ucs != ' ' && !showsSomething(page, shown))
        return {};
    const bool stays = !below && !drawing && pdf_font_writing_supported(span->font)
        && !isCovered(*page.masks, box);
    return { stays ? DRAWN : BELOW, item.ucs == ' ' ? fz_empty_rect : box, unseen };
}

void judgeText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm, bool unseen)
{
    Judge *const judge = judgeOf(device);
    ++judge->texts;
    if (!judge->looks || text == judge->latest) // filled before, and now its lines are drawn
        return;
    judge->latest = text;
    Letter letter = {};
    for (const fz_text_span *span = text->head; span; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            fz_matrix place = span->trm;
            place.e = span->items[i].x;
            place.f = span->items[i].y;
            if (span->items[i].gid >= 0) // else it belongs to the one before
                letter = judgeLetter(ctx, judge, span, span->items[i], fz_concat(place, ctm), unseen);
            judge->page->letters.push_back(letter);
        }
}

void judgeLetters(fz_context *ctx, Page *page)
{
    for (const bool looks : { false, true }) {
        Judge *const judge = fz_new_derived_device(ctx, Judge);
        judge->page = page;
        judge->looks = looks;
        fz_device &super = judge->super;
        super.fill_text = [](fz_context *c, fz_device *device, const fz_text *text, fz_matrix ctm,
                              fz_colorspace *, const float *, float alpha,
                              fz_color_params) { judgeText(c, device, text, ctm, alpha <= 0); };
        super.stroke_text = [](fz_context *c, fz_device *device, const fz_text *text, const fz_stroke_state *,
                                fz_matrix ctm, fz_colorspace *, const float *, float alpha,
                                fz_color_params) { judgeText(c, device, text, ctm, alpha <= 0); };
        super.ignore_text = [](fz_context *c, fz_device *device, const fz_text *text, fz_matrix ctm) {
            judgeText(c, device, text, ctm, true);
        };
        super.fill_image = [](fz_context *, fz_device *device, fz_image *image, fz_matrix ctm, float alpha,
                               fz_color_params) {
            if (!judgeOf(device)->looks && alpha >= 1 && !image->mask)
                judgeOf(device)->page->pictures.push_back(
                    { fz_transform_rect(fz_unit_rect, ctm), judgeOf(device)->texts });
        };
        kw_draw_and_drop(ctx, &super, [=](fz_device *device) {
            fz_run_display_list(ctx, page->list, device, fz_identity, fz_infinite_rect, nullptr);
        });
    }
}

// Whether the letters that were read from a scan lie over its ink, not a line beside it: then a mask would
// leave the name below it, and take another one.
bool isReadInPlace(const Page &page)
{
    const size_t least = 24;                   // letters that prove something
    const int parts = 4, farthest = 3 * parts; // of the size of a letter
    const fz_pixmap *const pixels = page.pixels;
    float size = 0;
    for (const fz_rect &letter : page.read)
        size += std::max(letter.x1 - letter.x0, letter.y1 - letter.y0) / 0.7f / float(page.read.size());
    const int cell = std::max(1, int(size * fz_matrix_expansion(page.toPixels) / float(parts))),
              width = pixels->w / cell, height = pixels->h / cell;
    if (page.read.size() < least || width < 1 || height < 1)
        return true;
    enum : char { PAPER, INK, COVERED };
    std::vector<char> cells(size_t(width) * size_t(height));
    for (int y = 0; y < height * cell; ++y)
        for (int x = 1; x < width * cell; ++x) {
            const unsigned char *const at = pixels->samples + ptrdiff_t(y) * pixels->stride
                + ptrdiff_t(x) * pixels->n;
            if (std::abs(at[0] - at[-pixels->n]) > page.visible)
                cells[size_t(y / cell) * size_t(width) + size_t(x / cell)] = INK;
        }
    for (const fz_rect &mask : *page.masks) {
        const fz_irect area = pixelsOf(page, mask);
        for (int y = area.y0 / cell; y < std::min(area.y1 / cell + 1, height); ++y)
            for (int x = area.x0 / cell; x < std::min(area.x1 / cell + 1, width); ++x)
                cells[size_t(y) * size_t(width) + size_t(x)] = COVERED;
    }
    const auto inkAt = [&](int shift) { // the part of the letters that lies over some
        const int right = page.upright > 0 ? shift : 0, down = shift - right;
        int known = 0, ink = 0;
        for (const fz_rect &letter : page.read) {
            const fz_rect area = fz_transform_rect(letter, page.toPixels);
            for (int y = int(area.y0) / cell + down; y <= int(area.y1) / cell + down; ++y)
                for (int x = int(area.x0) / cell + right; x <= int(area.x1) / cell + right; ++x) {
                    const bool isBeyond = x < 0 || y < 0 || x >= width || y >= height;
                    const char found = isBeyond ? char(PAPER) : cells[size_t(y) * size_t(width) + size_t(x)];
                    known += found != COVERED;
                    ink += found == INK;
                }
        }
        return float(ink) / float(std::max(known, 1));
    };
    float here = 0, beside = 0;
    for (int shift = -farthest; shift <= farthest; ++shift) {
        float &most = 2 * std::abs(shift) <= parts ? here : beside;
        most = std::max(most, inkAt(shift));
    }
    return here >= beside;
}

// ---- the letters by themselves ----

// Goes through the page's texts and takes from each the letters that go the same way.
struct Walk {
    fz_device super;
    const Page *page;
    Way way; // GONE: all but those that are drawn
    fz_device *target;
    fz_matrix toTarget;
    size_t next; // letter
    const fz_text *latest;
    fz_text *part; // of it, a reference; what is filled and has lines is one text
};

// Letters that are little drawings become those of a font, as wide as they were: MuPDF writes no others.
// Those of one sign share its room, marks stand with their letter.
void addDrawing(fz_context *ctx, fz_text *rest, const fz_text_span *span, int sign, fz_matrix place)
{
    fz_font *const usual = fz_new_base14_font(ctx, "Times-Roman");
    float room = fz_advance_glyph(ctx, span->font, span->items[sign].gid, 0);
    const kw_sign_letters letters = kw_letters_of_sign(span, &sign);
    room /= float(std::max(letters.count, 1));
    fz_try(ctx)
    {
        fz_font *font = nullptr;
        fz_matrix at = place;
        for (int i = 0; i < letters.count; ++i) {
            const int character = int(letters.all[i]);
            fz_font *own = nullptr;
            int glyph = fz_encode_character_with_fallback(ctx, usual, character, 0, 0, &own);
            const float width = glyph > 0 ? fz_advance_glyph(ctx, own, glyph, 0) : 0;
            if (width > 0) {
                const int before = ofd_reading_direction(character) < 0 ? letters.count - 1 - i : i;
                at = fz_pre_scale(fz_pre_translate(place, room * float(before), 0), room / width, 1);
                font = own;
            } else {
                glyph = -1;
            }
            if (font)
                fz_show_glyph(ctx, rest, font, at, glyph, character, span->wmode, span->bidi_level,
                    fz_bidi_direction(span->markup_dir), fz_text_language(span->language));
        }
    }
    fz_always(ctx) fz_drop_font(ctx, usual);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A font of this machine that stands in for a missing one has that one's widths, and may be drawn bolder or
// slanted. No file says so: in a copy it is itself.
fz_font *writtenFont(fz_context *ctx, const Page *page, fz_font *font)
{
    const fz_font_flags_t &flags = *fz_font_flags(font);
    const auto face = static_cast<FT_Face>(fz_font_ft_face(ctx, font));
    if (!font->buffer || !face
        || !((flags.ft_substitute && font->width_table) || flags.fake_bold || flags.fake_italic))
        return font;
    fz_font *&own = page->fonts[font];
    if (!own) {
        own = fz_new_font_from_buffer(ctx, font->name, font->buffer, int(face->face_index & 0xffff), 0);
        fz_font_flags_t *const made = fz_font_flags(own);
        *made = flags;
        made->ft_substitute = made->ft_stretch = made->fake_bold = made->fake_italic = 0;
    }
    return own;
}

void addLetter(
    fz_context *ctx, const Walk *walk, const fz_text_span *span, const fz_text_item &item, fz_matrix place)
{
    const float same = 0.005f;
    fz_font *const font = walk->way == GONE ? span->font : writtenFont(ctx, walk->page, span->font);
    if (font != span->font && item.gid >= 0 && !span->wmode && fz_font_flags(span->font)->ft_stretch) {
        const float own = fz_advance_glyph(ctx, font, item.gid, 0),
                    width = fz_advance_glyph(ctx, span->font, item.gid, 0);
        if (own > 0 && width > 0 && std::fabs(width / own - 1) > same)
            place = fz_pre_scale(place, width / own, 1);
    }
    fz_show_glyph(ctx, walk->part, font, place, item.gid, item.ucs, span->wmode, span->bidi_level,
        fz_bidi_direction(span->markup_dir), fz_text_language(span->language));
}

// Null when it has none.
const fz_text *partOf(fz_context *ctx, Walk *walk, const fz_text *text)
{
    if (text == walk->latest)
        return walk->part->head ? walk->part : nullptr;
    fz_text *const next = fz_new_text(ctx); // while the last one still has its address, by which it is known
    fz_drop_text(ctx, walk->part);
    walk->part = next;
    walk->latest = text;
    for (const fz_text_span *span = text->head; span; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            const fz_text_item &item = span->items[i];
            const Way way = walk->page->letters[walk->next++].way;
            fz_matrix place = span->trm;
            place.e = item.x;
            place.f = item.y;
            if (walk->way == GONE ? way == DRAWN : way != walk->way)
                continue;
            if (walk->way == GONE || !fz_font_t3_procs(ctx, span->font))
                addLetter(ctx, walk, span, item, place);
            else if (item.gid >= 0)
                addDrawing(ctx, walk->part, span, i, place);
        }
    return walk->part->head ? walk->part : nullptr;
}

Walk *walkOf(fz_device *device) { return reinterpret_cast<Walk *>(device); }

void fill(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm, fz_colorspace *space,
    const float *color, float alpha, fz_color_params params)
{
    Walk *const walk = walkOf(device);
    const float black = 0;
    const bool again = text == walk->latest, drawn = walk->way == DRAWN;
    const fz_text *const part = partOf(ctx, walk, text);
    if (part && (drawn || !again))
        fz_fill_text(ctx, walk->target, part, fz_concat(ctm, walk->toTarget),
            drawn ? space : fz_device_gray(ctx), drawn ? color : &black, drawn ? alpha : 1, params);
}

void stroke(fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *line,
    fz_matrix ctm, fz_colorspace *space, const float *color, float alpha, fz_color_params params)
{
    Walk *const walk = walkOf(device);
    if (walk->way == BELOW)
        return fill(ctx, device, text, ctm, space, color, alpha, params);
    if (const fz_text *const part = partOf(ctx, walk, text))
        fz_stroke_text(
            ctx, walk->target, part, line, fz_concat(ctm, walk->toTarget), space, color, alpha, params);
}

void ignore(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    fill(ctx, device, text, ctm, nullptr, nullptr, 0, fz_default_color_params); // none of them is drawn
}

// Those that are drawn, or stand below a picture.
void runLetters(fz_context *ctx, const Page &page, Way way, fz_device *target, fz_matrix ctm)
{
    Walk *const walk = fz_new_derived_device(ctx, Walk);
    walk->page = &page;
    walk->way = way;
    walk->target = target;
    walk->toTarget = ctm;
    walk->super.fill_text = fill;
    walk->super.stroke_text = stroke;
    walk->super.ignore_text = ignore;
    walk->super.drop_device = [](fz_context *c, fz_device *device) { fz_drop_text(c, walkOf(device)->part); };
    kw_draw_and_drop(ctx, &walk->super, [&](fz_device *device) {
        fz_run_display_list(ctx, page.list, device, fz_identity, fz_infinite_rect, nullptr);
    });
}

// ---- the rest ----

const fz_device *recorder; // MuPDF's functions
thread_local Walk *others; // of what is being recorded

fz_display_list *recordRest(fz_context *ctx, const Page &page)
{
    const auto record = [&](fz_device *device) {
        static const fz_device functions = *device;
        recorder = &functions;
        device->fill_text = [](fz_context *c, fz_device *own, const fz_text *text, fz_matrix ctm,
                                fz_colorspace *space, const float *color, float alpha,
                                fz_color_params params) {
            if (const fz_text *const part = partOf(c, others, text))
                recorder->fill_text(c, own, part, ctm, space, color, alpha, params);
        };
        device->stroke_text = [](fz_context *c, fz_device *own, const fz_text *text,
                                  const fz_stroke_state *line, fz_matrix ctm, fz_colorspace *space,
                                  const float *color, float alpha, fz_color_params params) {
            if (const fz_text *const part = partOf(c, others, text))
                recorder->stroke_text(c, own, part, line, ctm, space, color, alpha, params);
        };
        device->ignore_text = [](fz_context *c, fz_device *, const fz_text *text, fz_matrix) {
            partOf(c, others, text);
        };
        fz_run_display_list(ctx, page.list, device, fz_identity, fz_infinite_rect, nullptr);
    };
    return kw_with_new<Walk>(ctx, [&](Walk *walk) {
        walk->page = &page;
        others = walk;
        fz_display_list *rest = nullptr;
        fz_var(rest);
        fz_try(ctx) rest = kw_record(ctx, fz_bound_display_list(ctx, page.list), record);
        fz_always(ctx) fz_drop_text(ctx, walk->part);
        fz_catch(ctx) fz_rethrow(ctx);
        return rest;
    });
}

// Letters don't look so by themselves where something lies over them, or within what is transparent: then
// the picture has them.
bool changeOthers(Page *page, const fz_pixmap *made)
{
    const int visible = 24;
    const auto isSame = [=](const fz_irect &area) {
        for (int y = area.y0; y < area.y1; ++y) {
            const ptrdiff_t from = ptrdiff_t(y) * made->stride;
            for (ptrdiff_t at = from + area.x0 * made->n; at < from + area.x1 * made->n; ++at)
                if (std::abs(made->samples[at] - page->pixels->samples[at]) > visible)
                    return false;
        }
        return true;
    };
    bool any = false;
    for (Letter &letter : page->letters)
        if (letter.way == DRAWN && !isSame(pixelsOf(*page, letter.area))) {
            letter.way = BELOW;
            any = true;
        }
    return any;
}

// ---- pictures ----

// What a part of the page shows beside its masks.
struct Content {
    fz_device super;
    const std::vector<fz_rect> *masks;
    fz_rect part;
    float finest; // dots an inch of its pictures
    bool photos;  // that have lost their fine detail before
    bool others;  // lines and letters
};

Content *contentOf(fz_device *device) { return reinterpret_cast<Content *>(device); }

bool isIn(const Content *content, fz_rect place)
{
    return !fz_is_empty_rect(fz_intersect_rect(content->part, fz_expand_rect(place, 1)));
}

void lookAtPicture(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm)
{
    Content *const own = contentOf(device);
    const fz_compressed_buffer *const stored = fz_compressed_image_buffer(ctx, image);
    const float across = std::hypot(ctm.a, ctm.b), down = std::hypot(ctm.c, ctm.d);
    if (!isIn(own, fz_transform_rect(fz_unit_rect, ctm)))
        return;
    if (across > 0 && down > 0)
        own->finest = std::max({ own->finest, float(image->w) * 72 / across, float(image->h) * 72 / down });
    own->photos |= stored && (stored->params.type == FZ_IMAGE_JPEG || stored->params.type == FZ_IMAGE_JPX);
}

void lookAtShape(fz_context *ctx, fz_device *device, const fz_path *path, fz_matrix ctm)
{
    Content *const own = contentOf(device);
    const fz_rect place = fz_bound_path(ctx, path, nullptr, ctm);
    own->others |= isIn(own, place)
        && std::none_of(own->masks->begin(), own->masks->end(),
            [=](const fz_rect &mask) { return fz_contains_rect(fz_expand_rect(mask, 1), place); });
}

Content lookAt(fz_context *ctx, fz_display_list *list, const std::vector<fz_rect> *masks, fz_rect part)
{
    Content *const own = fz_new_derived_device(ctx, Content);
    fz_device &super = own->super;
    own->masks = masks;
    own->part = part;
    super.fill_path = [](fz_context *c, fz_device *device, const fz_path *path, int, fz_matrix ctm,
                          fz_colorspace *, const float *, float,
                          fz_color_params) { lookAtShape(c, device, path, ctm); };
    super.stroke_path = [](fz_context *c, fz_device *device, const fz_path *path, const fz_stroke_state *,
                            fz_matrix ctm, fz_colorspace *, const float *, float,
                            fz_color_params) { lookAtShape(c, device, path, ctm); };
    super.fill_text = [](fz_context *c, fz_device *device, const fz_text *text, fz_matrix ctm,
                          fz_colorspace *, const float *, float, fz_color_params) {
        contentOf(device)->others |= isIn(contentOf(device), fz_bound_text(c, text, nullptr, ctm));
    };
    super.fill_shade = [](fz_context *c, fz_device *device, fz_shade *shade, fz_matrix ctm, float,
                           fz_color_params) {
        contentOf(device)->others |= isIn(contentOf(device), fz_bound_shade(c, shade, ctm));
    };
    super.fill_image = [](fz_context *c, fz_device *device, fz_image *image, fz_matrix ctm, float,
                           fz_color_params) { lookAtPicture(c, device, image, ctm); };
    super.fill_image_mask = [](fz_context *c, fz_device *device, fz_image *image, fz_matrix ctm,
                                fz_colorspace *, const float *, float,
                                fz_color_params) { lookAtPicture(c, device, image, ctm); };
    return kw_with(ctx, &super, fz_drop_device, [=](fz_device *device) {
        fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
        return *own;
    });
}

// Nobody tells more than 16 shades at the edge of a letter or a line, and files are half as large.
void useFewShades(fz_pixmap *pixels)
{
    const int edge = 16; // to what is beside it; a gradient has none
    for (int y = 0; y < pixels->h; ++y) {
        unsigned char *at = pixels->samples + ptrdiff_t(y) * pixels->stride,
                      before[3] = { at[0], at[1], at[2] };
        for (int x = 0; x < pixels->w; ++x, at += pixels->n) {
            const unsigned char *const next = x + 1 < pixels->w ? at + pixels->n : at;
            bool few = at[0] == at[1] && at[1] == at[2];
            for (int i = 0; i < 3; ++i)
                few = few || std::abs(at[i] - before[i]) > edge || std::abs(at[i] - next[i]) > edge;
            for (int i = 0; i < 3; ++i) {
                before[i] = at[i];
                at[i] = few ? (unsigned char)((at[i] + 8) / 17 * 17) : at[i];
            }
        }
    }
}

// As small as it can be without a loss; photos have had theirs. `packs`: else whoever takes it does.
fz_image *newPicture(fz_context *ctx, fz_pixmap *pixels, bool photos, bool packs)
{
    if (!photos)
        useFewShades(pixels);
    if (!packs && !photos)
        return fz_new_image_from_pixmap(ctx, pixels, nullptr);
    return kw_with(ctx, ofd_new_png(ctx, pixels), fz_drop_buffer, [=](fz_buffer *png) {
        fz_buffer *const jpeg = photos ? ofd_new_jpeg(ctx, pixels) : fz_keep_buffer(ctx, png);
        return kw_with(ctx, jpeg, fz_drop_buffer, [=](fz_buffer *file) {
            return fz_new_image_from_buffer(ctx, file->len < png->len ? file : png);
        });
    });
}

bool isWhite(const fz_pixmap *pixels)
{
    const unsigned char *const from = pixels->samples,
                               *const end = from + ptrdiff_t(pixels->h) * pixels->stride;
    return std::all_of(from, end, [](unsigned char value) { return value == 0xff; });
}

// That part of the list becomes a picture, unless it shows nothing.
void runPicture(
    fz_context *ctx, const Page &page, fz_display_list *list, fz_rect part, fz_device *target, fz_matrix ctm)
{
    const Content content = lookAt(ctx, list, page.masks, part);
    const bool alone = content.finest > 0 && !content.others; // then more pixels say no more
    const float finest = alone ? std::clamp(content.finest, finestForText, finestPicture) : finestPicture;
    const fz_matrix place = { part.x1 - part.x0, 0, 0, part.y1 - part.y0, part.x0, part.y0 };
    kw_with(ctx,
        withDrawn(ctx, list, part, finest,
            [&](fz_pixmap *pixels, fz_matrix) {
                return page.draws && isWhite(pixels) ? nullptr
                                                     : newPicture(ctx, pixels, content.photos, page.draws);
            }),
        fz_drop_image, [=](fz_image *image) {
            if (image)
                fz_fill_image(ctx, target, image, fz_concat(place, ctm), 1, fz_default_color_params);
        });
}

// Where the rest shows something, and what stands below it.
struct Ink {
    int width;
    std::vector<bool> places;
    std::vector<fz_irect> parts;
};

void noteInk(const Page &page, const fz_pixmap *rest, Ink *ink)
{
    ink->width = rest->w;
    ink->places.assign(size_t(rest->w) * size_t(rest->h), false);
    for (int y = 0; y < rest->h; ++y)
        for (int x = 0; x < rest->w; ++x) {
            const unsigned char *const at = rest->samples + ptrdiff_t(y) * rest->stride + x * rest->n;
            ink->places[size_t(y) * size_t(rest->w) + size_t(x)] = (at[0] & at[1] & at[2]) != 0xff;
        }
    for (const Letter &letter : page.letters) {
        const fz_irect area = letter.way == BELOW ? pixelsOf(page, letter.area) : fz_empty_irect;
        for (int y = area.y0; y < area.y1; ++y)
            std::fill_n(ink->places.begin() + ptrdiff_t(y) * rest->w + area.x0, area.x1 - area.x0, true);
    }
}

// Cuts the area where the paper is white from one side to the other.
void cutParts(Ink *ink, fz_irect area)
{
    const int gap = 12; // pixels
    std::vector<bool> rows(size_t(area.y1 - area.y0)), columns(size_t(area.x1 - area.x0));
    for (int y = area.y0; y < area.y1; ++y)
        for (int x = area.x0; x < area.x1; ++x)
            if (ink->places[size_t(y) * size_t(ink->width) + size_t(x)])
                rows[size_t(y - area.y0)] = columns[size_t(x - area.x0)] = true;
    const auto first = [](const std::vector<bool> &line) {
        return int(std::find(line.begin(), line.end(), true) - line.begin());
    };
    const auto last = [](const std::vector<bool> &line) {
        return int(line.rend() - std::find(line.rbegin(), line.rend(), true));
    };
    if (first(rows) == int(rows.size()))
        return;
    const fz_irect all = { area.x0 + first(columns), area.y0 + first(rows), area.x0 + last(columns),
        area.y0 + last(rows) };
    const auto widest = [=](const std::vector<bool> &line) { // where it begins and ends
        std::pair<int, int> found = {};
        for (int at = first(line), before = at; at < last(line); ++at)
            if (line[size_t(at)]) {
                if (at - before > found.second - found.first)
                    found = { before, at };
                before = at + 1;
            }
        return found;
    };
    const auto [top, bottom] = widest(rows);
    const auto [left, right] = widest(columns);
    if (std::max(bottom - top, right - left) < gap) {
        ink->parts.push_back(all);
    } else if (bottom - top >= right - left) {
        cutParts(ink, { all.x0, all.y0, all.x1, area.y0 + top });
        cutParts(ink, { all.x0, area.y0 + bottom, all.x1, all.y1 });
    } else {
        cutParts(ink, { all.x0, all.y0, area.x0 + left, all.y1 });
        cutParts(ink, { area.x0 + right, all.y0, all.x1, all.y1 });
    }
}

// Finds out which letters can be drawn, and answers all else that the page shows.
fz_display_list *newRest(fz_context *ctx, Page *page, Ink *ink)
{
    const int mostTries = 4;
    const fz_rect bounds = fz_bound_display_list(ctx, page->list);
    for (int i = 1;; ++i) {
        fz_display_list *const rest = recordRest(ctx, *page);
        bool done = false;
        fz_var(done);
        fz_try(ctx) done = withDrawn(ctx, rest, bounds, finestForLooks, [&](fz_pixmap *pixels, fz_matrix) {
            noteInk(*page, pixels, ink);
            kw_draw_on(ctx, pixels,
                [&](fz_device *device) { runLetters(ctx, *page, DRAWN, device, page->toPixels); });
            return !changeOthers(page, pixels);
        });
        fz_always(ctx)
        {
            if (!done)
                fz_drop_display_list(ctx, rest);
        }
        fz_catch(ctx) fz_rethrow(ctx);
        if (done)
            return rest;
        for (Letter &letter : page->letters)
            if (i == mostTries && letter.way == DRAWN)
                letter.way = BELOW;
    }
}

void runParts(fz_context *ctx, Page *page, fz_device *target, fz_matrix ctm)
{
    const size_t most = 64;
    const fz_rect bounds = fz_bound_display_list(ctx, page->list);
    kw_with_new<Ink>(ctx, [&](Ink *ink) {
        kw_with(ctx, newRest(ctx, page, ink), fz_drop_display_list, [&](fz_display_list *rest) {
            cutParts(ink, { 0, 0, page->pixels->w, page->pixels->h });
            if (ink->parts.size() > most)
                ink->parts.assign(1, { 0, 0, page->pixels->w, page->pixels->h });
            runLetters(ctx, *page, BELOW, target, ctm);
            for (const fz_irect &part : ink->parts) {
                const fz_rect place = fz_transform_rect(
                    fz_expand_rect(fz_rect_from_irect(part), 1), fz_invert_matrix(page->toPixels));
                runPicture(ctx, *page, rest, fz_intersect_rect(place, bounds), target, ctm);
            }
            runLetters(ctx, *page, DRAWN, target, ctm);
        });
    });
}

} // namespace

void kw_run_shown_page(fz_context *ctx, fz_display_list *list, fz_device *target, fz_matrix ctm,
    const std::vector<fz_rect> *masks, bool whole)
{
    const fz_rect bounds = fz_bound_display_list(ctx, list);
    const bool pictures = target->fill_image;
    kw_with_new<Page>(ctx, [&](Page *page) {
        page->list = list;
        page->masks = masks;
        page->draws = pictures && !whole;
        const auto dropFonts = [](fz_context *c, Page *own) {
            for (const auto &font : own->fonts)
                fz_drop_font(c, font.second);
        };
        kw_with(ctx, page, dropFonts, [&](Page *) {
            withDrawn(ctx, list, bounds, pictures ? finestForLooks : finestForText,
                [&](fz_pixmap *pixels, fz_matrix matrix) {
                    page->pixels = pixels;
                    page->toPixels = matrix;
                    page->visible = visibleOn(pixels);
                    judgeLetters(ctx, page);
                    if (!masks->empty() && !isReadInPlace(*page))
                        for (Letter &letter : page->letters)
                            letter.way = letter.unseen ? GONE : letter.way;
                    if (page->draws)
                        return runParts(ctx, page, target, ctm);
                    runLetters(ctx, *page, BELOW, target, ctm);
                    if (pictures)
                        runPicture(ctx, *page, list, bounds, target, ctm);
                });
        });
    });
}
