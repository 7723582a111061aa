// The parts of a package. A part that is to be changed is taken into the document's cache ("push"), edited or
// replaced, and marked; saving writes what the marks say. Everybody who gets an entry drops it again; the
// cache has a reference of its own.
//
// Paths may begin with "/" or not. None of these functions raises an engine error except where it says so.
#ifndef ENGINE_OFD_READ_ENTRY_H
#define ENGINE_OFD_READ_ENTRY_H

#include "engine/ofd/package.h"

struct ofd_zip_entry;

bool ofd_is_xml_name(const char *path); // by its extension; null is none
// Null when the package has no such part, or when a part named .xml is no XML.
ofd_entry *ofd_read_entry(fz_context *ctx, ofd_document *doc, const char *path);
// The same for a part that is going to be changed: it stays in the cache, and in the page's list when a page
// is given. After every change of its tree: ofd_set_entry_state(entry, ENTRY_CHANGED).
ofd_entry *ofd_read_entry_push(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path);
ofd_entry *ofd_keep_entry(ofd_entry *entry);
void ofd_drop_entry(fz_context *ctx, ofd_entry *entry);

// The tree of a part for as long as this lives; null where there is none. For functions where nothing raises.
class ofd_tree {
public:
    ofd_tree(fz_context *context, ofd_document *doc, const std::string &path, bool changes = false)
        : entry(path.empty() ? nullptr
                : changes    ? ofd_read_entry_push(context, doc, nullptr, path.c_str())
                             : ofd_read_entry(context, doc, path.c_str()))
        , root(entry ? entry->xml : nullptr)
        , ctx(context)
    {
    }
    ~ofd_tree() { ofd_drop_entry(ctx, entry); }
    ofd_tree(const ofd_tree &) = delete;
    ofd_tree &operator=(const ofd_tree &) = delete;

    ofd_entry *const entry;
    ofd_xml *const root;

private:
    fz_context *const ctx;
};

#define OFD_NAMESPACE_HOST "http://www.ofdspec.org" // drafts of the standard named other years
#define OFD_NAMESPACE OFD_NAMESPACE_HOST "/2016"
// The root element of a new part, in that namespace; null without memory.
ofd_xml *ofd_new_root(fz_context *ctx, const char *name);
// The tree of a part's text; null when it is no XML.
ofd_xml *ofd_parse_bytes(fz_context *ctx, const unsigned char *data, size_t length);

// Puts a part into the cache in place of the one that was there. They take the tree or the bytes over; the
// caller gets a reference. Null for a null tree or null bytes.
ofd_entry *ofd_put_xml_entry(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path, ofd_xml *root);
ofd_entry *ofd_put_entry(
    fz_context *ctx, ofd_document *doc, ofd_page *page, const char *path, fz_buffer *bytes);
// For a new XML part that must keep its very bytes because a signature covers them. Null when it is no XML;
// the bytes are taken over in any case. Who has just written them from a tree gives that along, and is rid of
// it unless the answer is null.
ofd_entry *ofd_add_signed_xml(
    fz_context *ctx, ofd_document *doc, const char *path, fz_buffer *bytes, ofd_xml *root = nullptr);
void ofd_delete_entry(fz_context *ctx, ofd_document *doc, const char *path);
// A part that was added stays "added" when it is marked changed.
int ofd_set_entry_state(ofd_entry *entry, int state);
int ofd_entry_state(const ofd_entry *entry); // -1 for null

ofd_entry *ofd_lookup_entry(
    ofd_document *doc, const char *path); // in the cache, deleted ones too; new reference
int ofd_cache_has_entry(ofd_document *doc, const char *path);
// What the cache holds of the archive's parts, for a walk over all of these: most are not there.
std::unordered_map<const ofd_zip_entry *, ofd_entry *> ofd_cached_archive_parts(const ofd_document *doc);
int ofd_has_archive_entry(fz_context *ctx, ofd_document *doc, const char *path);
fz_buffer *ofd_read_archive_part(fz_context *ctx, ofd_document *doc, const char *path); // null when missing
fz_buffer *ofd_read_stored_part(fz_context *ctx, ofd_document *doc, const char *path); // protected ones, too
// Takes an entry out of the cache: a saved deletion, or a part that is read again from the archive.
void ofd_forget_entry(fz_context *ctx, ofd_document *doc, ofd_entry *entry);
void ofd_drop_entry_list(fz_context *ctx, ofd_document *doc); // all of them, when the document ends

// New buffers. The bytes that saving writes: those of the archive unless the part was changed.
fz_buffer *ofd_entry_to_buffer(fz_context *ctx, ofd_document *doc, ofd_entry *entry);
fz_buffer *ofd_read_entry_buffer(fz_context *ctx, ofd_document *doc, const char *path);

// A copy outside the cache. With a counter the objects in the copy get new IDs from it on. Raises.
ofd_entry *copy_entry(fz_context *ctx, ofd_entry *entry, int *counter);

#endif
