/*
 * Draws text objects and hands out their glyphs or outlines. An element is laid out first; the
 * layout becomes a MuPDF text, which is filled, stroked or turned into one path. On a plain
 * device, Type 1 letters are drawn as shapes, with their characters written at alpha 0 so that the
 * text can still be found. Colours that are not plain are painted through a clip of the letters.
 * Layouts, texts and paths are released in fz_always or fz_catch, as MuPDF's errors jump past
 * destructors.
 */
#include "engine/ofd/run/text.h"

#include "engine/fitz/font_rules.h"
#include "engine/fitz/letter_shape.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/as_picture.h"
#include "engine/ofd/run/path_data.h"

#include <cstring>

// MuPDF draws a font slanted or bold that has no such face, but its PDF device does not, nor does that know
// how wide a letter's line is, nor Type 1 fonts. There the text itself is slanted, and shapes are drawn.
static const float slant = 0.36397f;

static bool isType1(fz_font *font)
{
    const char *format = kw_font_format_name(font);
    return format && !strcmp(format, "Type 1");
}

// MuPDF's text in the object's millimetres.
static fz_text *newText(fz_context *ctx, const ofd_text_layout *layout, bool plain)
{
    const ofd_text_style &style = layout->style;
    fz_text *text = fz_new_text(ctx);
    fz_try(ctx)
    {
        const fz_matrix turned = fz_rotate(float(style.char_direction));
        // Carries the last font on for characters with glyph -1, whose own font is null but which
        // still belong in the text. Those before the first font are left out, as is a glyph number
        // without a font.
        fz_font *font = nullptr;
        for (const ofd_glyph &glyph : layout->glyphs) {
            if (glyph.font)
                font = glyph.font;
            if (!font || (!glyph.font && glyph.glyph >= 0))
                continue;
            // Glyphs have y upwards and the object downwards, hence the minus. Size 4, hscale 0.5
            // and stretch 1 give a scale of 2 by -4; after that the letter is turned.
            fz_matrix trm = fz_concat(
                fz_scale(style.size * style.hscale * glyph.stretch, -style.size), turned);
            if (plain && fz_font_flags(font)->fake_italic)
                trm = fz_pre_shear(trm, slant, 0);
            trm.e = glyph.x + glyph.indent;
            trm.f = glyph.y;
            fz_show_glyph(ctx, text, font, trm, glyph.glyph, kw_radical_letter(glyph.unicode), 0, 0,
                FZ_BIDI_LTR, FZ_LANG_UNSET);
        }
    }
    fz_catch(ctx)
    {
        fz_drop_text(ctx, text);
        fz_rethrow(ctx);
    }
    return text;
}

// What the letters of a Type 1 font are written with where only their characters count: a font that the PDF
// device can write, as wide as they are.
static ofd_glyph standInFor(fz_context *ctx, ofd_document *doc, const ofd_text_style &style, ofd_glyph glyph)
{
    if (!glyph.font || glyph.unicode <= 0 || !isType1(glyph.font))
        return glyph;
    ofd_font_res *fallback = ofd_load_font_res(ctx, doc, nullptr, nullptr);
    glyph.glyph = ofd_encode_character(ctx, doc, fallback, 0, false, glyph.unicode, &glyph.font);
    const float width = glyph.font
        ? fz_advance_glyph(ctx, glyph.font, glyph.glyph, 0) * style.size * style.hscale
        : 0;
    // The stretch from fillRoom is multiplied, not replaced: dx 3, advance 2.5 and a new width of
    // 2 give 1.2 * 1.25 = 1.5, which fills the 3 again.
    if (width > 0 && glyph.advance > 0)
        glyph.stretch *= glyph.advance / width;
    return glyph;
}

// Gives a letter that nobody sees the room up to the next one. Programs that read the text take a gap for a
// blank, and letters of a font that stands in are narrower.
static void fillRoom(const ofd_text_style &style, ofd_glyph *glyph)
{
    const float stretch = glyph->advance > 0 ? glyph->dx / glyph->advance : 0;
    if (!style.font->missing || style.char_direction || glyph->dy != 0)
        return;
    glyph->indent = 0;
    // A step far from the letter's width changes nothing: dx 3 for an advance of 2.5 stretches by
    // 1.2, but dx 5 would need 2 and is left as a gap.
    if (stretch >= 0.5f && stretch <= 1.5f)
        glyph->stretch = stretch;
}

// Text that is found and copied, but not seen: the letters are drawn by other means, or not at all.
static void writeUnseen(
    fz_context *ctx, ofd_document *doc, ofd_run_context *run, const ofd_text_layout *layout)
{
    ofd_text_layout *writable = nullptr;
    fz_text *text = nullptr;
    fz_var(writable);
    fz_var(text);
    fz_try(ctx)
    {
        // A copy, because drawText may still draw shapes from the layout, with the stretch and
        // indent made for the eye.
        writable = new ofd_text_layout(*layout);
        for (ofd_glyph &glyph : writable->glyphs) {
            // Has to come first: it sets stretch, which standInFor then multiplies. The other way
            // round that factor would be lost.
            fillRoom(layout->style, &glyph);
            glyph = standInFor(ctx, doc, layout->style, glyph);
        }
        text = newText(ctx, writable, true);
        const float black = 0;
        fz_fill_text(ctx, run->dev, text, ofd_state(run)->matrix, fz_device_gray(ctx), &black, 0,
            fz_default_color_params);
    }
    fz_always(ctx)
    {
        fz_drop_text(ctx, text);
        ofd_drop_text_layout(writable);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_add_text_outline(fz_context *ctx, fz_path *path, const fz_text *text)
{
    for (const fz_text_span *span = text->head; span; span = span->next)
        for (int i = 0; i < span->len; ++i) {
            if (span->items[i].gid < 0)
                continue;
            fz_matrix trm = span->trm;
            trm.e = span->items[i].x;
            trm.f = span->items[i].y;
            fz_path *glyph = kw_new_letter_shape(ctx, span->font, span->items[i].gid, trm);
            if (!glyph)
                continue;
            fz_try(ctx) kw_append_path(ctx, path, glyph);
            fz_always(ctx) fz_drop_path(ctx, glyph);
            fz_catch(ctx) fz_rethrow(ctx);
        }
}

// Draws the letters' shapes: filled, or their line when there is a stroke.
static void drawShapes(fz_context *ctx, ofd_run_context *run, const ofd_text_layout *layout,
    const fz_stroke_state *stroke, const ofd_color *color, float alpha)
{
    const fz_matrix matrix = ofd_state(run)->matrix;
    fz_text *text = newText(ctx, layout, false); // the shapes are slanted by themselves
    fz_path *path = nullptr;
    fz_var(path);
    fz_try(ctx)
    {
        path = fz_new_path(ctx);
        // All letters become one path that is painted once, so letters that overlap do not look
        // darker where alpha is below 1.
        ofd_add_text_outline(ctx, path, text);
        if (stroke)
            fz_stroke_path(ctx, run->dev, path, stroke, matrix, color->colorspace, color->value, alpha,
                fz_default_color_params);
        else
            fz_fill_path(ctx, run->dev, path, 0, matrix, color->colorspace, color->value, alpha,
                fz_default_color_params);
    }
    fz_always(ctx)
    {
        fz_drop_path(ctx, path);
        fz_drop_text(ctx, text);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

static void fillText(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    const fz_text *text, const ofd_color *color, float alpha, fz_rect area)
{
    const fz_matrix matrix = ofd_state(run)->matrix;
    if (color->kind == COLOR_PLAIN) {
        fz_fill_text(
            ctx, run->dev, text, matrix, color->colorspace, color->value, alpha, fz_default_color_params);
        return;
    }
    // For other kinds the letters become a clip, through which ofd_fill_clip paints area. It is
    // popped after an error too, or the device's clips would no longer match.
    fz_clip_text(ctx, run->dev, text, matrix, area);
    fz_try(ctx) ofd_fill_clip(ctx, doc, page, run, color, alpha, area);
    fz_always(ctx) ofd_pop_clip(ctx, run);
    fz_catch(ctx) fz_rethrow(ctx);
}

static void strokeText(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    const fz_text *text, const fz_stroke_state *stroke, const ofd_color *color, float alpha, fz_rect area)
{
    const fz_matrix matrix = ofd_state(run)->matrix;
    if (color->kind == COLOR_PLAIN) {
        fz_stroke_text(ctx, run->dev, text, stroke, matrix, color->colorspace, color->value, alpha,
            fz_default_color_params);
        return;
    }
    if (ofd_needs_picture(doc)) {
        // The lambda calls this function with the same arguments, so ofd_needs_picture has to say
        // no while ofd_draw_as_picture runs it, or this would not end.
        ofd_draw_as_picture(ctx, doc, run, area, 1,
            [&] { strokeText(ctx, doc, page, run, text, stroke, color, alpha, area); });
        return;
    }
    fz_clip_stroke_text(ctx, run->dev, text, stroke, matrix, area);
    fz_try(ctx) ofd_fill_clip(ctx, doc, page, run, color, alpha, area);
    fz_always(ctx) ofd_pop_clip(ctx, run);
    fz_catch(ctx) fz_rethrow(ctx);
}

static fz_stroke_state *newStroke(fz_context *ctx, const ofd_document *doc, const ofd_gstate *state,
    const ofd_graphic_unit *unit, ofd_xml *element)
{
    float width = unit->param.line_width;
    // Programs that scale a text of size 1 up give the width of the scaled text.
    const char *size = fz_xml_att(element, "Size");
    // Applies where the element itself gives no LineWidth: 0.5 becomes 0.05, before the visible
    // width is worked out from it.
    if (!fz_xml_att(element, "LineWidth") && size && fz_atof(size) == 1)
        width /= 10;
    if (!(doc->run_flags & RUN_MILLIMETRES))
        width = ofd_visible_width(width, state->matrix, 0.3333f);
    return ofd_new_stroke_state(ctx, &unit->param, width, nullptr);
}

// Of a font that has no bold letters: as much as MuPDF adds to them.
static const float boldness = 0.02f;

// How much its letters hide of what lies below them.
static float fillOf(fz_context *ctx, ofd_xml *element, ofd_graphic_unit *unit)
{
    // Changes unit, so this has to run before the fill colour is used, as it does in drawText.
    if (unit->param.fill.kind == COLOR_UNSET)
        unit->param.fill = ofd_black(ctx);
    const char *filled = fz_xml_att(element, "Fill");
    // Filled unless Fill says no. The smaller alpha counts, not the product: 128 for the object
    // and 200 for the colour give 128 / 255, about 0.5.
    return !filled || ofd_is_true(filled) ? float(fz_mini(unit->alpha, unit->param.fill.alpha)) / 255 : 0;
}

static float outlineOf(ofd_xml *element, const ofd_graphic_unit &unit)
{
    // Unlike for the fill, black does not step in for a colour that is not set: there is no line
    // then.
    return ofd_is_true(fz_xml_att(element, "Stroke")) && unit.param.stroke.kind != COLOR_UNSET
        ? float(fz_mini(unit.alpha, unit.param.stroke.alpha)) / 255
        : 0;
}

bool ofd_is_unseen_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    // A fresh unit, where drawText starts from the state's: what the run has set so far does not
    // count here.
    ofd_graphic_unit unit;
    ofd_parse_graphic_unit(ctx, doc, page, element, &unit);
    return fillOf(ctx, element, &unit) <= 0 && outlineOf(element, unit) <= 0;
}

static void drawText(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run,
    ofd_xml *element, const ofd_text_layout *layout)
{
    const ofd_gstate *state = ofd_state(run);
    ofd_graphic_unit unit = state->unit;
    ofd_parse_graphic_unit(ctx, doc, page, element, &unit);
    const float fill = fillOf(ctx, element, &unit), outline = outlineOf(element, unit);
    const bool plain = doc->run_flags & RUN_PLAIN_DEVICE;
    const bool reads = doc->run_flags & RUN_UNSEEN_TEXT;
    const bool unseen = fill <= 0 && outline <= 0;
    // Text that paints nothing goes on for a plain device or when unseen text is asked for, as its
    // characters may be written below.
    if (!unit.visible || (unseen && !plain && !reads))
        return;

    fz_text *text = nullptr;
    fz_stroke_state *stroke = nullptr;
    // What the cleanup has to undo. Both change inside fz_try, so they need fz_var to keep their
    // values after an error's jump.
    int clips = 0;
    bool group = false;
    fz_var(text);
    fz_var(stroke);
    fz_var(clips);
    fz_var(group);
    fz_try(ctx)
    {
        text = newText(ctx, layout, plain);
        if (outline > 0)
            stroke = newStroke(ctx, doc, state, &unit, element);
        // Boxes are often made for the font's size alone, which some letters exceed; those of a stand-in may
        // be larger, too.
        const float reach = layout->style.size * 0.25f;
        // Size 4 gives a reach of 1 mm, which the matrix's expansion turns into the device units
        // of the clip.
        const fz_rect clip = fz_expand_rect(state->clip, reach * fz_matrix_expansion(state->matrix));
        const fz_rect area = fz_intersect_rect(fz_bound_text(ctx, text, stroke, state->matrix), clip);
        if (!fz_is_empty_rect(area)) {
            ofd_push_rect_clip(ctx, run, area);
            clips = 1;
            clips += ofd_push_clips(ctx, doc, page, run, element);
            group = ofd_begin_blend(ctx, run, area);
            const bool plainFill = plain && fill > 0 && unit.param.fill.kind == COLOR_PLAIN;
            const bool outlines = doc->run_flags & RUN_OUTLINES;
            // Whether shapes replace the text on a plain device. Only the first span's font is
            // asked; head is null when no glyph was added.
            const bool foreign = plain && text->head && (outlines || isType1(text->head->font));
            const bool plainLine = plain && outline > 0 && unit.param.stroke.kind == COLOR_PLAIN;
            // Real text where the device can write it. Otherwise the characters may go out unseen:
            // beside the shapes of Type 1 letters, or on a plain device where neither a fill nor a
            // plain line would carry them. RUN_OUTLINES leaves them out, unless the text shows
            // nothing and RUN_UNSEEN_TEXT is set.
            if (fill > 0 && !foreign)
                fillText(ctx, doc, page, run, text, &unit.param.fill, fill, area);
            else if ((plain && !outlines && (foreign || !plainLine)) || (unseen && reads))
                writeUnseen(ctx, doc, run, layout);
            if (plainFill && foreign)
                drawShapes(ctx, run, layout, nullptr, &unit.param.fill, fill);
            if (plainLine && foreign)
                drawShapes(ctx, run, layout, stroke, &unit.param.stroke, outline);
            else if (outline > 0)
                strokeText(ctx, doc, page, run, text, stroke, &unit.param.stroke, outline, area);
            else if (plainFill && !foreign && fill >= 1 && fz_font_flags(text->head->font)->fake_bold) {
                // outline is 0 here, so stroke is still null and no earlier one is lost. Size 5
                // gives a line of 0.1 mm, half of it outside the letter. The fill has full alpha,
                // since a translucent line would darken where it lies over it.
                stroke = fz_new_stroke_state(ctx);
                stroke->linewidth = layout->style.size * boldness;
                strokeText(ctx, doc, page, run, text, stroke, &unit.param.fill, fill, area);
            }
        }
    }
    fz_always(ctx)
    {
        // In reverse order: the blend group was begun inside the clips. With an empty area clips
        // is 0 and group false.
        ofd_end_blend(ctx, run, group);
        while (clips-- > 0)
            ofd_pop_clip(ctx, run);
        fz_drop_stroke_state(ctx, stroke);
        fz_drop_text(ctx, text);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_run_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    if (fz_is_empty_rect(ofd_state(run)->clip) || ofd_is_false(fz_xml_att(element, "Visible")))
        return;
    ofd_text_layout *layout = ofd_layout_text(ctx, doc, page, element);
    if (!layout)
        return;
    fz_try(ctx) drawText(ctx, doc, page, run, element, layout);
    fz_always(ctx) ofd_drop_text_layout(layout);
    fz_catch(ctx) fz_rethrow(ctx);
}

void ofd_run_unseen_text(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element)
{
    ofd_text_layout *layout = ofd_layout_text(ctx, doc, page, element);
    if (!layout)
        return;
    // Neither Visible, the colours nor the clip are looked at here: the characters are written
    // whatever the element would show.
    fz_try(ctx) writeUnseen(ctx, doc, run, layout);
    fz_always(ctx) ofd_drop_text_layout(layout);
    fz_catch(ctx) fz_rethrow(ctx);
}

fz_text *ofd_new_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    ofd_text_layout *layout = ofd_layout_text(ctx, doc, page, element);
    fz_text *text = nullptr;
    fz_var(text);
    // An empty text instead of null for an element without text, so that a caller can walk the
    // spans without a check.
    fz_try(ctx) text = layout ? newText(ctx, layout, false) : fz_new_text(ctx);
    fz_always(ctx) ofd_drop_text_layout(layout);
    fz_catch(ctx) fz_rethrow(ctx);
    return text;
}

fz_path *ofd_text_outline(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element)
{
    fz_text *text = ofd_new_text(ctx, doc, page, element);
    fz_path *path = nullptr;
    fz_var(path);
    fz_try(ctx)
    {
        path = fz_new_path(ctx);
        ofd_add_text_outline(ctx, path, text);
    }
    fz_always(ctx) fz_drop_text(ctx, text);
    fz_catch(ctx)
    {
        // On success the path goes to the caller; after an error nobody else holds it.
        fz_drop_path(ctx, path);
        fz_rethrow(ctx);
    }
    return path;
}
