#include "engine/pdf/masks.h"

#include "engine/fitz/covered.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/fine_device.h"
#include "engine/fitz/font_subset.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/links.h"
#include "engine/pdf/whole_page.h"
#include "engine/records/right_to_left.h"
#include "engine/mupdf/actual_text.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/time_limit.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

const float finestPicture = 300, finestForText = 72, mostPixels = 64e6f;

bool isMask(fz_context *ctx, pdf_annot *annot) { return kw_pdf_is_mask(ctx, pdf_annot_obj(ctx, annot)); }

// Runs `use(annot)` on each mask of a PDF page.
template <class Use> void forEachMask(fz_context *ctx, fz_page *page, const Use &use)
{
    pdf_page *pdf = pdf_page_from_fz_page(ctx, page);
    for (pdf_annot *annot = pdf ? pdf_first_annot(ctx, pdf) : nullptr; annot;
         annot = pdf_next_annot(ctx, annot))
        if (isMask(ctx, annot))
            use(annot);
}

// Else it is one for paper, or hidden.
bool isSeen(fz_context *ctx, pdf_annot *mask)
{
    return !(pdf_annot_flags(ctx, mask) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW));
}

// ---- the picture ----

struct Drawn {
    fz_pixmap *pixels;
    fz_matrix toPixels; // from the page
    int visible;        // how much lighter or darker than the paper a letter is
};

// The paper of a scan has a grain, which says nothing.
int visibleOn(const fz_pixmap *pixels)
{
    const int least = 16, ink = 128, times = 8; // hardly any two grains differ more
    const int most = 400, apart = std::max(1, pixels->w / 100); // a grain may be many pixels large
    const int right = std::max(1, pixels->w / most), down = std::max(1, pixels->h / most);
    int counts[256] = {}, all = 0, grain = 0;
    for (int y = 0; y < pixels->h; y += down)
        for (int x = apart; x < pixels->w; x += right, ++all) {
            const unsigned char *const one
                = pixels->samples + ptrdiff_t(y) * pixels->stride + ptrdiff_t(x) * pixels->n;
            ++counts[std::abs(one[0] - one[-apart * pixels->n])];
        }
    for (int below = counts[0]; below <= all / 2 && grain < 255; below += counts[grain])
        ++grain;
    return std::clamp(times * grain, least, ink);
}

Drawn draw(fz_context *ctx, fz_display_list *list, float finest)
{
    const fz_rect bounds = fz_bound_display_list(ctx, list);
    const float width = bounds.x1 - bounds.x0, height = bounds.y1 - bounds.y0;
    const float zoom = std::min(finest / 72, std::sqrt(mostPixels / std::max(1.f, width * height)));
    const fz_matrix toPixels = fz_concat(fz_translate(-bounds.x0, -bounds.y0), fz_scale(zoom, zoom));
    fz_pixmap *pixels = fz_new_pixmap_with_bbox(
        ctx, fz_device_rgb(ctx), fz_round_rect(fz_transform_rect(bounds, toPixels)), nullptr, 1);
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        fz_clear_pixmap_with_value(ctx, pixels, 0xff);
        device = kw_new_fine_device(ctx, pixels);
        fz_run_display_list(ctx, list, device, toPixels, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, pixels);
        fz_rethrow(ctx);
    }
    return { pixels, toPixels, visibleOn(pixels) };
}

// What a page shows beside its masks.
struct Content {
    fz_device super;
    const std::vector<fz_rect> *masks;
    float finest; // dots an inch of its pictures
    bool photos;  // that have lost their fine detail before
    bool others;  // lines and letters
};

Content *contentOf(fz_device *device) { return reinterpret_cast<Content *>(device); }

void lookAtPicture(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm)
{
    Content *const own = contentOf(device);
    const fz_compressed_buffer *const stored = fz_compressed_image_buffer(ctx, image);
    const float across = std::hypot(ctm.a, ctm.b), down = std::hypot(ctm.c, ctm.d);
    if (across > 0 && down > 0)
        own->finest = std::max({ own->finest, float(image->w) * 72 / across, float(image->h) * 72 / down });
    own->photos |= stored && (stored->params.type == FZ_IMAGE_JPEG || stored->params.type == FZ_IMAGE_JPX);
}

void lookAtShape(fz_context *ctx, fz_device *device, const fz_path *path, fz_matrix ctm)
{
    const fz_rect place = fz_bound_path(ctx, path, nullptr, ctm);
    contentOf(device)->others |= std::none_of(contentOf(device)->masks->begin(),
        contentOf(device)->masks->end(),
        [=](const fz_rect &mask) { return fz_contains_rect(fz_expand_rect(mask, 1), place); });
}

Content lookAt(fz_context *ctx, fz_display_list *list, const std::vector<fz_rect> *masks)
{
    Content *const own = fz_new_derived_device(ctx, Content);
    fz_device &super = own->super;
    own->masks = masks;
    super.fill_path = [](fz_context *c, fz_device *device, const fz_path *path, int, fz_matrix ctm,
                          fz_colorspace *, const float *, float,
                          fz_color_params) { lookAtShape(c, device, path, ctm); };
    super.stroke_path = [](fz_context *c, fz_device *device, const fz_path *path, const fz_stroke_state *,
                            fz_matrix ctm, fz_colorspace *, const float *, float,
                            fz_color_params) { lookAtShape(c, device, path, ctm); };
    super.fill_text = [](fz_context *, fz_device *device, const fz_text *, fz_matrix, fz_colorspace *,
                          const float *, float, fz_color_params) { contentOf(device)->others = true; };
    super.fill_shade = [](fz_context *, fz_device *device, fz_shade *, fz_matrix, float, fz_color_params) {
        contentOf(device)->others = true;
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

fz_pixmap *newOpaque(fz_context *ctx, const fz_pixmap *pixels, bool photos)
{
    fz_pixmap *const opaque = fz_new_pixmap(ctx, fz_device_rgb(ctx), pixels->w, pixels->h, nullptr, 0);
    for (int y = 0; y < opaque->h; ++y) {
        const unsigned char *from = pixels->samples + ptrdiff_t(y) * pixels->stride;
        unsigned char *to = opaque->samples + ptrdiff_t(y) * opaque->stride;
        for (int x = 0; x < opaque->w; ++x, from += pixels->n, to += 3) {
            // Nobody tells more than 16 grays at the edge of a letter, and files are half as large.
            const bool gray = !photos && from[0] == from[1] && from[1] == from[2];
            for (int i = 0; i < 3; ++i)
                to[i] = gray ? (unsigned char)((from[i] + 8) / 17 * 17) : from[i];
        }
    }
    return opaque;
}

// As small as it can be without a loss; photos have had theirs. `packs`: else whoever takes it does.
fz_image *newPicture(fz_context *ctx, const fz_pixmap *drawn, bool photos, bool packs)
{
    return kw_with(ctx, newOpaque(ctx, drawn, photos), fz_drop_pixmap, [=](fz_pixmap *pixels) {
        if (!packs && !photos)
            return fz_new_image_from_pixmap(ctx, pixels, nullptr);
        return kw_with(ctx, ofd_new_png(ctx, pixels), fz_drop_buffer, [=](fz_buffer *png) {
            fz_buffer *const jpeg = photos ? ofd_new_jpeg(ctx, pixels) : fz_keep_buffer(ctx, png);
            return kw_with(ctx, jpeg, fz_drop_buffer, [=](fz_buffer *file) {
                return fz_new_image_from_buffer(ctx, file->len < png->len ? file : png);
            });
        });
    });
}

// Else it has one colour there.
bool showsSomething(const Drawn &drawn, fz_rect place)
{
    const int most = 32; // looks along each side: letters may be huge, and many
    const fz_pixmap *const pixels = drawn.pixels;
    const fz_irect area = fz_intersect_irect(
        fz_irect_from_rect(fz_transform_rect(place, drawn.toPixels)), { 0, 0, pixels->w, pixels->h });
    const int right = std::max(1, (area.x1 - area.x0) / most), down = std::max(1, (area.y1 - area.y0) / most);
    const unsigned char *const first = pixels->samples + area.y0 * pixels->stride + area.x0 * pixels->n;
    for (int y = 0; y < area.y1 - area.y0; y += down)
        for (int x = 0; x < area.x1 - area.x0; x += right)
            for (int i = 0; i < pixels->n; ++i)
                if (std::abs(first[y * pixels->stride + x * pixels->n + i] - first[i]) > drawn.visible)
                    return true;
    return false;
}

// ---- the text that it shows ----

// A picture hides the texts that were drawn before it.
struct Picture {
    fz_rect area;
    int texts;
};

struct TextDevice {
    fz_device super;
    fz_device *target; // none while the pictures are looked for
    fz_matrix toTarget;
    const std::vector<fz_rect> *masks;
    const Drawn *drawn;
    std::vector<Picture> *pictures;
    int texts; // so far
};

bool isCovered(const std::vector<fz_rect> &masks, fz_rect box)
{
    return std::any_of(masks.begin(), masks.end(), [box](const fz_rect &mask) {
        return box.x0 <= mask.x1 && box.x1 >= mask.x0 && box.y0 <= mask.y1 && box.y1 >= mask.y0;
    });
}

bool isHidden(const TextDevice *device, fz_point at)
{
    return std::any_of(device->pictures->begin(), device->pictures->end(), [=](const Picture &picture) {
        return picture.texts >= device->texts && fz_is_point_inside_rect(at, picture.area);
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

// Whether the picture shows it beside the masks. Other letters may repeat what is covered: white ones, those
// cut off at the edge of their cell, or all that a program has read from a scan, put into its corner.
bool isShown(fz_context *ctx, TextDevice *device, const fz_text_span *span, const fz_text_item &item,
    fz_matrix letter, bool unseen)
{
    const fz_point at = { letter.e, letter.f };
    const fz_rect around = { -1, -0.2f, 1.5f, 1 };
    fz_rect box;
    if (unseen || isHidden(device, at)) {
        if (isInCoveredLine(*device->masks, letter, span->wmode))
            return false;
        box = fz_transform_rect(around, letter);
    } else {
        const bool drawing = fz_font_t3_procs(ctx, span->font); // it gets the looks of a letter as wide
        const float width = drawing ? fz_advance_glyph(ctx, span->font, item.gid, 0) : 0;
        box = fz_include_point_in_rect(areaOf(ctx, span->font, item.gid, letter), at);
        box = fz_include_point_in_rect(box, fz_transform_point_xy(width, 0, letter));
        const float hair = 0.1f, x = hair * (box.x1 - box.x0), y = hair * (box.y1 - box.y0);
        // A mask drawn by hand may graze the line above: everybody sees what that says.
        if (isCovered(*device->masks, { box.x0 + x, box.y0 + y, box.x1 - x, box.y1 - y }))
            return false;
    }
    box = fz_intersect_rect(box, fz_device_current_scissor(ctx, &device->super));
    return item.ucs == ' ' || showsSomething(*device->drawn, box);
}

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

void addText(fz_context *ctx, fz_device *super, const fz_text *text, fz_matrix ctm, bool unseen)
{
    TextDevice *device = reinterpret_cast<TextDevice *>(super);
    const float black = 0;
    ++device->texts;
    if (!device->target)
        return;
    fz_text *rest = fz_new_text(ctx);
    fz_try(ctx)
    {
        for (const fz_text_span *span = text->head; span; span = span->next) {
            bool shown = true;
            for (int i = 0; i < span->len; ++i) {
                const fz_text_item &item = span->items[i];
                fz_matrix place = span->trm;
                place.e = item.x;
                place.f = item.y;
                if (item.gid >= 0) // else it belongs to the one before
                    shown = isShown(ctx, device, span, item, fz_concat(place, ctm), unseen);
                if (!shown)
                    continue;
                if (!fz_font_t3_procs(ctx, span->font))
                    fz_show_glyph(ctx, rest, span->font, place, item.gid, item.ucs, span->wmode,
                        span->bidi_level, fz_bidi_direction(span->markup_dir),
                        fz_text_language(span->language));
                else if (item.gid >= 0)
                    addDrawing(ctx, rest, span, i, place);
            }
        }
        if (rest->head)
            fz_fill_text(ctx, device->target, rest, fz_concat(ctm, device->toTarget), fz_device_gray(ctx),
                &black, 1, fz_default_color_params);
    }
    fz_always(ctx) fz_drop_text(ctx, rest);
    fz_catch(ctx) fz_rethrow(ctx);
}

void fillText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm, fz_colorspace *,
    const float *, float alpha, fz_color_params)
{
    addText(ctx, device, text, ctm, alpha <= 0);
}

void strokeText(fz_context *ctx, fz_device *device, const fz_text *text, const fz_stroke_state *,
    fz_matrix ctm, fz_colorspace *, const float *, float alpha, fz_color_params)
{
    addText(ctx, device, text, ctm, alpha <= 0);
}

void ignoreText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    addText(ctx, device, text, ctm, true);
}

void notePicture(fz_context *, fz_device *super, fz_image *image, fz_matrix ctm, float alpha, fz_color_params)
{
    const TextDevice *device = reinterpret_cast<TextDevice *>(super);
    if (!device->target && alpha >= 1 && !image->mask)
        device->pictures->push_back({ fz_transform_rect(fz_unit_rect, ctm), device->texts });
}

void runText(fz_context *ctx, fz_display_list *list, fz_device *target, fz_matrix ctm,
    const std::vector<fz_rect> *masks, const Drawn *drawn)
{
    std::vector<Picture> *pictures = new std::vector<Picture>;
    TextDevice *device = nullptr;
    fz_var(device);
    fz_try(ctx) for (fz_device *to : { static_cast<fz_device *>(nullptr), target })
    {
        fz_drop_device(ctx, reinterpret_cast<fz_device *>(device));
        device = nullptr;
        device = fz_new_derived_device(ctx, TextDevice);
        device->target = to;
        device->toTarget = ctm;
        device->masks = masks;
        device->drawn = drawn;
        device->pictures = pictures;
        device->super.fill_text = fillText;
        device->super.stroke_text = strokeText;
        device->super.ignore_text = ignoreText;
        device->super.fill_image = notePicture;
        fz_run_display_list(ctx, list, &device->super, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, &device->super);
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, reinterpret_cast<fz_device *>(device));
        delete pictures;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// The text first, below the picture.
void runPicture(fz_context *ctx, fz_display_list *list, fz_device *target, fz_matrix ctm,
    const std::vector<fz_rect> *masks, bool packs = true)
{
    const bool pictures = target->fill_image; // else it takes the text alone
    const Content content = lookAt(ctx, list, masks);
    const bool alone = content.finest > 0 && !content.others; // then more pixels say no more
    const Drawn drawn = draw(ctx, list,
        !pictures   ? finestForText
            : alone ? std::min(std::max(content.finest, finestForText), finestPicture)
                    : finestPicture);
    fz_image *image = nullptr;
    fz_var(image);
    fz_try(ctx)
    {
        runText(ctx, list, target, ctm, masks, &drawn);
        if (pictures) {
            image = newPicture(ctx, drawn.pixels, content.photos, packs);
            const fz_rect bounds = fz_bound_display_list(ctx, list);
            const fz_matrix place = { bounds.x1 - bounds.x0, 0, 0, bounds.y1 - bounds.y0, bounds.x0,
                bounds.y0 };
            fz_fill_image(ctx, target, image, fz_concat(place, ctm), 1, fz_default_color_params);
        }
    }
    fz_always(ctx)
    {
        fz_drop_image(ctx, image);
        fz_drop_pixmap(ctx, drawn.pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

std::vector<fz_rect> *kw_new_masks(fz_context *ctx, fz_page *page, bool paper)
{
    auto *places = new std::vector<fz_rect>;
    if (const ofd_page *own = ofd_page_from_fz_page(page)) {
        ofd_add_masks(own, places, paper);
        const float scale = ofd_mm_to_px(own->doc, 1);
        for (fz_rect &place : *places)
            place = fz_transform_rect(place, fz_scale(scale, scale));
        return places;
    }
    fz_try(ctx) forEachMask(ctx, page, [&](pdf_annot *annot) {
        if (paper ? kw_pdf_is_paper_mask(ctx, annot) : isSeen(ctx, annot))
            places->push_back(pdf_bound_annot(ctx, annot));
    });
    fz_catch(ctx)
    {
        delete places;
        fz_rethrow(ctx);
    }
    return places;
}

bool kw_is_masked(fz_context *ctx, fz_page *page)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    const bool any = !masks->empty();
    delete masks;
    return any;
}

bool kw_may_be_masked(fz_context *ctx, fz_document *doc, int number)
{
    ofd_document *const ofd = ofd_document_from_fz_document(doc);
    if (ofd && number > 0 && size_t(number) <= ofd->pages.size()) {
        const fixpage *const page = ofd->pages[size_t(number) - 1];
        return page->loaded ? !page->loaded->annots.empty()
                            : !ofd_page_get_annot_path(ctx, ofd, page).empty();
    }
    pdf_document *const pdf = pdf_document_from_fz_document(ctx, doc);
    pdf_obj *const annots = pdf
        ? pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, number - 1), PDF_NAME(Annots))
        : nullptr;
    bool may = false;
    for (int i = 0; i < pdf_array_len(ctx, annots) && !may; ++i)
        may = pdf_dict_gets(ctx, pdf_array_get(ctx, annots, i), own_annot_key);
    return may;
}

static bool isPageMasked(fz_context *ctx, fz_document *doc, int number, bool paper)
{
    if (!kw_may_be_masked(ctx, doc, number))
        return false;
    fz_page *page = fz_load_page(ctx, doc, number - 1);
    bool any = false;
    fz_var(any);
    fz_try(ctx) any = paper ? kw_has_masks(ctx, page) : kw_is_masked(ctx, page);
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    return any;
}

bool kw_any_masked(fz_context *ctx, fz_document *doc, const std::vector<int> &pages, bool paper)
{
    return std::any_of(
        pages.begin(), pages.end(), [=](int number) { return isPageMasked(ctx, doc, number, paper); });
}

bool kw_has_masks(fz_context *ctx, fz_page *page)
{
    bool any = false;
    if (const ofd_page *own = ofd_page_from_fz_page(page))
        any = std::any_of(own->annots.begin(), own->annots.end(), ofd_annot_is_mask);
    else
        forEachMask(ctx, page, [&](pdf_annot *) { any = true; });
    return any;
}

void kw_pdf_run_printed_masks(fz_context *ctx, pdf_page *page, fz_device *device)
{
    forEachMask(ctx, &page->super, [&](pdf_annot *mask) {
        const int flags = pdf_annot_flags(ctx, mask);
        if (!(flags & PDF_ANNOT_IS_PRINT) || flags & PDF_ANNOT_IS_HIDDEN)
            return;
        int count = 0;
        float color[4] = { 1 };
        pdf_annot_interior_color(ctx, mask, &count, color);
        fz_colorspace *const space = count == 3 ? fz_device_rgb(ctx)
            : count == 4                        ? fz_device_cmyk(ctx)
                                                : fz_device_gray(ctx);
        const fz_rect place = pdf_bound_annot(ctx, mask);
        kw_with(ctx, fz_new_path(ctx), fz_drop_path, [=](fz_path *path) {
            fz_rectto(ctx, path, place.x0, place.y0, place.x1, place.y1);
            fz_fill_path(ctx, device, path, 0, fz_identity, space, color, 1, fz_default_color_params);
        });
    });
}

bool kw_pdf_is_mask(fz_context *ctx, pdf_obj *annot)
{
    const char *const own = pdf_to_str_buf(ctx, pdf_dict_gets(ctx, annot, own_annot_key));
    return strstr(own, "RectMask") || strstr(own, "RectangleDS");
}

bool kw_pdf_is_paper_mask(fz_context *ctx, pdf_annot *annot)
{
    return isMask(ctx, annot) && !isSeen(ctx, annot) && !(pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_HIDDEN);
}

bool kw_pdf_only_hides(fz_context *ctx, pdf_document *pdf, pdf_obj *annot)
{
    pdf_obj *const looks = pdf_dict_get(ctx, annot, PDF_NAME(AP)),
                   *const drawing = pdf_dict_get(ctx, looks, PDF_NAME(N));
    // Others may show the page with the pointer on it, or with other layers.
    return kw_pdf_is_mask(ctx, annot) && pdf_dict_len(ctx, looks) == 1 && pdf_is_stream(ctx, drawing)
        && !pdf_dict_get(ctx, annot, PDF_NAME(OC)) && !pdf_dict_get(ctx, drawing, PDF_NAME(OC))
        && kw_only_hides(ctx, [=](fz_device *device) {
               pdf_processor *const processor = pdf_new_run_processor(
                   ctx, device, fz_identity, "View", nullptr, nullptr, nullptr);
               kw_with(ctx, processor, pdf_drop_processor, [=](pdf_processor *own) {
                   pdf_process_contents(
                       ctx, own, pdf, pdf_dict_get(ctx, drawing, PDF_NAME(Resources)), drawing, nullptr);
                   pdf_close_processor(ctx, own);
               });
           });
}

bool kw_pdf_is_below_mask(fz_context *ctx, pdf_annot *field)
{
    if (pdf_widget_type(ctx, field) == PDF_WIDGET_TYPE_SIGNATURE)
        return false;
    pdf_page *const page = pdf_annot_page(ctx, field);
    pdf_obj *const order = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    const fz_rect place = pdf_bound_annot(ctx, field);
    bool below = false;
    forEachMask(ctx, &page->super, [&](pdf_annot *mask) {
        below = below
            || (isSeen(ctx, mask) && !fz_is_empty_rect(fz_intersect_rect(place, pdf_bound_annot(ctx, mask)))
                && pdf_array_find(ctx, order, pdf_annot_obj(ctx, field))
                    < pdf_array_find(ctx, order, pdf_annot_obj(ctx, mask)));
    });
    return below;
}

std::vector<bool> *kw_pdf_new_lower_fields(fz_context *ctx, pdf_page *page, bool paper)
{
    auto *lower = new std::vector<bool>;
    auto *places = new std::vector<fz_rect>;
    fz_try(ctx)
    {
        const int unseen = PDF_ANNOT_IS_HIDDEN | (paper ? 0 : PDF_ANNOT_IS_NO_VIEW);
        pdf_annot *field = pdf_first_widget(ctx, page);
        for (pdf_annot *any = field ? pdf_first_annot(ctx, page) : nullptr; any;
             any = pdf_next_annot(ctx, any))
            places->push_back(pdf_annot_flags(ctx, any) & unseen ? fz_empty_rect : pdf_bound_annot(ctx, any));
        pdf_obj *const order = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots)); // the two lists have it, too
        size_t passed = 0;
        for (int i = 0; field && i < pdf_array_len(ctx, order); ++i) {
            pdf_obj *const next = pdf_array_get(ctx, order, i),
                           *const kind = pdf_dict_get(ctx, next, PDF_NAME(Subtype));
            if (pdf_name_eq(ctx, kind, PDF_NAME(Widget))) {
                const fz_rect box = pdf_bound_annot(ctx, field);
                const auto isOver = [box](const fz_rect &place) {
                    return !fz_is_empty_rect(fz_intersect_rect(box, place));
                };
                lower->push_back(pdf_widget_type(ctx, field) != PDF_WIDGET_TYPE_SIGNATURE
                    && std::any_of(places->begin() + passed, places->end(), isOver));
                field = pdf_next_widget(ctx, field);
            } else if (pdf_is_dict(ctx, next) && !pdf_name_eq(ctx, kind, PDF_NAME(Link))
                && !pdf_name_eq(ctx, kind, PDF_NAME(Popup)))
                passed = std::min(passed + 1, places->size());
        }
        for (; field; field = pdf_next_widget(ctx, field))
            lower->push_back(false);
    }
    fz_always(ctx) delete places;
    fz_catch(ctx)
    {
        delete lower;
        fz_rethrow(ctx);
    }
    return lower;
}

void kw_run_fields(
    fz_context *ctx, fz_page *page, fz_device *device, fz_matrix ctm, fz_cookie *cookie, bool below)
{
    if (pdf_page *const pdf = pdf_page_from_fz_page(ctx, page))
        kw_pdf_use_fields(ctx, pdf, false, below, [&](pdf_annot *field) {
            if (!cookie || !cookie->abort)
                pdf_run_annot(ctx, field, device, ctm, cookie);
        });
    else if (!below)
        fz_run_page_widgets(ctx, page, device, ctm, cookie);
}

bool kw_is_beside_masks(const std::vector<fz_rect> &masks, fz_rect place)
{
    return std::all_of(masks.begin(), masks.end(),
        [place](const fz_rect &mask) { return fz_is_empty_rect(fz_intersect_rect(mask, place)); });
}

void kw_run_covered_annots(fz_context *ctx, fz_page *page, fz_device *device, fz_cookie *cookie)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    fz_try(ctx)
    {
        if (const ofd_page *own = ofd_page_from_fz_page(page))
            for (ofd_annot *annot : own->annots)
                if (annot->visible && !annot->hidden && !kw_is_beside_masks(*masks, kw_pdf_annot_area(annot)))
                    ofd_run_page(ctx, annot->page, device, fz_identity, cookie, "View", 0, annot);
        for (pdf_annot *annot = pdf ? pdf_first_annot(ctx, pdf) : nullptr; annot;
             annot = pdf_next_annot(ctx, annot))
            if (!kw_is_beside_masks(*masks, pdf_bound_annot(ctx, annot)))
                pdf_run_annot(ctx, annot, device, fz_identity, cookie);
    }
    fz_always(ctx) delete masks;
    fz_catch(ctx) fz_rethrow(ctx);
}

ofd_action *kw_links_beside_masks(fz_context *ctx, fz_document *doc, fz_page *page)
{
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    ofd_action *first = nullptr;
    fz_var(first);
    fz_try(ctx)
    {
        first = kw_link_actions(ctx, doc, page);
        for (ofd_action **place = &first; *place;) {
            ofd_action *link = *place;
            const bool isBeyond = !fz_is_empty_rect(link->area)
                && fz_is_empty_rect(fz_intersect_rect(link->area, fz_bound_page(ctx, page)));
            if (!isBeyond && kw_is_beside_masks(*masks, link->area)) {
                place = &link->next;
                continue;
            }
            *place = link->next;
            link->next = nullptr;
            ofd_drop_actions(ctx, link);
        }
    }
    fz_always(ctx) delete masks;
    fz_catch(ctx) fz_rethrow(ctx);
    return first;
}

void kw_run_as_picture(fz_context *ctx, fz_display_list *list, fz_device *device)
{
    kw_with_new<std::vector<fz_rect>>(
        ctx, [=](std::vector<fz_rect> *none) { runPicture(ctx, list, device, fz_identity, none, false); });
}

fz_display_list *kw_letters_beside_masks(fz_context *ctx, fz_page *page, fz_display_list *list)
{
    return kw_with_new<std::vector<fz_rect>>(ctx, [=](std::vector<fz_rect> *masks) {
        for (const bool paper : { false, true })
            kw_with(
                ctx, kw_new_masks(ctx, page, paper), [](fz_context *, std::vector<fz_rect> *one) { delete one; },
                [=](const std::vector<fz_rect> *one) { masks->insert(masks->end(), one->begin(), one->end()); });
        return kw_record(ctx, fz_bound_display_list(ctx, list), [=](fz_device *device) {
            device->fill_image = nullptr;
            runPicture(ctx, list, device, fz_identity, masks);
        });
    });
}

void kw_run_page_out(fz_context *ctx, fz_page *page, fz_device *device, fz_matrix ctm, bool fields,
    bool annots, bool as_picture)
{
    std::vector<fz_rect> *const masks = kw_new_masks(ctx, page);
    fz_display_list *list = nullptr;
    fz_cookie cookie = {};
    const bool before = kw_leave_out_actual_text(true);
    fz_var(list);
    fz_try(ctx)
    {
        // What a drawing states of its signs proves nothing of what they show.
        kw_leave_out_actual_text(before || (as_picture && masks->empty()));
        list = kw_record_whole_page(ctx, page, fields, annots);
        kw_run_in_time(
            ctx, &cookie, kw_longest_writing,
            [&] {
                if (masks->empty() && !as_picture) {
                    // What was cropped away does not show.
                    fz_run_display_list(ctx, list, device, ctm,
                        fz_transform_rect(fz_bound_display_list(ctx, list), ctm), &cookie);
                    kw_check_readable(ctx, page, &cookie, list);
                    return;
                }
                runPicture(ctx, list, device, ctm, masks);
            },
            kw_page_number(page));
    }
    fz_always(ctx)
    {
        kw_leave_out_actual_text(before);
        delete masks;
        fz_drop_display_list(ctx, list);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_copy_paper_masks(fz_context *ctx, fz_page *from, pdf_document *pdf, int page)
{
    const ofd_page *source = ofd_page_from_fz_page(from);
    const auto isOne = [](const ofd_annot *annot) {
        return ofd_annot_get_kind(annot) == KWPW_ANNOT_PAPER_MASK;
    };
    if (!source || std::none_of(source->annots.begin(), source->annots.end(), isOne))
        return;
    const fz_rect bounds = fz_bound_page(ctx, from);
    const fz_matrix toSheet = fz_concat(
        source->fix->matrix, fz_translate(-bounds.x0 * mm_of_point, -bounds.y0 * mm_of_point));
    const float white[] = { 1, 1, 1 };
    pdf_page *made = pdf_load_page(ctx, pdf, page);
    ofd_page *sheet = nullptr;
    fz_var(sheet);
    fz_try(ctx)
    {
        sheet = kw_pdf_new_annot_sheet(ctx, made, source->doc->handle);
        for (const ofd_annot *annot : source->annots) {
            if (!isOne(annot))
                continue;
            const fz_rect place = fz_transform_rect(ofd_annot_get_boundary(annot, true), toSheet);
            char outline[200];
            snprintf(outline, sizeof outline, "M %f %f L %f %f L %f %f L %f %f C", double(place.x0),
                double(place.y0), double(place.x1), double(place.y0), double(place.x1), double(place.y1),
                double(place.x0), double(place.y1));
            ofd_annot *mask = ofd_create_annot(ctx, sheet, KWPW_ANNOT_PAPER_MASK);
            if (!mask || ofd_annot_set_rect(ctx, mask, 0, place)
                || ofd_annot_set_path(ctx, mask, 0, outline, fz_identity)
                || ofd_annot_set_color(ctx, mask, 0, false, white, 1))
                ofd_throw(ctx, OFD_ERROR_GENERIC, "a mask cannot be copied");
            kw_xml_set_attribute(ctx, mask->element, "Visible", "false");
            mask->visible = false;
            kw_pdf_write_annot(ctx, made, mask);
        }
    }
    fz_always(ctx)
    {
        fz_drop_page(ctx, sheet ? &sheet->super : nullptr);
        fz_drop_page(ctx, &made->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
