#include "engine/convert/source.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/links.h"

void kw_copy_restrictions(fz_context *ctx, const kw_source &source, ofd_document *to)
{
    const struct {
        bool forbidden;
        const char *right;
    } rows[] = { { source.forbids_editing, "Edit" }, { source.forbids_editing, "Watermark" },
        { source.forbids_notes, "Annot" }, { source.forbids_notes, "Signature" },
        { source.forbids_printing, "Print" } };
    for (const auto &row : rows)
        if (row.forbidden && ofd_set_permission(ctx, to, row.right, false))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "a restriction cannot be written");
}

void kw_load_attachment(fz_context *ctx, const kw_source &source, kwpw_attachment *attachment)
{
    if (attachment->content)
        return;
    if (source.read_attachment)
        attachment->content = source.read_attachment(ctx, source.doc, attachment);
    attachment->size = int(fz_buffer_storage(ctx, attachment->content, nullptr) / 1024);
}

// Hands each attachment of the document over.
template <class Add> static void copyAttachments(fz_context *ctx, const kw_source &source, const Add &add)
{
    for (int i = 0; source.get_attachment; ++i) {
        kwpw_attachment *attachment = source.get_attachment(ctx, source.doc, i);
        if (!attachment)
            return;
        fz_try(ctx)
        {
            kw_load_attachment(ctx, source, attachment);
            if (attachment->content)
                add(attachment);
        }
        fz_always(ctx) ofd_drop_attachment(ctx, attachment);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

void kw_copy_attachments(fz_context *ctx, const kw_source &source, kw_pdf_maker *to)
{
    copyAttachments(ctx, source, [&](kwpw_attachment *attachment) {
        kw_pdf_add_attachment(ctx, to->pdf, attachment, ATTACHMENT_RENAME);
        for (const kw_pdf_pin &pin : to->pins)
            if (pin.attachment == attachment->id)
                kw_pdf_pin_file(ctx, to->pdf, pin.page, pin.area, attachment->file);
    });
}

void kw_copy_attachments(fz_context *ctx, const kw_source &source, ofd_document *to)
{
    copyAttachments(ctx, source, [&](kwpw_attachment *attachment) {
        if (ofd_add_attachment(ctx, to, attachment, ATTACHMENT_RENAME))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "an attachment cannot be written");
    });
}
