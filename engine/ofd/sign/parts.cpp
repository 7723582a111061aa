#include "engine/ofd/sign/parts.h"

#include "crypto/digest.h"
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/signatures.h"

#include <strings.h>
#include <unordered_set>

std::vector<std::string> ofd_list_parts(fz_context *ctx, ofd_document *doc)
{
    std::vector<std::string> parts;
    for (const ofd_entry *entry : doc->entries)
        if (entry->state != ENTRY_DELETED && entry->state != ENTRY_DECRYPTED)
            parts.push_back(entry->path);
    const int count = doc->archive ? fz_count_archive_entries(ctx, doc->archive) : 0;
    for (int i = 0; i < count; ++i) {
        const ofd_zip_entry *archived = ofd_archive_entry_at(doc->archive, i);
        if (archived && archived->name.back() != '/' && !ofd_cache_has_entry(doc, archived->name.c_str())
            && (archived->stored_name.empty() || !ofd_cache_has_entry(doc, archived->stored_name.c_str())))
            parts.push_back("/" + archived->name);
    }
    return parts;
}

bool ofd_has_doubled_parts(fz_context *ctx, ofd_document *doc)
{
    const int count = doc->archive ? fz_count_archive_entries(ctx, doc->archive) : 0;
    for (int i = 0; i < count; ++i) {
        const std::string name = fz_list_archive_entry(ctx, doc->archive, i);
        if (!name.empty() && name.back() != '/' && !ofd_archive_entry_at(doc->archive, i))
            return true;
    }
    return false;
}

std::string ofd_part_name(ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *archived = ofd_find_archive_entry(doc->archive, path.c_str());
    return archived ? "/" + archived->name : path;
}

// Any text below a font, picture or colour space may be the name that drawing takes.
static void addFiles(fz_context *ctx, ofd_document *doc, const std::string &folder, ofd_xml *node,
    std::unordered_set<std::string> *parts)
{
    for (; node; node = fz_xml_next(node)) {
        const char *file = fz_xml_tag(node) ? fz_xml_att(node, "Profile") : fz_xml_get_text(node);
        if (file && *file)
            parts->insert(ofd_resource_part(ctx, doc, folder, file));
        addFiles(ctx, doc, folder, fz_xml_down(node), parts);
    }
}

static void addResourceFiles(
    fz_context *ctx, ofd_document *doc, const std::string &path, std::unordered_set<std::string> *parts)
{
    ofd_entry *entry = parts->insert(path).second ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
    ofd_xml *root = entry ? entry->xml : nullptr;
    const char *location = fz_xml_att(root, "BaseLoc");
    const std::string folder = ofd_path_folder(path);
    const std::string base = location && *location ? ofd_resolve_path(folder, location) : folder;
    for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
        if (!fz_xml_is_tag(list, "CompositeGraphicUnits")) // drawings, which name no files
            addFiles(ctx, doc, base, fz_xml_down(list), parts);
    ofd_drop_entry(ctx, entry);
}

static void addPage(
    fz_context *ctx, ofd_document *doc, const std::string &path, std::unordered_set<std::string> *parts)
{
    ofd_entry *entry = parts->insert(path).second ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
    for (ofd_xml *node = fz_xml_find_down(entry ? entry->xml : nullptr, "PageRes"); node;
         node = fz_xml_find_next(node, "PageRes"))
        if (const char *file = fz_xml_get_text(node))
            addResourceFiles(ctx, doc, ofd_part_path(ctx, doc, ofd_path_folder(path), file), parts);
    ofd_drop_entry(ctx, entry);
}

std::vector<std::string> ofd_parts_of_pages(fz_context *ctx, ofd_document *doc)
{
    const pagewell *body = doc->active;
    if (!body)
        return {};
    std::unordered_set<std::string> parts = { body->doc_root };
    const std::string annotations = ofd_get_annotations_path(ctx, doc);
    if (!annotations.empty())
        parts.insert(annotations);
    for (fixpage *fix : doc->pages) {
        ofd_locate_page(ctx, doc, fix);
        addPage(ctx, doc, fix->path, &parts);
        const std::string annots = annotations.empty() ? "" : ofd_page_get_annot_path(ctx, doc, fix);
        if (!annots.empty())
            parts.insert(annots);
    }
    for (const auto *templates : { &doc->background_templates, &doc->foreground_templates })
        for (const ofd_template_page &page : *templates)
            addPage(ctx, doc, ofd_part_path(ctx, doc, body->folder, page.base_loc.c_str()), &parts);
    for (const auto *list : { &body->public_res, &body->document_res })
        for (const std::string &file : *list)
            addResourceFiles(ctx, doc, ofd_find_part(ctx, doc, file), &parts);
    std::vector<std::string> names;
    for (const std::string &path : parts)
        names.push_back(ofd_part_name(doc, path));
    return names;
}

bool ofd_is_document_root(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const bool isXml = path.size() > 4 && strcasecmp(path.c_str() + path.size() - 4, ".xml") == 0;
    ofd_entry *entry = isXml ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
    ofd_xml *root = entry ? entry->xml : nullptr;
    const bool isRoot = fz_xml_find_down(root, "CommonData") && fz_xml_find_down(root, "Pages");
    ofd_drop_entry(ctx, entry);
    return isRoot;
}

static void digestPiece(void *digest, const unsigned char *data, size_t length)
{
    static_cast<message_digest *>(digest)->update(data, length);
}

static bool digestArchived(
    fz_context *ctx, fz_archive *archive, const ofd_zip_entry *entry, message_digest *digest)
{
    bool done = true;
    fz_var(done);
    fz_try(ctx) ofd_stream_zip_entry(ctx, archive, entry, digestPiece, digest);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot digest %s: %s", entry->name.c_str(), fz_caught_message(ctx));
        done = false;
    }
    return done;
}

int ofd_digest_bytes(ofd_provider *provider, const std::string &method, der_bytes bytes, std::string *digest)
{
    *digest = digest_of(method, bytes);
    return digest->empty() ? provider->digest(method, bytes.text(), digest) : 0;
}

int ofd_digest_part(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &method,
    const std::string &path, std::string *digest)
{
    message_digest running(method);
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    const bool clean = !entry || (entry->state == ENTRY_CLEAN && !entry->bytes && !entry->stored);
    ofd_drop_entry(ctx, entry);
    const ofd_zip_entry *archived = clean ? ofd_find_archive_entry(doc->archive, path.c_str()) : nullptr;
    if (running.known() && archived) {
        const bool done = digestArchived(ctx, doc->archive, archived, &running);
        *digest = done ? running.finish() : "";
        return digest->empty() ? OFD_ERROR_NO_PART : 0;
    }
    fz_buffer *buffer = ofd_read_entry_buffer(ctx, doc, path.c_str());
    if (!buffer)
        return OFD_ERROR_NO_PART;
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(ctx, buffer, &data);
    const int code = ofd_digest_bytes(provider, method, { data, length }, digest);
    fz_drop_buffer(ctx, buffer);
    return code;
}
