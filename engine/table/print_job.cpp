/*
 * Carries one page from its document to pixels. loadJob records the page into a display list,
 * place works out the matrix and the box for an area, and drawPart replays the list into a pixmap
 * for one box. They share nothing but the print_job, so drawPart needs both of the others to have
 * run. dropJob belongs after loadJob even when that threw, because the page and list made so far
 * stay in the job.
 */
#include "engine/table/print_job.h"

#include "engine/fitz/fine_device.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/sign/signatures.h"
#include "engine/pdf/struck_seals.h"
#include "engine/pdf/whole_page.h"
#include "engine/table/kind.h"

static const double largestPrint = 1 << 28; // pixels in one piece

bool isPrinted(fz_context *ctx, pdf_annot *annot, unsigned flags)
{
    const int own = pdf_annot_flags(ctx, annot);
    const unsigned part = pdf_annot_type(ctx, annot) != PDF_ANNOT_WIDGET ? PRINT_ANNOTS
        : pdf_widget_type(ctx, annot) == PDF_WIDGET_TYPE_SIGNATURE       ? PRINT_SEALS
                                                                         : PRINT_FIELDS;
    // Hidden wins over the print flag, and a seal must also pass its own printing rule.
    return flags & part && own & PDF_ANNOT_IS_PRINT && !(own & PDF_ANNOT_IS_HIDDEN)
        && (part != PRINT_SEALS || kw_pdf_seal_printing(ctx, annot) != SEAL_NOT_PRINTED);
}

void loadJob(fz_context *ctx, print_job *job, int page, unsigned flags)
{
    fz_cookie cookie = {};
    fz_device *device = nullptr;
    // The device is set inside fz_try and dropped in fz_always; without fz_var its value could be
    // lost when an error jumps out.
    fz_var(device);
    fz_try(ctx)
    {
        job->gray = flags & PRINT_GRAY;
        job->page = kwpw_load_fz_page(ctx, job->doc, page);
        const ofd_page *own = ofd_page_from_fz_page(job->page);
        if (own && own->encrypted) // windows show a lock there; paper would show a blank page
            kw_refuse_page(ctx, page);
        job->bounds = fz_bound_page(ctx, job->page);
        job->list = fz_new_display_list(ctx, job->bounds);
        device = fz_new_list_device(ctx, job->list);
        kw_run_in_time(
            ctx, &cookie, kw_longest_writing,
            [&] { job->doc->kind->print_page(ctx, job, device, flags, &cookie); }, page);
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
    // With an area of 72 by 144 points at 144 dpi and a rotation of 90, the scale is 2 and the
    // turned area spans x 0 to 288 and y -144 to 0. The shift by 144 then brings its corner to 0,
    // 0, and the box is 288 by 144.
    job->matrix = fz_pre_rotate(fz_scale(resolution / 72, resolution / 72), float(-rotation));
    const fz_rect turned = fz_transform_rect(area, job->matrix);
    job->matrix = fz_concat(job->matrix, fz_translate(-turned.x0, -turned.y0));
    job->box = fz_round_rect(fz_transform_rect(area, job->matrix));
}

// Brings any angle into 0 to 359: -90 becomes 270 and 450 becomes 90.
int turnOf(int rotation, unsigned flags) { return flags & PRINT_UNTURNED ? 0 : (rotation % 360 + 360) % 360; }

fz_rect toPoints(const kwpw_document *doc, fz_rect pixels)
{
    return fz_transform_rect(pixels, fz_scale(72 / doc->dpi, 72 / doc->dpi));
}

fz_pixmap *drawPart(fz_context *ctx, const print_job *job, fz_irect box)
{
    // The product is taken in double, as two int sides could overflow. 16384 by 16384 pixels is
    // just allowed.
    if (fz_is_empty_irect(box) || double(box.x1 - box.x0) * (box.y1 - box.y0) > largestPrint)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a print of %d x %d pixels cannot be made", box.x1 - box.x0,
            box.y1 - box.y0);
    fz_colorspace *colors = job->gray ? fz_device_gray(ctx) : fz_device_bgr(ctx);
    // The pixmap keeps the origin of the box, so one matrix serves every part of the page.
    fz_pixmap *pixmap = fz_new_pixmap_with_bbox(ctx, colors, box, nullptr, 1);
    fz_device *device = nullptr;
    fz_cookie cookie = {};
    fz_var(device);
    fz_try(ctx)
    {
        fz_clear_pixmap_with_value(ctx, pixmap, 0xff);
        device = kw_new_fine_device(ctx, pixmap);
        kw_run_in_time(ctx, &cookie, kw_any_time, [&] { // it may be stopped
            fz_run_display_list(ctx, job->list, device, job->matrix, fz_rect_from_irect(box), &cookie);
        });
        fz_close_device(ctx, device);
        kw_check_readable(ctx, job->page, &cookie, job->list);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        // On success the pixmap belongs to the caller; after an error nobody else could drop it.
        fz_drop_pixmap(ctx, pixmap);
        fz_rethrow(ctx);
    }
    return pixmap;
}
