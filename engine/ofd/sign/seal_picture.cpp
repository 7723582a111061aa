#include "engine/ofd/sign/seal_picture.h"

#include "crypto/ses.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/sign/verify.h"

#include <algorithm>
#include <cstring>

static const float enlargement = 8; // of seals that are drawn from a document, in pixels a point
static const float sideLimit = 2400;

// A seal may bring its picture as a document of one page. Its own seals are not drawn.
static fz_pixmap *drawFirstPage(fz_context *ctx, ofd_document *seal)
{
    ofd_page *page = ofd_load_page(ctx, seal, 0);
    if (!page)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal's document has no page");
    fz_pixmap *pixmap = nullptr;
    fz_device *device = nullptr;
    fz_var(pixmap);
    fz_var(device);
    fz_try(ctx)
    {
        const fz_rect bounds = ofd_bound_page(ctx, &page->super);
        const float side = std::max(bounds.x1 - bounds.x0, bounds.y1 - bounds.y0);
        const float scale = std::min(enlargement, sideLimit / std::max(side, 1.f));
        const fz_matrix matrix = fz_scale(scale, scale);
        pixmap = fz_new_pixmap_with_bbox(
            ctx, fz_device_rgb(ctx), fz_round_rect(fz_transform_rect(bounds, matrix)), nullptr, 1);
        fz_clear_pixmap(ctx, pixmap);
        device = fz_new_draw_device(ctx, matrix, pixmap);
        ofd_run_page_contents(ctx, &page->super, device, fz_identity, nullptr);
        ofd_run_page_annots(ctx, &page->super, device, fz_identity, nullptr);
        fz_close_device(ctx, device);
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, device);
        fz_drop_page(ctx, &page->super);
    }
    fz_catch(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        fz_rethrow(ctx);
    }
    return pixmap;
}

static fz_image *imageOfDocument(fz_context *ctx, fz_buffer *bytes)
{
    ofd_document *seal = nullptr;
    fz_pixmap *pixmap = nullptr;
    fz_image *image = nullptr;
    fz_var(seal);
    fz_var(pixmap);
    fz_var(image);
    fz_try(ctx)
    {
        seal = ofd_open_document_with_buffer(ctx, bytes);
        pixmap = drawFirstPage(ctx, seal);
        image = fz_new_image_from_pixmap(ctx, pixmap, nullptr);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        if (seal)
            fz_drop_document(ctx, &seal->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return image;
}

fz_image *ofd_new_seal_picture(fz_context *ctx, fz_buffer *bytes)
{
    unsigned char *data = nullptr;
    const bool isPackage = fz_buffer_storage(ctx, bytes, &data) > 4 && memcmp(data, "PK\3\4", 4) == 0;
    return isPackage ? imageOfDocument(ctx, bytes) : fz_new_image_from_buffer(ctx, bytes);
}

fz_image *ofd_picture_of_seal(fz_context *ctx, const ses_seal &seal)
{
    return kw_with(ctx, fz_new_buffer_from_copied_data(ctx, seal.picture.data, seal.picture.size),
        fz_drop_buffer, [=](fz_buffer *bytes) { return ofd_new_seal_picture(ctx, bytes); });
}

static fz_image *readPicture(fz_context *ctx, fz_buffer *bytes)
{
    fz_image *image = nullptr;
    fz_var(image);
    fz_try(ctx) image = ofd_new_seal_picture(ctx, bytes);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot read the picture of a seal: %s", fz_caught_message(ctx));
        image = nullptr;
    }
    return image;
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
    fz_buffer *bytes = ofd_new_bytes(ctx, data.text());
    signature->picture = bytes ? readPicture(ctx, bytes) : nullptr;
    fz_drop_buffer(ctx, bytes);
    return signature->picture;
}
