/*
 * Turns pages of a PDF into an OFD document whose widgets are form fields. The pages are made
 * first, then each page with usable widgets gets a form: addField describes a widget as an XML
 * element, filled in by readButton or readText, and hands its text to ofd_set_field. The fields
 * are drawn once, after the last page. A Field carries the context, page, widget and numbers
 * through the put functions, which write attributes into its box. kw_pdf_is_form tells beforehand
 * whether a PDF has fields and no filled signature.
 */
#include "engine/pdf/form_template.h"

#include "engine/fitz/util.h"
#include "engine/ofd/edit/form_fill.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/write/device.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/fonts.h"
#include "engine/pdf/make_ofd.h"

#include <cmath>
#include <cstring>

namespace {

// One field on its way from a page to a form.
struct Field {
    fz_context *ctx;
    pdf_page *page;
    pdf_annot *widget;
    int number, page_number; // index among the page's fields; from 1
    // Null until addField makes the element; what writes attributes has to run after that.
    ofd_xml *box;

    void set(const char *name, const char *value) const { kw_xml_set_attribute(ctx, box, name, value); }
    void set(const char *name, const std::string &value) const { set(name, value.c_str()); }
};

// Names become those of elements. Letters of other scripts stay.
std::string elementName(const char *name)
{
    // Works on bytes: negative ones belong to letters outside ASCII and pass. "First name" becomes
    // "First_name". A name may not begin with a digit, dash or dot, so "1st" becomes "_1st", and
    // an empty one "_".
    std::string clean = name;
    for (char &c : clean)
        if (c >= 0 && !isalnum(c) && !strchr("-._", c))
            c = '_';
    return !clean.empty() && (clean[0] < 0 || isalpha(clean[0]) || clean[0] == '_') ? clean : "_" + clean;
}

void putName(const Field &field, const char *kind, bool numbered)
{
    // Field 3 named "City" gets the reference "City_3" and the custom name "City" if numbered,
    // else "City" for both. Without a name a text field is "text_3" in both, since the number is
    // already in it.
    const std::string number = std::to_string(field.number);
    char *name = nullptr;
    fz_var(name);
    fz_try(field.ctx) name = pdf_field_name(field.ctx, pdf_annot_obj(field.ctx, field.widget));
    // A name that cannot be read counts as none.
    fz_catch(field.ctx) name = nullptr;
    const bool named = name && *name;
    const std::string custom = named ? elementName(name) : kind + ("_" + number);
    const std::string reference = named && numbered ? custom + "_" + number : custom;
    field.set("DataRef", reference);
    field.set("CustomDataName", custom);
    field.set("CustomTagName", "/ofd_designer/" + reference);
    // Looks at the raw name, as elementName turns "@" into "_". readText asks for this attribute
    // afterwards.
    if (name && numbered && (strstr(name, "@Sign") || !strcmp(name, "Sign")))
        field.set("is_seal", "true");
    fz_free(field.ctx, name);
}

void putBoundary(const Field &field, float margin)
{
    // The page's corner is moved to 0,0 before scaling, so pages whose box starts elsewhere fit
    // too.
    const fz_rect origin = fz_bound_page(field.ctx, &field.page->super);
    const fz_rect rect = fz_transform_rect(pdf_bound_widget(field.ctx, field.widget),
        fz_concat(fz_translate(-origin.x0, -origin.y0), fz_scale(OFD_MM, OFD_MM)));
    const auto rounded = [](float value) { return std::round(value * 1e4f) / 1e4f; };
    // The margin moves the left and top edges outward, while right and bottom stay: with margin 1,
    // a span from 10 to 20 starts at 9 and is 11 wide.
    field.set("Boundary",
        ofd_numbers_text({ rounded(rect.x0 - margin), rounded(rect.y0 - margin),
            rounded(rect.x1 - rect.x0 + margin), rounded(rect.y1 - rect.y0 + margin) }));
}

// The resource that the text is set in: of "/F1 12 Tf 0 g" the font F1.
pdf_obj *fontOf(const Field &field)
{
    fz_context *ctx = field.ctx;
    pdf_obj *widget = pdf_annot_obj(ctx, field.widget);
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, field.page->doc), "Root/AcroForm");
    // The field or its parents come first, the setting for the whole form after them.
    pdf_obj *setting = pdf_dict_get_inheritable(ctx, widget, PDF_NAME(DA));
    const char *text = pdf_to_text_string(ctx, setting ? setting : pdf_dict_get(ctx, form, PDF_NAME(DA)));
    // Finds the operator, then steps back to the slash before it. Without " Tf" start is null;
    // without a slash it ends at the beginning of the text, where sscanf finds no match. Either
    // way there is no font.
    const char *end = strstr(text, " Tf"), *start = end;
    while (start && start > text && *start != '/')
        --start;
    char name[64] = "";
    if (!start || sscanf(start, "/%63s", name) != 1)
        return nullptr;
    // The first place that knows the name wins: the field's resources, then the form's, then those
    // of its drawn appearance.
    pdf_obj *const places[] = { pdf_dict_get_inheritable(ctx, widget, PDF_NAME(DR)),
        pdf_dict_get(ctx, form, PDF_NAME(DR)), pdf_dict_getp(ctx, widget, "AP/N/Resources") };
    for (pdf_obj *resources : places)
        if (pdf_obj *font = pdf_dict_gets(ctx, pdf_dict_get(ctx, resources, PDF_NAME(Font)), name))
            return font;
    return nullptr;
}

void putFont(const Field &field)
{
    // What stays if no font is found. In that case the family alone is written, so the weight 0
    // doesn't get out.
    kw_pdf_font_style style = { "宋体", 0, false, false };
    pdf_obj *font = fontOf(field);
    if (font)
        kw_pdf_read_font_style(field.ctx, font, &style);
    field.set("FontName", style.family);
    if (!font)
        return;
    field.set("Italic", style.italic ? "true" : "false");
    field.set("Weight", std::to_string(style.weight));
    field.set("Mono", style.mono ? "true" : "false");
}

void putStyle(const Field &field)
{
    const char *font = nullptr;
    float size = 0, color[4] = {}, rgb[3] = {};
    int count = 0;
    fz_try(field.ctx) pdf_annot_default_appearance(field.ctx, field.widget, &font, &size, &count, color);
    fz_catch(field.ctx) count = 0;
    // The number of components tells the colour space. A count of 0 also ends up at CMYK, but then
    // nothing is converted and the text stays black.
    fz_colorspace *const space = count == 1 ? fz_device_gray(field.ctx)
        : count == 3                        ? fz_device_rgb(field.ctx)
                                            : fz_device_cmyk(field.ctx);
    if (count > 0)
        fz_convert_color(
            field.ctx, space, color, fz_device_rgb(field.ctx), rgb, nullptr, fz_default_color_params);
    const char *const sides[] = { "Left", "Center", "Right" };
    // Clamped because it picks from three names, and a file may hold any number.
    const int side = fz_clampi(pdf_annot_quadding(field.ctx, field.widget), 0, 2);
    const int flags = pdf_annot_field_flags(field.ctx, field.widget);
    putFont(field);
    if (rgb[0] > 0 || rgb[1] > 0 || rgb[2] > 0) // text is black by itself
        field.set("FontColor",
            ofd_numbers_text(
                { std::round(rgb[0] * 255), std::round(rgb[1] * 255), std::round(rgb[2] * 255) }));
    // Size 0 leaves the choice to the reader in PDF. The form then gets 14 points as a size to
    // start from, with AutoZoom on.
    field.set("FontSize", ofd_numbers_text({ std::round((size > 0 ? size : 14) * OFD_MM * 1e4f) / 1e4f }));
    field.set("WordWrap", flags & PDF_TX_FIELD_IS_MULTILINE ? "true" : "false");
    field.set("AutoZoom", size > 0 ? "false" : "true"); // such text fits its field
    field.set("VerticalAlign", "Top");
    field.set("HorizontalAlign", sides[side]);
}

pdf_obj *optionsOf(const Field &field)
{
    // Options may stand on a parent of the widget. Where there are none, the array calls on the
    // result count 0.
    return pdf_dict_get_inheritable(field.ctx, pdf_annot_obj(field.ctx, field.widget), PDF_NAME(Opt));
}

// Where each option has a name beside what it shows, that is the value; readers see the latter.
bool areNamed(fz_context *ctx, pdf_obj *options)
{
    // A plain string has array length 0, so one such option makes the answer false. An empty list
    // counts as named, which does no harm as there is nothing to translate or write.
    for (int i = 0; i < pdf_array_len(ctx, options); ++i)
        if (pdf_array_len(ctx, pdf_array_get(ctx, options, i)) < 2)
            return false;
    return true;
}

// Where only some have a name, all are known by what they show.
const char *chosen(const Field &field, const char *value)
{
    // Has to agree with putOptions, or the value would match none of the options written there. If
    // all are named, the name is kept. With the options [a Apple] and Pear, "a" becomes "Apple",
    // while "Pear" is returned as it came.
    fz_context *ctx = field.ctx;
    pdf_obj *const options = optionsOf(field);
    if (areNamed(ctx, options))
        return value;
    for (int i = 0; i < pdf_array_len(ctx, options); ++i) {
        pdf_obj *option = pdf_array_get(ctx, options, i);
        if (pdf_array_len(ctx, option) > 1 && !strcmp(pdf_array_get_text_string(ctx, option, 0), value))
            return pdf_array_get_text_string(ctx, option, 1);
    }
    return value;
}

void putOptions(const Field &field, bool open)
{
    fz_context *ctx = field.ctx;
    pdf_obj *const options = optionsOf(field);
    const int count = pdf_array_len(ctx, options);
    const bool named = areNamed(ctx, options);
    ofd_xml *list = kw_xml_append_child(
        ctx, field.box, "Opt", kw_xml_new_attribute(ctx, "num", std::to_string(count).c_str()));
    if (open)
        kw_xml_set_attribute(ctx, list, "Open", "true");
    for (int i = 0; i < count; ++i) {
        pdf_obj *option = pdf_array_get(ctx, options, i);
        const char *shown = pdf_to_text_string(
            ctx, pdf_is_array(ctx, option) ? pdf_array_get(ctx, option, 1) : option);
        ofd_xml *value = kw_xml_append_child(
            ctx, list, "value", kw_xml_new_attribute(ctx, "order", std::to_string(i).c_str()));
        if (named)
            kw_xml_set_attribute(ctx, value, "Shown", shown);
        // With all options named, [a Apple] is written as the text "a" with Shown "Apple".
        // Otherwise the text is what people see, and Shown is left out.
        kw_xml_set_text(ctx, value, named ? pdf_array_get_text_string(ctx, option, 0) : shown);
    }
}

bool isOn(const Field &field)
{
    // The state for "on" has a name of the file's own choosing, so whatever isn't Off is on. No
    // state at all is off.
    pdf_obj *state = pdf_dict_get(field.ctx, pdf_annot_obj(field.ctx, field.widget), PDF_NAME(AS));
    return state && !pdf_name_eq(field.ctx, state, PDF_NAME(Off));
}

void readButton(const Field &field, int type)
{
    putBoundary(field, 1);
    // Not numbered, so buttons of one name, such as a radio group, share one reference.
    putName(field, "check", false);
    const bool radio = type == PDF_WIDGET_TYPE_RADIOBUTTON;
    // A push button has no mark to choose, and goes without these three.
    if (type != PDF_WIDGET_TYPE_BUTTON) {
        field.set("GlyphsIndex", radio ? "8" : "3");
        field.set("Symbol", radio ? "." : "√");
        field.set("ButtonType", radio ? "1" : "0");
    }
    field.set("Checked", isOn(field) ? "true" : "false");
    field.set("Value", isOn(field) ? "true" : "false");
    field.set("DrawAP", "true");
    // Of the mark's letter, for programs that write one.
    field.set("FontName", "gou.ttf");
    field.set("Italic", "false");
    field.set("Mono", "false");
    field.set("FontSize", "4.23333");
    field.set("AutoZoom", "true");
    field.set("VerticalAlign", "Middle");
    field.set("HorizontalAlign", "Center");
}

// PDF documents end lines as they like.
std::string withPlainLines(std::string text)
{
    // The pair is replaced as one, so "a\r\nb\rc" becomes "a\nb\nc" without an empty line. A "\r"
    // at the very end compares as a single character.
    for (size_t at = 0; (at = text.find('\r', at)) != std::string::npos; ++at)
        text.replace(at, text.compare(at, 2, "\r\n") ? 1 : 2, "\n");
    return text;
}

// Several chosen options are lines of the value.
void putValue(const Field &field)
{
    fz_context *ctx = field.ctx;
    pdf_obj *value = pdf_dict_get_inheritable(ctx, pdf_annot_obj(ctx, field.widget), PDF_NAME(V));
    const int count = pdf_array_len(ctx, value);
    if (!pdf_is_array(ctx, value)) {
        // The field's picture knows a secret as asterisks, and a choice by what people read.
        const char *text = pdf_widget_type(ctx, field.widget) == PDF_WIDGET_TYPE_TEXT
            ? pdf_annot_field_value(ctx, field.widget)
            : chosen(field, pdf_to_text_string(ctx, value));
        // An empty value writes no attribute.
        if (text && *text)
            field.set("Value", withPlainLines(text));
        return;
    }
    fz_buffer *text = fz_new_buffer(ctx, 64);
    fz_try(ctx)
    {
        // Each option is translated by itself before joining: with the options [a Apple], [b Plum]
        // and Pear, the chosen a and b give "Apple" and "Plum" on two lines.
        for (int i = 0; i < count; ++i)
            fz_append_printf(
                ctx, text, "%s%s", i ? "\n" : "", chosen(field, pdf_array_get_text_string(ctx, value, i)));
        field.set("Value", fz_string_from_buffer(ctx, text));
    }
    fz_always(ctx) fz_drop_buffer(ctx, text);
    fz_catch(ctx) fz_rethrow(ctx);
}

void readText(const Field &field, int type)
{
    const bool choice = type != PDF_WIDGET_TYPE_TEXT;
    putBoundary(field, 0);
    // Before the test for is_seal, which this call may set. A seal gets no text style, but keeps
    // its place, name and value.
    putName(field, choice ? "combo" : "text", !choice);
    if (!fz_xml_att(field.box, "is_seal"))
        putStyle(field);
    putValue(field);
    if (choice)
        putOptions(field, type == PDF_WIDGET_TYPE_LISTBOX);
}

// Adds the widget to the form, if it is a field that people fill in.
void addField(fz_context *ctx, kwpw_template *form, Field field)
{
    // The field comes by value, so the box set here doesn't reach the caller's copy. Types other
    // than these, signatures among them, add nothing.
    const int type = pdf_widget_type(ctx, field.widget);
    const bool button = type == PDF_WIDGET_TYPE_BUTTON || type == PDF_WIDGET_TYPE_CHECKBOX
        || type == PDF_WIDGET_TYPE_RADIOBUTTON;
    const bool choice = type == PDF_WIDGET_TYPE_COMBOBOX || type == PDF_WIDGET_TYPE_LISTBOX;
    if (!button && !choice && type != PDF_WIDGET_TYPE_TEXT)
        return;
    ofd_xml *element = kw_xml_new_element(ctx, nullptr, "Field", nullptr);
    fz_buffer *text = nullptr;
    // Set inside fz_try and dropped in fz_always, which also runs when the element fails halfway.
    fz_var(text);
    fz_try(ctx)
    {
        field.box = kw_xml_append_child(ctx, element, button ? "CheckBox" : "TextBox", nullptr);
        if (button)
            readButton(field, type);
        else
            readText(field, type);
        field.set("PageNo", std::to_string(field.page_number));
        field.set("ID", std::to_string(field.number));
        field.set("FixedNode", "false");
        text = kw_xml_element_to_buffer(ctx, element);
        // A field that is refused raises, so the whole document fails rather than lacking a field
        // unnoticed.
        if (!text || !ofd_set_field(ctx, form, nullptr, fz_string_from_buffer(ctx, text)))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "a form field cannot be written");
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, text);
        kw_drop_xml_tree(ctx, element);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Asked both when looking for the first field and when adding them, so that a form is opened just
// where a widget passes.
bool isField(fz_context *ctx, pdf_annot *widget)
{
    return kw_pdf_is_filled_in(ctx, widget) && !kw_pdf_is_turned(ctx, widget);
}

bool addFields(fz_context *ctx, ofd_document *made, int number, pdf_page *page)
{
    // The search moves its own pointer; widget stays at the first one for the loop below.
    pdf_annot *widget = pdf_first_widget(ctx, page), *filled = widget;
    while (filled && !isField(ctx, filled))
        filled = pdf_next_widget(ctx, filled);
    if (!filled)
        return false;
    kwpw_template *form = ofd_open_form(ctx, made, number);
    if (!form)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "a page cannot become a form");
    fz_try(ctx)
    {
        // Skipped widgets count too: if the second of three is hidden, the others have the numbers
        // 0 and 2.
        for (int i = 0; widget; widget = pdf_next_widget(ctx, widget), ++i)
            if (isField(ctx, widget))
                addField(ctx, form, { ctx, page, widget, i, number, nullptr });
    }
    fz_always(ctx) ofd_drop_form(form);
    fz_catch(ctx) fz_rethrow(ctx);
    return true;
}

} // namespace

bool kw_pdf_is_form(fz_context *ctx, pdf_document *pdf)
{
    struct Found {
        bool fields, seal;
    } found = { false, false };
    // The walk hands down the field type, so a kid without its own is judged by its parent's.
    pdf_obj *names[2] = { PDF_NAME(FT), nullptr }, *type[2] = { nullptr, nullptr };
    pdf_obj *fields = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
    // A node with no type, its own or inherited, counts as a field. A signature without a value
    // counts as neither, so a text field beside an unsigned signature still makes a form, and a
    // signed one prevents it.
    const auto look = [](fz_context *ctx, pdf_obj *field, void *user, pdf_obj **type) {
        Found *const found = static_cast<Found *>(user);
        if (!type[0] || !pdf_name_eq(ctx, type[0], PDF_NAME(Sig)))
            found->fields = true;
        else if (pdf_dict_get_inheritable(ctx, field, PDF_NAME(V)))
            found->seal = true;
    };
    pdf_walk_tree(ctx, fields, PDF_NAME(Kids), look, nullptr, &found, names, type);
    return found.fields && !found.seal;
}

ofd_document *kw_pdf_new_form_template(
    fz_context *ctx, pdf_document *pdf, const std::vector<int> &pages, int making)
{
    ofd_document *made = ofd_new_document_of_pages(ctx, &pdf->super, pages, making | MAKE_WITHOUT_FIELDS);
    fz_try(ctx)
    {
        bool forms = false;
        for (size_t i = 0; i < pages.size(); ++i) {
            // The list counts pages from 1, MuPDF from 0. The new page's number is its place in
            // the list: for pages 5 and 2, the fields of page 5 go to page 1.
            pdf_page *page = pdf_load_page(ctx, pdf, pages[i] - 1);
            fz_try(ctx) forms |= addFields(ctx, made, int(i) + 1, page);
            fz_always(ctx) fz_drop_page(ctx, &page->super);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        // A result other than 0 is a failure. Without any form there is nothing to draw, and the
        // plain document is returned.
        if (forms && ofd_draw_forms(ctx, made))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "form fields cannot be drawn");
    }
    fz_catch(ctx)
    {
        // Until it is returned the document belongs to this function; afterwards the caller drops
        // it.
        fz_drop_document(ctx, &made->super);
        fz_rethrow(ctx);
    }
    return made;
}
