/*
 * Draws a cross or a question mark over signature fields whose records are crossed or doubtful,
 * and helps to print seals in gray. For each such field a new form is built that shows the old
 * looks with the mark on top, and it is put in the field's AP while the page's local xref is
 * pushed, so that the file's objects stay as they are. Marks are measured in millimetres from the
 * upper left corner of the field and turned into the units of the looks only when the content is
 * written.
 */
#include "engine/pdf/struck_seals.h"

#include "engine/fitz/paper.h"
#include "engine/fitz/util.h"
#include "engine/pdf/sign_records.h"
#include "engine/records/seal_mark.h"

namespace {

// The first record of this field that calls for a mark, or null if its seal needs none.
const ofd_signature *signatureOf(fz_context *ctx, pdf_document *pdf, pdf_obj *field)
{
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf))
        if ((signature->crossed || signature->doubtful) && kw_pdf_is_field_of(ctx, field, signature))
            return signature;
    return nullptr;
}

// Millimetres in a point: 72 points times this are 25.4.
const float mm = 25.4f / 72;

// What the field shows, with the mark over it. The box is that of the looks, which fill the field's place.
fz_buffer *newContent(fz_context *ctx, fz_rect box, fz_rect place, bool looks, const kw_seal_mark &mark)
{
    // Units of the looks in a millimetre on the page. For a box 144 wide in a place of 72 points
    // it is 144 / 72 / 0.3528, about 5.67, so 25.4 mm span all 144. Neither side of the place may
    // be 0.
    const float across = (box.x1 - box.x0) / (place.x1 - place.x0) / mm,
                up = (box.y1 - box.y0) / (place.y1 - place.y0) / mm;
    fz_buffer *content = fz_new_buffer(ctx, 512);
    fz_try(ctx)
    {
        // The old looks are drawn between q and Q, so the mark starts from a clean graphics state.
        // The line is 0.01 mm wide.
        fz_append_printf(ctx, content, "%s /Ink gs %g %g %g rg 0.25 G %g w\n", looks ? "q /Seal Do Q" : "",
            float(mark.red) / 255, float(mark.green) / 255, float(mark.blue) / 255, 0.01f * across);
        // Corners count downwards from the top, PDF upwards, hence box.y1 minus. Each outline but
        // the last is closed by the "h" before the next one, the last by "b", which also fills and
        // strokes.
        for (int i = 0; i < mark.count; ++i) {
            const kw_seal_mark::corner &corner = mark.corners[i];
            fz_append_printf(ctx, content, "%s%g %g %s\n", corner.begins && i ? "h " : "",
                box.x0 + corner.at.x * across, box.y1 - corner.at.y * up, corner.begins ? "m" : "l");
        }
        fz_append_string(ctx, content, "b");
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, content);
        fz_rethrow(ctx);
    }
    return content;
}

// Within what the page shows of the field's place.
kw_seal_mark markOn(fz_context *ctx, pdf_page *page, fz_rect place, bool wrong)
{
    fz_rect sheet;
    fz_matrix ignored;
    pdf_page_transform(ctx, page, &sheet, &ignored);
    // A mark in the middle of a field that hangs over the edge might not be seen. If the field
    // lies wholly outside, its full place is used.
    fz_rect part = fz_intersect_rect(place, sheet);
    if (fz_is_empty_rect(part))
        part = place;
    kw_seal_mark mark = (wrong ? kw_seal_cross : kw_seal_question)(
        (part.x1 - part.x0) * mm, (part.y1 - part.y0) * mm);
    // From the corner of the visible part to that of the field: if 36 points are cut off at the
    // left, all corners move 12.7 mm to the right.
    for (kw_seal_mark::corner &corner : mark.corners)
        corner.at = { corner.at.x + (part.x0 - place.x0) * mm, corner.at.y + (place.y1 - part.y1) * mm };
    return mark;
}

// `looks` are those of the field without a mark.
void strike(fz_context *ctx, pdf_page *page, pdf_obj *field, pdf_obj *looks, bool wrong)
{
    pdf_document *const pdf = page->doc;
    const fz_rect place = pdf_dict_get_rect(ctx, field, PDF_NAME(Rect));
    if (fz_is_empty_rect(place))
        return;
    // A field without looks gets a box of its own size, with its corner at 0, 0.
    fz_rect box = { 0, 0, place.x1 - place.x0, place.y1 - place.y0 };
    // Where the old looks lie after their own Matrix. The new form has this box and no matrix, so
    // readers fit it into Rect just as they did the old one.
    if (pdf_is_stream(ctx, looks))
        box = fz_transform_rect(
            pdf_dict_get_rect(ctx, looks, PDF_NAME(BBox)), pdf_dict_get_matrix(ctx, looks, PDF_NAME(Matrix)));
    else
        looks = nullptr;
    if (fz_is_empty_rect(box) || (!looks && !wrong)) // nothing is in doubt where nothing shows
        return;
    const kw_seal_mark mark = markOn(ctx, page, place, wrong);
    pdf_obj *resources = pdf_new_dict(ctx, pdf, 2), *struck = nullptr;
    fz_buffer *content = nullptr;
    fz_var(struck);
    fz_var(content);
    fz_try(ctx)
    {
        if (looks)
            pdf_dict_puts(ctx, pdf_dict_put_dict(ctx, resources, PDF_NAME(XObject), 1), "Seal", looks);
        pdf_obj *states = pdf_dict_put_dict(ctx, resources, PDF_NAME(ExtGState), 1),
                *ink = pdf_new_dict(ctx, pdf, 2);
        // The dictionary owns `ink` from here on, so dropping the resources frees it if a later
        // step raises.
        pdf_dict_puts_drop(ctx, states, "Ink", ink);
        // Opacity for filling, then for stroking: an alpha of 255 gives 1, 51 gives 0.2.
        pdf_dict_put_real(ctx, ink, PDF_NAME(ca), double(mark.alpha) / 255);
        pdf_dict_put_real(ctx, ink, PDF_NAME(CA), double(mark.alpha) / 255);
        content = newContent(ctx, box, place, looks, mark);
        struck = pdf_new_xobject(ctx, pdf, box, fz_identity, resources, content);
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, field, PDF_NAME(AP), 1), PDF_NAME(N), struck);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, struck);
        pdf_drop_obj(ctx, resources);
        fz_drop_buffer(ctx, content);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_pdf_mark_seals(fz_context *ctx, pdf_page *page)
{
    for (pdf_annot *widget = pdf_first_widget(ctx, page); widget; widget = pdf_next_widget(ctx, widget)) {
        pdf_obj *const field = pdf_annot_obj(ctx, widget);
        const ofd_signature *signature = signatureOf(ctx, page->doc, field);
        if (!signature && !pdf_widget_is_signed(ctx, widget))
            continue;
        pdf_obj *const looks = pdf_dict_getp(ctx, field, "AP/N"); // the file's: the page may have its mark
        // Only a field that gets a mark needs a local xref made for it; the others just have an
        // older mark taken away.
        if (signature)
            pdf_annot_ensure_local_xref(ctx, widget);
        // From here to the pop, reads and changes of the field go to the local xref, which is why
        // `looks` was fetched before: else a second call would draw a mark over a mark.
        pdf_annot_push_local_xref(ctx, widget);
        fz_try(ctx)
        {
            if (signature)
                strike(ctx, page, field, looks, signature->crossed);
            else if (looks && pdf_objcmp(ctx, pdf_dict_getp(ctx, field, "AP/N"), looks)) // no longer in doubt
                pdf_dict_putp(ctx, field, "AP/N", looks);
        }
        // Also after an error, or later reads would still see the local objects.
        fz_always(ctx) pdf_annot_pop_local_xref(ctx, widget);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

int kw_pdf_seal_printing(fz_context *ctx, pdf_annot *widget)
{
    pdf_obj *const field = pdf_annot_obj(ctx, widget);
    // The first record of the field that asks for something else than plain printing decides; a
    // field without one is printed as it is.
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf_annot_page(ctx, widget)->doc))
        if (signature->printing != SEAL_PRINTED && kw_pdf_is_field_of(ctx, field, signature))
            return signature->printing;
    return SEAL_PRINTED;
}

void kw_pdf_run_gray_seal(fz_context *ctx, pdf_annot *widget, fz_device *device, fz_cookie *cookie)
{
    const fz_rect box = pdf_bound_annot(ctx, widget);
    if (fz_is_empty_rect(box))
        return;
    // The coloured picture is dropped once the gray one is made from it; `picture` is ours to
    // drop.
    fz_image *picture = kw_with(ctx,
        kw_new_drawn_image(ctx, box,
            [=](fz_device *pixels, fz_matrix matrix) { pdf_run_annot(ctx, widget, pixels, matrix, cookie); }),
        fz_drop_image, [=](fz_image *coloured) { return kw_gray_image(ctx, coloured); });
    fz_try(ctx)
    {
        // Multiplying leaves what is below white as it was, and black text stays black under any
        // gray.
        fz_begin_group(ctx, device, box, nullptr, 0, 0, FZ_BLEND_MULTIPLY, 1);
        // An image fills the unit square, which this matrix spreads over the box.
        fz_fill_image(ctx, device, picture,
            fz_make_matrix(box.x1 - box.x0, 0, 0, box.y1 - box.y0, box.x0, box.y0), 1,
            fz_default_color_params);
        fz_end_group(ctx, device);
    }
    fz_always(ctx) fz_drop_image(ctx, picture);
    fz_catch(ctx) fz_rethrow(ctx);
}
