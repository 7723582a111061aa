#include "engine/table/print_job.h"

#include "engine/ofd/run/page_run.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/whole_page.h"

static const double largestPrint = 1 << 28; // pixels in one piece

namespace {

void runPdfWidgets(fz_context *ctx, pdf_page *page, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    for (pdf_annot *widget = pdf_first_widget(ctx, page); widget; widget = pdf_next_widget(ctx, widget)) {
        if (isPrinted(ctx, widget, flags))
            pdf_run_annot(ctx, widget, device, fz_identity, cookie);
    }
}

void runOfdPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    const int parts = (flags & PRINT_CONTENT ? PART_LAYERS : 0)
        | (flags & PRINT_TEMPLATES ? PART_TEMPLATES : 0) | (flags & PRINT_ANNOTS ? PART_ANNOTS : 0)
        | (flags & PRINT_MASKS ? PART_PRINT_MASKS : 0) | (flags & PRINT_SEALS ? PART_SEALS : 0);
    ofd_document *ofd = job->doc->ofd;
    const int runFlags = ofd->run_flags;
    ofd->output_resolution = int(job->finest); // chooses pictures made for paper
    if (job->plain)
        ofd->run_flags |= RUN_PLAIN_DEVICE;
    fz_try(ctx) ofd_run_page(
        ctx, reinterpret_cast<ofd_page *>(job->page), device, fz_identity, cookie, "Print", parts);
    fz_always(ctx)
    {
        ofd->output_resolution = 0;
        ofd->run_flags = runFlags;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void runPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    if (job->doc->ofd) {
        runOfdPage(ctx, job, device, flags, cookie);
        return;
    }
    if (pdf_page *page = pdf_page_from_fz_page(ctx, job->page)) {
        kw_pdf_fill_fields(ctx, job->page);
        if (flags & PRINT_CONTENT)
            pdf_run_page_contents_with_usage(ctx, page, device, fz_identity, "Print", cookie);
        if (flags & PRINT_ANNOTS)
            pdf_run_page_annots_with_usage(ctx, page, device, fz_identity, "Print", cookie);
        runPdfWidgets(ctx, page, device, flags, cookie);
        return;
    }
    if (flags & PRINT_CONTENT)
        fz_run_page_contents(ctx, job->page, device, fz_identity, cookie);
    if (flags & PRINT_ANNOTS)
        fz_run_page_annots(ctx, job->page, device, fz_identity, cookie);
}

} // namespace

bool isPrinted(fz_context *ctx, pdf_annot *annot, unsigned flags)
{
    const int own = pdf_annot_flags(ctx, annot);
    const unsigned part = pdf_annot_type(ctx, annot) != PDF_ANNOT_WIDGET ? PRINT_ANNOTS
        : pdf_widget_type(ctx, annot) == PDF_WIDGET_TYPE_SIGNATURE       ? PRINT_SEALS
                                                                         : PRINT_FIELDS;
    return flags & part && own & PDF_ANNOT_IS_PRINT
        && !(own & (PDF_ANNOT_IS_INVISIBLE | PDF_ANNOT_IS_HIDDEN));
}

void loadJob(fz_context *ctx, print_job *job, int page, unsigned flags)
{
    fz_cookie cookie = {};
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        job->gray = flags & PRINT_GRAY;
        job->page = kwpw_load_fz_page(ctx, job->doc, page);
        job->bounds = fz_bound_page(ctx, job->page);
        job->list = fz_new_display_list(ctx, job->bounds);
        device = fz_new_list_device(ctx, job->list);
        runPage(ctx, job, device, flags, &cookie);
        fz_close_device(ctx, device);
        kw_check_readable(ctx, job->page, &cookie, job->list);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
}

void dropJob(fz_context *ctx, print_job *job)
{
    fz_drop_display_list(ctx, job->list);
    fz_drop_page(ctx, job->page);
}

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
