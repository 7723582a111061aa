/*
 * Lists, reads, adds, removes and hides the files attached to a document, keeping the list's XML
 * and the attached parts in step. Each operation builds a List, which opens the list part when
 * made and drops it at the end of its scope; elements are used only while their List lives. An
 * edit works on the opened tree and then marks it with changed(). Adding stores the new file
 * before a replaced one goes.
 */
#include "engine/ofd/edit/attachments.h"

#include "engine/fitz/identifiers.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/write/deleted_page.h"

#include <cstring>
#include <ctime>

namespace {

// The answer of ofd_remove_attachment for a document that names no list, kept apart from the
// generic error for a position without an attachment.
const int noList = 11;

// The list of a package's attachments. Nothing in it raises.
class List {
public:
    // The entry stays null without a document, an active body or a path; root() is then null too.
    List(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , entry(doc && doc->active && !doc->active->attachments.empty()
                  ? ofd_read_entry_push(ctx, doc, nullptr, doc->active->attachments.c_str())
                  : nullptr)
    {
    }
    ~List() { ofd_drop_entry(ctx, entry); }
    List(const List &) = delete;
    List &operator=(const List &) = delete;

    // Makes the list of a document that has none.
    bool create()
    {
        if (root())
            return true;
        pagewell *body = doc->active;
        // A recorded path with no part behind it is used again. If a part lies there that gave no
        // list, a free path is taken, so that part is not overwritten.
        if (body->attachments.empty() || ofd_has_part(ctx, doc, body->attachments)) // then it is no list
            body->attachments = ofd_free_part(ctx, doc, body->folder + "Attachments.xml");
        ofd_drop_entry(ctx, entry);
        entry = ofd_put_xml_entry(
            ctx, doc, nullptr, body->attachments.c_str(), ofd_new_root(ctx, "Attachments"));
        return root() && nameInDocument();
    }

    ofd_xml *root() const { return entry ? entry->xml : nullptr; }
    ofd_xml *first() const { return fz_xml_find_down(root(), "Attachment"); }
    ofd_xml *at(int position) const
    {
        ofd_xml *element = position < 0 ? nullptr : first();
        for (; element && position > 0; --position)
            element = fz_xml_find_next(element, "Attachment");
        return element;
    }
    ofd_xml *withId(int id) const
    {
        ofd_xml *element = first();
        while (element && ofd_name_number(fz_xml_att(element, "ID")) != id)
            element = fz_xml_find_next(element, "Attachment");
        return element;
    }
    ofd_xml *withName(const std::string &name, const std::string &format) const
    {
        // Name and format are compared as the one file name they make, so different splits that
        // give the same file name count as the same attachment.
        const std::string file = ofd_attachment_file_name(name, format);
        ofd_xml *element = first();
        while (element
            && ofd_attachment_file_name(
                   ofd_text(fz_xml_att(element, "Name")), ofd_text(fz_xml_att(element, "Format")))
                != file)
            element = fz_xml_find_next(element, "Attachment");
        return element;
    }
    void remove(ofd_xml *element)
    {
        // The path is worked out from the element, so it has to be taken before the element is
        // removed.
        const std::string file = ofd_attachment_part(ctx, doc, element);
        kw_xml_remove(ctx, element);
        if (!file.empty())
            ofd_delete_unless_used(ctx, doc, file);
    }
    // Has to follow an edit of the tree; its constant 0 lets an operation end with it.
    int changed()
    {
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        return 0;
    }

private:
    bool nameInDocument()
    {
        const ofd_document_part document(ctx, doc);
        if (fz_xml_find_down(document.root(), "Attachments"))
            return true;
        document.changed();
        return ofd_set_child_text(ctx, document.root(), "Attachments", "Attachments.xml");
    }

    fz_context *ctx;
    ofd_document *doc;
    ofd_entry *entry;
};

std::string now()
{
    const time_t seconds = time(nullptr);
    tm local = {};
    localtime_r(&seconds, &local);
    char text[64];
    snprintf(text, sizeof text, "%d-%d-%d %02d:%02d:%02d", local.tm_year + 1900, local.tm_mon + 1,
        local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
    return text;
}

} // namespace

int ofd_count_attachments(fz_context *ctx, ofd_document *doc)
{
    const List list(ctx, doc);
    int count = 0;
    for (ofd_xml *element = list.first(); element; element = fz_xml_find_next(element, "Attachment"))
        ++count;
    return count;
}

kwpw_attachment *ofd_get_attachment(fz_context *ctx, ofd_document *doc, int position, int id)
{
    const List list(ctx, doc);
    ofd_xml *element = id < 0 ? list.at(position) : list.withId(id);
    if (!element)
        return nullptr;
    kwpw_attachment *attachment = new kwpw_attachment;
    attachment->id = ofd_name_number(fz_xml_att(element, "ID"));
    attachment->name = ofd_text(fz_xml_att(element, "Name"));
    attachment->format = ofd_text(fz_xml_att(element, "Format"));
    attachment->created = ofd_text(fz_xml_att(element, "CreationDate"));
    attachment->modified = ofd_text(fz_xml_att(element, "ModDate"));
    const char *usage = fz_xml_att(element, "Usage");
    attachment->usage = usage ? usage : "none";
    attachment->size = ofd_int_attribute(element, "Size", 0);
    attachment->visible = !ofd_is_false(fz_xml_att(element, "Visible"));
    attachment->part = ofd_attachment_part(ctx, doc, element);
    return attachment;
}

void ofd_attachment_id(fz_context *ctx, ofd_document *doc, int position, char *id, size_t size)
{
    const List list(ctx, doc);
    const char *text = fz_xml_att(list.at(position), "ID");
    // The closing zero needs room too: an ID of 5 characters is copied only where size is 6 or
    // more. A longer one is not cut but left out.
    if (text && strlen(text) < size)
        strcpy(id, text);
}

int ofd_add_attachment(fz_context *ctx, ofd_document *doc, kwpw_attachment *attachment, int conflict)
{
    if (!doc->active)
        return OFD_ERROR_ARGUMENT;
    List list(ctx, doc);
    if (!list.create())
        return OFD_ERROR_GENERIC;
    ofd_xml *old = list.withName(attachment->name, attachment->format);
    // Nothing has been written yet: an old attachment means that the list was there, so create()
    // changed nothing.
    if (old && conflict == ATTACHMENT_KEEP_OLD)
        return 0;
    if (old && conflict == ATTACHMENT_RENAME) {
        const std::string name = attachment->name;
        // Each try starts from the original name: a becomes a_1, then a_2, not a_1_2. The loop
        // ends at the first name that the list does not have.
        for (int number = 1; list.withName(attachment->name, attachment->format); ++number)
            attachment->name = name + "_" + std::to_string(number);
    }

    // The file lies in a folder of its own unless the whole list does.
    const std::string folder = ofd_path_folder(doc->active->attachments);
    // Written relative to the list. For a list at Doc_0/Attachments.xml, format pdf and random ID
    // r this is Attachments/r.pdf; for one at Doc_0/Files/Attachments.xml it is r.pdf. The path of
    // the part has the list's folder before it.
    const std::string location = (folder == doc->active->folder ? "Attachments/" : "")
        + ofd_new_random_id(false) + (attachment->format.empty() ? "" : ".") + attachment->format;
    const std::string id = std::to_string(ofd_take_unit_id(ctx, doc)), date = now();
    const std::string size = attachment->size ? std::to_string(attachment->size) : "";
    // An empty value leaves its attribute out, so a visible attachment gets no Visible and a size
    // of 0 no Size. Temporaries bound to value live as long as the array.
    const struct {
        const char *name;
        const std::string &value;
    } attributes[] = { { "ID", id }, { "Name", attachment->name }, { "Format", attachment->format },
        { "CreationDate", attachment->created.empty() ? date : attachment->created },
        { "ModDate", attachment->modified.empty() ? date : attachment->modified }, { "Size", size },
        { "Visible", attachment->visible ? "" : "false" }, { "Usage", attachment->usage } };
    ofd_xml *element = kw_xml_append_child(ctx, list.root(), "Attachment", nullptr);
    for (const auto &attribute : attributes) {
        if (element && !attribute.value.empty())
            kw_xml_set_attribute(ctx, element, attribute.name, attribute.value.c_str());
    }
    // The part is stored only once the element has its FileLoc. It gets a reference of its own to
    // the content, so the attachment keeps the one it has.
    ofd_entry *part = ofd_set_child_text(ctx, element, "FileLoc", location.c_str()) ? ofd_put_entry(ctx, doc,
                          nullptr, (folder + location).c_str(), fz_keep_buffer(ctx, attachment->content))
                                                                                    : nullptr;
    if (!part) {
        kw_xml_remove(ctx, element);
        return OFD_ERROR_RESOURCE;
    }
    ofd_drop_entry(ctx, part);
    // The old one goes only now that the new file is stored; a failure above leaves it in place.
    if (old && conflict == ATTACHMENT_REPLACE)
        list.remove(old);
    list.changed();
    return ofd_update_max_unit_id(ctx, doc) ? int(OFD_ERROR_GENERIC) : 0;
}

int ofd_remove_attachment(fz_context *ctx, ofd_document *doc, int position)
{
    if (!doc->active)
        return OFD_ERROR_ARGUMENT;
    if (doc->active->attachments.empty())
        return noList;
    List list(ctx, doc);
    ofd_xml *element = list.at(position);
    if (!element)
        return OFD_ERROR_GENERIC;
    list.remove(element);
    return list.changed();
}

// Finds the attachment by name and format, not by ID. Separate codes tell a document that names no
// list, a list that cannot be opened and an attachment that is not in it.
int ofd_set_attachment_visible(
    fz_context *ctx, ofd_document *doc, const kwpw_attachment *attachment, bool visible)
{
    if (!doc->active || doc->active->attachments.empty())
        return OFD_ERROR_NO_NODE;
    List list(ctx, doc);
    if (!list.root())
        return OFD_ERROR_NO_PART;
    ofd_xml *element = list.withName(attachment->name, attachment->format);
    if (!element)
        return OFD_ERROR_NO_ENTRY;
    kw_xml_set_attribute(ctx, element, "Visible", visible ? "true" : "false");
    return list.changed();
}
