/*
 * Keeps the list that joins page IDs to annotation files in step with the pages. Adding opens the
 * list, or makes one, and enters the file; removal takes the page out and then decides whether its
 * file may go, too. The path of a new list is kept both in the document's XML and in the active
 * body, which must agree.
 */
#include "engine/ofd/write/annot_list.h"

#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/write/version_files.h"

// The caller drops the entry.
static ofd_entry *openList(fz_context *ctx, ofd_document *doc)
{
    const std::string known = ofd_get_annotations_path(ctx, doc);
    if (ofd_entry *list = known.empty() ? nullptr : ofd_read_entry_push(ctx, doc, nullptr, known.c_str()))
        return list;
    if (!known.empty() && !ofd_has_part(ctx, doc, known)) // the document stays as it was signed
        return ofd_put_xml_entry(ctx, doc, nullptr, known.c_str(), ofd_new_root(ctx, "Annotations"));
    const ofd_document_part document(ctx, doc);
    const std::string &folder = doc->active->folder,
                      path = ofd_free_part(ctx, doc, folder + "Annotations.xml");
    // The document names the list relative to its folder: "/Doc_0/Annotations.xml" with the folder
    // "/Doc_0/" becomes "Annotations.xml". The body's path changes only after this has worked.
    if (!ofd_set_child_text(ctx, document.root(), "Annotations", path.c_str() + folder.size()))
        return nullptr;
    document.changed();
    doc->active->annotations = path;
    return ofd_put_xml_entry(
        ctx, doc, nullptr, doc->active->annotations.c_str(), ofd_new_root(ctx, "Annotations"));
}

bool ofd_list_annot_file(fz_context *ctx, ofd_document *doc, int page_id, const std::string &path)
{
    ofd_entry *list = openList(ctx, doc);
    const bool done = list && ofd_list_page_file(ctx, list->xml, page_id, path);
    ofd_set_entry_state(list, ENTRY_CHANGED);
    ofd_drop_entry(ctx, list);
    return done;
}

void ofd_unlist_annot_file(fz_context *ctx, ofd_document *doc, const fixpage *fix)
{
    if (ofd_page_number_from_id(doc, fix->id))
        return; // a page of the same ID stays
    // Asked for before the page's element is removed, as the path is still needed to judge the
    // file.
    const std::string path = ofd_page_get_annot_path(ctx, doc, fix),
                      place = ofd_get_annotations_path(ctx, doc);
    ofd_entry *list = ofd_read_entry_push(ctx, doc, nullptr, place.c_str());
    if (ofd_xml *page = list ? ofd_find_listed_page(list->xml, fix->id) : nullptr) {
        kw_xml_remove(ctx, page);
        ofd_set_entry_state(list, ENTRY_CHANGED);
    }
    // Looks at the pages that remain in the list; one that names the same file is enough to keep
    // it.
    bool shared = false;
    for (ofd_xml *page = list ? fz_xml_down(list->xml) : nullptr; page && !shared; page = fz_xml_next(page))
        shared = ofd_listed_page_file(ctx, doc, place, page) == path;
    ofd_drop_entry(ctx, list);
    if (!path.empty() && !shared && !ofd_shown_by_others(ctx, doc).count(path))
        ofd_delete_entry(ctx, doc, path.c_str());
}
