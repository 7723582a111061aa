#include "engine/ofd/write/shared_file.h"

#include "engine/fitz/zip_reader.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/sign/parts.h"

namespace {

fz_archive *openFile(fz_context *ctx, const ofd_document *doc)
{
    fz_archive *archive = nullptr;
    fz_var(archive);
    fz_try(ctx) archive = ofd_open_zip_archive(ctx, doc->file_name.c_str());
    fz_catch(ctx) archive = nullptr;
    return archive;
}

bool sameEntry(const ofd_zip_entry *a, const ofd_zip_entry *b)
{
    return a && b ? a->size == b->size && a->crc == b->crc : a == b;
}

// The parts that differ between both archives, with their leading "/".
std::vector<std::string> differences(fz_archive *old, fz_archive *now)
{
    std::vector<std::string> names;
    for (fz_archive *archive : { old, now })
        for (const ofd_zip_entry *entry : kw_zip_entries(archive)) {
            const char *name = entry->name.c_str();
            if (!sameEntry(ofd_find_archive_entry(old, name), ofd_find_archive_entry(now, name)))
                names.push_back("/" + entry->name);
        }
    return names;
}

bool isChanged(const ofd_entry *entry)
{
    return entry->state != ENTRY_CLEAN && entry->state != ENTRY_DECRYPTED;
}

// The document's own file as it is now.
struct file_now {
    fz_archive *archive = nullptr;
    std::vector<std::string> names;              // the parts that differ there
    ofd_entry *before = nullptr, *now = nullptr; // OFD.xml as the document was opened with, and there
};

void drop(fz_context *ctx, file_now *file)
{
    ofd_drop_entry(ctx, file->before);
    ofd_drop_entry(ctx, file->now);
    fz_drop_archive(ctx, file->archive);
}

bool changesProtection(const std::vector<std::string> &names)
{
    for (const std::string &name : names)
        if (name == "/Encryptions.xml" || !name.compare(0, 12, "/decryptseed"))
            return true;
    return false;
}

// Reads OFD.xml past the cache, which holds it as it is here.
ofd_entry *readRoot(fz_context *ctx, ofd_document *doc)
{
    const auto cached = doc->entry_index.find("/OFD.xml");
    ofd_entry *here = cached == doc->entry_index.end() ? nullptr : cached->second;
    if (here)
        doc->entry_index.erase(cached);
    ofd_entry *root = ofd_read_entry(ctx, doc, "/OFD.xml");
    if (here)
        doc->entry_index["/OFD.xml"] = here;
    return root;
}

// What a tree of OFD.xml says of this document, but for the date of the last change.
std::string describe(fz_context *ctx, ofd_document *doc, const ofd_entry *root)
{
    ofd_xml *body = root ? ofd_get_doc_body(ctx, doc, root->xml) : nullptr;
    ofd_xml *copy = body ? kw_xml_copy(ctx, nullptr, body) : nullptr;
    if (ofd_xml *date = fz_xml_find_down(fz_xml_find_down(copy, "DocInfo"), "ModDate"))
        kw_xml_remove(ctx, date);
    fz_buffer *bytes = copy ? kw_xml_element_to_buffer(ctx, copy) : nullptr;
    kw_drop_xml_tree(ctx, copy);
    const std::string text = bytes ? std::string(reinterpret_cast<char *>(bytes->data), bytes->len) : "";
    fz_drop_buffer(ctx, bytes);
    return text;
}

// Whether all that differs lies outside what this document shows and what was changed here. A seal covers the
// document's whole folder.
bool concernsOthers(fz_context *ctx, ofd_document *doc, const file_now &file)
{
    if (!file.now || describe(ctx, doc, file.before) != describe(ctx, doc, file.now))
        return false;
    const std::string &folder = doc->active->folder;
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    for (const std::string &name : file.names) {
        if (name == "/OFD.xml")
            continue;
        const auto cached = doc->entry_index.find(name);
        const bool known = cached != doc->entry_index.end(), inside = !name.compare(0, folder.size(), folder);
        if (shown.count(name) || (known && isChanged(cached->second))
            || (inside && (known || !doc->active->signatures.empty())))
            return false;
    }
    return true;
}

// Opens the file when somebody has written it, and finds out what differs; false when this cannot be told.
bool compare(fz_context *ctx, ofd_document *doc, file_now *file)
{
    file->archive = openFile(ctx, doc);
    if (!file->archive)
        return false;
    file->names = differences(doc->archive, file->archive);
    if (changesProtection(file->names))
        return false;
    ofd_name_protected_parts(doc, &file->names);
    file->before = readRoot(ctx, doc);
    std::swap(doc->archive, file->archive);
    const bool readable = ofd_read_protected_places(ctx, doc);
    if (readable) {
        ofd_name_protected_parts(doc, &file->names);
        file->now = readRoot(ctx, doc);
    }
    std::swap(doc->archive, file->archive);
    return readable && ofd_read_protected_places(ctx, doc);
}

bool isShared(const ofd_document *doc)
{
    return doc->active && !doc->file_name.empty()
        && (doc->bodies.size() > 1 || doc->active->versions.size() > 1);
}

// Puts the entry of this document, as it is here, into the file's OFD.xml.
bool mergeRoot(fz_context *ctx, ofd_document *doc, ofd_xml *now, ofd_xml *here)
{
    ofd_xml *theirs = ofd_get_doc_body(ctx, doc, now), *ours = ofd_get_doc_body(ctx, doc, here);
    if (!theirs || !ours || !kw_xml_copy_renumbered(ctx, theirs, ours, nullptr, XML_BEFORE))
        return false;
    kw_xml_remove(ctx, theirs);
    return true;
}

void goOnFrom(fz_context *ctx, ofd_document *doc, file_now *file)
{
    ofd_entry *here = ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml");
    if (here && (!isChanged(here) || mergeRoot(ctx, doc, file->now->xml, here->xml))) {
        std::swap(here->xml, file->now->xml);
        std::swap(doc->archive, file->archive);
        ofd_read_protected_places(ctx, doc);
        for (const std::string &name : file->names) {
            ofd_entry *stale = name == "/OFD.xml" ? nullptr : ofd_lookup_entry(doc, name.c_str());
            if (stale)
                ofd_forget_entry(ctx, doc, stale);
            ofd_drop_entry(ctx, stale);
        }
    }
    ofd_drop_entry(ctx, here);
}

} // namespace

void ofd_take_up_saved_file(fz_context *ctx, ofd_document *doc)
{
    file_now file;
    if (isShared(doc) && compare(ctx, doc, &file) && !file.names.empty() && concernsOthers(ctx, doc, file))
        goOnFrom(ctx, doc, &file);
    drop(ctx, &file);
}

bool ofd_is_overtaken(fz_context *ctx, ofd_document *doc)
{
    file_now file;
    const bool together = isShared(doc) && compare(ctx, doc, &file) && concernsOthers(ctx, doc, file);
    drop(ctx, &file);
    return !together;
}
