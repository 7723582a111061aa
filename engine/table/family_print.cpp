// Pages for paper: as pixmaps, and straight onto a caller's printer.
#include "engine/ofd/run/page_run.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"

#include <algorithm>

namespace {

enum print_flags {
    PRINT_CONTENT = 0x001,
    PRINT_ANNOTS = 0x002,
    PRINT_SEALS = 0x004,
    PRINT_FIELDS = 0x008,
    PRINT_GRAY = 0x010,
    PRINT_UNTURNED = 0x020,
    PRINT_FULL_RESOLUTION = 0x040,
    PRINT_TEMPLATES = 0x100,
    PRINT_MASKS = 0x200,
    PRINT_AT_CORNER = 0x400,
};

const double largestPrint = 1 << 28; // pixels in one piece
const int bandPixels = 1 << 22;      // sent to a printer at once

// One page made ready for paper: what to draw, and how it lies on the paper.
struct print_job {
    kwpw_document *doc;
    fz_page *page;
    fz_display_list *list;
    fz_rect bounds; // of the page, in points
    fz_matrix matrix;
    fz_irect box; // of the area, in device pixels, with its corner at 0, 0
    bool gray;
    float finest; // resolution that the caller can use
};

void runPdfWidgets(fz_context *ctx, pdf_page *page, fz_device *device, unsigned flags)
{
    for (pdf_annot *widget = pdf_first_widget(ctx, page); widget; widget = pdf_next_widget(ctx, widget)) {
        const bool seal = pdf_widget_type(ctx, widget) == PDF_WIDGET_TYPE_SIGNATURE;
        if ((flags & (seal ? PRINT_SEALS : PRINT_FIELDS))
            && (pdf_annot_flags(ctx, widget) & PDF_ANNOT_IS_PRINT))
            pdf_run_annot(ctx, widget, device, fz_identity, nullptr);
    }
}

void runOfdPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags)
{
    const int parts = (flags & PRINT_CONTENT ? PART_LAYERS : 0)
        | (flags & PRINT_TEMPLATES ? PART_TEMPLATES : 0) | (flags & PRINT_ANNOTS ? PART_ANNOTS : 0)
        | (flags & PRINT_MASKS ? PART_PRINT_MASKS : 0) | (flags & PRINT_SEALS ? PART_SEALS : 0);
    ofd_document *ofd = job->doc->ofd;
    ofd->output_resolution = int(job->finest); // chooses pictures made for paper
    fz_try(ctx) ofd_run_page(
        ctx, reinterpret_cast<ofd_page *>(job->page), device, fz_identity, nullptr, "Print", parts);
    fz_always(ctx) ofd->output_resolution = 0;
    fz_catch(ctx) fz_rethrow(ctx);
}

void runPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags)
{
    if (job->doc->ofd) {
        runOfdPage(ctx, job, device, flags);
        return;
    }
    if (pdf_page *page = pdf_page_from_fz_page(ctx, job->page)) {
        if (flags & PRINT_CONTENT)
            pdf_run_page_contents_with_usage(ctx, page, device, fz_identity, "Print", nullptr);
        if (flags & PRINT_ANNOTS)
            pdf_run_page_annots_with_usage(ctx, page, device, fz_identity, "Print", nullptr);
        runPdfWidgets(ctx, page, device, flags);
        return;
    }
    if (flags & PRINT_CONTENT)
        fz_run_page_contents(ctx, job->page, device, fz_identity, nullptr);
    if (flags & PRINT_ANNOTS)
        fz_run_page_annots(ctx, job->page, device, fz_identity, nullptr);
}

void loadJob(fz_context *ctx, print_job *job, int page, unsigned flags)
{
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        job->gray = flags & PRINT_GRAY;
        job->page = kwpw_load_fz_page(ctx, job->doc, page);
        job->bounds = fz_bound_page(ctx, job->page);
        job->list = fz_new_display_list(ctx, job->bounds);
        device = fz_new_list_device(ctx, job->list);
        runPage(ctx, job, device, flags);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
}

void dropJob(fz_context *ctx, print_job *job)
{
    fz_drop_display_list(ctx, job->list);
    fz_drop_page(ctx, job->page);
}

// Turns the area (points) and puts its corner at 0, 0.
void place(print_job *job, fz_rect area, float resolution, int rotation)
{
    job->matrix = fz_pre_rotate(fz_scale(resolution / 72, resolution / 72), float(-rotation));
    const fz_rect turned = fz_transform_rect(area, job->matrix);
    job->matrix = fz_concat(job->matrix, fz_translate(-turned.x0, -turned.y0));
    job->box = fz_round_rect(fz_transform_rect(area, job->matrix));
}

int turnOf(int rotation, unsigned flags) { return flags & PRINT_UNTURNED ? 0 : (rotation % 360 + 360) % 360; }

fz_rect toPoints(const kwpw_document *doc, fz_rect pixels)
{
    return fz_transform_rect(pixels, fz_scale(72 / doc->dpi, 72 / doc->dpi));
}

fz_rect toRect(const float *numbers) { return { numbers[0], numbers[1], numbers[2], numbers[3] }; }

// The part of the page that lies in the box.
fz_pixmap *drawPart(fz_context *ctx, const print_job *job, fz_irect box)
{
    if (fz_is_empty_irect(box) || double(box.x1 - box.x0) * (box.y1 - box.y0) > largestPrint)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a print of %d x %d pixels cannot be made", box.x1 - box.x0,
            box.y1 - box.y0);
    fz_colorspace *colors = job->gray ? fz_device_gray(ctx) : fz_device_bgr(ctx);
    fz_pixmap *pixmap = fz_new_pixmap_with_bbox(ctx, colors, box, nullptr, 1);
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        fz_clear_pixmap_with_value(ctx, pixmap, 0xff);
        device = fz_new_draw_device(ctx, fz_identity, pixmap);
        fz_run_display_list(ctx, job->list, device, job->matrix, fz_rect_from_irect(box), nullptr);
        fz_close_device(ctx, device);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        fz_rethrow(ctx);
    }
    return pixmap;
}

// Where a px rectangle of the page lies in the print.
fz_irect deviceBox(const print_job *job, const float *pixels)
{
    const fz_rect area = fz_transform_rect(toPoints(job->doc, toRect(pixels)), job->matrix);
    return fz_intersect_irect(fz_round_rect(area), job->box);
}

// Dots per inch at which the page fills a box of that many points by 72ths.
float fitResolution(const print_job *job, float width, float height, int rotation)
{
    float pageWidth = job->bounds.x1 - job->bounds.x0, pageHeight = job->bounds.y1 - job->bounds.y0;
    if (rotation % 180 == 90)
        std::swap(pageWidth, pageHeight);
    return std::min(width * 72 / pageWidth, height * 72 / pageHeight);
}

// Runs `steps(ctx, job)` on the page, which is made ready for paper meanwhile.
template <class Steps>
kwpw_result withJob(
    kwpw_document *doc, int page, unsigned flags, float finest, const char *operation, const Steps &steps)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, operation, [&](fz_context *ctx) {
        print_job job = {};
        job.doc = doc;
        job.finest = finest;
        fz_try(ctx)
        {
            loadJob(ctx, &job, page, flags);
            steps(ctx, &job);
        }
        fz_always(ctx) dropJob(ctx, &job);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

// Draws in horizontal bands, so that no printer's resolution needs much memory.
void sendToDevice(fz_context *ctx, const print_job *job, const kwpw_print_device *device, int x, int y)
{
    const int width = job->box.x1, height = std::max(1, bandPixels / std::max(1, width));
    for (int top = 0; top < job->box.y1; top += height) {
        fz_pixmap *band = drawPart(ctx, job, { 0, top, width, std::min(top + height, job->box.y1) });
        const int code = device->draw_image(
            device->user, x, y + top, band->w, band->h, band->n, band->samples);
        fz_drop_pixmap(ctx, band);
        if (code)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "the printer refused the page: %d", code);
    }
}

kwpw_result print(kwpw_document *doc, int page, const kwpw_print_device *device, float scale, int rotation,
    const int rect[4], unsigned flags, bool chooseRotation, const char *operation)
{
    if (!device || !device->draw_image || !rect)
        return KWPW_BAD_ARGUMENT;
    if (rect[0] >= rect[2] || rect[1] >= rect[3])
        return KWPW_OK;
    const float finest = float(std::max(device->xdpi, device->ydpi));
    return withJob(doc, page, flags, finest, operation, [&](fz_context *ctx, print_job *job) {
        const fz_rect pixels = { float(rect[0]), float(rect[1]), float(rect[2]), float(rect[3]) };
        const fz_rect area = toPoints(doc, pixels);
        int turn = turnOf(rotation, flags);
        if (chooseRotation && !(flags & PRINT_UNTURNED)) {
            const bool wide = job->bounds.x1 - job->bounds.x0 > job->bounds.y1 - job->bounds.y0;
            turn = (turn == 0 && wide) || (turn == 90 && !wide) ? 90 : 0;
        }
        const int width = device->sheet_width - 2 * device->offset_x;
        const int height = device->sheet_height - 2 * device->offset_y;
        float resolution = doc->dpi * scale;
        if (!(scale > 0)) {
            float across = area.x1 - area.x0, down = area.y1 - area.y0;
            if (turn % 180 == 90)
                std::swap(across, down);
            resolution = float(std::min(device->xdpi, device->ydpi));
            if (!(flags & PRINT_FULL_RESOLUTION))
                resolution = std::min({ resolution, width * 72 / across, height * 72 / down });
        }
        place(job, area, resolution, turn);
        const bool centred = !(flags & PRINT_AT_CORNER);
        sendToDevice(ctx, job, device, device->offset_x + (centred ? (width - job->box.x1) / 2 : 0),
            device->offset_y + (centred ? (height - job->box.y1) / 2 : 0));
    });
}

} // namespace

kwpw_pixmap *kwpw_get_page_print_pixmap(kwpw_document *doc, int page, int rotation, const float *rect,
    unsigned flags, float xdpi, float ydpi, float zoom_percent, const float *masks, int mask_count)
{
    fz_pixmap *pixmap = nullptr;
    withJob(doc, page, flags, std::max(xdpi, ydpi), __func__, [&](fz_context *ctx, print_job *job) {
        const int turn = turnOf(rotation, flags);
        float resolution = zoom_percent > 0 ? doc->dpi * zoom_percent / 100 : std::min(xdpi, ydpi);
        fz_rect area = job->bounds;
        if (rect) {
            const float ratio = (area.x1 - area.x0) / (area.y1 - area.y0);
            fz_rect pixels = toRect(rect);
            if (pixels.x1 == -1) // a side that follows from the other one
                pixels.x1 = pixels.x0 + (pixels.y1 - pixels.y0) * ratio;
            else if (pixels.y1 == -1)
                pixels.y1 = pixels.y0 + (pixels.x1 - pixels.x0) / ratio;
            area = toPoints(doc, pixels);
            if (!(zoom_percent > 0) && !(flags & PRINT_FULL_RESOLUTION))
                resolution = std::min(
                    resolution, fitResolution(job, pixels.x1 - pixels.x0, pixels.y1 - pixels.y0, turn));
        }
        place(job, area, resolution, turn);
        pixmap = drawPart(ctx, job, job->box);
        for (int i = 0; masks && i < mask_count; ++i)
            fz_clear_pixmap_rect_with_value(ctx, pixmap, 0xff, deviceBox(job, masks + 4 * i));
    });
    return kwpw_handle(pixmap);
}

kwpw_pixmap *kwpw_get_page_regions_pixmap(kwpw_document *doc, int page, int rotation, unsigned flags,
    float xdpi, float ydpi, float zoom_percent, const float *regions, int region_count)
{
    fz_pixmap *whole = nullptr;
    const kwpw_result result = withJob(
        doc, page, flags, std::max(xdpi, ydpi), __func__, [&](fz_context *ctx, print_job *job) {
            const float resolution = zoom_percent > 0 ? doc->dpi * zoom_percent / 100 : std::min(xdpi, ydpi);
            place(job, job->bounds, resolution, turnOf(rotation, flags));
            whole = drawPart(ctx, job, job->box);
            // Regions may overlap, so each is copied out before the rest turns white.
            fz_pixmap *shown = fz_clone_pixmap(ctx, whole);
            fz_clear_pixmap_with_value(ctx, whole, 0xff);
            for (int i = 0; regions && i < region_count; ++i) {
                const fz_irect box = deviceBox(job, regions + 4 * i);
                for (int y = box.y0; y < box.y1; ++y) {
                    const ptrdiff_t at = y * whole->stride + ptrdiff_t(box.x0) * whole->n;
                    std::copy_n(
                        shown->samples + at, std::max(0, box.x1 - box.x0) * whole->n, whole->samples + at);
                }
            }
            fz_drop_pixmap(ctx, shown);
        });
    if (result != KWPW_OK && doc) {
        fz_drop_pixmap(doc->ctx, whole);
        whole = nullptr;
    }
    return kwpw_handle(whole);
}

kwpw_result kwpw_get_dc_resolution(const kwpw_print_device *device, int *xdpi, int *ydpi)
{
    if (!device)
        return KWPW_BAD_ARGUMENT;
    if (xdpi)
        *xdpi = device->xdpi;
    if (ydpi)
        *ydpi = device->ydpi;
    return KWPW_OK;
}

kwpw_result kwpw_pixmap_draw_dc(
    kwpw_document *doc, const kwpw_print_device *device, kwpw_pixmap *pixmap, double, double, int x, int y)
{
    if (!doc || !device || !device->draw_image || !pixmap)
        return KWPW_BAD_ARGUMENT;
    const fz_pixmap *pixels = kwpw_pixels(pixmap);
    if (pixels->n != 4 && pixels->n != 2)
        return KWPW_OK;
    return device->draw_image(device->user, x, y, pixels->w, pixels->h, pixels->n, pixels->samples)
        ? KWPW_FAILED
        : KWPW_OK;
}

kwpw_result kwpw_print_page_dc(kwpw_document *doc, int page, const kwpw_print_device *device, int rotation,
    const int rect[4], unsigned flags)
{
    return print(doc, page, device, -1, rotation, rect, flags, false, __func__);
}

kwpw_result kwpw_print_page_dc_scaled(kwpw_document *doc, int page, const kwpw_print_device *device,
    float scale, int rotation, const int rect[4], unsigned flags)
{
    return print(doc, page, device, scale, rotation, rect, flags, false, __func__);
}

kwpw_result kwpw_print_page_dc_banded(kwpw_document *doc, int page, const kwpw_print_device *device,
    int rotation, const int rect[4], unsigned flags)
{
    return print(doc, page, device, -1, rotation, rect, flags, true, __func__);
}
