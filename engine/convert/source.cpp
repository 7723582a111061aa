/*
 * Carries what binds a source over to a copy, which is an OFD document or a PDF in the making: its
 * restrictions, its period and its attachments. Restrictions only ever get tighter on the way.
 * Both ways of copying attachments share one walk over the source, which decides what goes along,
 * loads the content and hands the attachment to a callback that knows the target. Failures are
 * raised through the context, so whatever a loop has opened is dropped in fz_always.
 */
#include "engine/convert/source.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/links.h"
#include "engine/pdf/masks.h"

#include <algorithm>

void kw_copy_restrictions(fz_context *ctx, const kw_source &source, ofd_document *to)
{
    // Editing and notes close two rights each, printing one. Only a refusal is written, so a right
    // that the target already withholds is not given back.
    const struct {
        bool forbidden;
        const char *right;
    } rows[] = { { source.forbids_editing, "Edit" }, { source.forbids_editing, "Watermark" },
        { source.forbids_notes, "Annot" }, { source.forbids_notes, "Signature" },
        { source.forbids_printing, "Print" } };
    for (const auto &row : rows)
        if (row.forbidden && ofd_set_permission(ctx, to, row.right, false))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "a restriction cannot be written");
    if (!*source.start_date && !*source.end_date)
        return;
    kw_with_new<ofd_permissions>(ctx, [&](ofd_permissions *own) {
        *own = ofd_get_permissions(ctx, to);
        // The period can only shrink: the later start and the sooner end win. Dates are compared
        // as text, so both sides need the same form with the year first. An empty start of the
        // source sorts before everything and changes nothing, but an empty end would look sooner
        // than any date and needs its own test.
        const bool isLater = own->start_date < source.start_date,
                   isSooner = *source.end_date && (own->end_date.empty() || own->end_date > source.end_date);
        if ((isLater && ofd_set_valid_period(ctx, to, "StartDate", source.start_date))
            || (isSooner && ofd_set_valid_period(ctx, to, "EndDate", source.end_date)))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the period cannot be written");
    });
}

void kw_copy_restrictions(const kw_source &source, kw_pdf_maker *to)
{
    // Bits are only cleared, so restrictions of several sources add up in one target.
    to->permissions &= ~((source.forbids_editing ? PDF_PERM_MODIFY | PDF_PERM_ASSEMBLE : 0)
        | (source.forbids_notes ? PDF_PERM_ANNOTATE | PDF_PERM_FORM : 0)
        | (source.forbids_printing ? PDF_PERM_PRINT | PDF_PERM_PRINT_HQ : 0));
}

void kw_load_attachment(fz_context *ctx, const kw_source &source, kwpw_attachment *attachment)
{
    if (attachment->content)
        return;
    if (source.read_attachment)
        attachment->content = source.read_attachment(ctx, source.doc, attachment);
    // Whole kilobytes, rounded down: 1500 bytes give 1, and 1000 bytes or lost content give 0.
    attachment->size = int(fz_buffer_storage(ctx, attachment->content, nullptr) / 1024);
}

bool kw_are_all_pages(fz_context *ctx, fz_document *doc, const std::vector<int> &pages)
{
    const int count = fz_count_pages(ctx, doc);
    std::vector<int> sorted = pages;
    std::sort(sorted.begin(), sorted.end());
    // Counts different pages, in any order: 1, 1, 2 of a document with three pages are two, and
    // not all.
    return std::unique(sorted.begin(), sorted.end()) - sorted.begin() >= count;
}

bool kw_takes_all_attachments(
    fz_context *ctx, fz_document *doc, const std::vector<int> &pages, std::set<int> *linked)
{
    const bool all = kw_are_all_pages(ctx, doc, pages) && !kw_any_masked(ctx, doc);
    // With everything going along no page is loaded, and `linked` stays as it was.
    for (size_t i = 0; !all && i < pages.size(); ++i) {
        fz_page *page = fz_load_page(ctx, doc, pages[i] - 1);
        fz_try(ctx)
        {
            ofd_action *links = kw_links_beside_masks(ctx, doc, page);
            for (const ofd_action *link = links; link; link = link->next)
                if (link->attach_id > 0)
                    linked->insert(link->attach_id);
            ofd_drop_actions(ctx, links);
        }
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    return all;
}

// Hands over each attachment that goes along.
template <class Add>
static void copyAttachments(
    fz_context *ctx, const kw_source &source, const std::vector<int> &pages, const Add &add)
{
    const auto take = [&](kwpw_attachment *attachment) {
        kw_load_attachment(ctx, source, attachment);
        // An attachment whose content is lost is left out without an error.
        if (attachment->content)
            add(attachment);
    };
    kw_with_new<std::set<int>>(ctx, [&](std::set<int> *linked) {
        // Without get_attachment the first half decides, which spares loading pages for a list
        // that the loop below never asks for.
        const bool all = !source.get_attachment || kw_takes_all_attachments(ctx, source.doc, pages, linked);
        for (int i = 0; source.get_attachment; ++i) {
            kwpw_attachment *attachment = source.get_attachment(ctx, source.doc, i, false);
            if (!attachment)
                break;
            fz_try(ctx)
            {
                if (all || linked->count(attachment->id))
                    take(attachment);
            }
            fz_always(ctx) ofd_drop_attachment(ctx, attachment);
            fz_catch(ctx) fz_rethrow(ctx);
        }
    });
}

void kw_copy_attachments(
    fz_context *ctx, const kw_source &source, const std::vector<int> &pages, kw_pdf_maker *to)
{
    copyAttachments(ctx, source, pages, [&](kwpw_attachment *attachment) {
        // Added before its pins, which lead to attachment->file. One attachment may have several
        // pins, so the loop goes through all of them.
        kw_pdf_add_attachment(ctx, to->pdf, attachment, ATTACHMENT_RENAME);
        for (const kw_pdf_pin &pin : to->pins)
            if (pin.attachment == attachment->id)
                kw_pdf_pin_file(ctx, to->pdf, pin.page, pin.area, attachment->file);
    });
}

void kw_copy_attachments(
    fz_context *ctx, const kw_source &source, const std::vector<int> &pages, ofd_document *to)
{
    copyAttachments(ctx, source, pages, [&](kwpw_attachment *attachment) {
        if (ofd_add_attachment(ctx, to, attachment, ATTACHMENT_RENAME))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "an attachment cannot be written");
    });
}
