#include "engine/convert/source.h"

void kw_load_attachment(fz_context *ctx, const kw_source &source, kwpw_attachment *attachment)
{
    if (attachment->content)
        return;
    if (source.read_attachment)
        attachment->content = source.read_attachment(ctx, source.doc, attachment);
    attachment->size = int(fz_buffer_storage(ctx, attachment->content, nullptr) / 1024);
}
