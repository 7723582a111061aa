/*
 * Fetches the parts of a package and keeps those being edited in a cache on the document. A read
 * looks in the cache first, then in the archive, then among the encrypted parts; what it finds is
 * a counted entry that the cache does not hold unless it is pushed or put there. Edits are
 * recorded by an entry's state, and that state decides later whether its bytes come from the tree,
 * from a kept buffer or from the archive again. The list, the path index and the table of
 * lower-case names in the document describe the same entries and have to change together.
 */
#include "engine/ofd/read/entry.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/util.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/protect/encryption.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

// Gives the form the index is keyed by: "Doc_0/a.xml" and "//Doc_0/a.xml" both become
// "/Doc_0/a.xml". The path must not be null.
static std::string normalized(const char *path)
{
    while (*path == '/')
        ++path;
    return std::string("/") + path;
}

bool ofd_is_xml_name(const char *path)
{
    const size_t length = path ? strlen(path) : 0;
    // The name must be longer than the extension, so ".xml" alone does not count.
    return length > 4 && strcasecmp(path + length - 4, ".xml") == 0;
}

// What pages are drawn from is not shown when it is torn: a single bit makes another number of it. What lists
// the rest is read all the same, else the whole document would be lost with it.
static bool isDrawn(const char *path, fz_buffer *bytes)
{
    const std::string_view text(reinterpret_cast<const char *>(bytes->data), bytes->len);
    // Passes over "<?" and "<!", so that a declaration or a comment in front is not taken for the
    // root element.
    const auto isRoot = [&](size_t at) {
        return at + 1 >= text.size() || (text[at + 1] != '?' && text[at + 1] != '!');
    };
    size_t root = text.find('<');
    while (root != text.npos && !isRoot(root))
        root = text.find('<', root + 1);
    if (!ofd_is_xml_name(path) || root == text.npos) // zeros, where a disk has lost a sector
        return true;
    // Takes "Page" out of "<ofd:Page xmlns...". Without a colon find gives npos, and npos + 1 is
    // 0, so the name is then compared from its start. Four letters are compared, so a longer name
    // that begins with "Page" matches as well.
    std::string_view name = text.substr(root + 1, 64);
    name = name.substr(0, name.find_first_of(" \t\r\n>/"));
    return name.substr(name.find(':') + 1, 4) == "Page";
}

fz_buffer *ofd_read_archive_part(fz_context *ctx, ofd_document *doc, const char *path)
{
    fz_buffer *bytes = nullptr;
    // Assigned inside the try and dropped in the catch; without fz_var its value could be lost in
    // the jump.
    fz_var(bytes);
    fz_try(ctx)
    {
        if (ofd_has_archive_entry(ctx, doc, path))
            bytes = fz_read_archive_entry(ctx, doc->archive, path);
        // A torn part that is not drawn from is counted here and still handed out.
        const bool torn = bytes && ofd_is_torn(ofd_find_archive_entry(doc->archive, path));
        doc->torn_parts += torn;
        if (torn && isDrawn(path, bytes))
            ofd_throw(ctx, OFD_ERROR_DAMAGED, "its checksum is wrong");
    }
    fz_catch(ctx)
    {
        fz_warn(ctx, "[ofd_read_entry_form_archive] ... catch! : %s, msg: %s", path, fz_caught_message(ctx));
        fz_drop_buffer(ctx, bytes);
        bytes = nullptr;
        ++doc->torn_parts;
        ++doc->torn_reads;
    }
    // The log gets successful reads from the archive; a part that has to be decrypted is not
    // entered here.
    if (bytes && doc->read_log)
        doc->read_log->push_back(normalized(path));
    return bytes;
}

// From the archive, or decrypted.
static fz_buffer *readBytes(
    fz_context *ctx, ofd_document *doc, const std::string &path, std::string *encrypted_path)
{
    // The plain form wins. Decryption is tried when the archive gave nothing, be it missing or
    // unreadable, and it fills encrypted_path, by which readFresh tells the two origins apart.
    fz_buffer *bytes = ofd_read_archive_part(ctx, doc, path.c_str());
    return bytes || !doc->encryption ? bytes : ofd_read_protected(ctx, doc, path.c_str(), encrypted_path);
}

ofd_xml *ofd_parse_bytes(fz_context *ctx, const unsigned char *data, size_t length)
{
    ofd_xml *root = nullptr;
    fz_var(root);
    fz_try(ctx) root = kw_parse_xml_tree(ctx, data, length);
    // A parse error ends here as a null tree, so callers need no try of their own.
    fz_catch(ctx) root = nullptr;
    return root;
}

static ofd_xml *parse(fz_context *ctx, fz_buffer *bytes)
{
    unsigned char *data = nullptr;
    // The data still belongs to the buffer, which has to live until parsing is over.
    const size_t length = fz_buffer_storage(ctx, bytes, &data);
    return ofd_parse_bytes(ctx, data, length);
}

// Takes over the tree and the bytes without copying or adding a reference.
static ofd_entry *newEntry(std::string path, ofd_xml *xml, fz_buffer *bytes, int state)
{
    const auto entry = new ofd_entry;
    entry->path = std::move(path);
    entry->xml = xml;
    entry->bytes = bytes;
    entry->state = state;
    return entry;
}

// Not unpacked in the first place.
static bool isTooLarge(ofd_document *doc, const std::string &path)
{
    // The size comes from the archive's directory, so nothing is unpacked to find it out. Parts
    // that are not XML have no limit here.
    const ofd_zip_entry *part = doc->archive ? ofd_find_archive_entry(doc->archive, path.c_str()) : nullptr;
    return part && part->size > KW_LARGEST_XML && ofd_is_xml_name(path.c_str());
}

// A part outside the cache.
static ofd_entry *readFresh(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    if (isTooLarge(doc, path)) {
        fz_warn(ctx, "%s is too large", path.c_str());
        return nullptr;
    }
    std::string encrypted;
    fz_buffer *bytes = readBytes(ctx, doc, path, &encrypted);
    if (!bytes)
        return nullptr;
    ofd_xml *xml = ofd_is_xml_name(path.c_str()) ? parse(ctx, bytes) : nullptr;
    if (!xml && ofd_is_xml_name(path.c_str())) {
        fz_warn(ctx, "parse xml catch, used as buffer"); // by nobody: a broken tree is a missing part
        fz_drop_buffer(ctx, bytes);
        return nullptr;
    }
    // An entry holds a tree or bytes, not both; the text of a decrypted tree goes into stored
    // instead.
    ofd_entry *entry = newEntry(
        path, xml, xml ? nullptr : bytes, encrypted.empty() ? ENTRY_CLEAN : ENTRY_DECRYPTED);
    if (xml && !encrypted.empty())
        entry->stored = bytes; // the archive has no plain form of it
    else if (xml)
        fz_drop_buffer(ctx, bytes);
    // Moved last, because the tests above still ask whether the string is empty.
    entry->encrypted_path = std::move(encrypted);
    return entry;
}

static void cache(ofd_document *doc, ofd_entry *entry)
{
    entry->cached = true;
    // The cache's own reference, in addition to the caller's. ofd_forget_entry and
    // ofd_drop_entry_list give it back.
    ++entry->refs;
    doc->entries.push_back(entry);
    doc->entry_index[entry->path] = entry;
    doc->names_taken.emplace(kw_ascii_lower(entry->path), 0);
}

static void hold(ofd_page *page, ofd_entry *entry)
{
    // A page lists an entry once however often it is pushed, and so owns one reference to it.
    if (page && std::find(page->held.begin(), page->held.end(), entry) == page->held.end())
        page->held.push_back(ofd_keep_entry(entry));
}

// Raises before the content is the entry's, or not at all: else it had two owners, or none.
static ofd_entry *put(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path, ofd_xml *xml, fz_buffer *bytes)
{
    const std::string name = normalized(path);
    // Recorded before anything is replaced, while the former content is still there.
    if (doc->recording)
        ofd_record_part(ctx, doc, name);
    // The archive decides, not the former state: a part deleted earlier and put again is changed
    // if the archive has it and added if not.
    const int state = ofd_has_archive_entry(ctx, doc, path) ? ENTRY_CHANGED : ENTRY_ADDED;
    // The reference from this lookup is the one the caller receives.
    ofd_entry *entry = ofd_lookup_entry(doc, path);
    kw_hold_lock(1);
    if (entry) { // others may hold it, so it gets the new content
        kw_drop_xml_tree(ctx, entry->xml);
        fz_drop_buffer(ctx, entry->bytes);
        fz_drop_buffer(ctx, entry->stored);
        // The old text must not outlive the old tree, or bytesOf would write it for a part in
        // state added.
        entry->stored = nullptr;
        entry->xml = xml;
        entry->bytes = bytes;
        entry->state = state;
    } else {
        entry = newEntry(name, xml, bytes, state);
        cache(doc, entry);
    }
    hold(page, entry);
    kw_hold_lock(-1);
    return entry;
}

ofd_entry *ofd_read_entry(fz_context *ctx, ofd_document *doc, const char *path)
{
    if (!doc || !path)
        return nullptr;
    ofd_entry *entry = ofd_lookup_entry(doc, path);
    // A deleted part ends the search here; going on to the archive would bring it back.
    if (entry && entry->state == ENTRY_DELETED) {
        ofd_drop_entry(ctx, entry);
        return nullptr;
    }
    // A fresh entry belongs to the caller alone. The next call reads the part anew, so changes
    // made to this tree are seen by nobody else; use ofd_read_entry_push for them.
    return entry ? entry : readFresh(ctx, doc, normalized(path));
}

ofd_entry *ofd_read_entry_push(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path);
    if (!entry)
        return nullptr;
    if (doc->recording)
        ofd_record_part(ctx, doc, entry->path);
    // An entry found in the cache already has the cache's reference and must not be listed twice.
    if (!entry->cached)
        cache(doc, entry);
    hold(page, entry);
    return entry;
}

ofd_entry *ofd_keep_entry(ofd_entry *entry)
{
    if (entry)
        ++entry->refs;
    return entry;
}

void ofd_drop_entry(fz_context *ctx, ofd_entry *entry)
{
    // The cache counts as a holder, so an entry still listed there is not freed as long as
    // references are balanced.
    if (!entry || --entry->refs > 0)
        return;
    kw_drop_xml_tree(ctx, entry->xml);
    fz_drop_buffer(ctx, entry->bytes);
    fz_drop_buffer(ctx, entry->stored);
    delete entry;
}

ofd_xml *ofd_new_root(fz_context *ctx, const char *name)
{
    return kw_xml_new_element(ctx, "ofd", name, kw_xml_new_attribute(ctx, "xmlns:ofd", OFD_NAMESPACE));
}

ofd_entry *ofd_put_xml_entry(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path, ofd_xml *root)
{
    // A null root leaves the entry that was there untouched.
    return root ? put(ctx, doc, page, path, root, nullptr) : nullptr;
}

ofd_entry *ofd_put_entry(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path, fz_buffer *bytes)
{
    return bytes ? put(ctx, doc, page, path, nullptr, bytes) : nullptr;
}

ofd_entry *ofd_add_signed_xml(
    fz_context *ctx, ofd_document *doc, const char *path, fz_buffer *bytes, ofd_xml *root)
{
    if (!bytes)
        return nullptr;
    // When parse fails, the null tree makes the put answer null, and the bytes are dropped below.
    ofd_entry *entry = ofd_put_xml_entry(ctx, doc, nullptr, path, root ? root : parse(ctx, bytes));
    // put has just cleared stored, so nothing is overwritten. With stored set and the state still
    // added, bytesOf hands out these very bytes instead of writing the tree anew.
    if (entry && entry->state == ENTRY_ADDED)
        entry->stored = bytes;
    else
        fz_drop_buffer(ctx, bytes);
    return entry;
}

void ofd_delete_entry(fz_context *ctx, ofd_document *doc, const char *path)
{
    if (doc && doc->recording)
        ofd_record_part(ctx, doc, normalized(path));
    ofd_entry *entry = ofd_lookup_entry(doc, path);
    if (!entry) {
        // Neither the archive nor the encrypted parts have it, so there is nothing to mark.
        if (!ofd_has_archive_entry(ctx, doc, path) && !ofd_is_protected_part(doc, path))
            return;
        // An entry without content stands for the deletion: it keeps ofd_read_entry from finding
        // the part in the archive.
        entry = newEntry(normalized(path), nullptr, nullptr, ENTRY_DELETED);
        cache(doc, entry);
    }
    // The content stays in the entry, so others who hold it can go on using it.
    entry->state = ENTRY_DELETED;
    ofd_drop_entry(ctx, entry);
}

int ofd_set_entry_state(ofd_entry *entry, int state)
{
    // An added part with stored bytes does become changed, for otherwise bytesOf would go on
    // handing out the text from before the edit.
    if (entry && !(entry->state == ENTRY_ADDED && state == ENTRY_CHANGED && !entry->stored))
        entry->state = state;
    if (entry)
        entry->resources.clear();
    // Answers the state asked for, which may differ from the one the entry has kept.
    return state;
}

int ofd_entry_state(const ofd_entry *entry) { return entry ? entry->state : -1; }

ofd_entry *ofd_lookup_entry(ofd_document *doc, const char *path)
{
    if (!doc || !path)
        return nullptr;
    const auto found = doc->entry_index.find(normalized(path));
    return found == doc->entry_index.end() ? nullptr : ofd_keep_entry(found->second);
}

int ofd_cache_has_entry(ofd_document *doc, const char *path)
{
    return doc && path && doc->entry_index.count(normalized(path));
}

// The entries are borrowed: no reference is added, so the map is good only while the cache keeps
// them.
std::unordered_map<const ofd_zip_entry *, ofd_entry *> ofd_cached_archive_parts(const ofd_document *doc)
{
    std::unordered_map<const ofd_zip_entry *, ofd_entry *> parts;
    for (ofd_entry *entry : doc->entries)
        if (const ofd_zip_entry *archived = ofd_find_archive_entry(doc->archive, entry->path.c_str())) {
            // Two cached paths can lead to the same archive entry. The first one stays unless a
            // later one is spelled exactly as in the archive.
            ofd_entry *&cached = parts[archived];
            if (!cached || entry->path == "/" + archived->name) // before what is cached by its other name
                cached = entry;
        }
    return parts;
}

// An empty path, or one of slashes alone, names no part.
int ofd_has_archive_entry(fz_context *, ofd_document *doc, const char *path)
{
    // Not by way of MuPDF, which copies every name to clean it.
    return doc && path && path[strspn(path, "/")] && ofd_find_archive_entry(doc->archive, path);
}

void ofd_forget_entry(fz_context *ctx, ofd_document *doc, ofd_entry *entry)
{
    const auto found = std::find(doc->entries.begin(), doc->entries.end(), entry);
    if (found == doc->entries.end())
        return;
    // The path is needed for the index and the names, so the reference goes last: it may free the
    // entry.
    doc->entries.erase(found);
    doc->entry_index.erase(entry->path);
    doc->names_taken.erase(kw_ascii_lower(entry->path));
    entry->cached = false;
    ofd_drop_entry(ctx, entry);
}

void ofd_drop_entry_list(fz_context *ctx, ofd_document *doc)
{
    for (ofd_entry *entry : doc->entries) {
        entry->cached = false;
        ofd_drop_entry(ctx, entry);
    }
    doc->entries.clear();
    doc->entry_index.clear();
    doc->names_taken.clear();
}

// Goes past the cache, so it gives the part as it was stored even when an edited tree is cached.
fz_buffer *ofd_read_stored_part(fz_context *ctx, ofd_document *doc, const char *path)
{
    std::string encrypted;
    return readBytes(ctx, doc, normalized(path), &encrypted);
}

static fz_buffer *bytesOf(fz_context *ctx, ofd_document *doc, const ofd_entry *entry)
{
    if (entry->bytes)
        return fz_keep_buffer(ctx, entry->bytes);
    // Tested before stored: a decrypted part that was edited still has its former text there.
    if (entry->state == ENTRY_CHANGED || (entry->state == ENTRY_ADDED && !entry->stored))
        return kw_xml_to_buffer(ctx, entry->xml);
    if (entry->stored)
        return fz_keep_buffer(ctx, entry->stored);
    // What is left is an unchanged XML part, whose text readFresh has dropped.
    return ofd_read_stored_part(ctx, doc, entry->path.c_str());
}

fz_buffer *ofd_entry_to_buffer(fz_context *ctx, ofd_document *doc, ofd_entry *entry)
{
    if (!doc || !entry || entry->state == ENTRY_DELETED)
        return nullptr;
    return ofd_cut_part(ctx, doc, entry->path, bytesOf(ctx, doc, entry));
}

fz_buffer *ofd_read_entry_buffer(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_entry *entry = ofd_lookup_entry(doc, path);
    fz_buffer *bytes = nullptr;
    // A cached entry has the last word: if it is marked deleted the answer is null, without a look
    // at the archive.
    if (entry) {
        bytes = ofd_entry_to_buffer(ctx, doc, entry);
        ofd_drop_entry(ctx, entry);
    } else if (doc && path) {
        bytes = ofd_cut_part(ctx, doc, normalized(path), ofd_read_stored_part(ctx, doc, path));
    }
    return bytes;
}

ofd_entry *copy_entry(fz_context *ctx, ofd_entry *entry, int *counter)
{
    ofd_xml *xml = nullptr;
    fz_buffer *bytes = nullptr;
    if (entry && entry->xml)
        xml = kw_xml_copy_renumbered(ctx, nullptr, entry->xml, counter, XML_APPEND);
    else if (entry && entry->bytes) {
        unsigned char *data = nullptr;
        const size_t length = fz_buffer_storage(ctx, entry->bytes, &data);
        bytes = fz_new_buffer_from_copied_data(ctx, data, length);
    }
    // Raised for a null entry and for one without content, such as a deletion mark.
    if (!xml && !bytes)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "copy_entry  exception");
    // The state goes along but stored does not, so an added copy is written from its tree.
    ofd_entry *copy = newEntry(entry->path, xml, bytes, entry->state);
    copy->encrypted_path = entry->encrypted_path;
    return copy;
}
