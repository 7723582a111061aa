#include "engine/convert/source.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/pdf/attachments.h"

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

void kw_copy_attachments(fz_context *ctx, const kw_source &source, pdf_document *to)
{
    copyAttachments(ctx, source,
        [&](kwpw_attachment *attachment) { kw_pdf_add_attachment(ctx, to, attachment, ATTACHMENT_RENAME); });
}

void kw_copy_attachments(fz_context *ctx, const kw_source &source, ofd_document *to)
{
    copyAttachments(ctx, source, [&](kwpw_attachment *attachment) {
        if (ofd_add_attachment(ctx, to, attachment, ATTACHMENT_RENAME))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "an attachment cannot be written");
    });
}
