/*
 * Turns the XML of a page and its templates into a record of characters with their boxes, without
 * drawing anything. ofd_page_read_text fetches the content and hands one Reader down through
 * readPage and readObjects; layers, blocks and composite objects recurse there until addObject
 * lays out a text object and adds its characters. The object budget is shared by the whole walk.
 * An object that fails is left out with a warning, but "try later" ends the reading.
 */
#include "engine/ofd/read/page_text.h"

#include "engine/fitz/font_rules.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/run/text.h"
#include "engine/records/right_to_left.h"

#include <algorithm>
#include <cmath>

// Also stops a composite object whose unit contains itself.
static const int deepest = 64; // nested page blocks and composite objects

namespace {

struct Reader {
    ofd_page *page;
    kwpw_text *text;
    fz_rect visible; // the page, in shown millimetres
    int budget;      // objects that may still be read
    const std::vector<fz_rect> *masks;
    bool body; // else of templates only
};

} // namespace

fz_rect ofd_char_box(const ofd_text_style &style, const ofd_glyph &glyph)
{
    const float size = style.size;
    float width = glyph.advance * glyph.stretch + 2 * glyph.indent;
    if (width <= 0) // a mark, or a letter that others hold
        width = std::min(std::hypot(glyph.dx, glyph.dy), size * style.hscale);
    // Replaces the width found so far: at size 4 and hscale 1 a joiner gets 0, another ASCII
    // character 2 and the rest 4.
    if ((!glyph.font && glyph.glyph >= 0) || kw_is_full_width(glyph.unicode))
        width = kw_is_joiner(glyph.unicode) ? 0 : (glyph.unicode < 128 ? size / 2 : size) * style.hscale;
    if (glyph.unicode == ' ' && (glyph.dx != 0 || glyph.dy != 0)) // it is the room that it takes
        width = std::min(width, std::hypot(glyph.dx, glyph.dy));
    // Y grows downwards, so what lies above the baseline is negative: at size 6 the box runs from
    // -5 to 1.
    const fz_rect upright = { 0, -size * ofd_letter_top, width, -size * ofd_letter_bottom };
    return fz_transform_rect(
        upright, fz_concat(fz_rotate(float(style.char_direction)), fz_translate(glyph.x, glyph.y)));
}

static void addObject(fz_context *ctx, Reader &reader, ofd_xml *element, fz_matrix parent)
{
    const char *boundary = fz_xml_att(element, "Boundary");
    if (!boundary || !fz_xml_att(element, "Size")) {
        fz_warn(
            ctx, "[OFD][ofd_page_load_object_text] Error: %s is NULL", boundary ? "font size" : "boundary");
        return;
    }
    ofd_text_layout *layout = ofd_layout_text(ctx, reader.page->doc, reader.page, element);
    if (!layout)
        return;
    const ofd_box box = ofd_parse_box(boundary);
    // Points pass the CTM, then the Boundary's corner, then the parent: with a CTM that changes
    // nothing and a corner at (10, 20), a glyph at (1, 5) comes to (11, 25) in the parent's space.
    const fz_matrix matrix = fz_concat(
        fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), fz_translate(box.x, box.y)), parent);
    // The Boundary is given in the parent's space, so the CTM does not move the clip.
    const fz_rect clip = fz_intersect_rect(fz_transform_rect(ofd_box_rect(box), parent), reader.visible);
    const int id = ofd_int_attribute(element, "ID", 0);
    ofd_begin_text_line(reader.text,
        layout->style.char_direction == 0 && matrix.a > 0 && matrix.d > 0
            && !matrix.b, // slanted letters are level, too
        fz_transform_vector({ 1, 0 }, fz_concat(fz_rotate(float(layout->style.char_direction)), matrix)));
    reader.text->shaped = !layout->written.empty();
    fz_rect sign = {}; // the latest glyph, and the letters that it shows
    int part = 0, parts = 1;
    bool seen = false;
    for (size_t i = 0; i < layout->glyphs.size(); ++i) {
        const ofd_glyph &glyph = layout->glyphs[i];
        if (glyph.unicode < 0)
            continue;
        fz_rect shown = fz_transform_rect(ofd_char_box(layout->style, glyph), matrix);
        if (glyph.glyph >= 0) {
            sign = shown;
            part = 0;
            // Counts the entries without a glyph that follow: glyph numbers 7, -1, -1, 9 give
            // three parts for 7, numbered 0 to 2 as the loop meets them.
            for (parts = 1;
                 i + size_t(parts) < layout->glyphs.size() && layout->glyphs[i + size_t(parts)].glyph < 0;)
                ++parts;
        } else {
            ++part;
        }
        // Right-to-left letters share out the box of their sign. A letter before the first sign is
        // part 1 of 1 and keeps its own box.
        if (part < parts && parts > 1 && ofd_reading_direction(glyph.unicode) < 0)
            shown = ofd_part_of_sign(reader.text, sign, part, parts);
        // The middle decides: with a clip from 0 to 10, a letter from 8 to 11 (middle 9.5) stays
        // and one from 9 to 13 (middle 11) goes.
        const float x = (shown.x0 + shown.x1) / 2, y = (shown.y0 + shown.y1) / 2;
        // What lies outside or under a mask is not seen, so it can neither be found nor copied. A vowel
        // without room of its own may stand beside its letter, and goes with that; so does a blank, which
        // may reach beyond its object where the font has none.
        if (i == 0 || (shown.x1 > shown.x0 && glyph.unicode != ' '))
            seen = x >= clip.x0 && x < clip.x1 && y >= clip.y0 && y < clip.y1
                && !ofd_is_covered(*reader.masks, { x, y });
        if (seen)
            ofd_add_text_char(
                reader.text, glyph.unicode, id, shown, fz_transform_point_xy(glyph.x, glyph.y, matrix));
    }
    ofd_drop_text_layout(layout);
}

static void readObjects(fz_context *ctx, Reader &reader, ofd_xml *first, fz_matrix matrix, int depth);

static void readComposite(fz_context *ctx, Reader &reader, ofd_xml *element, fz_matrix parent, int depth)
{
    const char *id = fz_xml_att(element, "ResourceID");
    ofd_xml *unit = id ? ofd_load_composite_unit(ctx, reader.page->doc, reader.page, id) : nullptr;
    if (!unit)
        return;
    // The Boundary places the unit here but does not clip it.
    const ofd_box box = ofd_parse_box(fz_xml_att(element, "Boundary"));
    const fz_matrix matrix = fz_concat(
        fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), fz_translate(box.x, box.y)), parent);
    readObjects(ctx, reader, fz_xml_down(fz_xml_find_down(unit, "Content")), matrix, depth);
}

static void readObjects(fz_context *ctx, Reader &reader, ofd_xml *first, fz_matrix matrix, int depth)
{
    for (ofd_xml *element = first; element && reader.budget > 0; element = fz_xml_next(element)) {
        // Hidden elements count too, and a composite's objects count again each time it is used.
        // At 0 the walk ends without an error and keeps what it has.
        --reader.budget;
        if (ofd_is_false(fz_xml_att(element, "Visible")) || depth > deepest)
            continue;
        fz_try(ctx)
        {
            if (fz_xml_is_tag(element, "TextObject"))
                addObject(ctx, reader, element, matrix);
            else if (fz_xml_is_tag(element, "Layer") || fz_xml_is_tag(element, "PageBlock"))
                readObjects(ctx, reader, fz_xml_down(element), matrix, depth + 1);
            else if (fz_xml_is_tag(element, "CompositeObject"))
                readComposite(ctx, reader, element, matrix, depth + 1);
        }
        fz_catch(ctx)
        {
            // Has to pass through all levels of nesting; if it were kept here, the record would
            // come back with a gap as if it were complete.
            if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER)
                fz_rethrow(ctx);
            fz_warn(ctx, "text object left out: %s", fz_caught_message(ctx));
        }
    }
}

static void readPage(fz_context *ctx, Reader &reader, ofd_xml *root, fz_matrix matrix)
{
    for (ofd_xml *node = fz_xml_down(root); node; node = fz_xml_next(node)) {
        // The flag holds back the page's own content; templates are read either way. Text enters
        // the record in the order of these elements.
        if (fz_xml_is_tag(node, "Content") && reader.body)
            readObjects(ctx, reader, fz_xml_down(node), matrix, 0);
        if (!fz_xml_is_tag(node, "Template"))
            continue;
        ofd_entry *entry = ofd_read_template(ctx, reader.page->doc, node);
        if (!entry)
            continue;
        fz_try(ctx) readObjects(ctx, reader, fz_xml_down(fz_xml_find_down(entry->xml, "Content")), matrix, 0);
        fz_always(ctx) ofd_drop_entry(ctx, entry);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// The caller frees text and masks. Asking for covered text also brings in a body that is hidden.
static Reader newReader(ofd_page *page, bool withCovered)
{
    const fz_rect shown = fz_transform_rect(ofd_box_rect(page->fix->boxes[BOX_PHYSICAL]), page->fix->matrix);
    auto *masks = new std::vector<fz_rect>;
    if (!withCovered)
        ofd_add_masks(page, masks);
    return { page, new kwpw_text, shown, 200000, masks, withCovered || !ofd_is_body_hidden(page) };
}

kwpw_text *ofd_page_read_text(fz_context *ctx, ofd_page *page, bool with_covered)
{
    if (!page || !page->fix || !page->doc)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "no page");
    ofd_entry *entry = ofd_read_page_content(ctx, page);
    // While a document is still arriving, a missing entry may yet come, so this is no refusal.
    if (!entry && page->doc->progressive)
        ofd_throw(ctx, OFD_ERROR_TRY_LATER, "the page's content has not arrived");
    if (!entry || !entry->xml) {
        ofd_drop_entry(ctx, entry);
        kw_refuse_page(ctx, page->fix->number);
    }
    Reader reader = newReader(page, with_covered);
    reader.text->as_drawn = with_covered;
    fz_try(ctx) readPage(ctx, reader, entry->xml, page->fix->matrix);
    fz_always(ctx)
    {
        ofd_drop_entry(ctx, entry);
        delete reader.masks;
    }
    fz_catch(ctx)
    {
        delete reader.text;
        // readObjects lets nothing but "try later" through, so this comes from reading a template;
        // the page is refused as if its own content were missing.
        if (ofd_caught(ctx) == OFD_ERROR_NO_PART)
            kw_refuse_page(ctx, page->fix->number);
        fz_rethrow(ctx);
    }
    ofd_finish_text(reader.text);
    return reader.text;
}

kwpw_text *ofd_read_text_of_page(fz_context *ctx, ofd_document *doc, int number)
{
    ofd_page *page = nullptr;
    kwpw_text *text = nullptr;
    fz_var(page);
    fz_var(text);
    fz_try(ctx)
    {
        page = ofd_load_page(ctx, doc, number - 1);
        text = page ? ofd_page_read_text(ctx, page) : nullptr;
    }
    fz_always(ctx) fz_drop_page(ctx, page ? &page->super : nullptr);
    // Whatever was raised ends here, "try later" included, and text is still null then. Otherwise
    // the record outlives the page, which is already dropped.
    fz_catch(ctx) fz_warn(ctx, "cannot read the text of page %d: %s", number, fz_caught_message(ctx));
    return text;
}
