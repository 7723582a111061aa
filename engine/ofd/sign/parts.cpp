#include "engine/ofd/sign/parts.h"

#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/known_parts.h"

#include <algorithm>
#include <unordered_set>

ofd_saved_part ofd_find_saved_part(ofd_document *doc, const std::string &path)
{
    const auto cached = doc->entry_index.find(path);
    const ofd_entry *entry = cached == doc->entry_index.end() ? nullptr : cached->second;
    const bool clean = !entry || (entry->state == ENTRY_CLEAN && !entry->bytes && !entry->stored);
    const ofd_zip_entry *unchanged = clean ? ofd_find_archive_entry(doc->archive, path.c_str()) : nullptr;
    return { unchanged ? "" : path, unchanged };
}

void ofd_settle_part_names(fz_context *ctx, ofd_document *doc)
{
    const int count = doc->archive ? fz_count_archive_entries(ctx, doc->archive) : 0;
    for (int i = 0; i < count; ++i) {
        const ofd_zip_entry *archived = ofd_archive_entry_at(doc->archive, i);
        if (archived && !archived->stored_name.empty()) {
            ofd_list_shown_parts(ctx, doc);
            return;
        }
    }
}

std::vector<ofd_saved_part> ofd_list_parts(fz_context *ctx, ofd_document *doc)
{
    ofd_settle_part_names(ctx, doc);
    std::vector<ofd_saved_part> parts;
    for (const ofd_entry *entry : doc->entries)
        if (entry->state != ENTRY_DELETED && entry->state != ENTRY_DECRYPTED)
            parts.push_back(ofd_find_saved_part(doc, entry->path));
    const auto cached = ofd_cached_archive_parts(doc);
    const int count = doc->archive ? fz_count_archive_entries(ctx, doc->archive) : 0;
    for (int i = 0; i < count; ++i) {
        const ofd_zip_entry *archived = ofd_archive_entry_at(doc->archive, i);
        if (archived && archived->name.back() != '/' && !cached.count(archived))
            parts.push_back({ "", archived });
    }
    return parts;
}

std::string ofd_part_name(ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *archived = ofd_find_archive_entry(doc->archive, path.c_str());
    return archived && archived->stored_name.empty() ? "/" + archived->name : path;
}

namespace {

// Collects the parts of the active document. A prepared part can have several roles at once, such as a page
// that is its own resource file, so what was looked into is remembered for each role apart.
class ShownParts {
public:
    ShownParts(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , body(doc->active)
    {
        add(body->doc_root, PART_CONTENT);
        for (const fixpage *fix : doc->pages)
            addPage(fix->path, PART_PAGE);
        for (const ofd_template_page &page : doc->templates)
            addTemplate(ofd_part_path(ctx, doc, body->folder, page.base_loc.c_str()));
        for (const std::string &file : body->resource_files())
            addResourceFile(ofd_find_part(ctx, doc, file));
        addAnnotations(ofd_get_annotations_path(ctx, doc));
        addAttachments(body->attachments);
        addTags(body->custom_tags);
    }

    ofd_shown_parts parts;
    std::vector<std::string> trees;

private:
    void add(const std::string &path, ofd_part_role role)
    {
        ofd_part_role &known = parts.emplace(ofd_part_name(doc, path), role).first->second;
        known = std::max(known, role);
    }

    void addPage(const std::string &path, ofd_part_role role)
    {
        add(path, role);
        if (pages.insert(path).second)
            for (const std::string &file :
                std::vector<std::string>(ofd_facts_of(ctx, doc, path).page_resources))
                addResourceFile(ofd_part_path(ctx, doc, ofd_path_folder(path), file.c_str()));
    }

    void addTemplate(const std::string &path)
    {
        addPage(path, PART_CONTENT);
        trees.push_back(path);
    }

    void addResourceFile(const std::string &path)
    {
        add(path, PART_CONTENT);
        trees.push_back(path);
        ofd_entry *entry = resources.insert(path).second ? ofd_read_entry(ctx, doc, path.c_str()) : nullptr;
        ofd_xml *root = entry ? entry->xml : nullptr;
        const std::string base = ofd_resource_base(path, root);
        for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
            if (!fz_xml_is_tag(list, "CompositeGraphicUnits")) // drawings, which name no files
                addNamedFiles(base, fz_xml_down(list));
        ofd_drop_entry(ctx, entry);
    }

    // Any text below a font, picture or colour space may be the name that drawing takes.
    void addNamedFiles(const std::string &folder, ofd_xml *node)
    {
        for (; node; node = fz_xml_next(node)) {
            const char *file = fz_xml_tag(node) ? fz_xml_att(node, "Profile") : kw_xml_get_text(node);
            if (file && *file)
                add(ofd_resource_part(ctx, doc, folder, file), PART_CONTENT);
            addNamedFiles(folder, fz_xml_down(node));
        }
    }

    void addAnnotations(const std::string &path)
    {
        ofd_entry *list = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
        if (!path.empty()) {
            add(path, PART_ANNOTATION);
            trees.push_back(path);
        }
        for (ofd_xml *page = fz_xml_find_down(list ? list->xml : nullptr, "Page"); page;
             page = fz_xml_find_next(page, "Page")) {
            const std::string file = ofd_listed_page_file(ctx, doc, path, page);
            if (file.empty())
                continue;
            add(file, PART_ANNOTATION);
            trees.push_back(file);
        }
        ofd_drop_entry(ctx, list);
    }

    void addAttachments(const std::string &path)
    {
        ofd_entry *list = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
        if (!path.empty())
            add(path, PART_ATTACHMENT);
        for (ofd_xml *attachment = fz_xml_find_down(list ? list->xml : nullptr, "Attachment"); attachment;
             attachment = fz_xml_find_next(attachment, "Attachment")) {
            const std::string file = ofd_attachment_part(ctx, doc, attachment);
            if (!file.empty())
                add(file, PART_ATTACHMENT);
        }
        ofd_drop_entry(ctx, list);
    }

    void addTags(const std::string &path)
    {
        if (!path.empty())
            add(path, PART_TAGS);
        for (const std::string &file : ofd_customtag_files(ctx, doc))
            add(file, PART_TAGS);
    }

    fz_context *ctx;
    ofd_document *doc;
    const pagewell *body;
    std::unordered_set<std::string> pages, resources;
};

} // namespace

const ofd_shown_parts &ofd_list_shown_parts(fz_context *ctx, ofd_document *doc)
{
    ofd_shown_list *list = ofd_kept_shown_list(ctx, doc);
    const std::string root = doc->active ? doc->active->doc_root : "";
    const bool unchanged = ofd_is_as_archived(doc);
    if (!unchanged || list->root != root || root.empty()) {
        *list = ofd_shown_list();
        if (doc->active) {
            ShownParts shown(ctx, doc);
            list->parts = std::move(shown.parts);
            list->trees = std::move(shown.trees);
        }
    }
    list->root = unchanged ? root : "";
    return list->parts;
}
