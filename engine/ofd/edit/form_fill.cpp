/*
 * Writes values into the form files of a document and draws their fields as plain objects into one
 * layer of each page. ofd_fill_forms parses the data and, as one change, runs updateForms and then
 * stores the data; ofd_draw_forms runs updateForms alone. For a page with a form, setValues comes
 * first, since drawPage reads the values back from the form's attributes. drawPage empties the
 * layer whose ID the form file holds, so drawing again replaces the earlier objects, and hands the
 * fields to drawText or drawMark, which add objects through a Writer.
 */
#include "engine/ofd/edit/form_fill.h"

#include "engine/fitz/font_rules.h"
#include "engine/fitz/text_advances.h"
#include "engine/fitz/util.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/edit/history.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/write/add_resource.h"
#include "engine/ofd/write/page_ids.h"

#include <algorithm>
#include <cstring>

namespace {

const char layerOfFields[] = "FieldLayer"; // attribute of a form file: the layer that shows its fields

// ---- values ----

// Rows of a growing field stand one below the other.
std::string valueOf(ofd_xml *data)
{
    // Without child elements the element's own text counts. The flag, not an empty value, decides
    // on the line break, so an empty first row keeps its line.
    std::string value;
    bool rows = false;
    for (ofd_xml *row = fz_xml_down(data); row; row = fz_xml_next(row)) {
        if (!fz_xml_tag(row))
            continue;
        value += (rows ? "\n" : "") + ofd_text(kw_xml_get_text(row));
        rows = true;
    }
    return rows ? value : ofd_text(kw_xml_get_text(data));
}

// Fields may share a name, such as the buttons of one choice: each has its value in turn.
ofd_xml *dataOf(ofd_xml *data, ofd_xml *form, ofd_xml *field, const char *name)
{
    // Steps on by one element of that name for each earlier field with the same DataRef: the third
    // such field gets the third element. When the elements run out the result is null, and
    // setValues leaves the field as it is.
    ofd_xml *found = fz_xml_find_down(data, name);
    for (ofd_xml *other = fz_xml_down(form); found && other != field; other = fz_xml_next(other))
        if (ofd_text(fz_xml_att(fz_xml_down(other), "DataRef")) == name)
            found = fz_xml_find_next(found, name);
    return found;
}

void setValues(fz_context *ctx, ofd_xml *form, ofd_xml *data)
{
    for (ofd_xml *field = fz_xml_down(form); field; field = fz_xml_next(field)) {
        ofd_xml *box = fz_xml_down(field);
        const char *name = fz_xml_att(box, "DataRef");
        ofd_xml *found = name && *name ? dataOf(data, form, field, name) : nullptr;
        if (!found)
            continue;
        const std::string value = valueOf(found);
        kw_xml_set_attribute(ctx, box, "Value", value.c_str());
        // Both attributes are written because ofd_field_is_on accepts either: an old Checked of
        // true would otherwise keep the box on.
        if (fz_xml_is_tag(box, "CheckBox"))
            kw_xml_set_attribute(ctx, box, "Checked", ofd_is_true(value.c_str()) ? "true" : "false");
    }
}

// ---- drawing ----

struct Writer {
    fz_context *ctx;
    ofd_document *doc; // null for a layer that belongs to none
    ofd_xml *layer;

    ofd_xml *object(const char *tag, const ofd_box &box) const
    {
        const std::string id = std::to_string(doc ? ofd_take_unit_id(ctx, doc) : 0);
        return kw_xml_append_child(ctx, layer, tag,
            kw_xml_new_attribute_list(ctx, 2, "ID", id.c_str(), "Boundary", ofd_box_text(box).c_str()));
    }
    void set(ofd_xml *element, const char *name, std::initializer_list<float> values) const
    {
        kw_xml_set_attribute(ctx, element, name, ofd_numbers_text(values).c_str());
    }
};

// There is one advance for each character of the text, so both must grow together. width() times
// the font size gives millimetres.
struct Line {
    std::string text;
    std::vector<float> advances; // for a size of 1
    float width() const
    {
        float sum = 0;
        for (const float advance : advances)
            sum += advance;
        return sum;
    }
};

// Lines of the value, broken where they are wider than that (0: never).
std::vector<Line> linesOf(fz_context *ctx, const char *font, const char *value, float width)
{
    std::vector<Line> lines(1);
    const std::vector<float> advances = kw_text_advances(ctx, font, value);
    size_t index = 0;
    for (const char *at = value; *at && index < advances.size(); ++index) {
        int character;
        const int length = fz_chartorune(&character, at);
        // Breaks before the character that would overrun, not just at spaces: with width 3 and
        // advances of 1, "abcd" gives "abc" and "d". The 0.01 keeps rounding from breaking a line
        // that just fits.
        if (character == '\n' || (width > 0 && lines.back().width() + advances[index] > width + 0.01f))
            lines.emplace_back();
        // Control characters such as the line break are left out of the line, yet index counts
        // them to stay in step with the advances.
        if (character >= ' ') {
            lines.back().text.append(at, size_t(length));
            lines.back().advances.push_back(advances[index]);
        }
        at += length;
    }
    return lines;
}

int placeOf(const char *text, const char *first, const char *last)
{
    return text && !strcmp(text, first) ? -1 : text && !strcmp(text, last) ? 1 : 0;
}

void writeLine(const Writer &to, const Line &line, const ofd_box &box, ofd_xml *field, int font, float size,
    float x, float y)
{
    ofd_xml *object = to.object("TextObject", box);
    to.set(object, "Font", { float(font) });
    to.set(object, "Size", { size });
    if (const char *weight = fz_xml_att(field, "Weight"))
        kw_xml_set_attribute(to.ctx, object, "Weight", weight);
    if (const char *color = fz_xml_att(field, "FontColor"))
        kw_xml_append_child(to.ctx, object, "FillColor", kw_xml_new_attribute(to.ctx, "Value", color));
    ofd_xml *code = kw_xml_append_child(to.ctx, object, "TextCode", nullptr);
    to.set(code, "X", { x });
    to.set(code, "Y", { y });
    std::string steps;
    // DeltaX holds the distances between neighbouring characters, so the last advance is left out:
    // "abc" has two steps.
    for (size_t i = 0; i + 1 < line.advances.size(); ++i) {
        steps += i ? " " : "";
        ofd_append_number(&steps, double(int(line.advances[i] * size * 1000 + 0.5f)) / 1000);
    }
    if (!steps.empty() && !kw_changes_shape(line.text.c_str()))
        kw_xml_set_attribute(to.ctx, code, "DeltaX", steps.c_str());
    kw_xml_set_text(to.ctx, code, line.text.c_str());
}

// ---- options ----

// What a choice shows: the chosen option in words; of a list that stands open all options, with the lines of
// those that are chosen.
std::string shownValue(ofd_xml *field, std::vector<size_t> *chosen)
{
    const std::string value = ofd_text(fz_xml_att(field, "Value"));
    ofd_xml *options = fz_xml_find_down(field, "Opt");
    const bool open = ofd_is_true(fz_xml_att(options, "Open"));
    std::string all;
    size_t count = 0;
    for (ofd_xml *option = fz_xml_find_down(options, "value"); option;
         option = fz_xml_find_next(option, "value"), ++count) {
        const std::string own = ofd_text(kw_xml_get_text(option));
        const char *words = fz_xml_att(option, "Shown");
        const std::string shown = words ? words : own;
        // The breaks around both let only whole lines match: a value of "12" does not choose the
        // option "2". A closed choice returns at its first match; an open list goes on, as several
        // options can be chosen.
        if (("\n" + value + "\n").find("\n" + own + "\n") != std::string::npos) {
            if (!open)
                return shown;
            chosen->push_back(count);
        }
        all += (count ? "\n" : "") + shown;
    }
    return open ? all : value;
}

void putGround(const Writer &to, const ofd_box &box)
{
    // Path coordinates count from the corner of the object's own box, so the outline starts at 0 0
    // wherever the box lies.
    ofd_xml *object = to.object("PathObject", box);
    kw_xml_set_attribute(to.ctx, object, "Fill", "true");
    kw_xml_set_attribute(to.ctx, object, "Stroke", "false");
    kw_xml_append_child(to.ctx, object, "FillColor", kw_xml_new_attribute(to.ctx, "Value", "153 191 222"));
    const std::string right = ofd_numbers_text({ box.w }) + " ", down = ofd_numbers_text({ box.h }) + " ";
    const std::string path = "M 0 0 L " + right + "0 L " + right + down + "L 0 " + down + "C";
    ofd_set_child_text(to.ctx, object, "AbbreviatedData", path.c_str());
}

void drawText(const Writer &to, ofd_xml *field, ofd_box box)
{
    std::vector<size_t> chosen;
    const std::string value = shownValue(field, &chosen);
    const bool list = ofd_is_true(fz_xml_att(fz_xml_find_down(field, "Opt"), "Open"));
    const char *font = fz_xml_att(field, "FontName");
    if (value.empty() || ofd_is_true(fz_xml_att(field, "is_seal")))
        return;
    if (!font || !*font)
        font = "宋体";
    float size = ofd_float_attribute(field, "FontSize", 0);
    // Without a size, the text gets 14 points (about 4.94 mm) or four fifths of the box's height,
    // whichever is less: a box 5 high gives 4.
    size = size > 0 ? size : std::min(14 * 25.4f / 72, box.h * 0.8f);
    const float margin = std::min(0.7f, box.w / 20); // from the frame
    box.x += margin;
    box.w -= 2 * margin;
    if (list) {
        box.y += margin;
        box.h -= 2 * margin;
    }
    const bool wraps = ofd_is_true(fz_xml_att(field, "WordWrap"));
    // The advances are for size 1, so the width is divided by the size: 60 at size 4 leaves room
    // for 15. Without WordWrap, the 0 lets only breaks in the value start a line.
    std::vector<Line> lines = linesOf(to.ctx, font, value.c_str(), wraps ? box.w / size : 0);
    float widest = 0;
    for (const Line &line : lines)
        widest = std::max(widest, line.width() * size);
    // Width follows size: a line of 50 in a box of 40 takes size 5 down to 4. This must come
    // before the line height is worked out. The lines are not broken again.
    if (ofd_is_true(fz_xml_att(field, "AutoZoom")) && widest > box.w)
        size *= box.w / widest;

    const float height = size * 1.2f;
    if (list) { // as many as there is room for, with the first one that is chosen
        const size_t room = std::max<size_t>(1, size_t(box.h / height));
        const size_t first = !chosen.empty() && chosen[0] >= room ? chosen[0] : 0;
        lines.erase(lines.begin(), lines.begin() + ptrdiff_t(first));
        lines.resize(std::min(lines.size(), room));
        // The grounds are written before the text, which so lies over them. `line >= first` must
        // be tested first, as the unsigned difference would wrap around.
        for (const size_t line : chosen)
            if (line >= first && line - first < lines.size())
                putGround(to, { box.x, box.y + float(line - first) * height, box.w, height });
    }
    // Text taller than the box starts at the top, so that its beginning shows. One line of 4.8 in
    // a box 5 high starts 0.1 down.
    const float all = height * float(lines.size());
    const int across = placeOf(fz_xml_att(field, "HorizontalAlign"), "Left", "Right");
    const int down = placeOf(fz_xml_att(field, "VerticalAlign"), "Top", "Bottom");
    // A single line that its field was made for stands in the middle, whatever the field says.
    float y = all > box.h || (down < 0 && (list || lines.size() > 1)) ? 0
        : down > 0                                                    ? box.h - all
                                                                      : (box.h - all) / 2;
    const int resource = ofd_add_font_resource(
        to.ctx, to.doc, font, false, ofd_is_true(fz_xml_att(field, "Italic")));
    // placeOf gives 0 for a missing attribute too, but such a field starts at the left and is not
    // centred.
    const bool centred = fz_xml_att(field, "HorizontalAlign") && across == 0;
    for (const Line &line : lines) {
        const float room = box.w - line.width() * size;
        const float x = centred ? room / 2 : across > 0 ? room : 0;
        // The lines share one box and differ in X and Y, where Y is the baseline. An empty line
        // writes no object but still moves y on.
        if (!line.text.empty())
            writeLine(to, line, box, field, resource, size, std::max(x, 0.f), y + size * 0.95f);
        y += height;
    }
}

void drawMark(const Writer &to, ofd_xml *field)
{
    const ofd_box box = ofd_field_box(field);
    // The mark sits in a square in the middle: a box 10 by 6 gives side 6, x 2 and y 0.
    const float side = std::min(box.w, box.h), x = (box.w - side) / 2, y = (box.h - side) / 2;
    const auto at = [&](float across, float down) {
        return ofd_numbers_text({ x + side * across, y + side * down }) + " ";
    };
    // A round line without length is a dot.
    const bool dot = ofd_text(fz_xml_att(field, "ButtonType")) == "1";
    ofd_xml *object = to.object("PathObject", box);
    to.set(object, "LineWidth", { side * (dot ? 0.5f : 0.1f) });
    kw_xml_set_attribute(to.ctx, object, "Cap", "Round");
    kw_xml_set_attribute(to.ctx, object, "Join", "Round");
    const std::string path = dot ? "M " + at(0.5f, 0.5f) + "L " + at(0.501f, 0.5f)
                                 : "M " + at(0.2f, 0.52f) + "L " + at(0.42f, 0.75f) + "L " + at(0.8f, 0.25f);
    ofd_set_child_text(to.ctx, object, "AbbreviatedData", path.c_str());
}

// The layer of the page's fields, emptied or made.
ofd_xml *layerOf(fz_context *ctx, ofd_document *doc, ofd_xml *content, ofd_xml *form)
{
    const char *known = fz_xml_att(form, layerOfFields);
    ofd_xml *layer = known ? kw_xml_find_child_by_attribute(content, "ID", known) : nullptr;
    // The layer is emptied rather than removed, so it keeps its place among the page's layers; a
    // new one goes to the end.
    while (ofd_xml *object = fz_xml_down(layer))
        kw_xml_remove(ctx, object);
    if (layer)
        return layer;
    const std::string id = std::to_string(ofd_take_unit_id(ctx, doc));
    kw_xml_set_attribute(ctx, form, layerOfFields, id.c_str());
    return kw_xml_append_child(ctx, content, "Layer", kw_xml_new_attribute(ctx, "ID", id.c_str()));
}

int drawPage(fz_context *ctx, ofd_document *doc, fixpage *fix, ofd_entry *form)
{
    ofd_entry *page = ofd_change_page_content(ctx, doc, fix);
    if (!page || !page->xml) {
        ofd_drop_entry(ctx, page);
        return OFD_ERROR_NO_PART;
    }
    ofd_xml *content = ofd_ensure_element(ctx, page->xml, "Content");
    const Writer to = { ctx, doc, layerOf(ctx, doc, content, form->xml) };
    for (ofd_xml *field = fz_xml_down(form->xml); field; field = fz_xml_next(field)) {
        ofd_xml *box = fz_xml_down(field);
        const ofd_box place = ofd_parse_box(fz_xml_att(box, "Boundary"));
        if (!fz_xml_att(box, "Boundary") || ofd_box_is_empty(place))
            continue;
        // A CheckBox that is off draws nothing; its earlier mark went when the layer was emptied.
        if (!fz_xml_is_tag(box, "CheckBox"))
            drawText(to, box, place);
        else if (ofd_field_is_on(box))
            drawMark(to, box);
    }
    ofd_set_entry_state(page, ENTRY_CHANGED);
    ofd_set_entry_state(form, ENTRY_CHANGED);
    ofd_drop_entry(ctx, page);
    // Objects loaded earlier come from the old layer, so they are dropped before the page is
    // refreshed.
    if (fix->loaded)
        ofd_drop_page_objects(fix->loaded);
    ofd_refresh_page(ctx, doc, fix);
    return 0;
}

// With data, its values are set before. A form without page is left alone.
int updateForms(fz_context *ctx, ofd_document *doc, ofd_xml *data)
{
    int code = 0;
    for (size_t i = 0; i < doc->pages.size() && !code; ++i) {
        fixpage *fix = doc->pages[i];
        const std::string file = ofd_form_file(ctx, doc, fix->id);
        ofd_entry *form = file.empty() ? nullptr : ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
        if (form && form->xml) {
            // A page that the data does not name keeps its values but is still drawn anew.
            ofd_xml *values = kw_xml_find_child_by_attribute(data, "pageID", std::to_string(fix->id).c_str());
            if (values)
                setValues(ctx, form->xml, values);
            code = drawPage(ctx, doc, fix, form);
        }
        ofd_drop_entry(ctx, form);
    }
    // Drawing took new IDs, so the document's highest ID is brought up to date once, after the
    // last page. An error ends the loop and skips this.
    return code ? code : ofd_update_max_unit_id(ctx, doc);
}

} // namespace

ofd_box ofd_field_box(ofd_xml *field)
{
    const ofd_box box = ofd_parse_box(fz_xml_att(field, "Boundary"));
    if (!ofd_is_true(fz_xml_att(field, "DrawAP"))) // of a PDF form: a box that begins before its frame
        return box;
    // Moves the left and top edges in by 1 and leaves the right and bottom ones: 10 10 20 5
    // becomes 11 11 19 4.
    return { box.x + 1, box.y + 1, box.w - 1, box.h - 1 };
}

bool ofd_field_is_on(ofd_xml *field)
{
    return ofd_is_true(fz_xml_att(field, "Checked")) || ofd_is_true(fz_xml_att(field, "Value"));
}

void ofd_add_mark(fz_context *ctx, ofd_xml *layer, ofd_xml *field)
{
    // Without a document the object's ID is 0. Only marks are drawn this way, as drawText needs
    // the document for its font resource.
    drawMark({ ctx, nullptr, layer }, field);
}

int ofd_draw_forms(fz_context *ctx, ofd_document *doc)
{
    return doc && doc->active ? updateForms(ctx, doc, nullptr) : int(OFD_ERROR_ARGUMENT);
}

int ofd_fill_forms(fz_context *ctx, ofd_document *doc, const char *xml)
{
    if (!ofd_has_forms(ctx, doc))
        return OFD_ERROR_NO_PART;
    ofd_xml *data = ofd_parse_bytes(ctx, reinterpret_cast<const unsigned char *>(xml), strlen(xml));
    if (!fz_xml_is_tag(data, "QuorelOfdDesigner")) {
        kw_drop_xml_tree(ctx, data);
        return OFD_ERROR_ARGUMENT;
    }
    return kw_with(ctx, data, kw_drop_xml_tree, [=](ofd_xml *filled) {
        // Values, drawing and stored data make one change. The data is stored only after
        // updateForms has ended without an error.
        return ofd_change_as_one(ctx, doc, [=] {
            const int code = updateForms(ctx, doc, filled);
            return code ? code : ofd_set_form_data(ctx, doc, xml);
        });
    });
}
