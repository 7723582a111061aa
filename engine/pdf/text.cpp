#include "engine/pdf/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/mupdf/lost_content.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"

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

static void addLine(fz_context *ctx, kwpw_text *text, const fz_stext_line *line, bool goesOn, int id,
    fz_matrix matrix, const std::vector<fz_rect> &masks)
{
    if (goesOn)
        text->lines.back().level = false;
    else
        ofd_begin_text_line(text, line->wmode == 0 && line->dir.x > 0.999f);
    for (const fz_stext_char *character = line->first_char; character; character = character->next) {
        const fz_rect box = fz_rect_from_quad(boxOf(ctx, character, line->wmode));
        if (!ofd_is_covered(masks, { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }))
            ofd_add_text_char(text, character->c, id, fz_transform_rect(box, matrix),
                fz_transform_point(character->origin, matrix));
    }
}

template <class Use> static void forEachLine(const fz_stext_page *page, const Use &use)
{
    for (const fz_stext_block *block = page->first_block; block; block = block->next)
        if (block->type == FZ_STEXT_BLOCK_TEXT)
            for (const fz_stext_line *line = block->u.t.first_line; line; line = line->next)
                use(line);
}

// A page that cannot be read raises: it must not pass for one without text.
static fz_stext_page *newStructuredText(fz_context *ctx, fz_page *page)
{
    const fz_stext_options options = {};
    fz_stext_page *text = fz_new_stext_page(ctx, fz_bound_page(ctx, page));
    fz_device *device = nullptr;
    fz_cookie cookie = {};
    fz_var(device);
    fz_try(ctx)
    {
        device = fz_new_stext_device(ctx, text, &options);
        fz_run_page_contents(ctx, page, device, fz_identity, &cookie);
        fz_close_device(ctx, device);
        if (cookie.incomplete)
            fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
        if (cookie.errors & kw_content_lost || (cookie.errors && !text->first_block))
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

kwpw_text *kw_pdf_page_load_text(fz_context *ctx, fz_page *page)
{
    const fz_rect bounds = fz_bound_page(ctx, page);
    const fz_matrix matrix = fz_pre_translate(fz_scale(25.4f / 72, 25.4f / 72), -bounds.x0, -bounds.y0);
    std::vector<fz_rect> *masks = kw_new_masks(ctx, page);
    fz_stext_page *source = nullptr;
    fz_try(ctx) source = newStructuredText(ctx, page);
    fz_catch(ctx)
    {
        delete masks;
        fz_rethrow(ctx);
    }
    kwpw_text *text = new kwpw_text;
    size_t count = 0;
    int id = -1;
    forEachLine(source, [&](const fz_stext_line *line) {
        for (const fz_stext_char *character = line->first_char; character; character = character->next)
            ++count;
    });
    text->chars.reserve(count);
    const fz_stext_char *above = nullptr; // a line that was one letter, or the last of a vertical one
    forEachLine(source, [&](const fz_stext_line *line) {
        const bool goesOn = standsBelow(above, line);
        id += !goesOn;
        addLine(ctx, text, line, goesOn, id, matrix, *masks);
        above = line->first_char && !line->first_char->next ? line->first_char : nullptr;
    });
    delete masks;
    fz_drop_stext_page(ctx, source);
    ofd_finish_text(text);
    return text;
}
