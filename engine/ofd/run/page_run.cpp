/*
 * Runs a page's content, annotations and seals through a fresh run context and keeps failures from
 * spreading. ofd_run_page installs that context in doc->run, where nested drawing finds it, calls
 * runParts, and puts the outer context back afterwards. A null device means that nothing is drawn
 * and click actions are collected instead. Losses are reported through the cookie's error bits.
 * The callbacks at the end differ only in the parts they ask for.
 */
#include "engine/ofd/run/page_run.h"

#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/run/annot_run.h"
#include "engine/ofd/run/resources.h"

#include <cstring>

// The leftmost matrix acts first: the page's own, then millimetres to pixels, then ctm.
fz_matrix ofd_page_to_device(const ofd_page *page, fz_matrix ctm)
{
    const float scale = ofd_mm_to_px(page->doc, 1);
    return fz_concat(fz_concat(page->fix->matrix, fz_scale(scale, scale)), ctm);
}

// The application box limits what shows; a page where it is empty falls back to the physical box.
static fz_rect shownArea(const ofd_page *page, fz_matrix matrix)
{
    const ofd_box &application = page->fix->boxes[BOX_APPLICATION];
    return fz_transform_rect(
        ofd_box_rect(ofd_box_is_empty(application) ? page->fix->boxes[BOX_PHYSICAL] : application), matrix);
}

static void runContent(fz_context *ctx, ofd_page *page, ofd_run_context *run, int parts)
{
    // Templates still run when the body is hidden.
    if (ofd_is_body_hidden(page))
        parts &= ~PART_LAYERS;
    ofd_take_arrived(ctx, page->doc);
    ofd_entry *entry = ofd_read_page_content(ctx, page);
    // Raised before anything is drawn, so the caller can simply try again once more data is there.
    if (!entry && page->doc->progressive)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "the page's content has not arrived");
    // Content that cannot be read is reported as lost, except on an encrypted page.
    if ((!entry || !entry->xml) && !page->encrypted && run->cookie)
        run->cookie->errors |= kw_content_lost;
    if (!entry)
        return;
    const bool clipped = run->dev != nullptr;
    fz_try(ctx)
    {
        // Only a device can take a clip; the same flag guards the pop below.
        if (clipped)
            ofd_push_rect_clip(ctx, run, ofd_state(run)->clip);
        ofd_run_content(ctx, page->doc, page, run, page->stand_in ? page->stand_in : entry->xml, parts);
        if (!run->dev)
            ofd_collect_click_actions(ctx, page->doc, page, run, entry->xml);
    }
    fz_always(ctx)
    {
        if (clipped)
            ofd_pop_clip(ctx, run);
        ofd_drop_entry(ctx, entry);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

static void runParts(fz_context *ctx, ofd_page *page, ofd_run_context *run, int parts)
{
    if (parts & (PART_LAYERS | PART_TEMPLATES))
        runContent(ctx, page, run, parts);
    const bool print = !strcmp(run->usage, "Print");
    // Printing seals also walks the annotations, since one that shows a seal belongs to that part;
    // ofd_annot_is_shown picks them by usage and parts.
    if (parts & (PART_ANNOTS | PART_PRINT_MASKS) || (print && parts & PART_SEALS))
        for (size_t i = 0; i < page->annots.size(); ++i)
            if (ofd_annot_is_shown(page->annots[i], run->usage, parts))
                ofd_run_annot(ctx, page->annots[i], run);
    if (parts & PART_SEALS)
        ofd_run_page_seals(ctx, page->doc, run, page);
}

void ofd_run_page(fz_context *ctx, ofd_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie,
    const char *usage, int parts, ofd_annot *only)
{
    ofd_document *doc = page->doc;
    ofd_run_context *const outer = doc->run; // a seal's own page may be drawn within a page
    // Compared at the end: if the count moved during the run, some resource was read incompletely
    // although nothing was raised.
    const int torn = doc->torn_reads;
    const fz_matrix matrix = ofd_page_to_device(page, ctm);
    fz_try(ctx)
    {
        doc->run = ofd_new_run_context(ctx, dev, cookie, matrix, usage);
        ofd_state(doc->run)->clip = shownArea(page, matrix);
        if (only) {
            ofd_run_annot(ctx, only, doc->run);
            ofd_run_annot_mark(ctx, doc->run, only);
        }
        runParts(ctx, page, doc->run, parts);
    }
    fz_always(ctx)
    {
        // Still equal to outer if creating the context failed; dropping it then would destroy the
        // enclosing page's context.
        if (doc->run != outer)
            ofd_drop_run_context(ctx, doc->run);
        doc->run = outer;
        // Only the outermost run trims, because an enclosing page may still be using its
        // resources.
        if (!outer)
            ofd_trim_resources(ctx, doc);
        if (cookie && doc->torn_reads != torn) // a picture, or a font
            cookie->errors |= kw_content_lost;
    }
    fz_catch(ctx)
    {
        // An abort is passed on too. Other errors of a complete package end here as a warning and
        // a cookie bit.
        if (doc->progressive || fz_caught(ctx) == FZ_ERROR_ABORT)
            fz_rethrow(ctx);
        fz_warn(ctx, "cannot draw page %d: %s", page->fix->number, fz_caught_message(ctx));
        if (cookie)
            cookie->errors |= kw_content_lost;
    }
}

void ofd_run_page_actions(fz_context *ctx, ofd_page *page)
{
    ofd_run_page(
        ctx, page, nullptr, fz_identity, nullptr, "View", PART_LAYERS | PART_TEMPLATES | PART_ANNOTS);
}

// ---- callbacks ----

static ofd_page *pageOf(fz_page *page) { return reinterpret_cast<ofd_page *>(page); }

void ofd_run_page_contents(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie)
{
    ofd_run_page(ctx, pageOf(page), dev, ctm, cookie, "View", PART_LAYERS | PART_TEMPLATES);
}

void ofd_run_page_annots(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie)
{
    ofd_run_page(ctx, pageOf(page), dev, ctm, cookie, "View", PART_ANNOTS);
}

void ofd_run_page_widgets(fz_context *ctx, fz_page *page, fz_device *dev, fz_matrix ctm, fz_cookie *cookie)
{
    ofd_run_page(ctx, pageOf(page), dev, ctm, cookie, "View", PART_SEALS);
}
