/*
 * Sends a page through a fitz device that paints nothing and notes which letters lie outside the
 * visible area and which part of a picture shows. Callers that only ask stop there; the cutting
 * ones go on with the same notes, kept in one Edges. Letters go page by page: MuPDF filters the
 * contents, and the result is rendered and compared with the former look. Pictures wait until the
 * last page has been looked at, as their visible parts are collected by object number, and are
 * then blanked. Annotations outside the page go first, so they leave no notes.
 */
#include "engine/pdf/page_edges.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/fine_device.h"
#include "engine/fitz/seen_picture.h"
#include "engine/fitz/take_text.h"
#include "engine/mupdf/added_image.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/asked_resources.h"
#include "engine/pdf/cut_fonts.h"
#include "engine/pdf/cut_masked.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <set>

namespace {

struct Use {
    fz_image *picture; // a reference
    fz_rect seen;
};

using Places = std::set<std::pair<int, int>>; // of letters, in parts of a point

struct Edges {
    std::vector<Use> uses;                 // on one page
    Places letters;                        // beyond its edge
    bool cut;                              // there were some on any page
    bool sheets;                           // then also beside the windows that are cut there
    std::map<int, kw_seen_parts> pictures; // of all pages, by the numbers of their objects
    kw_pdf_part_walk walk;
};

// The fz_device must come first, because self() casts the pointer that MuPDF hands back straight
// to this struct.
struct EdgeDevice {
    fz_device super;
    fz_rect bounds;
    Edges *edges;
    int tiles; // that are open: each is drawn many times
};

const float parts = 8; // of a point

// Puts a point on a grid of eighths: x = 100.3 gives floor(802.4) = 802. The clamp comes before
// the cast, since converting a float that doesn't fit an int is undefined. For NaN, fmin answers
// the limit, and 1e9 leaves room for the neighbours that isTextBeyond tries.
std::pair<int, int> placeOf(fz_point at)
{
    const float farthest = 1e9f; // also of what is no number
    const auto whole = [=](float value) {
        return int(std::fmax(-farthest, std::fmin(farthest, std::floor(value * parts))));
    };
    return { whole(at.x), whole(at.y) };
}

EdgeDevice *self(fz_device *device) { return reinterpret_cast<EdgeDevice *>(device); }

// A letter's place is the span's matrix with the glyph's own x and y, carried to the page by ctm.
// What a clip hides inside the page counts only with `sheets`. In an open tile nothing is noted,
// as one place says nothing about the other copies.
void takeText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    EdgeDevice *const own = self(device);
    const fz_rect window = own->edges->sheets
        ? fz_intersect_rect(own->bounds, fz_device_current_scissor(ctx, device))
        : own->bounds;
    for (const fz_text_span *span = text->head; span && !own->tiles; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            fz_matrix place = span->trm;
            place.e = span->items[i].x;
            place.f = span->items[i].y;
            place = fz_concat(place, ctm);
            if (kw_is_letter_beyond(place, window))
                own->edges->letters.insert(placeOf({ place.e, place.f }));
        }
}

// Within a tile the picture counts as wholly seen, because the matrix describes one copy only. The
// reference taken here is dropped by lookAtPage or reachesBeyond, also after an error.
void takePicture(fz_context *ctx, fz_device *device, fz_image *image, fz_matrix ctm)
{
    EdgeDevice *const own = self(device);
    const fz_rect window = fz_intersect_rect(own->bounds, fz_device_current_scissor(ctx, device));
    own->edges->uses.push_back(
        { fz_keep_image(ctx, image), own->tiles ? fz_unit_rect : kw_seen_part(ctm, window) });
}

// Looks at what `run(device)` draws on a page of that size.
template <class Run> void look(fz_context *ctx, fz_rect bounds, Edges *edges, const Run &run)
{
    EdgeDevice *const own = fz_new_derived_device(ctx, EdgeDevice);
    own->bounds = bounds;
    own->edges = edges;
    kw_take_text<takeText>(&own->super);
    own->super.fill_image = [](fz_context *c, fz_device *device, fz_image *image, fz_matrix ctm, float,
                                fz_color_params) { takePicture(c, device, image, ctm); };
    own->super.fill_image_mask = [](fz_context *c, fz_device *device, fz_image *image, fz_matrix ctm,
                                     fz_colorspace *, const float *, float,
                                     fz_color_params) { takePicture(c, device, image, ctm); };
    own->super.clip_image_mask = [](fz_context *c, fz_device *device, fz_image *image, fz_matrix ctm,
                                     fz_rect) { takePicture(c, device, image, ctm); };
    // The answer must be 0: another value tells MuPDF that the cell is already cached, and what is
    // drawn in it would be skipped. The count still goes up until end_tile, so nested tiles work.
    own->super.begin_tile = [](fz_context *, fz_device *device, fz_rect, fz_rect, float, float, fz_matrix,
                                int) { return ++self(device)->tiles * 0; };
    own->super.end_tile = [](fz_context *, fz_device *device) { --self(device)->tiles; };
    kw_with(ctx, &own->super, fz_drop_device, [&](fz_device *device) {
        run(device);
        fz_close_device(ctx, device);
    });
}

void look(fz_context *ctx, fz_page *page, Edges *edges)
{
    look(ctx, fz_bound_page(ctx, page), edges,
        [=](fz_device *device) { fz_run_page(ctx, page, device, fz_identity, nullptr); });
}

// Whether `look(edges)` has found anything that nobody sees.
template <class Look> bool reachesBeyond(fz_context *ctx, const Look &look)
{
    // A use counts when some of its picture shows, but not all; one with an empty seen part is
    // passed over.
    return kw_with_new<Edges>(ctx, [&](Edges *edges) {
        bool beyond = false;
        fz_var(beyond);
        fz_try(ctx)
        {
            look(edges);
            beyond = !edges->letters.empty();
            for (const Use &use : edges->uses)
                beyond = beyond
                    || (!fz_is_empty_rect(use.seen)
                        && !kw_is_seen_whole(use.picture->w, use.picture->h, { use.seen }));
        }
        fz_always(ctx)
        {
            for (const Use &use : edges->uses)
                fz_drop_image(ctx, use.picture);
        }
        fz_catch(ctx) fz_rethrow(ctx);
        return beyond;
    });
}

// ---- pictures ----

void addParts(fz_context *ctx, pdf_document *pdf, pdf_obj *page, Edges *edges)
{
    edges->walk = {};
    edges->walk.open.assign(1, { page, KIND_PAGE });
    kw_pdf_find_part(ctx, &edges->walk, [=](const kw_pdf_part &part) {
        if (part.kind != KIND_DRAWING
            || !pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Image)))
            return false;
        // MuPDF's store gives the same fz_image that the device saw, so pointers can be compared.
        // This needs the references in `uses`, which must not be dropped before. A picture drawn
        // twice on the page adds two parts.
        fz_image *const picture = pdf_load_image(ctx, pdf, part.object);
        for (const Use &use : edges->uses)
            if (use.picture == picture)
                edges->pictures[pdf_to_num(ctx, part.object)].push_back(use.seen);
        fz_drop_image(ctx, picture);
        kw_pdf_make_plain(ctx, pdf, part.object);
        return false;
    });
}

// Makes the picture the same as another one.
void putPicture(fz_context *ctx, pdf_document *pdf, pdf_obj *picture, pdf_obj *other)
{
    // The bytes are taken still packed and stored as such, hence the 1. So the filter and its
    // parameters must match them, and a key that the other one lacks is deleted: an old Decode
    // left behind would change the colours.
    kw_with(ctx, pdf_load_raw_stream(ctx, other), fz_drop_buffer,
        [=](fz_buffer *bytes) { pdf_update_stream(ctx, pdf, picture, bytes, 1); });
    for (pdf_obj *key : { PDF_NAME(Filter), PDF_NAME(DecodeParms), PDF_NAME(Decode), PDF_NAME(ColorSpace),
             PDF_NAME(BitsPerComponent), PDF_NAME(Width), PDF_NAME(Height), PDF_NAME(SMask),
             PDF_NAME(SMaskInData) })
        if (pdf_obj *const value = pdf_dict_get(ctx, other, key))
            pdf_dict_put(ctx, picture, key, value);
        else
            pdf_dict_del(ctx, picture, key);
}

// It becomes a JPEG: nothing here packs the other kind. One that is transparent by itself keeps its pixels.
void blankJpeg2000(fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const kw_seen_parts &seen)
{
    const auto put = [&](fz_pixmap *pixels) {
        kw_blank_unseen(
            pixels->samples, size_t(pixels->h) * size_t(pixels->stride), pixels->w, pixels->h, seen);
        // A JPEG can't carry alpha, so these pixels are added as a new image, whose data and mask
        // then replace the old ones.
        if (pixels->alpha)
            return kw_with(
                ctx, fz_new_image_from_pixmap(ctx, pixels, nullptr), fz_drop_image, [=](fz_image *image) {
                    kw_with(ctx, pdf_add_image(ctx, pdf, image), pdf_drop_obj,
                        [=](pdf_obj *other) { putPicture(ctx, pdf, picture, other); });
                });
        kw_with(ctx, ofd_new_jpeg(ctx, pixels), fz_drop_buffer,
            [=](fz_buffer *file) { pdf_update_stream(ctx, pdf, picture, file, 1); });
        // These described the old JPEG 2000 data and would distort the colours or the transparency
        // of the new samples. An SMask stays, since it is an object of its own.
        for (pdf_obj *old : { PDF_NAME(Decode), PDF_NAME(DecodeParms), PDF_NAME(SMaskInData) })
            pdf_dict_del(ctx, picture, old);
        pdf_dict_put(ctx, picture, PDF_NAME(Filter), PDF_NAME(DCTDecode));
        pdf_dict_put(
            ctx, picture, PDF_NAME(ColorSpace), pixels->n == 1 ? PDF_NAME(DeviceGray) : PDF_NAME(DeviceRGB));
        pdf_dict_put_int(ctx, picture, PDF_NAME(BitsPerComponent), 8);
        pdf_dict_put_int(ctx, picture, PDF_NAME(Width), pixels->w);
        pdf_dict_put_int(ctx, picture, PDF_NAME(Height), pixels->h);
    };
    kw_with(ctx, pdf_load_image(ctx, pdf, picture), fz_drop_image,
        [&](fz_image *image) { kw_with(ctx, ofd_new_picture_pixels(ctx, image), fz_drop_pixmap, put); });
}

// Its pixels, in whatever form the file has them.
void blankPicture(fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const kw_seen_parts &seen)
{
    const int width = pdf_dict_get_int(ctx, picture, PDF_NAME(Width)),
              height = pdf_dict_get_int(ctx, picture, PDF_NAME(Height));
    if (kw_is_seen_whole(width, height, seen))
        return;
    // The shapes have pixels of their own, which could still show the outline of what was hidden.
    // The same parts fit them at their own size, being fractions: 0.5 lies at column 500 of 1000,
    // and at 100 of a mask with 200. A Mask that is an array of colours is no stream and is left
    // alone.
    for (pdf_obj *shape : { PDF_NAME(SMask), PDF_NAME(Mask) })
        if (pdf_is_stream(ctx, pdf_dict_get(ctx, picture, shape)))
            blankPicture(ctx, pdf, pdf_dict_get(ctx, picture, shape), seen);
    pdf_obj *const filter = kw_pdf_filter_of(ctx, pdf, picture);
    if (pdf_name_eq(ctx, filter, PDF_NAME(JPXDecode)))
        return blankJpeg2000(ctx, pdf, picture, seen);
    const bool jpeg = pdf_name_eq(ctx, filter, PDF_NAME(DCTDecode));
    // A JPEG is handed over still packed, and its stream isn't touched when no new one comes back.
    // Other data is unpacked, blanked in place and stored again. The real length goes along, as a
    // stream may hold less than its width and height promise.
    kw_with(ctx, jpeg ? pdf_load_raw_stream(ctx, picture) : pdf_load_stream(ctx, picture), fz_drop_buffer,
        [&](fz_buffer *bytes) {
            if (!jpeg) {
                kw_blank_unseen(bytes->data, bytes->len, width, height, seen);
                return kw_pdf_put_rows(ctx, pdf, picture, bytes);
            }
            if (fz_buffer *const cut = kw_new_seen_jpeg(ctx, bytes, seen))
                kw_with(ctx, cut, fz_drop_buffer,
                    [=](fz_buffer *file) { pdf_update_stream(ctx, pdf, picture, file, 1); });
        });
}

void cutPictures(fz_context *ctx, pdf_document *pdf, const Edges *edges)
{
    // This needs the parts from all pages: if one shows the left half and another the right, the
    // parts are 0 to 0.5 and 0.5 to 1, and nothing of the picture may go.
    for (const auto &row : edges->pictures)
        kw_with(ctx, pdf_new_indirect(ctx, pdf, row.first, 0), pdf_drop_obj, [&](pdf_obj *picture) {
            fz_try(ctx) blankPicture(ctx, pdf, picture, row.second);
            fz_catch(ctx)
            {
                // Lack of memory and an abort end the whole run; another error concerns this
                // picture only.
                if (fz_caught(ctx) == FZ_ERROR_MEMORY || fz_caught(ctx) == FZ_ERROR_ABORT)
                    fz_rethrow(ctx);
                fz_warn(ctx, "a picture stays whole: %s", fz_caught_message(ctx));
            }
        });
}

// ---- text ----

struct Page {
    fz_matrix toShown; // from the page's own units
    const Places *letters;
};

// MuPDF asks this while it filters, and 1 takes the letter out. The place is brought to the space
// that the device saw and put on the same grid, so it can be looked up in the notes.
int isTextBeyond(fz_context *, void *opaque, int *, int, fz_matrix letter, fz_matrix ctm, fz_rect)
{
    const Page *const page = static_cast<Page *>(opaque);
    const fz_matrix place = fz_concat(fz_concat(letter, ctm), page->toShown);
    const auto [x, y] = placeOf({ place.e, place.f });
    // The nine steps try the cell and its neighbours: 0 is (-1, -1), 4 is (0, 0), 8 is (1, 1). A
    // letter noted at 100.124 lies in cell 800; computed as 100.126 it falls into 801 and must
    // still match.
    for (int i = 0; i < 9; ++i) // numbers are rounded
        if (page->letters->count({ x + i % 3 - 1, y + i / 3 - 1 }))
            return 1;
    return 0;
}

// Renders the contents without annotations at half size: 600 by 800 points give 300 by 400 pixels.
// Gray without alpha means one byte per pixel, which looksSame counts on.
fz_pixmap *newLook(fz_context *ctx, pdf_document *pdf, int at)
{
    const float small = 0.5f;
    return kw_with(ctx, fz_load_page(ctx, &pdf->super, at), fz_drop_page, [=](fz_page *page) {
        return fz_new_pixmap_from_page_contents(ctx, page, fz_scale(small, small), fz_device_gray(ctx), 0);
    });
}

// Gray levels up to 24 apart count as equal, so 100 and 124 do, but 100 and 125 don't. Four
// differing pixels are let pass, a fifth is not. The sizes stand in the loop's condition so that
// neither buffer is read beyond its end.
bool looksSame(const fz_pixmap *a, const fz_pixmap *b)
{
    const int visible = 24;
    int others = 0;
    for (int y = 0; y < a->h && a->w == b->w && a->h == b->h; ++y)
        for (int x = 0; x < a->w; ++x)
            others += std::abs(a->samples[y * a->stride + x] - b->samples[y * b->stride + x]) > visible;
    return a->w == b->w && a->h == b->h && others <= 4;
}

// MuPDF writes the drawing anew without these letters. What would look otherwise stays as it was.
void cutText(fz_context *ctx, pdf_document *pdf, int at, const Places *letters)
{
    // The old entries are kept to be put back. A single stream is wrapped in an array below,
    // because MuPDF writes filtered contents back into a lone stream, but makes a new one for an
    // array. So the old stream stays intact for other pages and for undoing.
    pdf_obj *const object = pdf_lookup_page_obj(ctx, pdf, at);
    pdf_obj *const content = pdf_keep_obj(ctx, pdf_dict_get(ctx, object, PDF_NAME(Contents))),
                   *const resources = pdf_keep_obj(ctx, pdf_dict_get(ctx, object, PDF_NAME(Resources)));
    fz_pixmap *before = nullptr, *after = nullptr;
    fz_page *page = nullptr;
    bool same = false;
    fz_var(before);
    fz_var(after);
    fz_var(page);
    fz_var(same);
    fz_try(ctx)
    {
        before = newLook(ctx, pdf, at);
        // Another page may show the other part of it.
        if (pdf_is_stream(ctx, content))
            pdf_array_push(ctx, pdf_dict_put_array(ctx, object, PDF_NAME(Contents), 1), content);
        page = fz_load_page(ctx, &pdf->super, at);
        Page place = {};
        pdf_page_transform(ctx, pdf_page_from_fz_page(ctx, page), nullptr, &place.toShown);
        place.letters = letters;
        pdf_filter_options options = {};
        options.opaque = &place;
        options.text_filter = isTextBeyond;
        // The letter filter runs as part of sanitizing. Instancing gives each use of a form its
        // own copy, so a letter taken out in one place isn't lost in another.
        options.instance_forms = options.sanitize = 1;
        pdf_filter_page_contents(ctx, pdf, pdf_page_from_fz_page(ctx, page), &options);
        after = newLook(ctx, pdf, at);
        same = looksSame(before, after);
    }
    fz_always(ctx)
    {
        fz_drop_page(ctx, page);
        fz_drop_pixmap(ctx, before);
        fz_drop_pixmap(ctx, after);
    }
    // After an error `same` is still false, so the page gets its old contents back and the run
    // goes on.
    fz_catch(ctx) fz_warn(ctx, "text stays beyond an edge: %s", fz_caught_message(ctx));
    fz_try(ctx)
    {
        if (!same) {
            pdf_dict_put(ctx, object, PDF_NAME(Contents), content);
            pdf_dict_put(ctx, object, PDF_NAME(Resources), resources);
        }
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, resources);
        pdf_drop_obj(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// What was drawn on the page, its fields and links. Remarks and files are listed beside it, wherever they
// stand.
void removeAnnotsBeyond(fz_context *ctx, fz_page *loaded)
{
    pdf_page *const page = pdf_page_from_fz_page(ctx, loaded);
    const fz_rect bounds = fz_bound_page(ctx, loaded);
    // An empty rectangle has no place and is kept. Only what lies wholly outside goes: on a page
    // 600 wide, 610 to 650 does, and 590 to 650 stays.
    const auto isBeyond = [=](fz_rect place) {
        return !fz_is_empty_rect(place) && fz_is_empty_rect(fz_intersect_rect(place, bounds));
    };
    for (pdf_annot *field = pdf_first_widget(ctx, page), *next; field; field = next) {
        next = pdf_next_widget(ctx, field);
        if (isBeyond(pdf_bound_annot(ctx, field)))
            kw_pdf_remove_annot(ctx, page, field);
    }
    // MuPDF doesn't list links among its annotations, so they are read from the Annots array, and
    // their Rect is first converted from the document's units. Going backwards keeps the remaining
    // indexes valid after a deletion.
    const fz_matrix toShown = fz_invert_matrix(kw_pdf_to_document(ctx, page));
    pdf_obj *const annots = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = pdf_array_len(ctx, annots) - 1; i >= 0; --i) {
        pdf_obj *const link = pdf_array_get(ctx, annots, i);
        if (pdf_name_eq(ctx, pdf_dict_get(ctx, link, PDF_NAME(Subtype)), PDF_NAME(Link))
            && isBeyond(fz_transform_rect(pdf_dict_get_rect(ctx, link, PDF_NAME(Rect)), toShown)))
            pdf_array_delete(ctx, annots, i);
    }
    for (pdf_annot *annot = pdf_first_annot(ctx, page), *next; annot; annot = next) {
        next = pdf_next_annot(ctx, annot);
        const int kind = pdf_annot_type(ctx, annot);
        if (kind != PDF_ANNOT_TEXT && kind != PDF_ANNOT_FILE_ATTACHMENT
            && isBeyond(pdf_bound_annot(ctx, annot)))
            kw_pdf_remove_annot(ctx, page, annot);
    }
}

void lookAtPage(fz_context *ctx, pdf_document *pdf, int at, Edges *edges)
{
    edges->letters.clear();
    fz_try(ctx)
    {
        kw_with(ctx, fz_load_page(ctx, &pdf->super, at), fz_drop_page, [=](fz_page *page) {
            removeAnnotsBeyond(ctx, page);
            look(ctx, page, edges);
        });
        if (!edges->uses.empty())
            addParts(ctx, pdf, pdf_lookup_page_obj(ctx, pdf, at), edges);
    }
    fz_always(ctx)
    {
        for (const Use &use : edges->uses)
            fz_drop_image(ctx, use.picture);
        // Cleared even after an error, or the list would keep pointers whose references are gone.
        edges->uses.clear();
    }
    fz_catch(ctx) fz_rethrow(ctx);
    edges->cut |= !edges->letters.empty();
    if (!edges->letters.empty())
        cutText(ctx, pdf, at, &edges->letters);
}

void cutEdges(fz_context *ctx, pdf_document *pdf, int first, int count, bool whole, Edges *edges)
{
    for (int page = first; page < first + count; ++page)
        if (!whole || kw_pdf_may_reach_far(ctx, pdf_lookup_page_obj(ctx, pdf, page)))
            lookAtPage(ctx, pdf, page, edges);
    cutPictures(ctx, pdf, edges);
}

} // namespace

bool kw_pdf_may_reach_far(fz_context *ctx, pdf_obj *page)
{
    // Both boxes may come from a parent node. With 0 0 600 800 for both, the page isn't cropped;
    // with a crop box of 0 0 300 800 it is. An empty sheet can't be compared, and then any crop
    // box counts.
    pdf_obj *const crop = pdf_dict_get_inheritable(ctx, page, PDF_NAME(CropBox));
    const fz_rect sheet = pdf_to_rect(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox)));
    // Many programs state the whole sheet as what shows of it.
    const bool isCropped = crop
        && (fz_is_empty_rect(sheet) || !fz_contains_rect(pdf_to_rect(ctx, crop), sheet));
    return isCropped
        || pdf_dict_get(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)), PDF_NAME(XObject));
}

bool kw_pdf_cut_edges(fz_context *ctx, pdf_document *pdf, int first, int count, bool whole)
{
    return kw_with_new<Edges>(ctx, [=](Edges *edges) {
        cutEdges(ctx, pdf, first, count, whole, edges);
        return edges->cut;
    });
}

bool kw_draws_beyond_edge(fz_context *ctx, fz_page *page)
{
    return reachesBeyond(ctx, [=](Edges *edges) { look(ctx, page, edges); });
}

bool kw_draws_beyond_edge(fz_context *ctx, fz_display_list *list)
{
    return reachesBeyond(ctx, [=](Edges *edges) {
        // The infinite scissor keeps MuPDF from skipping what lies outside before the device has
        // seen it.
        look(ctx, fz_bound_display_list(ctx, list), edges, [=](fz_device *device) {
            fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
        });
    });
}

void kw_pdf_cut_sheets(fz_context *ctx, const char *path, bool partial)
{
    kw_with(ctx, pdf_open_document(ctx, path), pdf_drop_document, [=](pdf_document *pdf) {
        const int count = pdf_count_pages(ctx, pdf);
        kw_with_new<Edges>(ctx, [=](Edges *edges) {
            edges->sheets = true;
            cutEdges(ctx, pdf, 0, count, !partial, edges);
        });
        // Fonts come after the text, so letters that were just taken out no longer count as used.
        // With `partial` they are cut even if nothing else changed, as they may hold letters of
        // pages that weren't printed.
        if (partial || pdf_has_unsaved_changes(ctx, pdf))
            kw_pdf_cut_fonts(ctx, pdf, 0, count);
        if (pdf_has_unsaved_changes(ctx, pdf))
            kw_pdf_write_anew(ctx, pdf, path);
    });
}

bool kw_hides_something(fz_context *ctx, ofd_document *doc, const std::vector<int> &pages)
{
    bool hides = kw_any_masked(ctx, &doc->super);
    // Pages are counted from 1 here, but loaded from 0. The loop ends at the first hit, and a null
    // page counts as hiding nothing.
    for (size_t i = 0; i < pages.size() && !hides; ++i)
        hides = kw_with(ctx, reinterpret_cast<fz_page *>(ofd_load_page(ctx, doc, pages[i] - 1)), fz_drop_page,
            [=](fz_page *page) { return page && kw_draws_beyond_edge(ctx, page); });
    return hides;
}
