// Pages and their screen pictures. A page is recorded once; every picture is drawn from the recording until
// something on the page changes.
#include "engine/fitz/progress.h"
#include "engine/fitz/screen_device.h"
#include "engine/fitz/screen_pixels.h"
#include "engine/fitz/util.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/open_pages.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/damage.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"
#include "engine/records/text.h"
#include "engine/table/drawn_last.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Loads, inserts, deletes and draws pages. A request for a picture passes through drawAndLearn,
// which runs draw inside kwpw_guard and afterwards notes damage with the document. draw plays the
// page's display list into a new pixmap and records that list first when it is missing or stale.
// Several handles can stand for one OFD page, so a change to that page has to mark each of them
// stale. The cookie of a page is shared with other threads, which can watch a drawing through it
// and stop it.
const size_t recordingsKept = 10; // for each document

// The item is taken by reference while the list is being shifted, so callers must pass a variable
// of their own and not an element of the list. An item that is not in the list changes nothing.
template <class T> void removeFrom(std::vector<T> &list, const T &item)
{
    list.erase(std::remove(list.begin(), list.end(), item), list.end());
}

} // namespace

// Leaves the page without a list, which makes the next draw record it again. The flags stale and
// endless stay as they are, for draw reads them right after this call.
void kwpw_drop_recording(kwpw_page *page)
{
    fz_drop_display_list(page->doc->ctx, page->list);
    page->list = nullptr;
    ofd_page_drop_text(page->text);
    page->text = nullptr;
    removeFrom(page->doc->recorded, page);
}

namespace {

// Puts the page behind the others, and forgets the recording that was not used for the longest time.
void keepRecording(kwpw_page *page)
{
    std::vector<kwpw_page *> &recorded = page->doc->recorded;
    // Taking the page out first keeps it in the list once and moves it to the back when it is used
    // again.
    removeFrom(recorded, page);
    recorded.push_back(page);
    // With ten kept, the eleventh page pushes out the front one. The page just added stands at the
    // back, so it is not the one that loses its recording.
    if (recorded.size() > recordingsKept)
        kwpw_drop_recording(recorded.front());
}

// Runs the contents first, so that fields and annotations lie over them. The two runs of the
// fields differ in their last argument and stand on either side of the annotations. Hiding
// annotations skips just the step between them. Each step gets the same cookie, so an abort
// reaches whichever is running.
fz_display_list *record(fz_context *ctx, kwpw_page *page)
{
    kw_pdf_drop_looks(ctx, &page->doc->old_looks);
    kw_pdf_fill_fields(ctx, page->page);
    return kw_record(
        ctx, fz_bound_page(ctx, page->page),
        [&](fz_device *device) {
            fz_run_page_contents(ctx, page->page, device, fz_identity, &page->cookie);
            kw_run_fields(ctx, page->page, device, fz_identity, &page->cookie, true);
            if (!page->doc->hide_annots && page->sheet)
                kw_pdf_run_shown_annots(
                    ctx, pdf_page_from_fz_page(ctx, page->page), page->sheet, device, &page->cookie);
            else if (!page->doc->hide_annots)
                fz_run_page_annots(ctx, page->page, device, fz_identity, &page->cookie);
            kw_run_fields(ctx, page->page, device, fz_identity, &page->cookie, false);
        },
        [&](fz_display_list *list) { kw_check_readable(ctx, page->page, &page->cookie, list); });
}

// An aborted drawing is no drawing: nobody may take half a page for a whole one.
void checkAborted(fz_context *ctx, kwpw_page *page)
{
    if (__atomic_load_n(&page->cookie.abort, __ATOMIC_RELAXED))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the drawing was aborted");
}

// Records under a time limit that is tied to the page's cookie. The limit is looked at before the
// abort flag, so a page to which both apply is reported as too slow and not as aborted. Other
// errors pass through unchanged.
fz_display_list *recordInTime(fz_context *ctx, kwpw_page *page)
{
    fz_display_list *list = nullptr;
    fz_var(list);
    kwpw_begin_time_limit(&page->cookie, kw_longest_page);
    fz_try(ctx) list = record(ctx, page);
    // kwpw_end_time_limit stands first in the condition so that the limit is ended on every path,
    // whatever kw_may_go_on answers. It runs in fz_always because the catch below already needs
    // the flag.
    fz_always(ctx) page->endless = kwpw_end_time_limit() && kw_may_go_on(0, 0);
    fz_catch(ctx)
    {
        if (page->endless)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
        checkAborted(ctx, page);
        fz_rethrow(ctx);
    }
    return list;
}

// The record of a drawing is written while another thread draws.
void writeCookie(fz_cookie *cookie, const fz_cookie &values)
{
    // Each field is stored by itself, so a thread that reads meanwhile may see some new values
    // beside old ones. No order between the fields may be relied on.
    __atomic_store_n(&cookie->progress, values.progress, __ATOMIC_RELAXED);
    __atomic_store_n(&cookie->progress_max, values.progress_max, __ATOMIC_RELAXED);
    __atomic_store_n(&cookie->errors, values.errors, __ATOMIC_RELAXED);
    __atomic_store_n(&cookie->incomplete, values.incomplete, __ATOMIC_RELAXED);
    __atomic_store_n(&cookie->abort, values.abort, __ATOMIC_RELAXED);
}

// A page takes whole px, and whole pixels at every zoom. This stretches it to fill them, by less than a
// pixel, so that no white edge is left where it is coloured up to its border.
fz_matrix stretchToPixels(kwpw_document *doc, fz_rect bounds, float zoom)
{
    // The small amounts taken off before rounding up keep float noise from adding a pixel:
    // 100.0005 px stays 100. A width of 100.4 px takes 101 whole px, and at zoom 1.5 that is
    // 151.5, so 152 pixels. The factor is then 152 / (100.4 * 1.5), about 1.009. A side below 1 px
    // is not stretched.
    const auto factor = [=](float points) {
        const float px = points * kwpw_scale(doc);
        return px < 1 ? 1 : std::ceil(std::ceil(px - 0.001f) * zoom - 0.01f) / (px * zoom);
    };
    return fz_scale(factor(bounds.x1 - bounds.x0), factor(bounds.y1 - bounds.y0));
}

// Draws the area (points, stretched) of the page, white where the page draws nothing.
fz_pixmap *draw(fz_context *ctx, kwpw_page *page, fz_rect area, fz_matrix stretch, float dpi, float rotation)
{
    // Clears what the last drawing left, an abort included. A request to stop therefore counts
    // only when it arrives after this point.
    writeCookie(&page->cookie, {});
    kwpw_note_drawing(page->doc);
    // The flag belongs to the OFD page, which other handles may share. It is handed on to the
    // stale flag of each such handle before it is cleared; otherwise only the first handle drawn
    // would notice the change.
    if (page->ofd && page->ofd->content_stale) {
        for (kwpw_page *other : page->doc->pages)
            other->stale |= other->ofd == page->ofd;
        page->ofd->content_stale = false;
    }
    if (!page->list || page->stale) {
        kwpw_drop_recording(page);
        // A page that ran out of time before is refused at once instead of using up the limit
        // again. Only a change to the page, which makes it stale, earns another try.
        if (page->endless && !page->stale)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
        fz_display_list *list = recordInTime(ctx, page);
        // Fitz stops quietly when the cookie says abort, so the recording can return normally with
        // half a page in it. Such a list is dropped here, before it could be kept and drawn from
        // later.
        if (__atomic_load_n(&page->cookie.abort, __ATOMIC_RELAXED)) {
            fz_drop_display_list(ctx, list);
            checkAborted(ctx, page);
        }
        // Both are set only after a complete recording. When recording throws, a stale page stays
        // stale and is recorded again at the next call.
        page->list = list;
        page->stale = false;
    }
    // Also runs when the recording was merely reused, since the order of the list is by last use.
    keepRecording(page);

    // At 144 dpi a point becomes two pixels. The area is given in points that are already
    // stretched, so its pixel box comes from this matrix alone, while the recording holds
    // unstretched points and has to go through the stretch first.
    const fz_matrix turned = fz_pre_rotate(fz_scale(dpi / 72, dpi / 72), rotation);
    const fz_matrix matrix = fz_concat(stretch, turned);
    const fz_irect pixels = kw_picture_box(ctx, fz_transform_rect(area, turned));

    fz_pixmap *pixmap = nullptr, *canvas = nullptr;
    fz_device *device = nullptr;
    fz_var(pixmap);
    fz_var(canvas);
    fz_var(device);
    kwpw_begin_time_limit(&page->cookie, kw_any_time); // of memory alone
    fz_try(ctx)
    {
        pixmap = fz_new_pixmap_with_bbox(
            ctx, page->doc->rgb ? fz_device_rgb(ctx) : fz_device_bgr(ctx), pixels, nullptr, 1);
        canvas = kw_new_canvas(ctx, pixmap);
        device = kw_new_screen_device(ctx, canvas, dpi / 96);
        fz_run_display_list(ctx, page->list, device, matrix, fz_rect_from_irect(pixels), &page->cookie);
        // Closing finishes what the device still holds back, so it must come before anything is
        // done with the pixels.
        fz_close_device(ctx, device);
        // Playing a list also ends without an error when aborted. This check turns a half-drawn
        // picture into a failure.
        checkAborted(ctx, page);
        kw_check_readable(ctx, page->page, &page->cookie, page->list);
        kw_spread_canvas(ctx, pixmap);
    }
    fz_always(ctx)
    {
        // The device goes before the canvas it draws on. Both are dropped on success and failure
        // alike, but the pixmap only in the catch, because on success it passes to the caller.
        page->endless = kwpw_end_time_limit();
        fz_drop_device(ctx, device);
        fz_drop_pixmap(ctx, canvas);
    }
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        if (page->endless)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
        checkAborted(ctx, page);
        fz_rethrow(ctx);
    }
    return pixmap;
}

} // namespace

// Page numbers count from 1 here. An error is thrown through the context, so this must be called
// inside kwpw_guard or an fz_try.
fz_page *kwpw_load_fz_page(fz_context *ctx, kwpw_document *doc, int page)
{
    if (page < 1 || page > fz_count_pages(ctx, doc->doc))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "there is no page %d", page);
    return doc->kind->load_page(ctx, doc->doc, page);
}

kwpw_page *kwpw_load_page(kwpw_document *doc, int page)
{
    if (!doc || !doc->doc || page < 1) {
        if (doc)
            fz_warn(
                doc->ctx, "[KWPW][kwpw_load_page] invalid argument, doc: %p, pageno: %d", (void *)doc, page);
        return nullptr;
    }
    fz_page *loaded = nullptr;
    const kwpw_result result = kwpw_guard(
        doc, __func__, [&](fz_context *ctx) { loaded = kwpw_load_fz_page(ctx, doc, page); });
    // An unreadable page gives no handle, but the document remembers that it lacks this page.
    if (result == KWPW_PAGE_UNREADABLE)
        kwpw_note_damage(doc, { KW_PAGES_LACK, "无法读取", kw_page_place(page) });
    if (!loaded)
        return nullptr;
    // The handle takes over the reference to the loaded page, and kwpw_drop_page gives it back.
    // Loading the same number twice makes two handles, each with its own recording.
    kwpw_page *handle = new kwpw_page{};
    handle->doc = doc;
    handle->page = loaded;
    // Stays null for pages that are not OFD pages. Later code tells the two sorts apart by this
    // pointer alone, so the cast must not be made for other kinds.
    handle->ofd = kwpw_has(doc, ofd_load_page) ? reinterpret_cast<ofd_page *>(loaded) : nullptr;
    doc->pages.push_back(handle);
    return handle;
}

// The document must still be alive, as its context frees everything here. The handle leaves
// doc->pages before it is deleted, because other functions walk that list and write to its
// members.
kwpw_result kwpw_drop_page(kwpw_page *page)
{
    if (!page)
        return KWPW_OK;
    kwpw_drop_recording(page);
    removeFrom(page->doc->pages, page);
    if (page->sheet) // it refers to the page
        fz_drop_page(page->doc->ctx, &page->sheet->super);
    fz_drop_page(page->doc->ctx, page->page);
    delete page;
    return KWPW_OK;
}

kwpw_page *kwpw_insert_page(kwpw_document *doc, int position, float x, float y, float width, float height)
{
    // Written as a negated test so that a width or height that is not a number is refused too. One
    // infinite or undefined value is enough to make the sum not finite.
    if (!doc || !doc->doc || !(width > 0 && height > 0) || !std::isfinite(x + y + width + height))
        return nullptr;
    // In a document of 3 pages, position 9 becomes 4, behind the last page, and 0 becomes 1. A
    // negative count is treated as no pages.
    position = std::clamp(position, 1, std::max(kwpw_count_pages(doc), 0) + 1);
    const ofd_box box = { x, y, width, height };
    const kwpw_result result = kwpw_run(doc, __func__, &kwpw_kind::insert_page, position, box);
    return result == KWPW_OK ? kwpw_load_page(doc, position) : nullptr;
}

kwpw_page *kwpw_insert_default_page(kwpw_document *doc, int position)
{
    float x = 0, y = 0, width = 0, height = 0;
    if (kwpw_get_doc_physical_size_mm(doc, &x, &y, &width, &height) != KWPW_OK) {
        // Without a size from the document the page becomes upright A4, in millimetres.
        width = 210;
        height = 297;
    }
    return kwpw_insert_page(doc, position, x, y, width, height);
}

kwpw_result kwpw_delete_page(kwpw_document *doc, int page)
{
    if (!doc || !doc->doc || page < 1)
        return KWPW_BAD_ARGUMENT;
    if (page > kwpw_count_pages(doc))
        return KWPW_FAILED;
    return kwpw_run(doc, __func__, &kwpw_kind::delete_page, page);
}

kwpw_result kwpw_refresh_page(kwpw_page *page)
{
    if (!page)
        return KWPW_BAD_ARGUMENT;
    if (!page->ofd)
        return OFD_ERROR_ARGUMENT;
    return kwpw_guard(
        page->doc, __func__, [&](fz_context *ctx) { return ofd_reload_page_paths(ctx, page->ofd); });
}

// Fitz counts pages from 0, hence the + 1. A null page gives 0, which is no valid number.
int kwpw_page_get_number(kwpw_page *page)
{
    // Where pages never move, it is the number that the page was loaded by.
    return page ? kwpw_ask(page->doc, __func__, page->page->number + 1, &kwpw_kind::page_number, page) : 0;
}

kwpw_result kwpw_page_get_box_mm(kwpw_page *page, int kind, float rect[4])
{
    if (!page)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(page->doc, __func__, [&](fz_context *ctx) {
        // For OFD pages a kind outside 0 to 3 is taken as 0. For others the kind makes no
        // difference: the bounds are converted from points, so 595 points give about 209.9 mm.
        const fz_rect box = page->ofd
            ? page->doc->kind->page_box(
                ctx, page->doc, page->ofd->fix->number, kind < 0 || kind > 3 ? 0 : kind)
            : fz_transform_rect(fz_bound_page(ctx, page->page), fz_scale(25.4f / 72, 25.4f / 72));
        if (rect)
            std::copy_n(&box.x0, 4, rect);
    });
}

kwpw_result kwpw_page_get_box(kwpw_page *page, int kind, int rect[4])
{
    float box[4] = {};
    if (!page || !rect)
        return KWPW_BAD_ARGUMENT;
    const kwpw_result result = kwpw_page_get_box_mm(page, kind, box);
    // Rounds to the nearest px, so 793.7 becomes 794. When the box could not be read, the zeros
    // set above are converted instead, and the result tells of the failure.
    for (int i = 0; i < 4; ++i)
        rect[i] = int(kwpw_px(page->doc, box[i]) + 0.5f);
    return result;
}

// What the drawing has shown of the page stays with the document.
template <class Steps>
static kwpw_result drawAndLearn(kwpw_page *page, const char *operation, const Steps &steps)
{
    kwpw_known_damage &known = page->doc->damage;
    // Cleared so that afterwards it speaks of this drawing alone. The former value is put back
    // below.
    const bool before = std::exchange(known.torn, false);
    const kwpw_result result = kwpw_guard(page->doc, operation, steps);
    const int number = kw_page_number(page->page);
    const std::vector<int> drawn = { number };
    kw_losses found;
    // The first case that applies decides: unreadable, then torn, then errors counted in the
    // cookie. The search by find_page_damage runs at most once for a handle, since looked_into is
    // set after the first drawing, even a failed one.
    if (result == KWPW_PAGE_UNREADABLE)
        found = { { KW_PAGES_LACK, "无法读取", kw_page_place(number) } };
    else if (known.torn)
        found = { { KW_PAGES_LACK, "有内容已损坏", kw_page_place(number) } };
    else if (page->cookie.errors && page->doc->kind->find_page_damage && !page->looked_into)
        kwpw_guard(page->doc, __func__, [&](fz_context *ctx) { // the rest was not read
            page->doc->kind->find_page_damage(ctx, page->doc, drawn, &found);
        });
    known.torn = before;
    page->looked_into = true;
    for (const kw_loss &one : found)
        kwpw_note_damage(page->doc, one);
    return result;
}

kwpw_result kwpw_get_page_pixmap(kwpw_page *page, kwpw_pixmap **out)
{
    if (out)
        *out = nullptr;
    if (!page || !out)
        return KWPW_BAD_ARGUMENT;
    return drawAndLearn(page, __func__, [&](fz_context *ctx) {
        const fz_rect area = fz_bound_page(ctx, page->page);
        *out = kwpw_handle(draw(ctx, page, area, fz_identity, page->doc->dpi, page->doc->rotation));
    });
}

kwpw_result kwpw_page_get_custom_pixmap(
    kwpw_page *page, float x, float y, float width, float height, float zoom, float rotate, kwpw_pixmap **out)
{
    if (out)
        *out = nullptr;
    // An infinite zoom passes, as the clamp below brings it to 64. One that is not a number would
    // survive the clamp, so it is refused here.
    if (!page || !out || !std::isfinite(x + y + width + height + rotate) || std::isnan(zoom))
        return KWPW_BAD_ARGUMENT;
    return drawAndLearn(page, __func__, [&](fz_context *ctx) {
        // The area comes in px at the document's resolution: at 96 dpi the factor is 0.75, and x =
        // 100 becomes 75 points. The zoom changes only the resolution of the drawing, not this
        // area.
        const float points = 72 / page->doc->dpi;
        const fz_rect area = { x * points, y * points, (x + width) * points, (y + height) * points };
        const float scale = std::clamp(zoom, 0.01f, 64.f);
        const fz_matrix stretch = stretchToPixels(page->doc, fz_bound_page(ctx, page->page), scale);
        *out = kwpw_handle(draw(ctx, page, area, stretch, page->doc->dpi * scale, std::fmod(rotate, 360.f)));
    });
}

kwpw_result kwpw_page_set_cookie(
    kwpw_page *page, int abort, int progress, int progress_max, int errors, int64_t incomplete)
{
    if (!page)
        return KWPW_BAD_ARGUMENT;
    // The values go by position into fz_cookie and replace all five at once, so a call that sets
    // abort also overwrites the progress. A nonzero abort makes a running draw fail.
    writeCookie(&page->cookie, { abort, progress, size_t(progress_max), errors, int(incomplete) });
    return KWPW_OK;
}

kwpw_result kwpw_page_get_cookie(kwpw_page *page, int cookie[5])
{
    if (!page || !cookie)
        return KWPW_BAD_ARGUMENT;
    const fz_cookie &now = page->cookie;
    const int values[5] = { now.abort, now.progress, int(now.progress_max), now.errors, now.incomplete };
    std::copy_n(values, 5, cookie);
    return KWPW_OK;
}

int kwpw_page_get_body_hidden(kwpw_page *page)
{
    if (!page)
        return -1;
    return page->ofd && page->ofd->fix->body_hidden;
}

kwpw_result kwpw_page_set_body_hidden(kwpw_page *page, int hidden)
{
    if (!page || (hidden != 0 && hidden != 1))
        return KWPW_BAD_ARGUMENT;
    if (!page->ofd)
        return KWPW_NOT_PROVIDED;
    page->ofd->fix->body_hidden = hidden;
    // The flag lies in the OFD page, and recordings made before still show the old state. Every
    // handle of that page must record again.
    for (kwpw_page *other : page->doc->pages)
        other->stale |= other->ofd == page->ofd;
    return KWPW_OK;
}

int kwpw_page_is_encrypted(kwpw_page *page) { return page && page->ofd && page->ofd->encrypted; }
