/*
 * Turns pages into forms and keeps their fields, the list of form files and the filled-in data as
 * parts of the package. Opening a form looks its file up in the list; a page that has none first
 * gets its content moved into a background template. The fields are handles to elements in the
 * tree of the form file, so setting or removing one edits that tree and marks its entry as
 * changed. The file and its place in the list come into being with the first field that is set.
 * The text of the form data is put together page by page from the fields' names and values.
 */
#include "engine/ofd/edit/forms.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/write/page_ids.h"

#include <algorithm>
#include <cstring>

namespace {

const char maintainer[] = "KW_CREATOR", templates[] = "QuorelTPLS/";

std::string formsPath(fz_context *ctx, ofd_document *doc)
{
    const ofd_document_part document(ctx, doc);
    const char *name = kw_xml_get_text(fz_xml_find_down(document.root(), "PageForm"));
    return ofd_part_path(ctx, doc, doc->active->folder, name ? name : "Forms.xml");
}

// Null also without an active document, so callers test one pointer for both cases. Whoever gets
// an entry has to drop it.
ofd_entry *readForms(fz_context *ctx, ofd_document *doc)
{
    return doc && doc->active ? ofd_read_entry_push(ctx, doc, nullptr, formsPath(ctx, doc).c_str()) : nullptr;
}

// The folder of the page's template, "QuorelTPLS/QuorelTPL_3/", made when the page has none. "" on failure.
std::string makeTemplate(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    const ofd_document_part document(ctx, doc);
    ofd_entry *page = ofd_change_page_content(ctx, doc, fix);
    ofd_xml *content = page ? fz_xml_find_down(page->xml, "Content") : nullptr;
    std::string folder;
    // Of several templates only those below the folder in templates count, and the last of them
    // wins. In a document at "/Doc_0/", the path "/Doc_0/QuorelTPLS/QuorelTPL_3/Content.xml" gives
    // "QuorelTPLS/QuorelTPL_3/".
    for (ofd_xml *used = content ? fz_xml_find_down(page->xml, "Template") : nullptr; used;
         used = fz_xml_find_next(used, "Template")) {
        const std::string path = ofd_template_path(ctx, doc, fz_xml_att(used, "TemplateID"));
        if (path.compare(0, doc->active->folder.size() + strlen(templates), doc->active->folder + templates)
            == 0)
            folder = ofd_path_folder(path).substr(doc->active->folder.size());
    }
    if (document.root() && content && folder.empty()) {
        // Pages may have moved since another one took this page's number.
        int index = fix->number - 1;
        // Page 4 tries QuorelTPL_3 first and goes on to QuorelTPL_4 when there is a Content.xml
        // already.
        do {
            folder = templates + ("QuorelTPL_" + std::to_string(index++)) + "/";
        } while (ofd_is_part_taken(ctx, doc, doc->active->folder + folder + "Content.xml"));
        const std::string location = folder + "Content.xml";
        // The copy has to be taken while the page still has its layers. The page keeps its
        // references to other templates, so the copy loses them.
        ofd_xml *copy = kw_xml_copy(ctx, nullptr, page->xml);
        while (ofd_xml *nested = fz_xml_find_down(copy, "Template"))
            kw_xml_remove(ctx, nested);
        ofd_drop_entry(
            ctx, ofd_put_xml_entry(ctx, doc, nullptr, (doc->active->folder + location).c_str(), copy));
        // This number ties both sides together: the document lists the template under it, and the
        // page asks for it by TemplateID.
        const int id = ofd_take_unit_id(ctx, doc);
        ofd_document_add_template_node(ctx, doc, document.root(), id, location.c_str(), "Background");
        ofd_add_element(ctx, page->xml, "Template",
            kw_xml_new_attribute_list(
                ctx, 2, "TemplateID", std::to_string(id).c_str(), "ZOrder", "Background"));
        // The template draws this content from now on; left in the page as well, it would be drawn
        // twice.
        while (ofd_xml *layer = fz_xml_down(content))
            kw_xml_remove(ctx, layer);
        ofd_set_entry_state(page, ENTRY_CHANGED);
        document.changed();
        ofd_update_max_unit_id(ctx, doc);
        // Objects that were loaded point into the layers that have just gone, so they go too, and
        // the content counts as out of date.
        if (fix->loaded) {
            ofd_drop_page_objects(fix->loaded);
            fix->loaded->content_stale = true;
        }
    }
    ofd_drop_entry(ctx, page);
    return folder;
}

// The form file, made when it is missing; the caller drops it.
ofd_entry *openFormFile(fz_context *ctx, kwpw_template *form)
{
    const char *const path = form->form_file.c_str();
    ofd_entry *entry = ofd_read_entry_push(ctx, form->doc, nullptr, path);
    // ofd_put_form takes the new root over and enters the file in the list, where ofd_form_file
    // finds it next time. The entry itself has to be read afterwards.
    if (!entry && !ofd_put_form(ctx, form->doc, form->page_id, path, ofd_new_root(ctx, "PageForm")))
        entry = ofd_read_entry_push(ctx, form->doc, nullptr, path);
    return entry;
}

std::string prefixOf(ofd_xml *element)
{
    const char *prefix = kw_xml_prefix(element);
    return prefix ? prefix : "";
}

// In the file fields belong to the standard's namespace. Whoever reads and writes them need not know that.
void changePrefix(fz_context *ctx, ofd_xml *element, const std::string &from, const std::string &to)
{
    // An element with another prefix ends the descent: it stays as it is with what it holds, even
    // if a child has the prefix sought. Text has no tag and is passed over.
    if (!fz_xml_tag(element) || prefixOf(element) != from)
        return;
    kw_xml_set_prefix(ctx, element, to.c_str());
    for (ofd_xml *child = fz_xml_down(element); child; child = fz_xml_next(child))
        changePrefix(ctx, child, from, to);
}

// Compares addresses and reads nothing through the pointer, so null or a field of another form is
// simply not found.
bool belongsTo(const kwpw_template *form, const kwpw_field *field)
{
    return std::find(form->fields.begin(), form->fields.end(), field) != form->fields.end();
}

// Adds what one field holds to a page of the form data.
void writeField(fz_context *ctx, ofd_xml *page, ofd_xml *field)
{
    // Name and value stand in the field's first child, not in the field itself. Without a name
    // nothing is added.
    ofd_xml *box = fz_xml_down(field);
    const char *name = fz_xml_att(box, "DataRef"), *value = fz_xml_att(box, "Value");
    if (!name || !*name)
        return;
    ofd_xml *element = kw_xml_append_child(ctx, page, name, nullptr);
    // A box that grows holds rows. With DataRef "item", Value "a" and MaxCount 3, the page gets
    // one item element with three item elements in it, each with the text "a". Without Grow, "a"
    // is the text of the outer element itself. The cap keeps a huge MaxCount from filling the
    // memory.
    const int rows = ofd_int_attribute(fz_xml_find_down(box, "Grow"), "MaxCount", 0);
    for (int row = 0; row < std::min(rows, 10000); ++row)
        kw_xml_set_text(ctx, kw_xml_append_child(ctx, element, name, nullptr), value ? value : "");
    if (rows <= 0)
        kw_xml_set_text(ctx, element, value ? value : "");
}

} // namespace

// Goes from the page's ID to its FileLoc in the list, and from there to a path in the active
// document's folder. A missing list, a page that is not listed and a listing without a location
// all give "".
std::string ofd_form_file(fz_context *ctx, ofd_document *doc, int page_id)
{
    ofd_entry *forms = readForms(ctx, doc);
    ofd_xml *page = forms ? ofd_find_listed_page(forms->xml, page_id) : nullptr;
    const char *location = kw_xml_get_text(fz_xml_find_down(page, "FileLoc"));
    // location points into the tree of the list, so the path is made before the entry is dropped.
    const std::string path = location ? ofd_part_path(ctx, doc, doc->active->folder, location) : "";
    ofd_drop_entry(ctx, forms);
    return path;
}

bool ofd_has_forms(fz_context *ctx, ofd_document *doc)
{
    ofd_entry *forms = readForms(ctx, doc);
    const char *who = forms ? fz_xml_att(forms->xml, "maintainer") : nullptr;
    // A list without this mark counts as no forms at all, until ofd_prepare_forms puts the mark on
    // it.
    const bool ours = who && !strcmp(who, maintainer);
    ofd_drop_entry(ctx, forms);
    return ours;
}

int ofd_form_kind(fz_context *ctx, ofd_document *doc)
{
    if (!ofd_has_forms(ctx, doc))
        return 0;
    return ofd_has_part(ctx, doc, doc->active->folder + "data.xml") ? KWPW_TYPE_OFD_FORM
                                                                    : KWPW_TYPE_OFD_TEMPLATE;
}

// Can be called again at any time: a list that exists and has the mark is not marked as changed.
// doc must not be null.
int ofd_prepare_forms(fz_context *ctx, ofd_document *doc)
{
    if (!doc->active)
        return OFD_ERROR_ARGUMENT;
    ofd_entry *forms = readForms(ctx, doc);
    if (!forms)
        forms = ofd_put_xml_entry(
            ctx, doc, nullptr, formsPath(ctx, doc).c_str(), ofd_new_root(ctx, "PageForm"));
    if (!forms)
        return OFD_ERROR_RESOURCE;
    const char *who = fz_xml_att(forms->xml, "maintainer");
    if (!who || strcmp(who, maintainer)) {
        kw_xml_set_attribute(ctx, forms->xml, "maintainer", maintainer);
        ofd_set_entry_state(forms, ENTRY_CHANGED);
    }
    ofd_drop_entry(ctx, forms);
    return 0;
}

// The tree changes hands whatever comes of it: it is dropped here when there is no list, else
// handed on. path has to start with the active document's folder, which is cut off for the list.
int ofd_put_form(fz_context *ctx, ofd_document *doc, int page_id, const std::string &path, ofd_xml *form)
{
    ofd_entry *forms = ofd_prepare_forms(ctx, doc) ? nullptr : readForms(ctx, doc);
    if (!forms) {
        kw_drop_xml_tree(ctx, form);
        return OFD_ERROR_RESOURCE;
    }
    ofd_list_page_file(ctx, forms->xml, page_id, path.substr(doc->active->folder.size()));
    ofd_set_entry_state(forms, ENTRY_CHANGED);
    ofd_drop_entry(ctx, forms);
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(), form));
    return form ? 0 : int(OFD_ERROR_RESOURCE);
}

void ofd_remove_form(fz_context *ctx, ofd_document *doc, int page_id)
{
    // The list is what names the file, so the path has to be fetched before the page is struck
    // off.
    const std::string path = ofd_form_file(ctx, doc, page_id);
    ofd_entry *forms = path.empty() ? nullptr : readForms(ctx, doc);
    if (!forms)
        return;
    kw_xml_remove(ctx, ofd_find_listed_page(forms->xml, page_id));
    ofd_set_entry_state(forms, ENTRY_CHANGED);
    ofd_drop_entry(ctx, forms);
    ofd_delete_entry(ctx, doc, path.c_str());
}

kwpw_template *ofd_open_form(fz_context *ctx, ofd_document *doc, int page)
{
    fixpage *fix = ofd_find_page(doc, page);
    if (!fix)
        return nullptr;
    std::string file = ofd_form_file(ctx, doc, fix->id);
    // Only the name is settled here, since openFormFile makes the file later. If the page is
    // opened again before that, makeTemplate finds the folder it made and the name comes out the
    // same.
    if (file.empty()) {
        const std::string folder = makeTemplate(ctx, doc, fix);
        if (folder.empty())
            return nullptr;
        file = doc->active->folder + folder + "Form.xml";
    }
    kwpw_template *form = new kwpw_template{ doc, fix->id, file, {} };
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
    // The handles point into the entry's own tree and not into a copy, so the form is of use only
    // as long as that tree stays in place.
    for (ofd_xml *field = entry ? fz_xml_down(entry->xml) : nullptr; field; field = fz_xml_next(field)) {
        if (fz_xml_tag(field))
            form->fields.push_back(new kwpw_field{ field });
    }
    ofd_drop_entry(ctx, entry);
    return form;
}

void ofd_drop_form(kwpw_template *form)
{
    if (form) {
        for (kwpw_field *field : form->fields)
            delete field;
    }
    delete form;
}

fz_buffer *ofd_field_text(fz_context *ctx, const kwpw_field *field)
{
    // The prefix is taken off a copy, because the element itself still belongs to the form file.
    ofd_xml *copy = kw_xml_copy(ctx, nullptr, field->element);
    changePrefix(ctx, copy, prefixOf(copy), "");
    fz_buffer *text = kw_xml_element_to_buffer(ctx, copy);
    kw_drop_xml_tree(ctx, copy);
    return text;
}

// Replacing keeps the handle and its position in the form and changes only the element under it,
// so the caller's pointer stays good. A pointer to the old element does not.
kwpw_field *ofd_set_field(fz_context *ctx, kwpw_template *form, kwpw_field *field, const char *xml)
{
    if (field && !belongsTo(form, field))
        return nullptr;
    // Parsing comes first, so that text that is no XML does not bring a form file into being.
    ofd_xml *element = kw_parse_xml_tree(ctx, reinterpret_cast<const unsigned char *>(xml), strlen(xml));
    ofd_entry *entry = element ? openFormFile(ctx, form) : nullptr;
    if (!entry) {
        kw_drop_xml_tree(ctx, element);
        return nullptr;
    }
    // The text comes without a prefix, as ofd_field_text gives it, and takes on the one of the
    // file's root.
    changePrefix(ctx, element, "", prefixOf(entry->xml));
    kw_xml_attach(ctx, entry->xml, element);
    if (field) {
        kw_xml_remove(ctx, field->element);
        field->element = element;
    } else {
        field = new kwpw_field{ element };
        form->fields.push_back(field);
    }
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    return field;
}

int ofd_remove_field(fz_context *ctx, kwpw_template *form, kwpw_field *field)
{
    // This check also makes sure that the search below finds a position to erase. After success
    // the handle is freed; after an error it is still the form's.
    if (!belongsTo(form, field))
        return OFD_ERROR_ARGUMENT;
    ofd_entry *entry = openFormFile(ctx, form);
    if (!entry)
        return OFD_ERROR_NO_PART;
    kw_xml_remove(ctx, field->element);
    form->fields.erase(std::find(form->fields.begin(), form->fields.end(), field));
    delete field;
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    return 0;
}

int ofd_set_form_data(fz_context *ctx, ofd_document *doc, const char *xml)
{
    if (!doc->active)
        return OFD_ERROR_ARGUMENT;
    ofd_xml *root = kw_parse_xml_tree(ctx, reinterpret_cast<const unsigned char *>(xml), strlen(xml));
    ofd_entry *entry = ofd_put_xml_entry(ctx, doc, nullptr, (doc->active->folder + "data.xml").c_str(), root);
    ofd_drop_entry(ctx, entry);
    // The reference has been given back by now, so entry is only compared with null.
    return entry ? 0 : int(OFD_ERROR_RESOURCE);
}

fz_buffer *ofd_form_data_text(fz_context *ctx, ofd_document *doc)
{
    // Raised before an entry or a tree is held, so nothing has to be given back.
    if (!ofd_has_forms(ctx, doc))
        ofd_throw(ctx, OFD_ERROR_NO_PART, "forms.xml miss");
    ofd_entry *forms = readForms(ctx, doc);
    ofd_xml *data = kw_xml_new_element(ctx, nullptr, "QuorelOfdDesigner", nullptr);
    for (ofd_xml *page = fz_xml_find_down(forms->xml, "Page"); page; page = fz_xml_find_next(page, "Page")) {
        const int id = ofd_int_attribute(page, "PageID", 0);
        ofd_entry *form = ofd_read_entry(ctx, doc, ofd_form_file(ctx, doc, id).c_str());
        // A page whose form file cannot be read still gets its Page element, with nothing in it.
        ofd_xml *filled = kw_xml_append_child(ctx, data, "Page",
            kw_xml_new_attribute_list(ctx, 2, "order", "1", "pageID", std::to_string(id).c_str()));
        for (ofd_xml *field = form ? fz_xml_down(form->xml) : nullptr; field; field = fz_xml_next(field))
            writeField(ctx, filled, field);
        ofd_drop_entry(ctx, form);
    }
    fz_buffer *text = kw_xml_to_buffer(ctx, data);
    kw_drop_xml_tree(ctx, data);
    ofd_drop_entry(ctx, forms);
    return text;
}
