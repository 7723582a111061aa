/*
 * Draws pages with and without chosen annotations and compares the results, to tell whether
 * something is hidden, says something else or is seen at all. The public functions load the page,
 * hand its layers on as callables that take a device and a matrix, and judge what these draw.
 * Annotations are matched by object number, except for a signature's fields, which go by the
 * signature's ID. Errors are caught where a signature is asked about; elsewhere they reach the
 * caller.
 */
#include "engine/pdf/sign_looks.h"

#include "engine/fitz/covered.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/letters.h"

#include <algorithm>
#include <array>

namespace {

auto drawn(fz_context *ctx, pdf_annot *annot)
{
    // Captures by value, so the callable outlives this function; the annotation is borrowed and
    // lives no longer than its page.
    return [=](fz_device *device, fz_matrix matrix) { pdf_run_annot(ctx, annot, device, matrix, nullptr); };
}

bool hidesContent(fz_context *ctx, pdf_page *page, int signature)
{
    const int fewest = 4; // pixels: a decimal point changes a sum
    // One signature can have several widgets on a page, so the search goes on until one of them
    // hides something. An empty box is skipped before anything is drawn.
    for (pdf_annot *one = pdf_first_widget(ctx, page); one; one = pdf_next_widget(ctx, one))
        if (kw_pdf_signature_field_id(ctx, pdf_annot_obj(ctx, one)) == signature
            && !fz_is_empty_rect(pdf_bound_widget(ctx, one))
            && kw_judge_above(
                ctx, pdf_bound_widget(ctx, one), 4,
                [&](fz_device *device, fz_matrix matrix) {
                    // Just the page's own content is the lower layer: other annotations and fields
                    // aren't drawn, so lying over those doesn't count here.
                    pdf_run_page_contents(ctx, page, device, matrix, nullptr);
                },
                drawn(ctx, one),
                [](const fz_pixmap *before, const fz_pixmap *after) {
                    return kw_count_hidden(before, after) >= fewest;
                }))
            return true;
    return false;
}

// Calls `steps(annot, number, isField)`, in the order in which they are drawn.
template <class Steps> void forEachAnnot(fz_context *ctx, pdf_page *page, const Steps &steps)
{
    for (pdf_annot *one = pdf_first_annot(ctx, page); one; one = pdf_next_annot(ctx, one))
        steps(one, pdf_to_num(ctx, pdf_annot_obj(ctx, one)), false);
    // MuPDF keeps widgets in a list of their own, so the loop above doesn't meet them.
    for (pdf_annot *one = pdf_first_widget(ctx, page); one; one = pdf_next_widget(ctx, one))
        steps(one, pdf_to_num(ctx, pdf_annot_obj(ctx, one)), true);
}

bool isListed(int number, const std::vector<int> &numbers)
{
    return std::count(numbers.begin(), numbers.end(), number);
}

// Leaves only what this page shows, too.
void lighten(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix matrix)
{
    const float white = 1;
    const fz_rect box = fz_transform_rect(pdf_bound_page(ctx, page), matrix);
    // Lighten keeps the brighter value of each channel: black here over white there turns white,
    // black over black stays black.
    fz_begin_group(ctx, device, box, nullptr, 1, 0, FZ_BLEND_LIGHTEN, 1);
    // The group starts out transparent, and where it stays so the drawing below would remain.
    // White paint first lets blank areas of this page wipe out what is there.
    kw_with(ctx, fz_new_path(ctx), fz_drop_path, [&](fz_path *path) {
        fz_rectto(ctx, path, box.x0, box.y0, box.x1, box.y1);
        fz_fill_path(
            ctx, device, path, 0, fz_identity, fz_device_gray(ctx), &white, 1, fz_default_color_params);
    });
    pdf_run_page_contents(ctx, page, device, matrix, nullptr);
    // Fields but no comments, as the layer below also leaves out comments that aren't listed.
    pdf_run_page_widgets(ctx, page, device, matrix, nullptr);
    fz_end_group(ctx, device);
}

// One after the other, with a line's end behind each.
void readFields(
    fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &fields, std::string *text)
{
    const auto read = [=](pdf_annot *field) {
        kw_with_new<kw_letters>(ctx, [=](kw_letters *letters) {
            kw_draw_and_drop(ctx, kw_new_letter_device(ctx, letters),
                [=](fz_device *device) { pdf_run_annot(ctx, field, device, fz_identity, nullptr); });
            // Codes up to the space are dropped, so spacing alone makes no difference. Codes 65
            // and 4 become "65 4 "; the blank keeps them apart from 6 and 54.
            for (const kw_letter &letter : letters->all)
                if (letter.code > ' ')
                    *text += std::to_string(letter.code) + ' ';
        });
        *text += '\n';
    };
    kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [&](fz_page *loaded) {
        // Lines follow the page's order of fields, not that of the list. A blank field still adds
        // its line's end, so one that is missing from the other document makes the texts differ.
        forEachAnnot(ctx, pdf_page_from_fz_page(ctx, loaded), [&](pdf_annot *one, int number, bool isField) {
            if (isField && isListed(number, fields))
                read(one);
        });
    });
}

} // namespace

kw_finding<int> kw_pdf_hides_content(fz_context *ctx, pdf_document *pdf, ofd_signature *signature)
{
    return kw_find_out(ctx, "what a signature hides", 0, [&] {
        return ofd_unmarked(ctx, signature, [&] {
            int last = 0; // all that it shows on a page was looked at
            for (const ofd_page_signature &stamp : signature->stamps) {
                // hidesContent has tried all widgets of this signature on a page at once, so a
                // stamp on the same page as the one before is skipped. Just neighbours are
                // compared: page IDs 5, 5, 7, 5 have page 5 looked at twice.
                const int number = stamp.page_id == last ? 0 : kw_pdf_stamp_page(ctx, pdf, &stamp);
                last = stamp.page_id;
                if (number > 0
                    && kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, number - 1), fz_drop_page,
                        [&](fz_page *page) {
                            return hidesContent(ctx, pdf_page_from_fz_page(ctx, page), signature->id);
                        }))
                    return number;
            }
            return 0;
        });
    });
}

bool kw_pdf_is_covered_by(
    fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &annots, pdf_document *other)
{
    const auto judge = [&](fz_page *loaded, fz_page *compared) {
        pdf_page *const shown = pdf_page_from_fz_page(ctx, loaded);
        // With listed false this draws the fields that aren't on the list, with true whatever is
        // on it. Comments off the list appear in neither layer.
        const auto run = [&](fz_device *device, fz_matrix matrix, bool listed) {
            forEachAnnot(ctx, shown, [&](pdf_annot *one, int number, bool isField) {
                if (isListed(number, annots) == listed && (listed || isField))
                    pdf_run_annot(ctx, one, device, matrix, nullptr);
            });
        };
        return kw_is_covered(
            ctx, fz_bound_page(ctx, loaded),
            [&](fz_device *device, fz_matrix matrix) {
                pdf_run_page_contents(ctx, shown, device, matrix, nullptr);
                run(device, matrix, false);
                // Cuts the lower layer down to what the other state shows as well, so lying over
                // something that is in this state alone doesn't count.
                if (compared)
                    lighten(ctx, pdf_page_from_fz_page(ctx, compared), device, matrix);
            },
            [&](fz_device *device, fz_matrix matrix) { run(device, matrix, true); });
    };
    return kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [&](fz_page *loaded) {
        return !other ? judge(loaded, nullptr)
                      : kw_with(ctx, kw_pdf_load_filled_page(ctx, &other->super, page), fz_drop_page,
                          [&](fz_page *compared) { return judge(loaded, compared); });
    });
}

bool kw_pdf_fields_say_the_same(
    fz_context *ctx, pdf_document *one, pdf_document *other, int page, const std::vector<int> &fields)
{
    using Texts = std::array<std::string, 2>;
    return kw_with_new<Texts>(ctx, [&](Texts *texts) {
        readFields(ctx, one, page, fields, &texts->front());
        readFields(ctx, other, page, fields, &texts->back());
        return texts->front() == texts->back();
    });
}

bool kw_pdf_is_seen(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *annotation)
{
    if (!pdf_dict_getp(ctx, annotation, "AP/N"))
        return false;
    return kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [=](fz_page *loaded) {
        bool seen = false;
        forEachAnnot(ctx, pdf_page_from_fz_page(ctx, loaded), [&](pdf_annot *one, int number, bool) {
            // Once something was seen, the remaining annotations aren't drawn any more. What
            // counts is the box of what the appearance really paints, not the annotation's Rect,
            // which a blank look has too.
            seen = seen
                || (number == pdf_to_num(ctx, annotation)
                    && !fz_is_empty_rect(kw_drawn_box(ctx, fz_infinite_rect, drawn(ctx, one))));
        });
        return seen;
    });
}
