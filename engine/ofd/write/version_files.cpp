#include "engine/ofd/write/version_files.h"

#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"

#include <algorithm>
#include <unordered_set>

// Signatures belong to the document, whichever version is shown.
static bool belongsToVersion(const ofd_document *doc, const std::string &path)
{
    const pagewell &body = *doc->active;
    const std::string signatures = body.signatures.empty() ? "" : ofd_path_folder(body.signatures);
    return path.rfind(body.folder, 0) == 0
        && (signatures.size() <= body.folder.size() || path.rfind(signatures, 0) != 0);
}

// "" when it is gone. Locations count from the package's root, but some programs mean the file's own folder.
static std::string partOf(fz_context *ctx, ofd_document *doc, const std::string &list, ofd_xml *file)
{
    const char *location = kw_xml_get_text(file);
    for (const std::string &folder : { std::string("/"), ofd_path_folder(list) }) {
        const std::string part = location ? ofd_part_path(ctx, doc, folder, location) : "";
        if (location && ofd_has_part(ctx, doc, part))
            return part;
    }
    return "";
}

bool ofd_has_other_versions(const ofd_document *doc)
{
    const pagewell *body = doc->active;
    return body && (body->versions.size() > 1 || body->doc_root != body->named_root);
}

void ofd_update_version_files(fz_context *ctx, ofd_document *doc, const std::string &unused)
{
    const pagewell *body = doc->active;
    if (!body || body->current_version < 0)
        return;
    const std::string path = ofd_part_path(
        ctx, doc, "/", body->versions[size_t(body->current_version)].base_loc.c_str());
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
    ofd_xml *list = entry ? fz_xml_find_down(entry->xml, "FileList") : nullptr;
    std::unordered_set<std::string> listed;
    int last = 0;
    for (ofd_xml *file = fz_xml_down(list), *next; file; file = next) {
        next = fz_xml_next(file);
        const std::string part = partOf(ctx, doc, path, file);
        last = std::max(last, ofd_int_attribute(file, "ID", 0));
        if (part.empty() || part == unused) {
            kw_xml_remove(ctx, file);
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        } else {
            listed.insert(part);
        }
    }
    for (size_t i = 0; list && i < doc->entries.size(); ++i) {
        const ofd_entry *part = doc->entries[i];
        if (part->state != ENTRY_ADDED || !belongsToVersion(doc, part->path) || listed.count(part->path))
            continue;
        ofd_xml *file = kw_xml_append_child(
            ctx, list, "File", kw_xml_new_attribute(ctx, "ID", std::to_string(++last).c_str()));
        kw_xml_set_text(ctx, file, part->path.c_str());
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    }
    ofd_drop_entry(ctx, entry);
}
