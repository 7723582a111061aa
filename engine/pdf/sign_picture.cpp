/*
 * Turns a seal's picture into an image of the document and builds the form XObject through which a
 * stamp shows it. The image comes first and is passed on as the picture, so several stamps can
 * share it. Each stamp gets an appearance with its own clip and rotation.
 */
#include "engine/pdf/sign_picture.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/sign/seal_picture.h"

pdf_obj *kw_pdf_add_seal_picture(fz_context *ctx, pdf_document *pdf, const unsigned char *data, size_t length)
{
    if (!data || !length)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal has no picture");
    return kw_with(
        ctx, fz_new_buffer_from_copied_data(ctx, data, length), fz_drop_buffer, [=](fz_buffer *bytes) {
            return kw_with(ctx, ofd_new_seal_picture(ctx, bytes), fz_drop_image,
                [=](fz_image *image) { return pdf_add_image(ctx, pdf, image); });
        });
}

pdf_obj *kw_pdf_add_stamp_appearance(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned)
{
    const ofd_box &box = stamp->box, &clip = stamp->clip;
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2), *look = nullptr;
    fz_buffer *content = nullptr;
    // Set inside fz_try and read in fz_always, so it needs fz_var to keep its value when an error
    // jumps.
    fz_var(content);
    fz_try(ctx)
    {
        pdf_dict_puts(ctx, pdf_dict_put_dict(ctx, resources, PDF_NAME(XObject), 1), "Seal", picture);
        // As ink: the text below stays readable.
        pdf_obj *states = pdf_dict_put_dict(ctx, resources, PDF_NAME(ExtGState), 1);
        pdf_obj *ink = pdf_new_dict(ctx, pdf, 1);
        pdf_dict_puts_drop(ctx, states, "Ink", ink);
        pdf_dict_put(ctx, ink, PDF_NAME(BM), PDF_NAME(Multiply));
        content = fz_new_buffer(ctx, 64);
        // PDF counts upwards, the clip downwards from the seal's top. A box of 40 by 40 with the
        // clip 10, 0, 20, 30 moves the image by -10, -10: its top meets the form's at 30.
        fz_append_printf(ctx, content, "/Ink gs q %g 0 0 %g %g %g cm /Seal Do Q", box.w, box.h, -clip.x,
            clip.y + clip.h - box.h);
        look = pdf_new_xobject(
            ctx, pdf, fz_make_rect(0, 0, clip.w, clip.h), fz_rotate(float(turned)), resources, content);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, content);
        pdf_drop_obj(ctx, resources);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return look;
}
