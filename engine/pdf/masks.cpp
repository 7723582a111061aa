/*
 * Finds the masks of a page and tests fields, links, annotations and letters against them.
 * kw_new_masks reduces both kinds of page, those of an OFD package and those of a PDF document, to
 * one list of rectangles; where it matters what lies on top, the order of Annots decides as well.
 * Lists are held by plain pointers and freed by hand, because an error in MuPDF jumps past
 * destructors. kw_may_be_masked is the cheap test that comes before a page is loaded.
 */
#include "engine/pdf/masks.h"

#include "engine/fitz/covered.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/links.h"
#include "engine/pdf/shown_page.h"
#include "engine/pdf/whole_page.h"
#include "engine/mupdf/actual_text.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/time_limit.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

bool isMask(fz_context *ctx, pdf_annot *annot) { return kw_pdf_is_mask(ctx, pdf_annot_obj(ctx, annot)); }

// Runs `use(annot)` on each mask of a PDF page.
template <class Use> void forEachMask(fz_context *ctx, fz_page *page, const Use &use)
{
    // Null for a page of another kind, which then has no masks here. MuPDF keeps form fields in a
    // list of their own, so this loop does not meet them.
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

} // namespace

std::vector<fz_rect> *kw_new_masks(fz_context *ctx, fz_page *page, bool paper)
{
    auto *places = new std::vector<fz_rect>;
    if (const ofd_page *own = ofd_page_from_fz_page(page)) {
        ofd_add_masks(own, places, paper);
        // Scales from the origin and shifts nothing: with a scale of 3, a place from 10 to 20
        // millimetres becomes 30 to 60.
        const float scale = ofd_mm_to_px(own->doc, 1);
        for (fz_rect &place : *places)
            place = fz_transform_rect(place, fz_scale(scale, scale));
        return places;
    }
    fz_try(ctx) forEachMask(ctx, page, [&](pdf_annot *annot) {
        // For paper, either Print counts or NoView without Hidden. So a mask with Print alone is
        // in both lists, one with NoView alone is in that for paper, and one without flags is in
        // that for the screen.
        const bool isPrinted = kw_pdf_is_paper_mask(ctx, annot)
            || pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_PRINT;
        if (paper ? isPrinted : isSeen(ctx, annot))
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
    // `number` counts from 1. One out of range falls through to the PDF part, where a package has
    // no document and the answer is false.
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
    // A mask is told by the text under this key, so where no annotation has the key there is none.
    // The text is not read here, so true is no proof. A missing array has length 0 and gives
    // false.
    for (int i = 0; i < pdf_array_len(ctx, annots) && !may; ++i)
        may = pdf_dict_gets(ctx, pdf_array_get(ctx, annots, i), own_annot_key);
    return may;
}

static bool isPageMasked(fz_context *ctx, fz_document *doc, int number, bool paper)
{
    if (!kw_may_be_masked(ctx, doc, number))
        return false;
    // Pages count from 1 here, but from 0 in MuPDF.
    fz_page *page = fz_load_page(ctx, doc, number - 1);
    bool any = false;
    fz_var(any);
    fz_try(ctx) any = paper ? kw_has_masks(ctx, page) : kw_is_masked(ctx, page);
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    return any;
}

bool kw_any_masked(fz_context *ctx, fz_document *doc, bool paper)
{
    const int count = fz_count_pages(ctx, doc);
    // Where the search stops is the answer: of 3 pages with a mask on the second it stops at 2,
    // which gives true; without masks it ends at 4, beyond the count. An empty document compares 1
    // with 0 and gives false.
    int page = 1;
    while (page <= count && !isPageMasked(ctx, doc, page, paper))
        ++page;
    return page <= count;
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
        // White in grey, for a mask that states no colour: the count is then 0, and the choice
        // below falls to grey.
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
    // Not seen means Hidden or NoView; with Hidden ruled out, NoView is what remains.
    return isMask(ctx, annot) && !isSeen(ctx, annot) && !(pdf_annot_flags(ctx, annot) & PDF_ANNOT_IS_HIDDEN);
}

bool kw_pdf_only_hides(fz_context *ctx, pdf_document *pdf, pdf_obj *annot)
{
    // One entry under AP and a stream under N mean that N is the only look; a dictionary of states
    // is refused. The drawing is run last, only if the cheap tests pass.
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
        // Later entries of Annots lie over earlier ones: a field at 2 is below a mask at 5, but
        // not below one at 1. Places that only share an edge do not overlap.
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
        // NoView concerns the screen, so for paper only Hidden takes an annotation out.
        const int unseen = PDF_ANNOT_IS_HIDDEN | (paper ? 0 : PDF_ANNOT_IS_NO_VIEW);
        pdf_annot *field = pdf_first_widget(ctx, page);
        // One entry for each annotation that is no field, in the order of the list. An unseen one
        // gets an empty place instead of being left out, so that positions still match `passed`.
        for (pdf_annot *any = field ? pdf_first_annot(ctx, page) : nullptr; any;
             any = pdf_next_annot(ctx, any))
            places->push_back(pdf_annot_flags(ctx, any) & unseen ? fz_empty_rect : pdf_bound_annot(ctx, any));
        pdf_obj *const order = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots)); // the two lists have it, too
        // How many entries of `places` come before the current one of Annots. With a highlight, a
        // field, a link and a square there, `places` has two entries; at the field `passed` is 1,
        // so only the square is tested. Links and popups are not in `places` and do not count. It
        // is kept within the size, so that the search has a valid start.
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
        // kw_pdf_use_fields reads the answers by position, so fields that the array did not reach
        // need one, too.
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

// A page that is no PDF page draws all its fields in the pass with `below` false and none in the
// other, so that two passes draw them once.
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
    // Without masks, everything is beside them. So is an empty place, or one that only touches a
    // mask's edge.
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
        // A seen mask with any area overlaps its own place in the list, so it is run here as well,
        // in its turn among the annotations that it covers.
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
        // `place` is the pointer that leads to the current link, at first `first` itself, so a
        // link is taken out in the same way at the head and in the middle. It moves on only past a
        // link that stays.
        for (ofd_action **place = &first; *place;) {
            ofd_action *link = *place;
            // A link with an empty area does not count as beyond the page; it overlaps no mask
            // either, so it stays.
            const bool isBeyond = !fz_is_empty_rect(link->area)
                && fz_is_empty_rect(fz_intersect_rect(link->area, fz_bound_page(ctx, page)));
            if (!isBeyond && kw_is_beside_masks(*masks, link->area)) {
                place = &link->next;
                continue;
            }
            *place = link->next;
            // Cut loose first, so that dropping this link cannot take the rest of the list along.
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
    kw_with_new<std::vector<fz_rect>>(ctx,
        [=](std::vector<fz_rect> *none) { kw_run_shown_page(ctx, list, device, fz_identity, none, true); });
}

fz_display_list *kw_letters_beside_masks(fz_context *ctx, fz_page *page, fz_display_list *list)
{
    return kw_with_new<std::vector<fz_rect>>(ctx, [=](std::vector<fz_rect> *masks) {
        for (const bool paper : { false, true })
            kw_with(
                ctx, kw_new_masks(ctx, page, paper),
                [](fz_context *, std::vector<fz_rect> *one) { delete one; },
                [=](const std::vector<fz_rect> *one) {
                    masks->insert(masks->end(), one->begin(), one->end());
                });
        return kw_record(ctx, fz_bound_display_list(ctx, list), [=](fz_device *device) {
            // MuPDF skips a call that a device has no function for, so this one records no filled
            // pictures.
            device->fill_image = nullptr;
            kw_run_shown_page(ctx, list, device, fz_identity, masks);
        });
    });
}

void kw_run_page_out(fz_context *ctx, fz_page *page, fz_device *device, fz_matrix ctm, bool fields,
    bool annots, bool as_picture)
{
    // Read before the switch below is touched, so that an error here leaves it as it was.
    std::vector<fz_rect> *const masks = kw_new_masks(ctx, page);
    fz_display_list *list = nullptr;
    fz_cookie cookie = {};
    // The switch outlives this call. Setting it gives back its former state, which fz_always
    // restores whether the run succeeds or raises.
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
                // Also reached by a page without masks that is wanted as a picture; the list is
                // then empty.
                kw_run_shown_page(ctx, list, device, ctm, masks);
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
    // The page's own matrix comes first, then the shift that brings the corner of the shown page
    // to 0, 0. The bounds are turned into millimetres for it; if they begin at 0, 0, nothing
    // moves.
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
            // In OFD paths C closes the figure. A place from 10, 20 to 30, 40 gives M 10 20 L 30
            // 20 L 30 40 L 10 40 C, with six decimals to each number.
            snprintf(outline, sizeof outline, "M %f %f L %f %f L %f %f L %f %f C", double(place.x0),
                double(place.y0), double(place.x1), double(place.y0), double(place.x1), double(place.y1),
                double(place.x0), double(place.y1));
            ofd_annot *mask = ofd_create_annot(ctx, sheet, KWPW_ANNOT_PAPER_MASK);
            if (!mask || ofd_annot_set_rect(ctx, mask, 0, place)
                || ofd_annot_set_path(ctx, mask, 0, outline, fz_identity)
                || ofd_annot_set_color(ctx, mask, 0, false, white, 1))
                ofd_throw(ctx, OFD_ERROR_GENERIC, "a mask cannot be copied");
            // The element and the loaded annotation are both changed, and before the mask is
            // written, so that the two agree.
            kw_xml_set_attribute(ctx, mask->element, "Visible", "false");
            mask->visible = false;
            kw_pdf_write_annot(ctx, made, mask);
        }
    }
    fz_always(ctx)
    {
        // There is no sheet if making it failed. It is dropped before the page that it was made
        // from.
        fz_drop_page(ctx, sheet ? &sheet->super : nullptr);
        fz_drop_page(ctx, &made->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
