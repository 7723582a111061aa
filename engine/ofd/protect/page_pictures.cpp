/*
 * Splits the files that a set of parts reaches through resource IDs into those that no other part
 * reaches and those that the rest of the package reaches, too. Package first builds one index from
 * ID to files and further IDs, out of the resource files and the templates. idsIn lists what a
 * part names and may add that part's own resource files to the index, so it has to run for every
 * part before filesOf follows the IDs to files.
 */
#include "engine/ofd/protect/page_pictures.h"

#include "engine/ofd/read/attributes.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"

namespace {

using Names = std::unordered_set<std::string>;

// Entries with the same ID share one of these, even when they come from different resource files:
// their IDs and files add up.
struct Resource {
    Names ids;   // of others that it names
    Names files; // that hold it
};

class Package {
public:
    Package(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
    {
        for (const std::string &path : doc->active->resource_files())
            readResources(path);
        // A template goes into the index under its page ID, like a picture, so a page that names
        // it reaches its file and, through its IDs, what it shows. Marking it as described keeps
        // it from counting as a user later.
        for (const ofd_template_page &page : doc->templates) {
            const std::string id = std::to_string(page.id), path = ofd_template_path(ctx, doc, id.c_str());
            resources[id].ids = idsIn(path);
            resources[id].files.insert(path);
            described.insert(path);
        }
    }

    // With the resource files that the part has for itself.
    Names idsIn(const std::string &part)
    {
        Names ids;
        fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, part.c_str());
        unsigned char *data = nullptr;
        const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
        // An entry that cannot be read leaves a length of 0, so the text is empty and no IDs come
        // of it.
        const std::string_view text(reinterpret_cast<const char *>(data), length);
        ofd_add_used_ids(text, &ids);
        // The part is parsed as XML only when the name occurs in its raw text; the search alone is
        // enough for the others.
        const bool hasOwn = text.find("PageRes") != text.npos;
        fz_drop_buffer(ctx, bytes);
        ofd_entry *entry = hasOwn ? ofd_read_entry(ctx, doc, part.c_str()) : nullptr;
        for (ofd_xml *own = entry ? fz_xml_find_down(entry->xml, "PageRes") : nullptr; own;
             own = fz_xml_find_next(own, "PageRes"))
            if (const char *file = kw_xml_get_text(own))
                readResources(ofd_part_path(ctx, doc, ofd_path_folder(part), file));
        ofd_drop_entry(ctx, entry);
        return ids;
    }

    bool describes(const std::string &part) const { return described.count(part) > 0; }

    Names filesOf(const Names &ids) const
    {
        std::vector<std::string> open(ids.begin(), ids.end());
        // `seen` holds each ID that was ever queued, so resources that name each other in a circle
        // are visited once and the loop ends.
        Names seen = ids, files;
        while (!open.empty()) {
            const auto found = resources.find(open.back());
            open.pop_back();
            if (found == resources.end())
                continue;
            files.insert(found->second.files.begin(), found->second.files.end());
            for (const std::string &id : found->second.ids)
                if (seen.insert(id).second)
                    open.push_back(id);
        }
        return files;
    }

private:
    void readResources(const std::string &path)
    {
        // The path is marked before it is read, so a file that several parts name is read once.
        if (!described.insert(path).second)
            return;
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        ofd_xml *root = entry ? entry->xml : nullptr;
        const std::string base = ofd_resource_base(path, root);
        for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
            for (ofd_xml *element = fz_xml_down(list); element; element = fz_xml_next(element)) {
                const char *id = fz_xml_att(element, "ID");
                const char *file = kw_xml_get_text(fz_xml_find_down(element, "MediaFile"));
                Resource &resource = resources[id ? id : ""];
                ofd_add_used_ids(element, &resource.ids);
                if (file)
                    resource.files.insert(ofd_resource_part(ctx, doc, base, file));
            }
        ofd_drop_entry(ctx, entry);
    }

    fz_context *ctx;
    ofd_document *doc;
    std::unordered_map<std::string, Resource> resources; // by ID
    Names described;                                     // the parts where they stand
};

} // namespace

ofd_shown_files ofd_files_of_pages(fz_context *ctx, ofd_document *doc, const Names &parts)
{
    ofd_shown_files result;
    if (!doc->active)
        return result;
    Package package(ctx, doc);
    Names own, others, all;
    for (const std::string &part : parts)
        own.merge(package.idsIn(part));
    for (const std::string &part : ofd_archive_parts(ctx, doc))
        all.insert(part);
    // Cached entries are added because a part made since opening may not be in the archive yet;
    // the set takes care of those found in both.
    for (const ofd_entry *entry : doc->entries)
        all.insert(entry->path);
    std::vector<std::string> rest;
    for (const std::string &part : all)
        if (ofd_is_xml_name(part.c_str()) && !parts.count(part))
            rest.push_back(part);
    // Resource files and templates only offer what others use. Counted as users, they would make
    // the files they list look shared.
    for (const std::string &part : rest)
        if (!package.describes(part))
            others.merge(package.idsIn(part));
    // If the given parts reach a and b, and the others reach b and c, then a is own, b is shared
    // and c is in neither set.
    const Names elsewhere = package.filesOf(others);
    for (const std::string &file : package.filesOf(own))
        (elsewhere.count(file) ? result.shared : result.own).insert(file);
    return result;
}
