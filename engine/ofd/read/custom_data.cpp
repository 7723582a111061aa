/*
 * Keeps name and value pairs as CustomData elements under DocInfo/CustomDatas of the active body,
 * and finds the tag files that tie tags to page objects. Calls on pairs open an ofd_docinfo, which
 * looks up DocInfo in OFD.xml and drops the entry when it goes out of scope. Pairs are found by
 * name or by position, and new values for them go through put, which marks OFD.xml as changed. The
 * tag half follows custom_tags to an index part and from there to the tag files, and fills
 * tag_index with pointers into their trees.
 */
#include "engine/ofd/read/custom_data.h"

#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <cstdio>
#include <cstring>

// A missing DocInfo or CustomDatas passes through as null, so callers see it as a list without
// pairs.
static ofd_xml *first(const ofd_docinfo &docinfo)
{
    return fz_xml_find_down(fz_xml_find_down(docinfo.info, "CustomDatas"), "CustomData");
}

static ofd_xml *next(ofd_xml *data) { return fz_xml_find_next(data, "CustomData"); }

// The first match in document order wins, and case matters. Elements without a Name are passed
// over here but still take up a position in at and in the count.
static ofd_xml *named(const ofd_docinfo &docinfo, const char *name)
{
    ofd_xml *data = first(docinfo);
    for (; data; data = next(data)) {
        const char *other = fz_xml_att(data, "Name");
        if (other && !strcmp(other, name))
            break;
    }
    return data;
}

// Index 0 is the first element and index 2 takes two steps. A negative index or one past the end
// gives null, which callers turn into false or an error.
static ofd_xml *at(const ofd_docinfo &docinfo, int index)
{
    ofd_xml *data = index < 0 ? nullptr : first(docinfo);
    for (; data && index > 0; --index)
        data = next(data);
    return data;
}

int ofd_count_custom_data(fz_context *ctx, ofd_document *doc)
{
    const ofd_docinfo docinfo(ctx, doc);
    int count = 0;
    for (ofd_xml *data = first(docinfo); data; data = next(data))
        ++count;
    return count;
}

// *value is written in both cases, so only the answer tells a missing name from an empty text.
bool ofd_get_custom_data(fz_context *ctx, ofd_document *doc, const char *name, std::string *value)
{
    const ofd_docinfo docinfo(ctx, doc);
    ofd_xml *data = named(docinfo, name);
    *value = ofd_text(kw_xml_get_text(data));
    return data != nullptr;
}

// Positions run from 0 to the count less one. A removal moves the later ones down by one.
bool ofd_get_custom_data_at(
    fz_context *ctx, ofd_document *doc, int index, std::string *name, std::string *value)
{
    const ofd_docinfo docinfo(ctx, doc);
    ofd_xml *data = at(docinfo, index);
    *name = ofd_text(fz_xml_att(data, "Name"));
    *value = ofd_text(kw_xml_get_text(data));
    return data != nullptr;
}

// Names with an element of their own in DocInfo. ofd_set_custom_data hands these on, so Title
// becomes the Title element and not a pair.
static bool isField(const char *name)
{
    static const char *const fields[] = { "DocID", "Title", "Author", "Subject", "Abstract", "CreationDate",
        "ModDate", "DocUsage", "Cover", "Keywords", "Creator", "CreatorVersion" };
    for (const char *field : fields) {
        if (!strcmp(field, name))
            return true;
    }
    return false;
}

// Replaces the text of the first pair with this name or appends a new pair, making DocInfo and
// CustomDatas when missing. The body must exist, because create puts DocInfo under it; both
// callers check that first.
static int put(ofd_docinfo *docinfo, const char *name, const char *value)
{
    ofd_xml *data = named(*docinfo, name);
    if (!data) {
        ofd_xml *list = ofd_ensure_element(docinfo->ctx, docinfo->create(), "CustomDatas");
        data = kw_xml_append_child(
            docinfo->ctx, list, "CustomData", kw_xml_new_attribute(docinfo->ctx, "Name", name));
    }
    if (kw_xml_set_text(docinfo->ctx, data, value))
        return 1;
    docinfo->changed();
    return 0;
}

int ofd_set_custom_data(fz_context *ctx, ofd_document *doc, const char *name, const char *value)
{
    if (!doc || !name || !*name || !value)
        return OFD_ERROR_ARGUMENT;
    if (isField(name)) {
        std::string present;
        // A field that is missing is still written when the new value is empty, since the getter
        // then answers false. Keywords compare in joined form: "a,b" equals the two words a and b.
        if (ofd_get_doc_info(ctx, doc, name, &present) && present == value)
            return OFD_ERROR_GENERIC;
        return ofd_set_doc_info(ctx, doc, name, value);
    }
    ofd_docinfo docinfo(ctx, doc);
    return !docinfo.body ? int(OFD_ERROR_NO_NODE) : put(&docinfo, name, value);
}

// Takes what named or at found. Null gives the error and leaves OFD.xml unmarked.
static int removeData(const ofd_docinfo &docinfo, ofd_xml *data)
{
    if (!data)
        return OFD_ERROR_GENERIC;
    ofd_remove_entry(docinfo.ctx, data);
    docinfo.changed();
    return 0;
}

int ofd_remove_custom_data(fz_context *ctx, ofd_document *doc, const char *name)
{
    const ofd_docinfo docinfo(ctx, doc);
    return removeData(docinfo, named(docinfo, name));
}

int ofd_remove_custom_data_at(fz_context *ctx, ofd_document *doc, int index)
{
    const ofd_docinfo docinfo(ctx, doc);
    return removeData(docinfo, at(docinfo, index));
}

// The declarations are added to a copy, so the document's own tree stays as it was. The copy is
// dropped here, while the buffer goes to the caller.
fz_buffer *ofd_export_custom_data(fz_context *ctx, ofd_document *doc)
{
    const ofd_docinfo docinfo(ctx, doc);
    ofd_xml *list = fz_xml_find_down(docinfo.info, "CustomDatas");
    // Alone, the element needs the prefix that its root declares.
    ofd_xml *copy = kw_xml_copy(ctx, nullptr, list);
    for (ofd_xml_attr *each = copy ? kw_xml_first_attribute(docinfo.entry->xml) : nullptr; each;
         each = kw_xml_next_attribute(each)) {
        // Five characters match the plain xmlns as well as forms such as xmlns:ofd.
        if (!strncmp(kw_xml_attribute_name(each), "xmlns", 5))
            kw_xml_set_attribute(ctx, copy, kw_xml_attribute_name(each), kw_xml_attribute_value(each));
    }
    fz_buffer *text = copy ? kw_xml_element_to_buffer(ctx, copy) : nullptr;
    kw_drop_xml_tree(ctx, copy);
    return text;
}

// Every element with a Name, at any depth.
static int import(ofd_docinfo *docinfo, ofd_xml *node)
{
    int code = 0;
    // A node's own pair goes in before those of its children. The first error ends the walk and
    // keeps the pairs already stored. When a name repeats, the later text replaces the earlier
    // one.
    for (; node && !code; node = fz_xml_next(node)) {
        const char *name = fz_xml_att(node, "Name"), *text = kw_xml_get_text(node);
        if (name && *name)
            code = put(docinfo, name, text ? text : "");
        if (!code)
            code = import(docinfo, fz_xml_down(node));
    }
    return code;
}

int ofd_import_custom_data(fz_context *ctx, ofd_document *doc, const char *xml, int length)
{
    if (!doc || !xml || length <= 0)
        return OFD_ERROR_ARGUMENT;
    ofd_docinfo docinfo(ctx, doc);
    if (!docinfo.body)
        return OFD_ERROR_NO_NODE;
    ofd_xml *root = ofd_parse_bytes(ctx, reinterpret_cast<const unsigned char *>(xml), size_t(length));
    if (!root)
        return 1;
    // Another root tag is no error: nothing is taken from it and the answer is 0.
    const int code = fz_xml_is_tag(root, "CustomDatas") ? import(&docinfo, fz_xml_down(root)) : 0;
    kw_drop_xml_tree(ctx, root);
    return code;
}

// ---- custom tags ----

std::string ofd_object_key(int page_id, int object_id)
{
    // Page 12 and object 345 give "000120000000345". The padding keeps page 1 with object 23 apart
    // from page 12 with object 3. Two ints of at most 11 characters and the final zero fit in 32.
    char key[32];
    snprintf(key, sizeof key, "%05d%010d", page_id, object_id);
    return key;
}

// Each FileLoc is resolved against the folder of the index part, not that of the document. No path
// in custom_tags, or an index that can't be read, gives an empty list.
std::vector<std::string> ofd_customtag_files(fz_context *ctx, ofd_document *doc)
{
    std::vector<std::string> files;
    const std::string path = doc && doc->active ? doc->active->custom_tags : std::string();
    ofd_entry *index = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
    ofd_xml *node = index ? fz_xml_find_down(index->xml, "CustomTag") : nullptr;
    for (; node; node = fz_xml_find_next(node, "CustomTag")) {
        if (const char *location = kw_xml_get_text(fz_xml_find_down(node, "FileLoc")))
            files.push_back(ofd_part_path(ctx, doc, ofd_path_folder(path), location));
    }
    ofd_drop_entry(ctx, index);
    return files;
}

static ofd_entry *newTagPart(
    fz_context *ctx, ofd_document *doc, const std::string &path, const char *prefix, const char *root)
{
    const std::string declaration = std::string("xmlns:") + prefix;
    const char *uri = strcmp(prefix, "od") ? OFD_NAMESPACE : OFD_NAMESPACE "/officialdoc";
    return ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(),
        kw_xml_new_element(ctx, prefix, root, kw_xml_new_attribute(ctx, declaration.c_str(), uri)));
}

ofd_entry *ofd_ensure_customtag_file(fz_context *ctx, ofd_document *doc)
{
    // A listed file that can't be read is passed over; new parts are made only when none of them
    // opens.
    for (const std::string &file : ofd_customtag_files(ctx, doc)) {
        if (ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, file.c_str()))
            return entry;
    }
    ofd_entry *document = ofd_read_document_xml(ctx, doc);
    if (!document)
        return nullptr;
    const std::string folder = doc->active->folder + "Tags/",
                      list = ofd_free_part(ctx, doc, folder + "CustomTags.xml"),
                      tags = ofd_free_part(ctx, doc, folder + "Tag_OfficeDoc.xml");
    ofd_entry *index = newTagPart(ctx, doc, list, "ofd", "CustomTags");
    ofd_entry *file = newTagPart(ctx, doc, tags, "od", "电子公文");
    // The links are written only when both parts exist. Each is relative to the part that holds
    // it: with the folder "/Doc_0/" and both names free, FileLoc is "Tag_OfficeDoc.xml" and
    // CustomTags is "Tags/CustomTags.xml". Cutting by length relies on ofd_free_part keeping the
    // folder in front.
    if (index && file) {
        ofd_xml *tag = kw_xml_append_child(
            ctx, index->xml, "CustomTag", kw_xml_new_attribute(ctx, "TypeId", "od"));
        ofd_set_child_text(ctx, tag, "FileLoc", tags.c_str() + folder.size());
        ofd_set_child_text(ctx, document->xml, "CustomTags", list.c_str() + doc->active->folder.size());
        ofd_set_entry_state(document, ENTRY_CHANGED);
        // Lets ofd_customtag_files find the new list in this session too.
        doc->active->custom_tags = list;
    }
    ofd_drop_entry(ctx, index);
    ofd_drop_entry(ctx, document);
    return file;
}

// Maps an object to the element directly around its ObjectRef. A reference with PageRef 3 and text
// 27 is stored under "000030000000027". Other nodes are searched in turn and become the tag for
// references right below them.
static void indexTags(ofd_document *doc, ofd_xml *tag)
{
    for (ofd_xml *node = fz_xml_down(tag); node; node = fz_xml_next(node)) {
        const char *page = fz_xml_att(node, "PageRef"), *object = kw_xml_get_text(node);
        if (fz_xml_is_tag(node, "ObjectRef") && page && object) {
            doc->tag_index.emplace(ofd_object_key(fz_atoi(page), fz_atoi(object)), tag);
        } else {
            indexTags(doc, node);
        }
    }
}

int ofd_customtag_hash(fz_context *ctx, ofd_document *doc)
{
    if (!doc || !doc->active)
        return OFD_ERROR_ARGUMENT;
    // Keys of an earlier run point into trees as they were then, so the index is built anew.
    doc->tag_index.clear();
    for (const std::string &file : ofd_customtag_files(ctx, doc)) {
        // The cache keeps the tree that the index points into.
        ofd_entry *tags = ofd_read_entry_push(ctx, doc, nullptr, file.c_str());
        if (tags)
            indexTags(doc, tags->xml);
        ofd_drop_entry(ctx, tags);
    }
    return 0;
}
