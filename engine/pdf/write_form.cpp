/*
 * Turns the fields of a package's form page into PDF form fields. kw_open_page_form copies the
 * page and moves the objects that lie within a field out of the copy, so that `rest` and the looks
 * of the fields can be drawn apart. kw_pdf_write_field then makes a widget for one field, with its
 * picture, value and style, and hangs it onto the page and into the form. Buttons of one choice
 * share a parent field, which is kept in `choices` until kw_drop_page_form. The references in the
 * form must be dropped there, after the last field is written.
 */
#include "engine/pdf/write_form.h"

#include "engine/ofd/edit/form_fill.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

bool isButton(ofd_xml *field) { return fz_xml_is_tag(field, "CheckBox"); }
bool isOneOfSeveral(ofd_xml *field) { return ofd_text(fz_xml_att(field, "ButtonType")) == "1"; }

// ---- reading ----

// The layer that shows the fields, or null.
ofd_xml *layerOf(ofd_xml *page, ofd_xml *form)
{
    return kw_xml_find_child_by_attribute(
        fz_xml_find_down(page, "Content"), "ID", fz_xml_att(form, "FieldLayer"));
}

// Each object stands within its field.
void takeObjects(fz_context *ctx, ofd_xml *from, ofd_xml *to, const ofd_box &box)
{
    // The next object is fetched before the present one moves to another parent, which changes its
    // neighbours.
    for (ofd_xml *object = fz_xml_down(from), *next; object; object = next) {
        next = fz_xml_next(object);
        const ofd_box place = ofd_parse_box(fz_xml_att(object, "Boundary"));
        // The centre decides, so an object may stick out a little. For a field at 20 30 that is 40
        // wide and 8 high, an object with Boundary 22 31 10 6 has its centre at 27 34, which is 7
        // and 4 within the field: it is taken. What one field has taken, a later one no longer
        // finds.
        const float x = place.x + place.w / 2 - box.x, y = place.y + place.h / 2 - box.y;
        if (x >= 0 && x <= box.w && y >= 0 && y <= box.h)
            kw_xml_attach(ctx, to, object);
    }
}

void addField(fz_context *ctx, ofd_page *page, kw_page_form *form, ofd_xml *field)
{
    const ofd_box box = ofd_field_box(field);
    // A button that does something, such as to send the form, has nothing to be filled in.
    if (!fz_xml_att(field, "Boundary") || ofd_box_is_empty(box)
        || (isButton(field) && !fz_xml_att(field, "ButtonType")))
        return;
    ofd_xml *looks = kw_xml_new_element(ctx, "ofd", "Page", nullptr);
    ofd_xml *layer = kw_xml_append_child(
        ctx, kw_xml_append_child(ctx, looks, "Content", nullptr), "Layer", nullptr);
    takeObjects(ctx, layerOf(form->rest, form->file->xml), layer, box);
    // A button that is off may have no mark on the page, but its picture for the state "on" needs
    // one.
    if (isButton(field) && !fz_xml_down(layer))
        ofd_add_mark(ctx, layer, field);
    form->fields.push_back(
        { field, looks, fz_transform_rect(ofd_box_rect(box), ofd_page_to_device(page, fz_identity)) });
}

// ---- writing ----

void putName(fz_context *ctx, pdf_obj *dict, ofd_xml *field)
{
    const char *name = fz_xml_att(field, "CustomDataName");
    char text[256];
    fz_strlcpy(text, name && *name ? name : ofd_text(fz_xml_att(field, "DataRef")).c_str(), sizeof text);
    // So "a.b" becomes "a_b". In a PDF form a full name is made of the partial names with points
    // between them.
    for (char *point = text; (point = strchr(point, '.'));) // which would divide the names of groups
        *point = '_';
    pdf_dict_put_text_string(ctx, dict, PDF_NAME(T), *text ? text : "field");
}

void putStyle(fz_context *ctx, pdf_obj *dict, ofd_xml *field)
{
    int rgb[3] = {};
    const char *color = fz_xml_att(field, "FontColor"), *side = fz_xml_att(field, "HorizontalAlign");
    // A colour with fewer than three numbers becomes black as a whole, rather than keeping those
    // that were read.
    if (color && sscanf(color, "%d %d %d", rgb, rgb + 1, rgb + 2) != 3)
        memset(rgb, 0, sizeof rgb);
    const double size = ofd_is_true(fz_xml_att(field, "AutoZoom"))
        ? 0 // such text fits its field
        : std::round(ofd_float_attribute(field, "FontSize", 0) * 720 / 25.4) / 10;
    char text[80];
    fz_snprintf(
        text, sizeof text, "/Helv %g Tf %g %g %g rg", size, rgb[0] / 255.0, rgb[1] / 255.0, rgb[2] / 255.0);
    // The string names the font as Helv, which has to be in the form's resources; ensureFont()
    // sees to that before.
    pdf_dict_put_string(ctx, dict, PDF_NAME(DA), text, strlen(text));
    pdf_dict_put_int(ctx, dict, PDF_NAME(Q),
        side && !strcmp(side, "Center")      ? 1
            : side && !strcmp(side, "Right") ? 2
                                             : 0);
}

// Several chosen options are lines of the value.
void putChosen(fz_context *ctx, pdf_obj *dict, const char *value)
{
    pdf_obj *list = pdf_dict_put_array(ctx, dict, PDF_NAME(V), 4);
    // Steps over the line break, but stays on the terminating zero, which ends the loop. "A\nB"
    // gives two entries, "A\n" one, and an empty line in between gives an empty entry.
    for (const char *end; *value; value = end + (*end == '\n')) {
        end = value + strcspn(value, "\n");
        char line[1024];
        // The size counts the zero, so a line is cut at its own end or at that of the buffer,
        // whichever comes first.
        fz_strlcpy(line, value, std::min(sizeof line, size_t(end - value) + 1));
        pdf_array_push_text_string(ctx, list, line);
    }
}

void putText(fz_context *ctx, pdf_obj *dict, ofd_xml *field)
{
    ofd_xml *options = fz_xml_find_down(field, "Opt");
    const char *value = fz_xml_att(field, "Value");
    const bool open = ofd_is_true(fz_xml_att(options, "Open")),
               several = open && value && strchr(value, '\n');
    int flags = ofd_is_true(fz_xml_att(field, "WordWrap")) ? PDF_TX_FIELD_IS_MULTILINE : 0;
    // An open list becomes a list box, a closed one a combo box. Several choices are allowed only
    // if the value already holds more than one line; a text field keeps the flag for its lines
    // instead.
    if (options)
        flags = !open ? PDF_CH_FIELD_IS_COMBO : several ? PDF_CH_FIELD_IS_MULTI_SELECT : 0;
    pdf_dict_put(ctx, dict, PDF_NAME(FT), options ? PDF_NAME(Ch) : PDF_NAME(Tx));
    pdf_dict_put_int(ctx, dict, PDF_NAME(Ff), flags);
    putStyle(ctx, dict, field);
    if (several)
        putChosen(ctx, dict, value);
    else if (value && *value)
        pdf_dict_put_text_string(ctx, dict, PDF_NAME(V), value);
    pdf_obj *list = options ? pdf_dict_put_array(ctx, dict, PDF_NAME(Opt), 8) : nullptr;
    for (ofd_xml *option = fz_xml_find_down(options, "value"); option;
         option = fz_xml_find_next(option, "value")) {
        const char *own = kw_xml_get_text(option), *shown = fz_xml_att(option, "Shown");
        // An option with a text of its own to show becomes a pair, first the value and then the
        // text; otherwise the value is both.
        pdf_obj *to = shown ? pdf_array_push_array(ctx, list, 2) : list;
        pdf_array_push_text_string(ctx, to, own ? own : "");
        if (shown)
            pdf_array_push_text_string(ctx, to, shown);
    }
}

// A box or button has a picture for each of its states, and the value names the state.
void putButton(fz_context *ctx, pdf_obj *dict, const char *state, bool on, pdf_obj *looks)
{
    pdf_document *pdf = pdf_get_bound_document(ctx, dict);
    // The AP dictionary must already be in `dict`; kw_pdf_write_field puts it there.
    pdf_obj *states = pdf_dict_put_dict(ctx, pdf_dict_get(ctx, dict, PDF_NAME(AP)), PDF_NAME(N), 2);
    pdf_dict_puts(ctx, states, state, looks);
    fz_buffer *nothing = fz_new_buffer(ctx, 1);
    // The state Off is an empty form as large as the other picture, so that the button shows
    // nothing when it is not chosen.
    fz_try(ctx) pdf_dict_put_drop(ctx, states, PDF_NAME(Off),
        pdf_new_xobject(
            ctx, pdf, pdf_dict_get_rect(ctx, looks, PDF_NAME(BBox)), fz_identity, nullptr, nothing));
    fz_always(ctx) fz_drop_buffer(ctx, nothing);
    fz_catch(ctx) fz_rethrow(ctx);
    pdf_dict_put_name(ctx, dict, PDF_NAME(AS), on ? state : "Off");
}

// The buttons of one choice are parts of one field.
void addToChoice(
    fz_context *ctx, kw_pdf_field_copies *to, kw_page_form *form, ofd_xml *field, pdf_obj *widget)
{
    // A reference into the map, null for the first button of a choice. The field made below is
    // stored through it, and the next buttons with the same DataRef find it. If making it fails,
    // null stays, and dropping that does no harm.
    pdf_obj *&choice = form->choices[ofd_text(fz_xml_att(field, "DataRef"))];
    if (!choice) {
        pdf_obj *dict = pdf_new_dict(ctx, to->pdf, 5);
        fz_try(ctx)
        {
            pdf_dict_put(ctx, dict, PDF_NAME(FT), PDF_NAME(Btn));
            pdf_dict_put_int(
                ctx, dict, PDF_NAME(Ff), PDF_BTN_FIELD_IS_RADIO | PDF_BTN_FIELD_IS_NO_TOGGLE_TO_OFF);
            putName(ctx, dict, field);
            choice = kw_pdf_add_field(ctx, to, dict);
        }
        fz_always(ctx) pdf_drop_obj(ctx, dict);
        fz_catch(ctx) fz_rethrow(ctx);
    }
    pdf_array_push(ctx, kw_pdf_ensure_array(ctx, choice, PDF_NAME(Kids)), widget);
    pdf_dict_put(ctx, widget, PDF_NAME(Parent), choice);
    // The value of a choice is the state name of the button that is on, so AS must be set on the
    // widget before. If two are on, the one written last counts.
    if (ofd_field_is_on(field))
        pdf_dict_put(ctx, choice, PDF_NAME(V), pdf_dict_get(ctx, widget, PDF_NAME(AS)));
}

// The font that the fields name, for those who fill them in.
void ensureFont(fz_context *ctx, pdf_document *pdf)
{
    // The result is not used; the call comes before the lookup because the next lines take the
    // form for present.
    kw_pdf_form_fields(ctx, pdf);
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm");
    pdf_obj *fonts = kw_pdf_ensure_dict(ctx, kw_pdf_ensure_dict(ctx, form, PDF_NAME(DR)), PDF_NAME(Font));
    if (pdf_dict_gets(ctx, fonts, "Helv"))
        return;
    pdf_obj *font = pdf_new_dict(ctx, pdf, 4);
    // The dictionary owns the font from here on; the pointer is only borrowed to fill it.
    pdf_dict_puts_drop(ctx, fonts, "Helv", font);
    pdf_dict_put(ctx, font, PDF_NAME(Type), PDF_NAME(Font));
    pdf_dict_put(ctx, font, PDF_NAME(Subtype), PDF_NAME(Type1));
    pdf_dict_put_name(ctx, font, PDF_NAME(BaseFont), "Helvetica");
    pdf_dict_put(ctx, font, PDF_NAME(Encoding), PDF_NAME(WinAnsiEncoding));
}

} // namespace

kw_page_form *kw_open_page_form(fz_context *ctx, ofd_page *page)
{
    const std::string path = ofd_form_file(ctx, page->doc, page->fix->id);
    ofd_entry *file = path.empty() ? nullptr : ofd_read_entry(ctx, page->doc, path.c_str());
    ofd_entry *content = file && file->xml ? ofd_read_page_content(ctx, page) : nullptr;
    // Without a form file or a readable page there is nothing to separate, and either entry may
    // still be null here.
    if (!content || !content->xml) {
        ofd_drop_entry(ctx, content);
        ofd_drop_entry(ctx, file);
        return nullptr;
    }
    // The objects are moved within a copy, so the page of the package itself stays whole.
    kw_page_form *form = new kw_page_form{ file, kw_xml_copy(ctx, nullptr, content->xml), {}, {} };
    ofd_drop_entry(ctx, content);
    for (ofd_xml *field = fz_xml_down(file->xml); field; field = fz_xml_next(field))
        if (ofd_xml *box = fz_xml_down(field))
            addField(ctx, page, form, box);
    return form;
}

void kw_drop_page_form(fz_context *ctx, kw_page_form *form)
{
    if (!form)
        return;
    // The `field` elements are not dropped one by one: they belong to the tree of `file` and go
    // with it.
    for (const kw_form_field &field : form->fields)
        kw_drop_xml_tree(ctx, field.looks);
    for (const auto &choice : form->choices)
        pdf_drop_obj(ctx, choice.second);
    kw_drop_xml_tree(ctx, form->rest);
    ofd_drop_entry(ctx, form->file);
    delete form;
}

void kw_pdf_write_field(fz_context *ctx, kw_pdf_field_copies *to, kw_page_form *form,
    const kw_form_field &field, pdf_obj *page, pdf_obj *looks)
{
    const fz_rect box = pdf_dict_get_rect(ctx, page, PDF_NAME(MediaBox)), area = field.area;
    const bool choice = isButton(field.field) && isOneOfSeveral(field.field);
    pdf_obj *dict = pdf_new_dict(ctx, to->pdf, 12), *added = nullptr;
    fz_var(added);
    fz_try(ctx)
    {
        // Comes first, since the style written further down refers to the font by name.
        ensureFont(ctx, to->pdf);
        pdf_dict_put(ctx, dict, PDF_NAME(Type), PDF_NAME(Annot));
        pdf_dict_put(ctx, dict, PDF_NAME(Subtype), PDF_NAME(Widget));
        // The area counts from the top, PDF from the bottom. On a page 842 points high, an area
        // from 100 to 120 becomes 722 to 742.
        pdf_dict_put_rect(
            ctx, dict, PDF_NAME(Rect), { area.x0, box.y1 - area.y1, area.x1, box.y1 - area.y0 });
        pdf_dict_put_int(ctx, dict, PDF_NAME(F), PDF_ANNOT_IS_PRINT);
        pdf_dict_put(ctx, dict, PDF_NAME(P), page);
        pdf_dict_put_dict(ctx, dict, PDF_NAME(AP), 1);
        if (isButton(field.field)) {
            char state[16] = "Yes";
            // The name is the place of the field in the list, "1" for the first. `field` must
            // therefore be an element of form->fields itself and not a copy, or the difference of
            // the pointers means nothing.
            if (choice) // each has its own
                fz_snprintf(state, sizeof state, "%d", int(&field - form->fields.data()) + 1);
            putButton(ctx, dict, state, ofd_field_is_on(field.field), looks);
        } else {
            pdf_dict_put(ctx, pdf_dict_get(ctx, dict, PDF_NAME(AP)), PDF_NAME(N), looks);
            putText(ctx, dict, field.field);
        }
        if (choice) {
            // The widget becomes an object without being added as a field: its type, name and
            // value stand in the parent.
            added = pdf_add_object(ctx, to->pdf, dict);
            addToChoice(ctx, to, form, field.field, added);
        } else {
            if (isButton(field.field)) {
                pdf_dict_put(ctx, dict, PDF_NAME(FT), PDF_NAME(Btn));
                // Copies the state that putButton() has just set, so value and picture agree.
                pdf_dict_put(ctx, dict, PDF_NAME(V), pdf_dict_get(ctx, dict, PDF_NAME(AS)));
            }
            putName(ctx, dict, field.field);
            added = kw_pdf_add_field(ctx, to, dict);
        }
        // Both kinds must also be among the annotations of the page, or they would be part of the
        // form without being seen.
        pdf_array_push(ctx, kw_pdf_ensure_array(ctx, page, PDF_NAME(Annots)), added);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, added);
        pdf_drop_obj(ctx, dict);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
