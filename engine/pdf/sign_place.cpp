/*
 * Shows a PDF document to the code that places seals as sheets measured in millimetres, and makes
 * the stamps and appearances for the places chosen. The callables in the result borrow the context
 * and the document, so both must outlive them. Pages count from 1 here and from 0 in MuPDF, hence
 * the subtractions. Where a page can't be read there is an empty box or no text, while the
 * functions for the picture raise.
 */
#include "engine/pdf/sign_place.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/text.h"
#include "engine/records/find_out.h"

// About 2.835 points, so 210 mm are about 595 points.
static const float points = 72 / 25.4f; // a millimetre

// Its top left corner is the origin. Empty for a page that there is not.
static fz_rect shownPage(fz_context *ctx, pdf_document *pdf, int number)
{
    return kw_find_out(ctx, "the place on a page", fz_empty_rect, [=] {
        fz_rect box;
        fz_matrix matrix;
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, number - 1);
        // The matrix takes in the page's rotation and lets y run downwards: a box of 595 by 842 on
        // a page turned by 90 comes out as 842 by 595.
        pdf_page_obj_transform(ctx, page, &box, &matrix);
        return pdf_is_dict(ctx, page) ? fz_transform_rect(box, matrix) : fz_empty_rect;
    }).value;
}

static kwpw_text *readText(fz_context *ctx, pdf_document *pdf, int number)
{
    kwpw_text *const none = nullptr;
    return kw_find_out(ctx, "what a page says", none, [=] {
        return kw_with(ctx, fz_load_page(ctx, &pdf->super, number - 1), fz_drop_page,
            [=](fz_page *page) { return kw_pdf_page_load_text(ctx, page); });
    }).value;
}

ofd_sheets kw_pdf_sheets(fz_context *ctx, pdf_document *pdf)
{
    ofd_sheets sheets;
    sheets.count = kw_find_out(ctx, "how many pages there are", 0, [=] {
        return pdf_count_pages(ctx, pdf);
    }).value;
    sheets.box = [=](int page, bool) {
        return fz_transform_rect(shownPage(ctx, pdf, page), fz_scale(1 / points, 1 / points));
    };
    // There is no signature to point to yet, so that member stays null. The clip counts from the
    // box's own corner and covers all of it: 40 mm by 40 mm at 10, 20 gives a box of about 113.4
    // points square at 28.3, 56.7.
    sheets.stamp = [](int page, const ofd_box &place, bool) -> ofd_page_signature {
        const float width = place.w * points, height = place.h * points;
        return { nullptr, page, { place.x * points, place.y * points, width, height },
            { 0, 0, width, height } };
    };
    sheets.text = [=](int page) { return readText(ctx, pdf, page); };
    return sheets;
}

pdf_obj *kw_pdf_add_seal_picture(fz_context *ctx, pdf_document *pdf, const unsigned char *data, size_t length)
{
    if (!data || !length)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "the seal has no picture");
    return kw_with(ctx, ofd_new_seal_picture(ctx, { data, length }), fz_drop_image,
        [=](fz_image *image) { return pdf_add_image(ctx, pdf, image); });
}

pdf_obj *kw_pdf_add_stamp_appearance(
    fz_context *ctx, pdf_document *pdf, pdf_obj *picture, const ofd_page_signature *stamp, int turned)
{
    const ofd_box &box = stamp->box, &clip = stamp->clip;
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2), *look = nullptr;
    fz_buffer *content = nullptr;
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
        // The image fills a unit square, which cm scales to the box and shifts so that the clip's
        // part lands on the form's area. Whatever sticks out is cut off by the form's bounding
        // box.
        fz_append_printf(ctx, content, "/Ink gs q %g 0 0 %g %g %g cm /Seal Do Q", box.w, box.h, -clip.x,
            clip.y + clip.h - box.h);
        // A page rotation of 90 turns clockwise when shown; this matrix turns the seal as far the
        // other way, and the two cancel out.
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
