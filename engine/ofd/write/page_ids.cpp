#include "engine/ofd/write/page_ids.h"

#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/write/annot_list.h"
#include "engine/ofd/write/version_files.h"

#include <unordered_map>
#include <unordered_set>

namespace {

// Gives the page a copy of the file that it shares with others.
void partAnnotFile(fz_context *ctx, ofd_document *doc, fixpage *fix, const std::string &shared)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, fix->loaded, shared.c_str());
    const std::string path = ofd_free_part(ctx, doc, shared);
    ofd_xml *copy = entry ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    if (copy && ofd_list_annot_file(ctx, doc, fix->id, path)) {
        std::unordered_map<const ofd_xml *, ofd_xml *> copies;
        for (ofd_xml *from = fz_xml_down(entry->xml), *to = fz_xml_down(copy); from && to;
             from = fz_xml_next(from), to = fz_xml_next(to))
            copies[from] = to;
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, fix->loaded, path.c_str(), copy));
        if (fix->loaded) {
            fix->loaded->annotation_path = path;
            for (ofd_annot *annot : fix->loaded->annots)
                if (const auto own = copies.find(annot->element); own != copies.end())
                    annot->element = own->second;
        }
    } else
        kw_drop_xml_tree(ctx, copy);
    ofd_drop_entry(ctx, entry);
}

// Answers whether there was nothing to part.
bool partAnnotFiles(fz_context *ctx, ofd_document *doc)
{
    auto paths = ofd_list_annot_paths(ctx, doc);
    std::unordered_set<std::string> known;
    std::vector<fixpage *> sharing;
    for (fixpage *fix : doc->pages)
        if (!paths[fix->id].empty() && !known.insert(paths[fix->id]).second
            && ofd_page_number_from_id(doc, fix->id) == fix->number)
            sharing.push_back(fix);
    if (!sharing.empty() && !ofd_is_sealed(ctx, doc, { ofd_get_annotations_path(ctx, doc) }))
        for (fixpage *fix : sharing)
            partAnnotFile(ctx, doc, fix, paths[fix->id]);
    return sharing.empty();
}

// Gives the page a copy of the content that it shares with others.
void partContent(fz_context *ctx, ofd_document *doc, fixpage *fix, ofd_xml *listed)
{
    const std::string path = ofd_free_part(ctx, doc, fix->path), &folder = doc->active->folder;
    ofd_entry *entry = ofd_read_entry(ctx, doc, fix->path.c_str());
    ofd_xml *copy = nullptr;
    if (entry && entry->xml) // semantic tags name the objects of a page
        copy = doc->active->custom_tags.empty()
            ? kw_xml_copy_renumbered(ctx, nullptr, entry->xml, &doc->max_unit_id, XML_APPEND)
            : kw_xml_copy(ctx, nullptr, entry->xml);
    ofd_drop_entry(ctx, entry);
    if (!copy)
        return;
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(), copy));
    const bool inside = path.compare(0, folder.size(), folder) == 0;
    kw_xml_set_attribute(ctx, listed, "BaseLoc", path.c_str() + (inside ? folder.size() : 0));
    fix->path = path;
}

// The same of IDs and contents.
bool partListedPages(fz_context *ctx, ofd_document *doc)
{
    std::unordered_set<int> ids;
    std::unordered_set<std::string> contents;
    std::vector<fixpage *> sameId, sameContent;
    for (fixpage *fix : doc->pages) {
        ofd_locate_page(ctx, doc, fix);
        if (!ids.insert(fix->id).second)
            sameId.push_back(fix);
        if (!contents.insert(fix->path).second && !(fix->loaded && fix->loaded->objects))
            sameContent.push_back(fix);
    }
    if (sameId.empty() && sameContent.empty())
        return true;
    const ofd_document_part document(ctx, doc);
    const std::vector<ofd_xml *> elements = ofd_page_elements(fz_xml_find_down(document.root(), "Pages"));
    const std::string annotations = ofd_get_annotations_path(ctx, doc);
    // Where the document could not be read to the end, it lists other pages.
    if (elements.size() != doc->pages.size()
        || ofd_is_sealed(ctx, doc, { doc->active->doc_root, annotations }))
        return false;
    ofd_check_unit_ids(ctx, doc);
    for (fixpage *fix : sameId) {
        const std::string annots = ofd_page_get_annot_path(ctx, doc, fix);
        fix->id = ofd_take_unit_id(ctx, doc);
        kw_xml_set_attribute(ctx, elements[size_t(fix->number) - 1], "ID", std::to_string(fix->id).c_str());
        if (!annots.empty())
            ofd_list_annot_file(ctx, doc, fix->id, annots);
    }
    for (fixpage *fix : sameContent)
        partContent(ctx, doc, fix, elements[size_t(fix->number) - 1]);
    document.changed();
    ofd_update_max_unit_id(ctx, doc);
    ofd_update_version_files(ctx, doc);
    return false;
}

} // namespace

void ofd_part_pages(fz_context *ctx, ofd_document *doc)
{
    if (doc->pages_parted)
        return;
    const bool listed = partListedPages(ctx, doc); // first: IDs tell whose annotation file one is
    doc->pages_parted = partAnnotFiles(ctx, doc) && listed;
}

ofd_entry *ofd_change_page_content(fz_context *ctx, ofd_document *doc, fixpage *fix)
{
    ofd_part_pages(ctx, doc);
    return ofd_read_entry_push(ctx, doc, nullptr, fix->path.c_str());
}

ofd_xml *ofd_top_layer(fz_context *ctx, ofd_document *doc, ofd_xml *page)
{
    ofd_xml *const content = ofd_ensure_element(ctx, page, "Content"), *layer = nullptr;
    for (ofd_xml *node : kw_xml_children(content, "Layer"))
        layer = node;
    return layer || !content
        ? layer
        : kw_xml_append_child(ctx, content, "Layer",
            kw_xml_new_attribute(ctx, "ID", std::to_string(ofd_take_unit_id(ctx, doc)).c_str()));
}
