#include "engine/ofd/sign/seal_picture.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/paper.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/sign/verify.h"
#include "engine/records/find_out.h"

#include <cstring>

// A seal may bring its picture as a document of one page. Its own seals are not drawn.
static fz_image *drawFirstPage(fz_context *ctx, fz_document *seal)
{
    ofd_page *const page = ofd_load_page(ctx, ofd_document_from_fz_document(seal), 0);
    if (!page)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's document has no page");
    return kw_with(ctx, &page->super, fz_drop_page, [=](fz_page *shown) {
        return kw_new_drawn_image(ctx, ofd_bound_page(ctx, shown), [=](fz_device *device, fz_matrix matrix) {
            ofd_run_page_contents(ctx, shown, device, matrix, nullptr);
            ofd_run_page_annots(ctx, shown, device, matrix, nullptr);
        });
    });
}

fz_image *ofd_new_seal_picture(fz_context *ctx, der_bytes picture)
{
    return kw_with(ctx, fz_new_buffer_from_copied_data(ctx, picture.data, picture.size), fz_drop_buffer,
        [=](fz_buffer *bytes) {
            const bool isPackage = picture.size > 4 && memcmp(picture.data, "PK\3\4", 4) == 0;
            return isPackage ? kw_with(ctx, &ofd_open_document_with_buffer(ctx, bytes)->super,
                       fz_drop_document, [=](fz_document *seal) { return drawFirstPage(ctx, seal); })
                             : fz_new_image_from_buffer(ctx, bytes);
        });
}

fz_image *ofd_read_picture(fz_context *ctx, der_bytes picture)
{
    fz_image *const none = nullptr;
    return kw_find_out(ctx, "what a seal looks like", none, [=] {
        return picture.size ? ofd_new_seal_picture(ctx, picture) : none;
    }).value;
}

fz_image *ofd_seal_picture(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files *known)
{
    if (signature->picture_read)
        return signature->picture;
    ofd_signature_files read;
    der_bytes type, data;
    // Nobody checks a seal that lies beside a plain signature.
    if (signature->plain || (!known && ofd_read_signature_files(ctx, doc, signature->path, &read)))
        return nullptr;
    const ofd_signature_files &files = known ? *known : read;
    if (files.signed_value.empty() && (doc->progressive || doc->encryption_state != KWPW_UNPROTECTED))
        return nullptr; // it may still come
    signature->picture_read = true;
    // Without this anybody could list a "signature" that paints over the page.
    signature->value_state = ofd_judge_value(ctx, doc, *signature, files);
    if (signature->value_state == VALUE_WRONG || signature->value_state == VALUE_MISSING
        || !ses_read_picture(der_from(files.seal), &type, &data))
        return nullptr;
    signature->picture = ofd_read_picture(ctx, data);
    return signature->picture;
}
