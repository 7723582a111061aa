// Pages for paper: as pixmaps, and straight onto a caller's printer.
#include "engine/pdf/masks.h"
#include "engine/table/guard.h"
#include "engine/table/print_job.h"

#include <algorithm>

namespace {

// Draws pages for paper, either into a pixmap for the caller or in bands to the draw_image
// callback of a printer. Each way runs inside withJob, which supplies the context and the
// print_job. There place is given the area, resolution and turn, and drawPart then draws pieces of
// job->box. place has to come first, because the box and the matrix of the job are read after it.
// Rectangles from callers are in px of the document and go through toPoints.
const int bandPixels = 1 << 22; // sent to a printer at once

// Where a px rectangle of the page lies in the print.
fz_irect deviceBox(const print_job *job, const float *pixels)
{
    const fz_rect area = fz_transform_rect(toPoints(job->doc, toRect(pixels)), job->matrix);
    // Rounded to whole pixels and cut to the print, so that clearing or copying by this box stays
    // inside the pixmap.
    return fz_intersect_irect(fz_round_rect(area), job->box);
}

void blankMasked(fz_context *ctx, const print_job *job, fz_pixmap *pixmap)
{
    // The list is made anew for this call and belongs to it, hence the delete at the end. Its
    // rectangles go through the job's matrix directly, without toPoints.
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, job->page);
    for (const fz_rect &mask : *masks)
        fz_clear_pixmap_rect_with_value(ctx, pixmap, 0xff,
            fz_intersect_irect(fz_round_rect(fz_transform_rect(mask, job->matrix)), job->box));
    delete masks;
}

// Dots per inch at which the page fills a box of that many points by 72ths.
float fitResolution(const print_job *job, float width, float height, int rotation)
{
    float pageWidth = job->bounds.x1 - job->bounds.x0, pageHeight = job->bounds.y1 - job->bounds.y0;
    // Turned by a quarter, the page's height runs along the width of the box. A page of 595 by 842
    // points in a box of 1190 by 842 gets 144 from the width and 72 from the height; the smaller
    // one, 72, lets both sides fit.
    if (rotation % 180 == 90)
        std::swap(pageWidth, pageHeight);
    return std::min(width * 72 / pageWidth, height * 72 / pageHeight);
}

// Draws in horizontal bands, so that no printer's resolution needs much memory.
void sendToDevice(fz_context *ctx, const print_job *job, const kwpw_print_device *device, int x, int y)
{
    // A print 5000 pixels wide gets bands of 4194304 / 5000 = 838 rows. The inner max avoids a
    // division by zero, and the outer one keeps at least one row, without which the loop would not
    // advance.
    const int width = job->box.x1, height = std::max(1, bandPixels / std::max(1, width));
    for (int top = 0; top < job->box.y1; top += height) {
        fz_pixmap *band = drawPart(ctx, job, { 0, top, width, std::min(top + height, job->box.y1) });
        // The samples are valid only during this call, as the band is dropped right after it. That
        // happens before the code is looked at, so a refusal does not leak the band.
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
    // An empty rectangle asks for nothing, which counts as done.
    if (rect[0] >= rect[2] || rect[1] >= rect[3])
        return KWPW_OK;
    const float finest = float(std::max(device->xdpi, device->ydpi));
    return withJob(doc, page, flags, finest, operation, [&](fz_context *ctx, print_job *job) {
        const fz_rect pixels = { float(rect[0]), float(rect[1]), float(rect[2]), float(rect[3]) };
        const fz_rect area = toPoints(doc, pixels);
        int turn = turnOf(rotation, flags);
        // A wide page changes turn 0 to 90 and 90 to 0, a page that is not wide keeps either, and
        // other turns become 0. PRINT_UNTURNED switches this choice off.
        if (chooseRotation && !(flags & PRINT_UNTURNED)) {
            const bool wide = job->bounds.x1 - job->bounds.x0 > job->bounds.y1 - job->bounds.y0;
            turn = (turn == 0 && wide) || (turn == 90 && !wide) ? 90 : 0;
        }
        // The offset is taken off on both sides: a sheet of 4960 with an offset of 100 leaves
        // 4760.
        const int width = device->sheet_width - 2 * device->offset_x;
        const int height = device->sheet_height - 2 * device->offset_y;
        float resolution = doc->dpi * scale;
        // Without a positive scale the area is fitted to the sheet. It starts from the lower of
        // the printer's two resolutions and is only ever reduced: 595 points across 4760 dots
        // allow 4760 * 72 / 595 = 576 dpi, so a 600 dpi printer is brought down to 576 and one of
        // 300 stays at 300.
        if (!(scale > 0)) {
            float across = area.x1 - area.x0, down = area.y1 - area.y0;
            if (turn % 180 == 90)
                std::swap(across, down);
            resolution = float(std::min(device->xdpi, device->ydpi));
            if (!(flags & PRINT_FULL_RESOLUTION))
                resolution = std::min({ resolution, width * 72 / across, height * 72 / down });
        }
        place(job, area, resolution, turn);
        // Half of what is left over goes before the page: a print 4700 wide on 4760 starts 30 dots
        // further in. With PRINT_AT_CORNER it starts at the offset itself.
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
        // A zoom counts from the document's resolution, so 150 percent at 96 dpi gives 144.
        // Without one the lower of the two given resolutions is used.
        float resolution = zoom_percent > 0 ? doc->dpi * zoom_percent / 100 : std::min(xdpi, ydpi);
        fz_rect area = job->bounds;
        if (rect) {
            const float ratio = (area.x1 - area.x0) / (area.y1 - area.y0);
            fz_rect pixels = toRect(rect);
            // The missing side is found from the shape of the page. For 595 by 842 points and a
            // height of 1123 px, the width becomes 1123 * 595 / 842, about 794.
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
        // Four floats for each mask, as two corners in px of the page. Without an array the count
        // is ignored.
        for (int i = 0; masks && i < mask_count; ++i)
            fz_clear_pixmap_rect_with_value(ctx, pixmap, 0xff, deviceBox(job, masks + 4 * i));
        if (flags & PRINT_HIDDEN_BLANK)
            blankMasked(ctx, job, pixmap);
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
                    // Counts samples from the first one of the pixmap, so it holds only because
                    // the print box starts at 0, 0. With 4 components and a stride of 4000, row 2
                    // and column 10 give 8040.
                    const ptrdiff_t at = y * whole->stride + ptrdiff_t(box.x0) * whole->n;
                    std::copy_n(
                        shown->samples + at, std::max(0, box.x1 - box.x0) * whole->n, whole->samples + at);
                }
            }
            fz_drop_pixmap(ctx, shown);
        });
    // A failure can come after the whole page was drawn but before all outside the regions was
    // made white. The pixmap is dropped so that such a page is not handed out.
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
    // Pixmaps with any other number of components are not sent, and the call still reports
    // KWPW_OK.
    if (pixels->n != 4 && pixels->n != 2)
        return KWPW_OK;
    return device->draw_image(device->user, x, y, pixels->w, pixels->h, pixels->n, pixels->samples)
        ? KWPW_FAILED
        : KWPW_OK;
}

// The scale of -1 asks print to fit the area to the sheet.
kwpw_result kwpw_print_page_dc(kwpw_document *doc, int page, const kwpw_print_device *device, int rotation,
    const int rect[4], unsigned flags)
{
    return print(doc, page, device, -1, rotation, rect, flags, false, __func__);
}

// The scale multiplies the document's resolution; 0 or less fits the area to the sheet, as in the
// function above.
kwpw_result kwpw_print_page_dc_scaled(kwpw_document *doc, int page, const kwpw_print_device *device,
    float scale, int rotation, const int rect[4], unsigned flags)
{
    return print(doc, page, device, scale, rotation, rect, flags, false, __func__);
}

// Fits to the sheet too, but lets print choose the turn from the shape of the page.
kwpw_result kwpw_print_page_dc_banded(kwpw_document *doc, int page, const kwpw_print_device *device,
    int rotation, const int rect[4], unsigned flags)
{
    return print(doc, page, device, -1, rotation, rect, flags, true, __func__);
}
