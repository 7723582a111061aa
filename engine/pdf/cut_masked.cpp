#include "engine/pdf/cut_masked.h"

#include "engine/fitz/take_text.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/document_state.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/own_contents.h"
#include "engine/pdf/pages.h"

#include <algorithm>
#include <cmath>

namespace {

using Masks = std::vector<fz_rect>;

bool isInside(const Masks &masks, fz_rect place)
{
    return std::any_of(masks.begin(), masks.end(), [&](fz_rect mask) {
        return place.x0 >= mask.x0 && place.x1 <= mask.x1 && place.y0 >= mask.y0 && place.y1 <= mask.y1;
    });
}

// Also of lines, which have no area.
bool isTouched(const Masks &masks, fz_rect place)
{
    return std::any_of(masks.begin(), masks.end(), [&](fz_rect mask) {
        return place.x0 < mask.x1 && place.x1 > mask.x0 && place.y0 < mask.y1 && place.y1 > mask.y0;
    });
}

// ---- what MuPDF cannot cut out ----

// Frames, rules and grounds tell nothing, and may go on below a mask. Letters that are drawn, marks and
// handwriting have curves and slanting lines; codes have many bars and squares.
struct Look {
    fz_device super;
    const Masks *masks;
    int pieces; // that lie below a mask, with level and upright edges alone
    bool tells;
    bool texts; // tell, too
};

const int fewPieces = 8;
const fz_rect nothing = { 1, 1, 0, 0 }; // not valid

struct Outline {
    Look *look;
    fz_matrix ctm;
    fz_point first, last;
    fz_rect piece;
    bool clip;
};

void endPiece(Outline *outline)
{
    if (fz_is_valid_rect(outline->piece) && !outline->clip && isInside(*outline->look->masks, outline->piece))
        outline->look->tells |= ++outline->look->pieces > fewPieces;
    outline->piece = nothing;
}

void addLine(Outline *outline, fz_point to)
{
    const fz_point from = outline->last;
    const fz_rect box = { std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x),
        std::max(from.y, to.y) };
    const float straight = 0.01f;
    if (box.x1 - box.x0 > straight && box.y1 - box.y0 > straight)
        outline->look->tells |= isTouched(*outline->look->masks, box);
    outline->piece = fz_union_rect(outline->piece, box);
    outline->last = to;
}

void look(fz_context *ctx, fz_device *device, const fz_path *path, fz_matrix ctm, bool clip)
{
    static const fz_path_walker walker = { [](fz_context *, void *arg, float x, float y) {
                                              auto *outline = static_cast<Outline *>(arg);
                                              endPiece(outline);
                                              outline->first = outline->last = fz_transform_point_xy(
                                                  x, y, outline->ctm);
                                          },
        [](fz_context *, void *arg, float x, float y) {
            auto *outline = static_cast<Outline *>(arg);
            addLine(outline, fz_transform_point_xy(x, y, outline->ctm));
        },
        [](fz_context *, void *arg, float x1, float y1, float x2, float y2, float x3, float y3) {
            auto *outline = static_cast<Outline *>(arg); // by its corners it slants, too
            addLine(outline, fz_transform_point_xy(x1, y1, outline->ctm));
            addLine(outline, fz_transform_point_xy(x2, y2, outline->ctm));
            addLine(outline, fz_transform_point_xy(x3, y3, outline->ctm));
        },
        [](fz_context *, void *arg) {
            auto *outline = static_cast<Outline *>(arg);
            addLine(outline, outline->first);
        },
        nullptr, nullptr, nullptr, nullptr };
    Outline outline = { reinterpret_cast<Look *>(device), ctm, {}, {}, nothing, clip };
    fz_walk_path(ctx, path, &walker, &outline);
    endPiece(&outline);
}

void lookAtArea(fz_device *device, fz_rect area)
{
    Look *own = reinterpret_cast<Look *>(device);
    own->tells |= isTouched(*own->masks, area);
}

void lookAtText(fz_context *ctx, fz_device *device, const fz_text *text, fz_matrix ctm)
{
    Look *own = reinterpret_cast<Look *>(device);
    for (const fz_text_span *span = own->texts ? text->head : nullptr; span; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            fz_matrix place = span->trm;
            place.e = span->items[i].x;
            place.f = span->items[i].y;
            const int glyph = span->items[i].gid;
            const float letter = fz_matrix_expansion(fz_concat(place, ctm)) * 0.4f;
            const fz_rect box = glyph < 0 ? nothing
                                          : fz_bound_glyph(ctx, span->font, glyph, fz_concat(place, ctm));
            const fz_point middle = { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 };
            own->tells |= std::max(box.x1 - box.x0, box.y1 - box.y0) > letter
                && isInside(*own->masks, { middle.x, middle.y, middle.x, middle.y });
        }
}

// `texts`: those count, too, for they should be gone.
bool tells(fz_context *ctx, pdf_page *page, const Masks *masks, bool texts)
{
    Look *device = fz_new_derived_device(ctx, Look);
    device->texts = texts;
    fz_cookie cookie = {};
    device->masks = masks;
    device->super.fill_path = [](fz_context *c, fz_device *own, const fz_path *path, int, fz_matrix ctm,
                                  fz_colorspace *, const float *, float,
                                  fz_color_params) { look(c, own, path, ctm, false); };
    device->super.stroke_path = [](fz_context *c, fz_device *own, const fz_path *path,
                                    const fz_stroke_state *, fz_matrix ctm, fz_colorspace *, const float *,
                                    float, fz_color_params) { look(c, own, path, ctm, false); };
    device->super.clip_path = [](fz_context *c, fz_device *own, const fz_path *path, int, fz_matrix ctm,
                                  fz_rect) { look(c, own, path, ctm, true); };
    device->super.clip_stroke_path = [](fz_context *c, fz_device *own, const fz_path *path,
                                         const fz_stroke_state *, fz_matrix ctm,
                                         fz_rect) { look(c, own, path, ctm, true); };
    kw_take_text<lookAtText>(&device->super);
    device->super.begin_mask = [](fz_context *, fz_device *own, fz_rect area, int, fz_colorspace *,
                                   const float *, fz_color_params) { lookAtArea(own, area); };
    device->super.begin_tile = [](fz_context *, fz_device *own, fz_rect area, fz_rect, float, float,
                                   fz_matrix ctm, int) {
        lookAtArea(own, fz_transform_rect(area, ctm));
        return 0;
    };
    bool found = true;
    fz_var(found);
    fz_try(ctx)
    {
        kw_run_in_time(ctx, &cookie, kw_longest_page,
            [&] { pdf_run_page_contents(ctx, page, &device->super, fz_identity, &cookie); });
        fz_close_device(ctx, &device->super);
        found = device->tells || cookie.errors;
    }
    fz_always(ctx) fz_drop_device(ctx, &device->super);
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}

// An annotation goes as a whole or not at all.
bool canBeCut(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    const auto isWhole = [&](pdf_annot *annot) {
        return !kw_pdf_is_below_mask(ctx, annot) || kw_pdf_is_screen_mask(ctx, annot)
            || isInside(*masks, pdf_bound_annot(ctx, annot));
    };
    for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
        if (!isWhole(annot))
            return false;
    for (pdf_annot *field = pdf_first_widget(ctx, page); field; field = pdf_next_widget(ctx, field))
        if (!isWhole(field))
            return false;
    return !tells(ctx, page, masks, false);
}

// ---- cutting ----

struct Covered {
    Masks masks; // in the document's units
    bool lines;  // of unseen letters
};

// The middle of a letter: one that is covered there cannot be read. The box that MuPDF knows is that of all
// letters of the font, which may reach over several lines.
int isCovered(fz_context *, void *user, int *, int, fz_matrix trm, fz_matrix ctm, fz_rect box)
{
    const Covered *covered = static_cast<const Covered *>(user);
    if (covered->lines && kw_is_in_covered_line(covered->masks, fz_concat(trm, ctm), false))
        return true;
    const float width = box.x1 - box.x0;
    const fz_rect middle = { box.x0 + width / 5, std::max(box.y0, 0.1f), box.x1 - width / 5,
        std::min(box.y1, 0.6f) };
    return isTouched(covered->masks, fz_transform_rect(middle, fz_concat(trm, ctm)));
}

void whiten(fz_context *ctx, fz_pixmap *pixels, fz_matrix ctm, const Masks &masks)
{
    const fz_matrix rows = { 1 / float(pixels->w), 0, 0, -1 / float(pixels->h), 0, 1 };
    const fz_matrix back = fz_invert_matrix(fz_concat(rows, ctm));
    for (const fz_rect &mask : masks)
        fz_clear_pixmap_rect_with_value(ctx, pixels, 255, fz_irect_from_rect(fz_transform_rect(mask, back)));
}

// The picture without what is covered. A photo stays one, else a scan would fill the file.
fz_image *newWhitened(fz_context *ctx, fz_image *image, fz_matrix ctm, const Masks &masks)
{
    const fz_compressed_buffer *stored = fz_compressed_image_buffer(ctx, image);
    const bool photo = stored
        && (stored->params.type == FZ_IMAGE_JPEG || stored->params.type == FZ_IMAGE_JPX);
    fz_pixmap *shared = ofd_new_picture_pixels(ctx, image), *pixels = nullptr;
    fz_buffer *file = nullptr;
    fz_image *rest = nullptr;
    fz_var(pixels);
    fz_var(file);
    fz_try(ctx)
    {
        if (shared->alpha)
            fz_throw(ctx, FZ_ERROR_GENERIC, "a picture without some of its colours");
        pixels = fz_clone_pixmap(ctx, shared);
        whiten(ctx, pixels, ctm, masks);
        file = photo ? ofd_new_jpeg(ctx, pixels) : nullptr;
        rest = file ? fz_new_image_from_buffer(ctx, file) : fz_new_image_from_pixmap(ctx, pixels, nullptr);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, file);
        fz_drop_pixmap(ctx, pixels);
        fz_drop_pixmap(ctx, shared);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return rest;
}

// Null: nothing of it is seen.
fz_image *cutPicture(fz_context *ctx, void *user, fz_matrix ctm, const char *, fz_image *image)
{
    const Masks &masks = static_cast<const Covered *>(user)->masks;
    const fz_rect place = fz_transform_rect(fz_unit_rect, ctm);
    if (!isTouched(masks, place))
        return fz_keep_image(ctx, image);
    if (isInside(masks, place))
        return nullptr;
    if (image->imagemask || !fz_is_rectilinear(ctm))
        fz_throw(ctx, FZ_ERROR_GENERIC, "a stencil or a slanting picture");
    fz_image *rest = newWhitened(ctx, image, ctm, masks);
    fz_try(ctx)
    {
        if (image->mask)
            rest->mask = newWhitened(ctx, image->mask, ctm, masks);
    }
    fz_catch(ctx)
    {
        fz_drop_image(ctx, rest);
        fz_rethrow(ctx);
    }
    return rest;
}

void cutContents(fz_context *ctx, pdf_page *page, Covered *covered)
{
    kw_pdf_take_own_contents(ctx, page, &covered->masks);
    pdf_filter_options options = {};
    options.opaque = covered;
    options.text_filter = isCovered;
    options.image_filter = cutPicture;
    options.recurse = options.instance_forms = options.sanitize = 1;
    pdf_filter_page_contents(ctx, page->doc, page, &options);
}

fz_pixmap *drawContents(fz_context *ctx, pdf_page *page)
{
    const fz_rect bounds = pdf_bound_page(ctx, page);
    const float area = (bounds.x1 - bounds.x0) * (bounds.y1 - bounds.y0), most = 2e6f;
    const float zoom = std::sqrt(std::min(1.f, most / std::max(1.f, area)));
    return pdf_new_pixmap_from_page_contents_with_usage(
        ctx, page, fz_scale(zoom, zoom), fz_device_rgb(ctx), 0, "View");
}

// Letters that a mask touches may have vanished as a whole.
bool looksAlike(const fz_pixmap *before, const fz_pixmap *after, fz_rect bounds, const Masks &masks)
{
    const float letter = 12, scale = (bounds.x1 - bounds.x0) / float(std::max(1, before->w));
    const int visible = 64, few = 9;
    int others = 0;
    if (before->w != after->w || before->h != after->h)
        return false;
    for (int y = 0; y < before->h && others <= few; ++y)
        for (int x = 0; x < before->w * before->n; ++x) {
            const ptrdiff_t at = y * before->stride + x;
            if (std::abs(before->samples[at] - after->samples[at]) <= visible)
                continue;
            const fz_point place = { bounds.x0 + float(x / before->n) * scale, bounds.y0 + float(y) * scale };
            others += std::none_of(masks.begin(), masks.end(),
                [&](fz_rect mask) { return fz_is_point_inside_rect(place, fz_expand_rect(mask, letter)); });
        }
    return others <= few;
}

// False, with the page as it was, when MuPDF cannot do it: then it can still become a picture.
bool cut(fz_context *ctx, pdf_page *page, const Masks *masks, bool lines)
{
    pdf_obj *contents = pdf_keep_obj(ctx, pdf_dict_get(ctx, page->obj, PDF_NAME(Contents)));
    pdf_obj *resources = pdf_keep_obj(ctx, pdf_dict_get(ctx, page->obj, PDF_NAME(Resources)));
    fz_pixmap *before = nullptr, *after = nullptr;
    Covered *covered = new Covered{ {}, lines };
    for (const fz_rect &mask : *masks)
        covered->masks.push_back(fz_transform_rect(mask, kw_pdf_to_document(ctx, page)));
    bool done = !contents;
    fz_var(done);
    fz_var(before);
    fz_var(after);
    fz_try(ctx)
    {
        if (contents) {
            before = drawContents(ctx, page);
            cutContents(ctx, page, covered);
            after = drawContents(ctx, page);
            done = looksAlike(before, after, pdf_bound_page(ctx, page), *masks)
                && !tells(ctx, page, masks, true);
        }
    }
    fz_catch(ctx) fz_warn(ctx, "what masks cover cannot be cut out: %s", fz_caught_message(ctx));
    fz_drop_pixmap(ctx, before);
    fz_drop_pixmap(ctx, after);
    delete covered;
    if (!done) {
        pdf_dict_put(ctx, page->obj, PDF_NAME(Contents), contents);
        if (resources)
            pdf_dict_put(ctx, page->obj, PDF_NAME(Resources), resources);
        else
            pdf_dict_del(ctx, page->obj, PDF_NAME(Resources));
    }
    pdf_drop_obj(ctx, contents);
    pdf_drop_obj(ctx, resources);
    return done;
}

// ---- what is seen in place of it ----

fz_display_list *recordMasks(fz_context *ctx, pdf_page *page)
{
    return kw_record(ctx, pdf_bound_page(ctx, page), [&](fz_device *device) {
        for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
            if (kw_pdf_is_screen_mask(ctx, annot))
                pdf_run_annot(ctx, annot, device, fz_identity, nullptr);
    });
}

fz_display_list *recordPicture(fz_context *ctx, pdf_page *page)
{
    kw_pdf_fill_fields(ctx, &page->super);
    return kw_record(ctx, pdf_bound_page(ctx, page),
        [&](fz_device *device) { kw_run_page_out(ctx, &page->super, device, fz_identity, false, false); });
}

// It is drawn in a document of its own: its fonts, cut down to what it shows, must not be taken for those of
// other pages.
pdf_obj *addForm(fz_context *ctx, pdf_document *pdf, fz_rect bounds, fz_display_list *list)
{
    kw_pdf_maker *maker = new kw_pdf_maker;
    pdf_obj *drawn = nullptr, *form = nullptr;
    fz_var(drawn);
    fz_var(form);
    fz_try(ctx)
    {
        maker->pdf = pdf_create_document(ctx);
        drawn = kw_pdf_add_drawn_form(ctx, maker, bounds, list);
        kw_pdf_subset_fonts(ctx, maker);
        form = pdf_graft_object(ctx, pdf, drawn);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, drawn);
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return form;
}

// Over what is left of the page's content, or in its place.
void show(fz_context *ctx, pdf_page *page, fz_display_list *list, bool over)
{
    const fz_rect bounds = pdf_bound_page(ctx, page);
    const fz_matrix at = fz_concat(
        fz_make_matrix(1, 0, 0, -1, bounds.x0, bounds.y1), kw_pdf_to_document(ctx, page));
    pdf_obj *form = addForm(ctx, page->doc, bounds, list), *all = nullptr;
    fz_buffer *text = nullptr;
    fz_var(text);
    fz_var(all);
    fz_try(ctx)
    {
        text = fz_new_buffer(ctx, 64);
        fz_append_printf(
            ctx, text, "q %g %g %g %g %g %g cm /KWMasks Do Q\n", at.a, at.b, at.c, at.d, at.e, at.f);
        pdf_obj *before = over ? pdf_dict_get(ctx, page->obj, PDF_NAME(Contents)) : nullptr;
        all = pdf_new_array(ctx, page->doc, 2);
        if (before)
            pdf_array_push(ctx, all, before);
        pdf_array_push_drop(ctx, all, pdf_add_stream(ctx, page->doc, text, nullptr, 0));
        pdf_dict_put(ctx, page->obj, PDF_NAME(Contents), all);
        pdf_obj *resources = before ? pdf_dict_get(ctx, page->obj, PDF_NAME(Resources)) : nullptr;
        if (!resources)
            resources = pdf_dict_put_dict(ctx, page->obj, PDF_NAME(Resources), 1);
        pdf_obj *objects = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
        if (!objects)
            objects = pdf_dict_put_dict(ctx, resources, PDF_NAME(XObject), 1);
        pdf_dict_puts(ctx, objects, "KWMasks", form);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, text);
        pdf_drop_obj(ctx, all);
        pdf_drop_obj(ctx, form);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// ---- annotations ----

void removeLinks(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    const fz_matrix shown = fz_invert_matrix(kw_pdf_to_document(ctx, page));
    pdf_obj *annots = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    for (int i = pdf_array_len(ctx, annots) - 1; i >= 0; --i) {
        pdf_obj *annot = pdf_array_get(ctx, annots, i);
        if (pdf_name_eq(ctx, pdf_dict_get(ctx, annot, PDF_NAME(Subtype)), PDF_NAME(Link))
            && !kw_is_beside_masks(
                *masks, fz_transform_rect(pdf_dict_get_rect(ctx, annot, PDF_NAME(Rect)), shown)))
            pdf_array_delete(ctx, annots, i);
    }
}

void removeAnnot(fz_context *ctx, pdf_page *page, pdf_annot *annot)
{
    pdf_obj *dict = pdf_keep_obj(ctx, pdf_annot_obj(ctx, annot));
    fz_try(ctx)
    {
        kw_pdf_untag_annot(ctx, page->doc, dict);
        if (pdf_annot_type(ctx, annot) == PDF_ANNOT_WIDGET)
            kw_pdf_remove_field(ctx, page->doc, dict);
        pdf_delete_annot(ctx, page, annot);
        kw_pdf_empty_annot(ctx, page, dict);
    }
    fz_always(ctx) pdf_drop_obj(ctx, dict);
    fz_catch(ctx) fz_rethrow(ctx);
}

// The masks themselves, and what lies below them; of a picture all that it shows.
void removeAnnots(fz_context *ctx, pdf_page *page, const Masks *masks, bool picture)
{
    std::vector<pdf_annot *> *gone = new std::vector<pdf_annot *>;
    fz_try(ctx)
    {
        for (pdf_annot *annot = pdf_first_annot(ctx, page); annot; annot = pdf_next_annot(ctx, annot))
            if (kw_pdf_is_screen_mask(ctx, annot)
                || (picture ? !kw_is_beside_masks(*masks, pdf_bound_annot(ctx, annot))
                            : kw_pdf_is_below_mask(ctx, annot)))
                gone->push_back(annot);
        for (pdf_annot *field = pdf_first_widget(ctx, page); field; field = pdf_next_widget(ctx, field))
            if (kw_pdf_is_below_mask(ctx, field))
                gone->push_back(field);
        for (pdf_annot *annot : *gone)
            removeAnnot(ctx, page, annot);
        removeLinks(ctx, page, masks);
    }
    fz_always(ctx) delete gone;
    fz_catch(ctx) fz_rethrow(ctx);
}

void cutMasked(fz_context *ctx, pdf_page *page, const Masks *masks)
{
    fz_display_list *list = nullptr;
    fz_var(list);
    fz_try(ctx)
    {
        const int lines = kw_covered_lines(ctx, &page->super, *masks);
        bool isCut = !(lines & COVERS_UPRIGHT_LINES) && canBeCut(ctx, page, masks);
        if (isCut) {
            list = recordMasks(ctx, page);
            isCut = cut(ctx, page, masks, lines);
        }
        if (!isCut) {
            fz_drop_display_list(ctx, list);
            list = nullptr;
            list = recordPicture(ctx, page);
        }
        removeAnnots(ctx, page, masks, !isCut);
        show(ctx, page, list, isCut);
        kw_pdf_forget_copies(ctx, page->doc, page->obj);
        kw_pdf_set_redacted(page->doc);
    }
    fz_always(ctx) fz_drop_display_list(ctx, list);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_pdf_cut_masked(fz_context *ctx, pdf_document *pdf, int at)
{
    if (pdf_array_len(ctx, pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, at), PDF_NAME(Annots))) == 0)
        return;
    fz_page *page = fz_load_page(ctx, &pdf->super, at);
    const Masks *masks = nullptr;
    fz_var(masks);
    fz_try(ctx)
    {
        masks = kw_new_masks(ctx, page);
        if (!masks->empty())
            cutMasked(ctx, pdf_page_from_fz_page(ctx, page), masks);
    }
    fz_always(ctx)
    {
        delete masks;
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
