#include "engine/pdf/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/lost_content.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"

#include <algorithm>
#include <cmath>

// Fonts state how far their letters reach, many for the tallest that they have. A letter's box is no higher
// than the font's size, else it would reach into the lines above and below.
static fz_quad boxOf(fz_context *ctx, const fz_stext_char *character, int wmode)
{
    fz_quad box = character->quad;
    const float top = fz_font_ascender(ctx, character->font),
                bottom = fz_font_descender(ctx, character->font);
    if (wmode != 0 || top - bottom <= 1)
        return box;
    const auto move = [&](fz_point *upper, fz_point *lower) {
        const fz_point em = { (upper->x - lower->x) / (top - bottom),
            (upper->y - lower->y) / (top - bottom) };
        const fz_point base = { lower->x - em.x * bottom, lower->y - em.y * bottom };
        *upper = { base.x + em.x * ofd_letter_top, base.y + em.y * ofd_letter_top };
        *lower = { base.x + em.x * ofd_letter_bottom, base.y + em.y * ofd_letter_bottom };
    };
    move(&box.ul, &box.ll);
    move(&box.ur, &box.lr);
    return box;
}

// Programs place the letters of vertical lines one by one, which makes a line of each.
static bool standsBelow(const fz_stext_char *above, const fz_stext_line *line)
{
    const fz_stext_char *const letter = line->first_char;
    if (!above || !letter || letter->next || !kw_is_full_width(above->c) || !kw_is_full_width(letter->c))
        return false;
    const float size = letter->size, step = letter->origin.y - above->origin.y;
    return std::fabs(above->size - size) < 0.1f * size
        && std::fabs(letter->origin.x - above->origin.x) < 0.15f * size && step > 0.45f * size
        && step < 1.2f * size;
}

static fz_point middleOf(fz_rect box) { return { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }; }

template <class Use> static void forEachLine(const fz_stext_page *page, const Use &use)
{
    for (const fz_stext_block *block = page->first_block; block; block = block->next)
        if (block->type == FZ_STEXT_BLOCK_TEXT)
            for (const fz_stext_line *line = block->u.t.first_line; line; line = line->next)
                use(line);
}

fz_stext_page *kw_new_structured_text(fz_context *ctx, fz_page *page, pdf_annot *annot, bool annots)
{
    const fz_stext_options options = {};
    fz_stext_page *text = fz_new_stext_page(ctx, fz_bound_page(ctx, page));
    fz_device *device = nullptr;
    fz_cookie cookie = {};
    fz_var(device);
    fz_try(ctx)
    {
        device = fz_new_stext_device(ctx, text, &options);
        if (annot)
            pdf_run_annot(ctx, annot, device, fz_identity, &cookie);
        else
            fz_run_page_contents(ctx, page, device, fz_identity, &cookie);
        if (annots)
            fz_run_page_annots(ctx, page, device, fz_identity, &cookie);
        fz_close_device(ctx, device);
        if (cookie.incomplete)
            fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
        if (!annot && (cookie.errors & kw_content_lost || (cookie.errors && !text->first_block)))
            fz_drop_display_list(ctx, kw_record_whole_page(ctx, page));
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx)
    {
        fz_drop_stext_page(ctx, text);
        fz_rethrow(ctx);
    }
    return text;
}

namespace {

// Letters that a mask covers: those that lie below it, or, in a file for others, all that it touches.
bool isCovered(const std::vector<fz_rect> &masks, fz_rect letter, bool out)
{
    return out ? !kw_is_beside_masks(masks, letter) : ofd_is_covered(masks, middleOf(letter));
}

struct PageText {
    fz_context *ctx;
    const std::vector<fz_rect> &masks;
    bool out;
    fz_matrix matrix; // of the record
    kwpw_text *text;
    int id;

    // `place`: of the field or the annotation, which shows nothing beside it.
    void add(const fz_stext_page *source, fz_rect place = fz_empty_rect);
    void addLine(const fz_stext_line *line, fz_rect place);
    void addAnnots(fz_page *page, pdf_annot *(*next)(fz_context *ctx, pdf_annot *annot), pdf_annot *first);
};

void PageText::addLine(const fz_stext_line *line, fz_rect place)
{
    for (const fz_stext_char *character = line->first_char; character; character = character->next) {
        const fz_rect box = fz_rect_from_quad(boxOf(ctx, character, line->wmode));
        if (!isCovered(masks, box, out)
            && (fz_is_empty_rect(place) || fz_is_point_inside_rect(middleOf(box), place)))
            ofd_add_text_char(text, character->c, id, fz_transform_rect(box, matrix),
                fz_transform_point(character->origin, matrix));
    }
}

void PageText::add(const fz_stext_page *source, fz_rect place)
{
    size_t count = text->chars.size();
    forEachLine(source, [&](const fz_stext_line *line) {
        for (const fz_stext_char *character = line->first_char; character; character = character->next)
            ++count;
    });
    if (count > text->chars.capacity())
        text->chars.reserve(std::max(count, text->chars.size() * 2));
    const fz_stext_char *above = nullptr; // a line that was one letter, or the last of a vertical one
    forEachLine(source, [&](const fz_stext_line *line) {
        if (standsBelow(above, line)) {
            text->lines.back().level = false;
        } else {
            ++id;
            ofd_begin_text_line(
                text, line->wmode == 0 && line->dir.x > 0.999f, fz_transform_rect(place, matrix));
        }
        addLine(line, place);
        above = line->first_char && !line->first_char->next ? line->first_char : nullptr;
    });
}

void PageText::addAnnots(
    fz_page *page, pdf_annot *(*next)(fz_context *ctx, pdf_annot *annot), pdf_annot *first)
{
    for (pdf_annot *annot = first; annot; annot = next(ctx, annot)) {
        fz_stext_page *source = kw_new_structured_text(ctx, page, annot);
        add(source, pdf_bound_annot(ctx, annot));
        fz_drop_stext_page(ctx, source);
    }
}

kwpw_text *newText(fz_context *ctx, fz_page *page, bool out)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    const fz_matrix matrix = fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0);
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    const std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    PageText result = { ctx, *masks, out, matrix, new kwpw_text, -1 };
    fz_try(ctx)
    {
        fz_stext_page *source = kw_new_structured_text(ctx, page, nullptr, out && !pdf);
        result.add(source);
        fz_drop_stext_page(ctx, source);
        pdf_annot *const field = pdf ? pdf_first_widget(ctx, pdf) : nullptr,
                         *const annot = pdf && out ? pdf_first_annot(ctx, pdf) : nullptr;
        if (field || annot)
            kw_pdf_fill_fields(ctx, page);
        result.addAnnots(page, pdf_next_widget, field);
        result.addAnnots(page, pdf_next_annot, annot);
    }
    fz_always(ctx) delete masks;
    fz_catch(ctx)
    {
        ofd_page_drop_text(result.text);
        fz_rethrow(ctx);
    }
    ofd_finish_text(result.text);
    return result.text;
}

} // namespace

kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page) { return newText(ctx, page, false); }

kwpw_text *kw_page_text_out(fz_context *ctx, fz_page *page) { return newText(ctx, page, true); }
