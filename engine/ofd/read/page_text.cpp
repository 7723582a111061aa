#include "engine/ofd/read/page_text.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/run/text.h"

#include <algorithm>
#include <cmath>

static const int deepest = 64;           // nested page blocks and composite objects
static const size_t mostChars = 1 << 20; // a page that has more is no page

// ---- filling a record ----

void ofd_begin_text_line(kwpw_text *text, bool level)
{
    text->lines.push_back({ int(text->chars.size()), 0, fz_empty_rect, { 1, 0 }, level });
}

void ofd_add_text_char(kwpw_text *text, int code, int object_id, fz_rect box, fz_point baseline)
{
    if (text->chars.size() >= mostChars)
        return;
    const int index = int(text->chars.size());
    text->chars.push_back(
        { text, index, code, object_id, { box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0 }, baseline });
    ofd_text_line &line = text->lines.back();
    line.box = line.count ? fz_union_rect(line.box, box) : box;
    ++line.count;
}

static fz_rect boxOf(const kwpw_char &character) { return ofd_box_rect(character.box); }

static fz_point directionOf(const kwpw_text *text, const ofd_text_line &line)
{
    const fz_point from = text->chars[size_t(line.first)].baseline;
    const fz_point to = text->chars[size_t(line.first + line.count - 1)].baseline;
    const float x = to.x - from.x, y = to.y - from.y;
    if (std::fabs(y) > std::fabs(x))
        return { 0, y < 0 ? -1.0f : 1.0f };
    return { x < 0 ? -1.0f : 1.0f, 0 };
}

// ---- reading order ----
//
// A page is written in reading order, but for forms: there the labels come first, the values later. A flow is
// a sequence of lines that never goes up. Flows whose lines alternate in the same rows are read row by row;
// flows beside each other, such as columns, are read one after the other.

namespace {

struct Flow {
    size_t first, end; // lines
    size_t group;
};

} // namespace

// A large text behind the page, such as a watermark, stands in no row.
static bool inOneRow(const fz_rect &a, const fz_rect &b)
{
    const float common = std::min(a.y1, b.y1) - std::max(a.y0, b.y0);
    const float smaller = std::min(a.y1 - a.y0, b.y1 - b.y0), larger = std::max(a.y1 - a.y0, b.y1 - b.y0);
    return common > 0.5f * smaller && larger < 2.5f * smaller;
}

static bool alternate(const std::vector<ofd_text_line> &lines, const Flow &a, const Flow &b)
{
    fz_rect left = fz_empty_rect, right = fz_empty_rect;
    for (size_t i = a.first; i < a.end; ++i)
        for (size_t k = b.first; k < b.end; ++k)
            if (lines[i].level && lines[k].level && inOneRow(lines[i].box, lines[k].box)) {
                left = fz_union_rect(left, lines[i].box);
                right = fz_union_rect(right, lines[k].box);
            }
    return !fz_is_empty_rect(left) && left.x1 > right.x0 + 1 && right.x1 > left.x0 + 1;
}

static void sortByRows(std::vector<ofd_text_line> &lines)
{
    const auto higher = [](const ofd_text_line &a, const ofd_text_line &b) {
        return a.box.y0 + a.box.y1 < b.box.y0 + b.box.y1;
    };
    const auto further = [](const ofd_text_line &a, const ofd_text_line &b) { return a.box.x0 < b.box.x0; };
    std::stable_sort(lines.begin(), lines.end(), higher);
    for (size_t first = 0, i = 1; i <= lines.size(); ++i)
        if (i == lines.size() || !inOneRow(lines[first].box, lines[i].box)) {
            std::stable_sort(lines.begin() + long(first), lines.begin() + long(i), further);
            first = i;
        }
}

static std::vector<ofd_text_line> readingOrder(const std::vector<ofd_text_line> &lines)
{
    std::vector<Flow> flows;
    for (size_t i = 0; i < lines.size(); ++i) {
        const bool goesUp = i && lines[i].box.y1 < lines[i - 1].box.y0 + 0.1f;
        const bool goesBack = i && inOneRow(lines[i - 1].box, lines[i].box)
            && lines[i].box.x1 < lines[i - 1].box.x0;
        if (!i || goesUp || goesBack || !lines[i].level || !lines[i - 1].level)
            flows.push_back({ i, i, flows.size() });
        flows.back().end = i + 1;
    }
    // Columns of text are few and long. Many short ones are those of a form, which is read row by row.
    if (flows.size() > 5 && lines.size() < flows.size() * 8) {
        std::vector<ofd_text_line> result = lines;
        const auto end = std::stable_partition(
            result.begin(), result.end(), [](const ofd_text_line &line) { return line.level; });
        std::vector<ofd_text_line> level(result.begin(), end);
        sortByRows(level);
        std::copy(level.begin(), level.end(), result.begin());
        return result;
    }
    if (flows.size() < 2 || flows.size() > 400)
        return lines;
    for (size_t i = 1; i < flows.size(); ++i)
        for (size_t k = 0; k < i; ++k)
            if (flows[k].group != flows[i].group && alternate(lines, flows[k], flows[i])) {
                const size_t from = std::max(flows[i].group, flows[k].group),
                             to = std::min(flows[i].group, flows[k].group);
                for (Flow &flow : flows)
                    if (flow.group == from)
                        flow.group = to;
            }
    std::vector<ofd_text_line> result;
    for (size_t group = 0; group < flows.size(); ++group) {
        std::vector<ofd_text_line> members;
        int count = 0;
        for (const Flow &flow : flows)
            if (flow.group == group) {
                members.insert(
                    members.end(), lines.begin() + long(flow.first), lines.begin() + long(flow.end));
                ++count;
            }
        if (count > 1)
            sortByRows(members);
        result.insert(result.end(), members.begin(), members.end());
    }
    return result;
}

void ofd_finish_text(kwpw_text *text)
{
    auto &lines = text->lines;
    lines.erase(
        std::remove_if(lines.begin(), lines.end(), [](const ofd_text_line &line) { return line.count == 0; }),
        lines.end());
    lines = readingOrder(lines);
    std::vector<kwpw_char> chars;
    chars.reserve(text->chars.size());
    for (ofd_text_line &line : lines) {
        line.direction = directionOf(text, line);
        const int first = int(chars.size());
        for (int i = line.first; i < line.first + line.count; ++i) {
            chars.push_back(text->chars[size_t(i)]);
            chars.back().index = int(chars.size()) - 1;
        }
        line.first = first;
    }
    text->chars.swap(chars);
}

void ofd_page_drop_text(kwpw_text *text) { delete text; }

// ---- OFD pages ----

namespace {

struct Reader {
    ofd_page *page;
    kwpw_text *text;
    fz_rect visible; // the page, in shown millimetres
    int budget;      // objects that may still be read
};

} // namespace

static bool isFullWidth(int code)
{
    return (code >= 0x2e80 && code < 0xa4d0) || (code >= 0xac00 && code < 0xd7a4)
        || (code >= 0xf900 && code < 0xfb00) || (code >= 0xff00 && code < 0xfff0) || code >= 0x20000;
}

// The room that a character takes in its line, as the reader sees it: from 5/6 of the size above the baseline
// to 1/6 below, turned with the character.
static fz_rect charBox(const ofd_text_style &style, const ofd_glyph &glyph)
{
    const float size = style.size;
    float width = glyph.advance * glyph.stretch + 2 * glyph.indent;
    if (width <= 0 || isFullWidth(glyph.unicode))
        width = (glyph.unicode < 128 ? size / 2 : size) * style.hscale;
    const fz_rect upright = { 0, -size * 5 / 6, width, size / 6 };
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
    const fz_matrix matrix = fz_concat(
        fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), fz_translate(box.x, box.y)), parent);
    const fz_rect clip = fz_intersect_rect(fz_transform_rect(ofd_box_rect(box), parent), reader.visible);
    const int id = ofd_int_attribute(element, "ID", 0);
    ofd_begin_text_line(reader.text,
        layout->style.char_direction == 0 && matrix.a > 0 && matrix.d > 0 && !matrix.b && !matrix.c);
    for (const ofd_glyph &glyph : layout->glyphs) {
        if (glyph.unicode < 0)
            continue;
        const fz_rect shown = fz_transform_rect(charBox(layout->style, glyph), matrix);
        const float x = (shown.x0 + shown.x1) / 2, y = (shown.y0 + shown.y1) / 2;
        // What lies outside is not seen, so it can neither be found nor copied.
        if (x >= clip.x0 && x < clip.x1 && y >= clip.y0 && y < clip.y1)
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
    const ofd_box box = ofd_parse_box(fz_xml_att(element, "Boundary"));
    const fz_matrix matrix = fz_concat(
        fz_concat(ofd_parse_ctm(fz_xml_att(element, "CTM")), fz_translate(box.x, box.y)), parent);
    readObjects(ctx, reader, fz_xml_down(fz_xml_find_down(unit, "Content")), matrix, depth);
}

static void readObjects(fz_context *ctx, Reader &reader, ofd_xml *first, fz_matrix matrix, int depth)
{
    for (ofd_xml *element = first; element && reader.budget > 0; element = fz_xml_next(element)) {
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
            if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER)
                fz_rethrow(ctx);
            fz_warn(ctx, "text object left out: %s", fz_caught_message(ctx));
        }
    }
}

static void readPage(fz_context *ctx, Reader &reader, ofd_xml *root, fz_matrix matrix)
{
    for (ofd_xml *node = fz_xml_down(root); node; node = fz_xml_next(node)) {
        if (fz_xml_is_tag(node, "Content"))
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

static Reader newReader(ofd_page *page)
{
    const fz_rect shown = fz_transform_rect(ofd_box_rect(page->fix->boxes[BOX_PHYSICAL]), page->fix->matrix);
    return { page, new kwpw_text, shown, 200000 };
}

kwpw_text *ofd_page_read_text(fz_context *ctx, ofd_page *page)
{
    if (!page || !page->fix || !page->doc)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "no page");
    ofd_entry *entry = ofd_read_page_content(ctx, page);
    if (!entry)
        ofd_throw(ctx, OFD_ERROR_NO_PART, "page entry not exist, uri: %s", page->fix->path.c_str());
    Reader reader = newReader(page);
    fz_try(ctx) readPage(ctx, reader, entry->xml, page->fix->matrix);
    fz_always(ctx) ofd_drop_entry(ctx, entry);
    fz_catch(ctx)
    {
        delete reader.text;
        fz_rethrow(ctx);
    }
    ofd_finish_text(reader.text);
    return reader.text;
}

// ---- pointing ----

static const float reach = 1.059f;

static bool holds(fz_rect box, fz_point point, float margin)
{
    return point.x >= box.x0 - margin && point.x <= box.x1 + margin && point.y >= box.y0 - margin
        && point.y <= box.y1 + margin;
}

const kwpw_char *ofd_text_char_at(const kwpw_text *text, fz_point point)
{
    // A neighbour's margin never wins over the character that is really there.
    for (const float margin : { 0.0f, reach })
        for (const ofd_text_line &line : text->lines)
            for (int i = line.first; holds(line.box, point, margin) && i < line.first + line.count; ++i)
                if (holds(boxOf(text->chars[size_t(i)]), point, margin))
                    return &text->chars[size_t(i)];
    return nullptr;
}

bool ofd_is_point_on_text(const kwpw_text *text, fz_point point)
{
    return std::any_of(text->lines.begin(), text->lines.end(),
        [point](const ofd_text_line &line) { return holds(line.box, point, reach); });
}

// Beside a line belongs to that line, however near the line above is.
static float distanceTo(const ofd_text_line &line, fz_point point)
{
    const float x = std::max({ line.box.x0 - point.x, point.x - line.box.x1, 0.0f });
    const float y = std::max({ line.box.y0 - point.y, point.y - line.box.y1, 0.0f });
    return line.direction.x ? y * 20 + x : x * 20 + y;
}

int ofd_text_position(const kwpw_text *text, fz_point point)
{
    if (text->lines.empty())
        return 0;
    fz_rect all = text->lines[0].box;
    for (const ofd_text_line &line : text->lines)
        all = fz_union_rect(all, line.box);
    if (point.y < all.y0 - reach)
        return 0;
    if (point.y > all.y1 + reach)
        return int(text->chars.size());
    const ofd_text_line *nearest = &text->lines[0];
    for (const ofd_text_line &line : text->lines)
        if (distanceTo(line, point) < distanceTo(*nearest, point))
            nearest = &line;
    const auto along = [&](float x, float y) { return x * nearest->direction.x + y * nearest->direction.y; };
    int position = nearest->first;
    for (int i = nearest->first; i < nearest->first + nearest->count; ++i) {
        const ofd_box &box = text->chars[size_t(i)].box;
        if (along(box.x + box.w / 2, box.y + box.h / 2) <= along(point.x, point.y))
            position = i + 1;
    }
    return position;
}
