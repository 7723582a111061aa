/*
 * Parsing Document.xml fills two objects: the document gets its templates, pages, default colour
 * space and ID counter, the body its boxes, resource files and the places of its other parts. The
 * counter, doc->max_unit_id, is the next free ID: parsing raises it past the IDs it meets,
 * ofd_take_unit_id hands it out, and ofd_update_max_unit_id writes it back. Later edits hold the
 * cached XML through an ofd_document_part and call changed() once they have succeeded. Templates
 * are looked up by ID in the list that parsing left, which is also where their hidden state lives.
 */
#include "engine/ofd/read/document_xml.h"

#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/attributes.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// Above it no new ID could be given.
static const int highestUnitId = 0x7f000000;

// The counter is the next ID to give, so an ID equal to it is taken, too: at 1001, a used 1001
// moves it to 1002, while 1000 changes nothing. IDs from highestUnitId on are ignored, as one such
// number would otherwise bring the counter close to the end of int.
static void raiseMaxUnitId(ofd_document *doc, int used)
{
    if (used >= doc->max_unit_id && used < highestUnitId)
        doc->max_unit_id = used + 1;
}

static void readMaxUnitId(ofd_document *doc, ofd_xml *common)
{
    const char *text = kw_xml_get_text(fz_xml_find_down(common, "MaxUnitID"));
    const int value = text ? fz_atoi(text) : -1;
    // A missing, negative or too high MaxUnitID counts as 1000, so that new IDs start at 1001; a
    // stated 57 gives 58.
    doc->max_unit_id = (value >= 0 && value < highestUnitId ? value : 1000) + 1;
}

static void readTemplate(ofd_document *doc, ofd_xml *node)
{
    const char *id = fz_xml_att(node, "ID"), *location = fz_xml_att(node, "BaseLoc");
    if (!id || !location)
        return;
    const char *order = fz_xml_att(node, "ZOrder");
    ofd_template_page page;
    page.id = fz_atoi(id);
    page.base_loc = location;
    page.in_front = order && !strcmp(order, "Foreground");
    // The list has two runs, backgrounds before foregrounds, each in file order: with B1 F1 there,
    // a new B2 gives B1 B2 F1. Whatever isn't exactly "Foreground", a missing ZOrder included, is
    // a background. The insertion may move the elements, so pointers from findTemplate don't
    // outlast it.
    auto place = doc->templates.end();
    if (!page.in_front)
        place = std::find_if(doc->templates.begin(), place, [](const auto &other) { return other.in_front; });
    doc->templates.insert(place, page);
    raiseMaxUnitId(doc, page.id);
}

static void readCommonData(fz_context *ctx, ofd_document *doc, ofd_xml *common, pagewell *body)
{
    // Has to come before the loop: it assigns the counter, which readTemplate then raises. The
    // other way round those raises would be lost.
    readMaxUnitId(doc, common);
    doc->default_colorspace = -1;
    ofd_read_boxes(fz_xml_find_down(common, "PageArea"), body->boxes);
    for (ofd_xml *node = fz_xml_down(common); node; node = fz_xml_next(node)) {
        const char *text = kw_xml_get_text(node);
        // Asked before the text is, since a template page says everything in attributes and may
        // have no text.
        if (fz_xml_is_tag(node, "TemplatePage"))
            readTemplate(doc, node);
        else if (!text)
            continue;
        else if (fz_xml_is_tag(node, "PublicRes") && body->public_res.size() < OFD_MOST_RES_FILES)
            body->public_res.push_back(ofd_part_path(ctx, doc, body->folder, text));
        else if (fz_xml_is_tag(node, "DocumentRes") && body->document_res.size() < OFD_MOST_RES_FILES)
            body->document_res.push_back(ofd_part_path(ctx, doc, body->folder, text));
        else if (fz_xml_is_tag(node, "DefaultCS"))
            doc->default_colorspace = fz_atoi(text);
    }
}

std::vector<ofd_xml *> ofd_page_elements(ofd_xml *pages)
{
    std::vector<ofd_xml *> found;
    for (ofd_xml *page = fz_xml_find_down(pages, "Page"); page; page = fz_xml_find_next(page, "Page")) {
        // The same test as in readPages, so that element i here is page i there. If one of them
        // changes alone, every page behind a skipped element is off by one.
        if (fz_xml_att(page, "ID") && fz_xml_att(page, "BaseLoc"))
            found.push_back(page);
    }
    return found;
}

static void readPages(fz_context *ctx, ofd_document *doc, ofd_xml *pages, const pagewell *body)
{
    for (ofd_xml *node = fz_xml_find_down(pages, "Page"); node; node = fz_xml_find_next(node, "Page")) {
        const char *id = fz_xml_att(node, "ID"), *location = fz_xml_att(node, "BaseLoc");
        if (!id || !location)
            continue;
        fixpage *fix = new fixpage;
        fix->path = ofd_resolve_path(body->folder, location);
        fix->folder = ofd_path_folder(fix->path);
        if (!doc->progressive) // else it may still be on the way
            ofd_locate_page(ctx, doc, fix);
        fix->id = fz_atoi(id);
        // Counts the pages that were kept, from 1: of three elements whose second has no BaseLoc,
        // the third becomes number 2.
        fix->number = int(doc->pages.size()) + 1;
        doc->pages.push_back(fix);
        raiseMaxUnitId(doc, fix->id);
    }
}

static void readParts(fz_context *ctx, ofd_document *doc, ofd_xml *root, pagewell *body)
{
    const struct {
        const char *name;
        std::string *path;
    } parts[] = { { "Annotations", &body->annotations }, { "Attachments", &body->attachments },
        { "CustomTags", &body->custom_tags }, { "Fields", &body->fields } };
    // A part that isn't named leaves its path as it was.
    for (const auto &part : parts)
        if (const char *location = kw_xml_get_text(fz_xml_find_down(root, part.name)))
            *part.path = ofd_part_path(ctx, doc, body->folder, location);
}

void ofd_parse_document_xml(fz_context *ctx, ofd_document *doc, ofd_xml *root, pagewell *body)
{
    ofd_xml *common = fz_xml_find_down(root, "CommonData");
    if (!common)
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "Document.xml missing required node ofd:CommonData");
    // Before readPages, because this sets the ID counter that the pages raise. When Pages turns
    // out to be missing, the common data is already stored in the document and the body.
    readCommonData(ctx, doc, common, body);
    ofd_xml *pages = fz_xml_find_down(root, "Pages");
    if (!pages)
        ofd_throw(ctx, OFD_ERROR_NO_NODE, "Document.xml missing required node ofd:Pages");
    readPages(ctx, doc, pages, body);
    readParts(ctx, doc, root, body);
}

ofd_entry *ofd_read_document_xml(fz_context *ctx, ofd_document *doc)
{
    if (!doc || !doc->active)
        return nullptr;
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, doc->active->doc_root.c_str());
    // An entry without a tree counts as missing and is given back here, so whoever gets an entry
    // may use its xml unasked.
    if (entry && !entry->xml) {
        ofd_drop_entry(ctx, entry);
        return nullptr;
    }
    return entry;
}

// Owns one reference to the entry until the destructor drops it, so nodes below root() are for use
// while this object lives.
ofd_document_part::ofd_document_part(fz_context *ctx, ofd_document *doc)
    : ctx(ctx)
    , entry(ofd_read_document_xml(ctx, doc))
{
}

ofd_document_part::~ofd_document_part() { ofd_drop_entry(ctx, entry); }
ofd_xml *ofd_document_part::root() const { return entry ? entry->xml : nullptr; }
void ofd_document_part::changed() const { ofd_set_entry_state(entry, ENTRY_CHANGED); }

int ofd_max_res_id(fz_context *ctx, ofd_document *doc, const char *path)
{
    const ofd_tree tree(ctx, doc, path);
    // Starting at 0 means that a file without IDs gives 0, which is below any counter that
    // readMaxUnitId sets.
    int highest = 0;
    // Resources stand one level below the lists of their kind.
    for (ofd_xml *list = fz_xml_down(tree.root); list; list = fz_xml_next(list)) {
        const char *own = fz_xml_att(list, "ID");
        highest = fz_maxi(highest, own ? fz_atoi(own) : 0);
        for (ofd_xml *node = fz_xml_down(list); node; node = fz_xml_next(node)) {
            const char *id = fz_xml_att(node, "ID");
            highest = fz_maxi(highest, id ? fz_atoi(id) : 0);
        }
    }
    return highest;
}

int ofd_take_unit_id(fz_context *ctx, ofd_document *doc)
{
    // Without an active body the flag stays unset, and the search is made up for at a later call.
    if (!doc->unit_ids_checked && doc->active) {
        for (const std::string &path : doc->active->resource_files())
            raiseMaxUnitId(doc, ofd_max_res_id(ctx, doc, path.c_str()));
        doc->unit_ids_checked = true;
    }
    return doc->max_unit_id++;
}

// The IDs that are given, and those that pictures are asked for by: what is new must not show where somebody
// had prepared a place for it.
static void raiseByAttributes(ofd_document *doc, std::string_view part)
{
    // The view points into the part's bytes and has no zero at its end, which atoi needs; hence
    // the copy.
    const auto raise = [doc](std::string_view id) { raiseMaxUnitId(doc, atoi(std::string(id).c_str())); };
    ofd_scan_attribute(part, "ID", raise);
    for (const char *name : ofd_resource_attributes)
        ofd_scan_attribute(part, name, raise);
}

static void raiseByAttributes(ofd_document *doc, ofd_xml *node)
{
    // Siblings are walked here and children by recursion, so the depth of the stack is that of the
    // XML. A missing attribute reads as 0 and raises nothing.
    for (; node; node = fz_xml_next(node)) {
        raiseMaxUnitId(doc, ofd_int_attribute(node, "ID", 0));
        for (const char *name : ofd_resource_attributes)
            raiseMaxUnitId(doc, ofd_int_attribute(node, name, 0));
        raiseByAttributes(doc, fz_xml_down(node));
    }
}

void ofd_check_unit_ids(fz_context *ctx, ofd_document *doc)
{
    if (doc->all_ids_checked)
        return;
    std::vector<std::string> parts = ofd_archive_parts(ctx, doc);
    ofd_name_protected_parts(doc, &parts);
    for (const std::string &path : parts) {
        fz_buffer *bytes = ofd_is_xml_name(path.c_str()) ? ofd_read_entry_buffer(ctx, doc, path.c_str())
                                                         : nullptr;
        unsigned char *data = nullptr;
        const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
        // Raw bytes are scanned without building a tree, but ID="&#49;2" means 12 and shows no
        // such digits there. Parts that may have character references are therefore parsed.
        if (length && kw_xml_may_mention(data, length, "&#")) { // its bytes don't say it plainly
            ofd_xml *root = ofd_parse_bytes(ctx, data, length);
            raiseByAttributes(doc, root);
            kw_drop_xml_tree(ctx, root);
        } else
            raiseByAttributes(doc, std::string_view(reinterpret_cast<const char *>(data), length));
        fz_drop_buffer(ctx, bytes);
    }
    doc->all_ids_checked = true;
}

int ofd_update_max_unit_id(fz_context *ctx, ofd_document *doc)
{
    const ofd_document_part document(ctx, doc);
    if (!document.root())
        return OFD_ERROR_NO_PART;
    ofd_xml *common = fz_xml_find_down(document.root(), "CommonData");
    if (!common)
        return OFD_ERROR_NO_NODE;
    // What is written is the next free ID, and reading adds 1 again: 58 comes back as 59. That
    // leaves a gap but gives no ID twice.
    if (!ofd_set_child_text(ctx, common, "MaxUnitID", std::to_string(doc->max_unit_id).c_str()))
        return OFD_ERROR_NO_ENTRY;
    document.changed();
    return 0;
}

static int templateIds(fz_context *ctx, const ofd_document *doc, bool in_front, int **ids)
{
    if (!ids)
        return -2;
    std::vector<int> found;
    for (const ofd_template_page &page : doc->templates)
        if (page.in_front == in_front)
            found.push_back(page.id);
    int *array = found.empty() ? nullptr
                               : static_cast<int *>(fz_malloc_no_throw(ctx, found.size() * sizeof(int)));
    // No such template and no memory both end here with 0, and *ids is left untouched: the caller
    // may look at it only after a positive count.
    if (!array)
        return 0;
    std::copy(found.begin(), found.end(), array);
    *ids = array;
    return int(found.size());
}

int ofd_get_background_templates(fz_context *ctx, ofd_document *doc, int **ids)
{
    return templateIds(ctx, doc, false, ids);
}

int ofd_get_foreground_templates(fz_context *ctx, ofd_document *doc, int **ids)
{
    return templateIds(ctx, doc, true, ids);
}

static ofd_template_page *findTemplate(ofd_document *doc, int id)
{
    for (ofd_template_page &page : doc->templates)
        if (page.id == id)
            return &page;
    return nullptr;
}

int ofd_set_template_hidden(ofd_document *doc, int id, int hidden)
{
    if (hidden != 0 && hidden != 1)
        return OFD_ERROR_ARGUMENT;
    ofd_template_page *page = findTemplate(doc, id);
    if (!page)
        return OFD_ERROR_GENERIC;
    page->hidden = hidden;
    return 0;
}

void ofd_hide_same_layers(const ofd_document *doc, ofd_document *copy)
{
    // Templates are matched by ID, and one that the copy doesn't list is passed over; pages are
    // matched by position, as far as both documents have them.
    for (const ofd_template_page &page : doc->templates)
        ofd_set_template_hidden(copy, page.id, page.hidden);
    for (size_t i = 0; i < std::min(doc->pages.size(), copy->pages.size()); ++i)
        copy->pages[i]->body_hidden = doc->pages[i]->body_hidden;
}

std::string ofd_template_path(fz_context *ctx, ofd_document *doc, const char *id)
{
    const ofd_template_page *page = id && doc->active ? findTemplate(doc, fz_atoi(id)) : nullptr;
    return page ? ofd_part_path(ctx, doc, doc->active->folder, page->base_loc.c_str()) : std::string();
}

ofd_entry *ofd_read_template(fz_context *ctx, ofd_document *doc, ofd_xml *reference)
{
    const char *id = fz_xml_att(reference, "TemplateID");
    const ofd_template_page *page = id ? findTemplate(doc, fz_atoi(id)) : nullptr;
    // RUN_HIDDEN has hidden templates read all the same.
    if (!page || (page->hidden && !(doc->run_flags & RUN_HIDDEN)))
        return nullptr;
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, ofd_template_path(ctx, doc, id).c_str());
    if (entry && entry->xml)
        return entry;
    // An entry may be there without a tree. It has to be dropped first, since ofd_throw doesn't
    // come back. While a document is still loading, the part may yet arrive, hence the other error
    // code.
    ofd_drop_entry(ctx, entry);
    ofd_throw(ctx, doc->progressive ? OFD_ERROR_TRY_LATER : OFD_ERROR_NO_PART,
        "template page %s cannot be read", id);
}

int ofd_document_add_template_node(
    fz_context *ctx, ofd_document *doc, ofd_xml *root, int id, const char *location, const char *z_order)
{
    const std::string text = std::to_string(id);
    // Without a z_order the count is 2, which leaves the null pair out.
    ofd_xml_attr *attributes = kw_xml_new_attribute_list(
        ctx, z_order ? 3 : 2, "ID", text.c_str(), "BaseLoc", location, "ZOrder", z_order);
    ofd_xml *common = fz_xml_find_down(root, "CommonData");
    ofd_xml *node = ofd_add_element(ctx, common, "TemplatePage", attributes);
    if (!node)
        return OFD_ERROR_NO_NODE;
    // Keeps doc->templates and the ID counter in step with the new node. Marking the part as
    // changed is left to the caller, who holds the root.
    readTemplate(doc, node);
    return 0;
}

int ofd_add_res_file(fz_context *ctx, ofd_document *doc, const char *kind, const std::string &path)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *common = fz_xml_find_down(document.root(), "CommonData");
    // Document.xml gets the path without the body's folder, the list below the whole one. The
    // folder is cut off by its length without a comparison, so path must begin with it.
    // doc->active may be null, but then no CommonData was found either and it isn't touched.
    const char *location = path.c_str() + (common ? doc->active->folder.size() : 0);
    // The XML comes first: when it fails, the body's list doesn't gain a file that Document.xml
    // doesn't name.
    if (kw_xml_set_text(ctx, ofd_add_element(ctx, common, kind, nullptr), location))
        return OFD_ERROR_NO_NODE;
    (strcmp(kind, "PublicRes") ? doc->active->document_res : doc->active->public_res).push_back(path);
    document.changed();
    return 0;
}
