/*
 * Replaces odd pages and looks by new drawings of what they show, and compares pages of two
 * documents by their pixels. kw_pdf_draw_anew draws into forms of a separate document and grafts
 * these into `pdf`. Looks are streams and no pages, so they stand as extra pages behind the others
 * until their new drawing is back in the same object. Fonts are cut down after the last drawing,
 * since the forms share them, and before the first graft, which copies them.
 */
#include "engine/pdf/drawn_anew.h"

#include "engine/fitz/covered.h"
#include "engine/fitz/paper.h"
#include "engine/mupdf/graft_map.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/cut_masked.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/sheets.h"
#include "engine/pdf/whole_page.h"

#include <cstdlib>
#include <cstring>

namespace {

// All drawings share their fonts.
struct Drawings {
    kw_pdf_maker maker;
    std::vector<pdf_obj *> forms; // there
    pdf_graft_map *map = nullptr;
};

// Says whether it is one where nothing else could be written.
fz_display_list *record(fz_context *ctx, fz_page *page, bool *as_picture)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    fz_cookie cookie = {};
    fz_display_list *const list = kw_record(ctx, bounds, [&](fz_device *device) {
        kw_run_in_time(
            ctx, &cookie, kw_longest_page,
            [&] { fz_run_page_contents(ctx, page, device, fz_identity, &cookie); }, kw_page_number(page));
    });
    *as_picture = *as_picture || !kw_pdf_device_can_write(ctx, list);
    if (!*as_picture)
        return list;
    // The picture is made from the list at hand, without running the page again. kw_with drops
    // that list once the second one is recorded.
    return kw_with(ctx, list, fz_drop_display_list, [&](fz_display_list *drawn) {
        return kw_record(ctx, bounds, [&](fz_device *device) { kw_run_as_picture(ctx, drawn, device); });
    });
}

// `as_picture` is a copy: a page that has to become a picture does not make pictures of those
// after it.
void addDrawing(fz_context *ctx, Drawings *drawings, pdf_document *pdf, int number, bool as_picture)
{
    kw_with(ctx, fz_load_page(ctx, &pdf->super, number), fz_drop_page, [&](fz_page *page) {
        kw_with(ctx, record(ctx, page, &as_picture), fz_drop_display_list, [&](fz_display_list *list) {
            drawings->forms.push_back(
                kw_pdf_add_drawn_form(ctx, &drawings->maker, fz_bound_page(ctx, page), list));
        });
        if (as_picture) // which no other page shows
            kw_drop_added_images(ctx, &drawings->maker.images);
    });
}

// A page that shows the form alone, behind all others.
void insertPage(fz_context *ctx, pdf_document *pdf, pdf_obj *form)
{
    // The box as Do will fill it: a BBox of 0 0 100 50 with a Matrix that doubles gives a page of
    // 200 by 100.
    const fz_rect box = fz_transform_rect(
        pdf_dict_get_rect(ctx, form, PDF_NAME(BBox)), pdf_dict_get_matrix(ctx, form, PDF_NAME(Matrix)));
    pdf_dict_put(ctx, form, PDF_NAME(Subtype), PDF_NAME(Form)); // as looks it may call itself anything
    pdf_obj *const resources = pdf_new_dict(ctx, pdf, 1);
    kw_with(ctx, resources, pdf_drop_obj, [&](pdf_obj *own) {
        pdf_dict_putp(ctx, own, "XObject/Page", form);
        kw_with(ctx,
            fz_new_buffer_from_copied_data(ctx, reinterpret_cast<const unsigned char *>("/Page Do"), 8),
            fz_drop_buffer, [&](fz_buffer *content) {
                kw_with(ctx, pdf_add_page(ctx, pdf, box, 0, own, content), pdf_drop_obj,
                    [&](pdf_obj *page) { pdf_insert_page(ctx, pdf, -1, page); });
            });
    });
}

// Draws like the page from now on, in the place that it has.
void becomePage(fz_context *ctx, pdf_document *pdf, pdf_obj *form, pdf_obj *page)
{
    // The object keeps its number, so whoever names it gets the new drawing. The old entries go
    // because they belong to the old one: its Matrix, for example, has already worked on what the
    // page shows.
    while (pdf_dict_len(ctx, form) > 0)
        pdf_dict_del(ctx, form, pdf_dict_get_key(ctx, form, 0));
    kw_with(ctx, pdf_load_stream(ctx, pdf_dict_get(ctx, page, PDF_NAME(Contents))), fz_drop_buffer,
        [&](fz_buffer *content) { pdf_update_stream(ctx, pdf, form, content, 0); });
    kw_pdf_make_form(ctx, form, pdf_dict_get(ctx, page, PDF_NAME(Resources)),
        pdf_dict_get_rect(ctx, page, PDF_NAME(MediaBox)));
}

// Also where nothing is said: pale ground keeps its colour. Pixels may lie a little beside those before.
bool hasSameGround(const fz_pixmap *before, const fz_pixmap *after)
{
    // Adds up the 256 pixels of a place for each colour. On average a pixel may differ by 24,
    // which makes 6144: white (65280) against 230 (58880) differs by 6400 and fails, against 235
    // it passes. Strips narrower than 16 at the right and lower edges are not compared. Both need
    // the same size, which the caller checks first.
    const int side = 16, difference = 24; // of a place, and of its colour
    const auto sumUp = [=](const fz_pixmap *pixels, int x, int y, int part) {
        int sum = 0;
        for (int i = 0; i < side * side; ++i)
            sum += pixels->samples[(y + i / side) * pixels->stride + (x + i % side) * pixels->n + part];
        return sum;
    };
    const auto isEqual = [=](int x, int y) { // as most places are
        const auto rowOf = [=](const fz_pixmap *pixels, int row) {
            return pixels->samples + (y + row) * pixels->stride + x * pixels->n;
        };
        int row = 0;
        while (row < side && !memcmp(rowOf(before, row), rowOf(after, row), size_t(side * before->n)))
            ++row;
        return row == side;
    };
    for (int y = 0; y + side <= before->h; y += side)
        for (int x = 0; x + side <= before->w; x += side)
            for (int part = 0; part < 3 && !isEqual(x, y); ++part)
                if (std::abs(sumUp(before, x, y, part) - sumUp(after, x, y, part)) > difference * side * side)
                    return false;
    return true;
}

} // namespace

void kw_pdf_draw_anew(
    fz_context *ctx, pdf_document *original, pdf_document *pdf, const kw_pdf_oddities &odd, bool as_pictures)
{
    const int pages = pdf_count_pages(ctx, pdf);
    const auto drop = [](fz_context *context, Drawings *all) {
        pdf_drop_graft_map(context, all->map);
        for (pdf_obj *form : all->forms)
            pdf_drop_obj(context, form);
        kw_pdf_drop_maker(context, &all->maker);
        delete all;
    };
    Drawings *const made = new Drawings;
    kw_with(ctx, made, drop, [&](Drawings *drawings) {
        drawings->maker.pdf = pdf_create_document(ctx);
        // Pages are drawn from `original`, looks from `pdf`, where the page just inserted for them
        // is the last.
        for (const kw_pdf_odd &each : odd) {
            const bool isLooks = pdf_is_stream(ctx, each.drawing);
            if (isLooks)
                insertPage(ctx, pdf, each.drawing);
            addDrawing(ctx, drawings, isLooks ? pdf : original,
                isLooks ? pdf_count_pages(ctx, pdf) - 1 : each.page - 1, as_pictures);
        }
        kw_pdf_subset_fonts(ctx, &drawings->maker);
        // One map for all grafts, so that what the forms share is copied once.
        drawings->map = pdf_new_graft_map(ctx, pdf);
        // The extra pages stand in the order of `odd`, so counting on from `pages` finds them
        // again. With 10 pages, and page 3 and two looks in `odd`, the forms go to 2, 10 and 11,
        // counted from 0.
        int added = pages;
        for (size_t i = 0; i < odd.size(); ++i) {
            const bool isLooks = pdf_is_stream(ctx, odd[i].drawing);
            const int number = isLooks ? added++ : odd[i].page - 1;
            kw_with(ctx, pdf_graft_mapped_object(ctx, drawings->map, drawings->forms[i]), pdf_drop_obj,
                [&](pdf_obj *form) { kw_pdf_show_form(ctx, pdf, number, form); });
            if (isLooks)
                becomePage(ctx, pdf, odd[i].drawing, pdf_lookup_page_obj(ctx, pdf, number));
        }
        while (pdf_count_pages(ctx, pdf) > pages)
            pdf_delete_page(ctx, pdf, pages);
    });
}

bool kw_pdf_looks_the_same(
    fz_context *ctx, pdf_document *one, pdf_document *other, int number, bool as_picture)
{
    const float side = 2000;
    // Pictures have other edges once they are smaller; any gray there is closer than that to black or white.
    const int ofLetters = 112, ofEdges = 128;
    // Draws a page and lends its pixels to `use`. The second call runs inside the first, so both
    // pixmaps exist while they are compared.
    const auto show = [=](pdf_document *pdf, bool picture, const auto &use) {
        const auto draw = [=](fz_page *page, fz_device *device, fz_matrix matrix) {
            bool drawn = picture;
            if (picture)
                kw_with(ctx, record(ctx, page, &drawn), fz_drop_display_list, [=](fz_display_list *list) {
                    fz_run_display_list(ctx, list, device, matrix, fz_infinite_rect, nullptr);
                });
            else
                fz_run_page_contents(ctx, page, device, matrix, nullptr);
            fz_run_page_annots(ctx, page, device, matrix, nullptr);
            fz_run_page_widgets(ctx, page, device, matrix, nullptr);
        };
        return kw_with(
            ctx, kw_pdf_load_filled_page(ctx, &pdf->super, number - 1), fz_drop_page, [&](fz_page *page) {
                return kw_on_paper(
                    ctx, fz_bound_page(ctx, page), side,
                    [&](fz_device *device, fz_matrix matrix) { draw(page, device, matrix); }, use);
            });
    };
    // If asked, `one` is turned into a picture before it is drawn, while `other` is shown as it is
    // written.
    return show(one, as_picture, [&](const fz_pixmap *before, fz_matrix) {
        return show(other, false, [&](const fz_pixmap *after, fz_matrix) {
            // The sizes come first, for what follows reads both at the same coordinates.
            return before->w == after->w && before->h == after->h
                && kw_says_the_same(before, after, as_picture ? ofEdges : ofLetters)
                && hasSameGround(before, after);
        });
    });
}
