// MuPDF draws dashed borders of comments as full lines, and the frames of links not at all. Can go once it
// draws them.
#include "engine/mupdf/annot_borders.h"

#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// Borders are completed in two ways, both from what kw_pdf_read_border finds in the annotation.
// When MuPDF stores an appearance it has made, the redirected function puts a dash pattern in
// front of its drawing commands. Links are not drawn that way: their frames are stroked straight
// onto the device before the other annotations of the page run. kw_pdf_says_something uses the
// same border and colour to judge a link's frame without drawing it.
KW_REDIRECT(pdf_set_annot_appearance);
KW_REDIRECT(pdf_run_page_annots);

namespace {

// Takes at most as many lengths as fit and turns negative ones into 0. If all are 0, or the list
// is empty or null, the line is full, since such a pattern never gets on: [3 -1] becomes 3 and 0,
// but [0 0] no dashes.
void readDashes(fz_context *ctx, pdf_obj *list, kw_pdf_border *border)
{
    const int count = std::min(pdf_array_len(ctx, list), int(std::size(border->dashes)));
    float sum = 0;
    for (int i = 0; i < count; ++i)
        sum += border->dashes[i] = std::max(pdf_array_get_real(ctx, list, i), 0.f);
    border->dash_count = sum > 0 ? count : 0;
}

enum Outline { NO_OUTLINE, OPEN, CLOSED };

// The split matters for a width of 0: newWithDashes hides the border of closed shapes only, and
// types without an outline keep their contents.
Outline outlineOf(fz_context *ctx, pdf_annot *annot)
{
    switch (pdf_annot_type(ctx, annot)) {
    case PDF_ANNOT_SQUARE:
    case PDF_ANNOT_CIRCLE:
    case PDF_ANNOT_POLYGON:
        return CLOSED;
    case PDF_ANNOT_LINE:
    case PDF_ANNOT_POLY_LINE:
    case PDF_ANNOT_INK:
    case PDF_ANNOT_FREE_TEXT:
        return OPEN;
    default:
        return NO_OUTLINE;
    }
}

// Null where nothing is missing.
fz_buffer *newWithDashes(fz_context *ctx, pdf_annot *annot, fz_buffer *contents)
{
    const Outline outline = outlineOf(ctx, annot);
    const kw_pdf_border border = kw_pdf_read_border(ctx, pdf_annot_obj(ctx, annot));
    const bool none = outline == CLOSED && border.width <= 0;
    if (!none && (outline == NO_OUTLINE || !border.dash_count))
        return nullptr;
    fz_buffer *dashed = fz_new_buffer(ctx, contents->len + 64);
    fz_try(ctx)
    {
        // The pattern is a dash of 0 and a gap of 99999, and the 1 after it starts the line one
        // unit in, past the dash.
        if (none) // a line of no width is a thin one, but this begins in a gap without end
            fz_append_string(ctx, dashed, "[0 99999]1 d\n");
        else {
            fz_append_byte(ctx, dashed, '[');
            // Dashes of 3 and 1 give "[3 1 ]0 d".
            for (int i = 0; i < border.dash_count; ++i)
                fz_append_printf(ctx, dashed, "%g ", double(border.dashes[i]));
            fz_append_string(ctx, dashed, "]0 d\n");
        }
        // The pattern holds for strokes that come after it, so it has to stand before the
        // contents. These are copied and stay the caller's.
        fz_append_buffer(ctx, dashed, contents);
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, dashed);
        fz_rethrow(ctx);
    }
    return dashed;
}

bool isShown(fz_context *ctx, pdf_page *page, pdf_obj *link, const char *usage)
{
    const int flags = pdf_dict_get_int(ctx, link, PDF_NAME(F));
    const bool printing = !strcmp(usage, "Print");
    // A missing F reads as 0: such a link is shown on the screen but not printed, since printing
    // needs its flag set. The layer in OC is asked for the same usage.
    return pdf_name_eq(ctx, pdf_dict_get(ctx, link, PDF_NAME(Subtype)), PDF_NAME(Link))
        && !(flags & PDF_ANNOT_IS_HIDDEN)
        && (printing ? flags & PDF_ANNOT_IS_PRINT : !(flags & PDF_ANNOT_IS_NO_VIEW))
        && !pdf_is_ocg_hidden(ctx, page->doc, nullptr, usage, pdf_dict_get(ctx, link, PDF_NAME(OC)));
}

// False where it has none.
bool readColor(fz_context *ctx, pdf_obj *link, float color[4], fz_colorspace **space)
{
    pdf_obj *const parts = pdf_dict_get(ctx, link, PDF_NAME(C));
    // Without C the one gray component is read from null, which gives 0 and so black. An empty C
    // has a count of 0, finds no space and means no colour, as does any count other than 1, 3 or
    // 4.
    const int count = parts ? pdf_array_len(ctx, parts) : 1; // black
    *space = count == 1 ? fz_device_gray(ctx)
        : count == 3    ? fz_device_rgb(ctx)
        : count == 4    ? fz_device_cmyk(ctx)
                        : nullptr;
    for (int i = 0; *space && i < count; ++i)
        color[i] = pdf_array_get_real(ctx, parts, i);
    return *space;
}

void runBorder(fz_context *ctx, pdf_obj *link, fz_device *device, fz_matrix ctm)
{
    const kw_pdf_border border = kw_pdf_read_border(ctx, link);
    const fz_rect box = pdf_dict_get_rect(ctx, link, PDF_NAME(Rect));
    float color[4];
    fz_colorspace *space;
    // readColor is asked last, and past this line color and space are set.
    if (border.width <= 0 || fz_is_empty_rect(box) || !readColor(ctx, link, color, &space))
        return;
    // The number of dashes decides how much room dash_list gets, so it must be the one copied
    // below.
    fz_stroke_state *stroke = fz_new_stroke_state_with_dash_len(ctx, border.dash_count);
    fz_path *path = nullptr;
    fz_var(path);
    fz_try(ctx)
    {
        stroke->linewidth = border.width;
        stroke->dash_len = border.dash_count;
        std::copy_n(border.dashes, border.dash_count, stroke->dash_list);
        path = fz_new_path(ctx);
        fz_moveto(ctx, path, box.x0, box.y0);
        fz_lineto(ctx, path, box.x1, box.y0);
        // An underline stops after the first side, at y0, which is the lower one as PDF counts
        // upwards.
        if (!border.underline) {
            fz_lineto(ctx, path, box.x1, box.y1);
            fz_lineto(ctx, path, box.x0, box.y1);
            fz_closepath(ctx, path);
        }
        fz_stroke_path(ctx, device, path, stroke, ctm, space, color, 1, fz_default_color_params);
    }
    fz_always(ctx)
    {
        fz_drop_path(ctx, path);
        fz_drop_stroke_state(ctx, stroke);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

// BS goes before Border, which is not looked at once there is a BS dictionary. With neither, the
// border is a full line of width 1.
kw_pdf_border kw_pdf_read_border(fz_context *ctx, pdf_obj *annot)
{
    kw_pdf_border border;
    pdf_obj *const style = pdf_dict_get(ctx, annot, PDF_NAME(BS));
    if (pdf_is_dict(ctx, style)) {
        pdf_obj *const kind = pdf_dict_get(ctx, style, PDF_NAME(S)),
                       *const dashes = pdf_dict_get(ctx, style, PDF_NAME(D)),
                       *const width = pdf_dict_get(ctx, style, PDF_NAME(W));
        border.width = width ? pdf_to_real(ctx, width) : 1;
        border.underline = pdf_name_eq(ctx, kind, PDF_NAME(U));
        // Only the style D has dashes, of length 3 unless it gives its own. If those are all 0,
        // readDashes makes the line full again.
        if (pdf_name_eq(ctx, kind, PDF_NAME(D))) {
            border.dashes[0] = 3;
            border.dash_count = 1;
            if (dashes)
                readDashes(ctx, dashes, &border);
        }
        return border;
    }
    pdf_obj *const numbers = pdf_dict_get(ctx, annot, PDF_NAME(Border));
    // A number past the end of the array reads as 0, which is why a short one gives no border. [0
    // 0 2 [3 2]] gives a width of 2 with dashes of 3 and 2.
    if (pdf_is_array(ctx, numbers)) // [0] means none, too
        border.width = pdf_array_get_real(ctx, numbers, 2);
    readDashes(ctx, pdf_array_get(ctx, numbers, 3), &border);
    return border;
}

bool kw_pdf_says_something(fz_context *ctx, pdf_obj *link)
{
    const float widest = 2, slender = 4, colourful = 0.3f, width = kw_pdf_read_border(ctx, link).width;
    const fz_rect box = pdf_dict_get_rect(ctx, link, PDF_NAME(Rect));
    float color[4] = {};
    fz_colorspace *space;
    if (width <= 0 || fz_is_empty_rect(box) || !readColor(ctx, link, color, &space))
        return false;
    // The distance between the strongest and the weakest component stands for colourfulness. Gray
    // has one component and so a distance of 0, which always says something; red, 1 0 0, has 1 and
    // does so only if the frame is wide or slender.
    const auto ends = std::minmax_element(color, color + fz_colorspace_n(ctx, space));
    return width > widest || std::min(box.x1 - box.x0, box.y1 - box.y0) < slender
        || *ends.second - *ends.first < colourful;
}

void kw_pdf_run_link_borders(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, const char *usage)
{
    pdf_obj *const annots = pdf_dict_get(ctx, page->obj, PDF_NAME(Annots));
    fz_matrix toPage;
    pdf_page_transform(ctx, page, nullptr, &toPage);
    for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
        pdf_obj *const link = pdf_array_get(ctx, annots, i);
        // Rect is in the page's own coordinates, so toPage has to come first and the caller's ctm
        // after it.
        if (isShown(ctx, page, link, usage))
            runBorder(ctx, link, device, fz_concat(toPage, ctm));
    }
}

void __wrap_pdf_set_annot_appearance(fz_context *ctx, pdf_annot *annot, const char *appearance,
    const char *state, fz_matrix ctm, fz_rect box, pdf_obj *resources, fz_buffer *contents)
{
    fz_buffer *dashed = newWithDashes(ctx, annot, contents);
    // The buffer with dashes lives only for this call and is dropped if it fails, too; null means
    // that the contents go through unchanged.
    fz_try(ctx) __real_pdf_set_annot_appearance(
        ctx, annot, appearance, state, ctm, box, resources, dashed ? dashed : contents);
    fz_always(ctx) fz_drop_buffer(ctx, dashed);
    fz_catch(ctx) fz_rethrow(ctx);
}

void kw_pdf_run_annots(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, const char *usage, fz_cookie *cookie)
{
    // The frames come first and so lie under whatever the annotations draw. The cookie is not
    // passed to them, so it neither stops nor counts them.
    kw_pdf_run_link_borders(ctx, page, device, ctm, usage);
    pdf_run_page_annots_with_usage(ctx, page, device, ctm, usage, cookie);
}

void __wrap_pdf_run_page_annots(
    fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix ctm, fz_cookie *cookie)
{
    // A call that names no usage is for the screen, so links marked as not for viewing get no
    // frame.
    kw_pdf_run_annots(ctx, page, device, ctm, "View", cookie);
}
