/*
 * Adds, copies, deletes and moves pages by keeping two lists in step: the Page elements in
 * Document.xml and the descriptors in doc->pages. An operation opens a PageList, lets listFault
 * refuse a document whose lists differ in length, changes both lists and calls finish, which
 * numbers the descriptors anew. Empty and copied pages both go through ofd_add_page to addPage,
 * which stores the parts before it lists the page. Deleting also clears away what belonged to the
 * page, unless another entry or version still needs it. Page numbers and positions count from 1.
 */
#include "engine/ofd/edit/page_ops.h"

#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/write/annot_list.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/version_files.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <utility>

namespace {

// Document.xml with its list of pages, for the time of one operation.
struct PageList {
    PageList(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , entry(ofd_read_document_xml(ctx, doc))
        , node(entry ? fz_xml_find_down(entry->xml, "Pages") : nullptr)
        , locked(ofd_protected_page_ids(ctx, doc))
    {
    }
    ~PageList() { ofd_drop_entry(ctx, entry); }
    // A copy would drop the same entry a second time.
    PageList(const PageList &) = delete;
    PageList &operator=(const PageList &) = delete;

    // Collected anew at each call, so a vector fetched before a change shows the old order.
    std::vector<ofd_xml *> elements() const { return ofd_page_elements(node); }

    // Puts the element into the place from 1 among the pages.
    void place(ofd_xml *page, int number) const
    {
        // The page is taken out first, so the number counts among the others. In A, B, C, D,
        // moving A to 3 leaves B, C, D and puts A behind C: B, C, A, D. Number 1 gives no
        // neighbour and so the first place; a number past the end gives the last. The element must
        // already be in the list, or there is nothing to erase.
        std::vector<ofd_xml *> pages = elements();
        pages.erase(std::find(pages.begin(), pages.end(), page));
        const size_t before = std::min(size_t(number) - 1, pages.size());
        kw_xml_attach_behind(ctx, node, before ? pages[before - 1] : nullptr, page);
    }

    // After the descriptors were changed: their numbers and all that counts by them.
    void finish() const
    {
        for (size_t i = 0; i < doc->pages.size(); ++i) {
            fixpage *fix = doc->pages[i];
            // Two ways of counting: the first page is 1 in its descriptor and 0 for fitz.
            fix->number = int(i) + 1;
            if (fix->loaded)
                fix->loaded->super.number = int(i); // fz_load_page looks for open pages by it
        }
        ofd_set_entry_state(entry, ENTRY_CHANGED);
        // The protected pages were read as IDs before the change and are written back after the
        // renumbering, so that the protection stays with its pages and not with their old numbers.
        ofd_set_protected_page_ids(ctx, doc, locked);
    }

    // The order matters: members are initialised as declared, and `node` is looked up in `entry`.
    fz_context *ctx;
    ofd_document *doc;
    ofd_entry *entry;
    ofd_xml *node;
    std::vector<int> locked;
};

// Passes the code through, so that a caller can warn and return in one statement.
int refuse(fz_context *ctx, const char *operation, int code, const char *reason)
{
    fz_warn(ctx, "[%s] catch error: %s", operation, reason);
    return code;
}

// Null when all is well. The operations use one position for both lists, so with different lengths
// they might change the element of one page and the descriptor of another.
const char *listFault(const PageList &list)
{
    if (!list.entry || !list.node)
        return list.entry ? "document.xml no pages node" : "cant read document.xml";
    // Where the document could not be read to the end, what it lists was never shown.
    return list.elements().size() == list.doc->pages.size() ? nullptr : "document.xml lists other pages";
}

std::string newPartPath(fz_context *ctx, ofd_document *doc, int id, int position, const char *name)
{
    // For ID 12 at position 3, Content.xml goes to Pages/Page_Insert_12_3/ in the document's
    // folder. With the longest numbers and names used here the text stays below 60 characters.
    char path[80];
    snprintf(path, sizeof path, "Pages/Page_Insert_%d_%d/%s", id, position, name);
    return ofd_free_part(ctx, doc, doc->active->folder + path);
}

// Takes back a part that addPage has just put in. A path without an entry is passed over.
void forgetPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    if (entry)
        ofd_forget_entry(ctx, doc, entry);
    ofd_drop_entry(ctx, entry);
}

// Of which nobody else drops the elements, whatever is raised.
struct Drop {
    fz_context *ctx;
    void operator()(ofd_xml *tree) const { kw_drop_xml_tree(ctx, tree); }
};
using Tree = std::unique_ptr<ofd_xml, Drop>;

// Owns both trees from here on. The position must be at least 1, as it is used as an offset into
// doc->pages; `annots` may be null for a page without annotations.
int addPage(const PageList &list, Tree content, Tree annots, int id, int position)
{
    fz_context *ctx = list.ctx;
    ofd_document *doc = list.doc;
    // Past the end means at the end: with 4 pages, 9 becomes 5.
    position = std::min(position, int(doc->pages.size()) + 1);
    const std::string path = newPartPath(ctx, doc, id, position, "Content.xml");
    const std::string notes = newPartPath(ctx, doc, id, position, "Annotation.xml");
    // A missing content only sets the code. The function runs on to the common clean-up below.
    int code = content ? ofd_update_max_unit_id(ctx, doc) : int(OFD_ERROR_RESOURCE);
    // Has to be asked before release() empties the pointer.
    const bool hasNotes = annots != nullptr;
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(), content.release()));
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, notes.c_str(), annots.release()));
    if (!code && hasNotes && !ofd_list_annot_file(ctx, doc, id, notes))
        code = OFD_ERROR_NO_NODE;
    char text[16];
    snprintf(text, sizeof text, "%d", id);
    // BaseLoc is relative to the document's folder, so that is cut off the front of the path.
    ofd_xml *page = code ? nullptr
                         : kw_xml_append_child(ctx, list.node, "Page",
                             kw_xml_new_attribute_list(
                                 ctx, 2, "BaseLoc", path.c_str() + doc->active->folder.size(), "ID", text));
    // doc->pages is still unchanged here, and the new parts are taken out again.
    if (!page) {
        forgetPart(ctx, doc, path);
        forgetPart(ctx, doc, notes);
        return code ? code : int(OFD_ERROR_NO_NODE);
    }
    // The element was appended as the last one, because place() can only move what is already in
    // the list.
    list.place(page, position);
    fixpage *fix = new fixpage;
    fix->path = path;
    fix->folder = ofd_path_folder(path);
    fix->id = id;
    // Before finish(), which gives numbers to whatever stands in doc->pages.
    doc->pages.insert(doc->pages.begin() + position - 1, fix);
    list.finish();
    return 0;
}

ofd_xml *emptyPage(fz_context *ctx, const ofd_box &box, int layer)
{
    ofd_xml *root = ofd_new_root(ctx, "Page");
    ofd_xml *area = kw_xml_append_child(ctx, root, "Area", nullptr);
    ofd_xml *content = kw_xml_append_child(ctx, root, "Content", nullptr);
    ofd_xml_attr *id = kw_xml_new_attribute(ctx, "ID", std::to_string(layer).c_str());
    // If the layer or the box cannot be made, the whole tree is dropped, and the null goes to
    // addPage, which answers OFD_ERROR_RESOURCE.
    if (kw_xml_append_child(ctx, content, "Layer", id)
        && ofd_set_child_text(ctx, area, "PhysicalBox", ofd_box_text(box).c_str()))
        return root;
    kw_drop_xml_tree(ctx, root);
    return nullptr;
}

// The tree of a part with new IDs; null when it cannot be read.
ofd_xml *copyTree(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
    // The counter is handed over by address: the copy takes its IDs from it and moves it on, so
    // that they do not clash with those of the original.
    ofd_xml *copy = entry && entry->xml
        ? kw_xml_copy_renumbered(ctx, nullptr, entry->xml, &doc->max_unit_id, XML_APPEND)
        : nullptr;
    ofd_drop_entry(ctx, entry);
    return copy;
}

// The copy lies in another folder, so it names the page's resource files from the package's root.
bool rootResources(fz_context *ctx, ofd_document *doc, ofd_xml *page, const std::string &folder)
{
    for (ofd_xml *node = fz_xml_find_down(page, "PageRes"); node; node = fz_xml_find_next(node, "PageRes")) {
        const char *location = kw_xml_get_text(node);
        // Anything but 0 from kw_xml_set_text is a failure. A PageRes without text is left as it
        // is.
        if (location && kw_xml_set_text(ctx, node, ofd_part_path(ctx, doc, folder, location).c_str()))
            return false;
    }
    return true;
}

} // namespace

void ofd_remove_seal_annots(fz_context *ctx, ofd_xml *annots)
{
    for (ofd_xml *annot = fz_xml_down(annots), *next; annot; annot = next) {
        // Fetched first, because the annotation may be gone at the end of the round.
        next = fz_xml_next(annot);
        ofd_xml *parameters = fz_xml_find_down(annot, "Parameters");
        if (kw_xml_find_child_by_attribute(parameters, "Name", "SignRef"))
            kw_xml_remove(ctx, annot);
    }
}

int ofd_add_page(fz_context *ctx, ofd_document *doc, ofd_xml *content, ofd_xml *annots, int id, int position)
{
    // Both trees belong to this function from its first line, so that they are dropped on a
    // refusal, too. The caller must not use or drop them afterwards, whatever the answer.
    Tree page(content, { ctx }), notes(annots, { ctx });
    const PageList list(ctx, doc);
    if (const char *fault = listFault(list))
        return refuse(ctx, "ofd_add_page", OFD_ERROR_NO_NODE, fault);
    const int code = addPage(list, std::move(page), std::move(notes), id, position);
    ofd_update_version_files(ctx, doc);
    return code ? refuse(ctx, "ofd_add_page", code, "the page could not be made") : 0;
}

int ofd_add_page_annots(fz_context *ctx, ofd_document *doc, int number, ofd_xml *annots)
{
    const PageList list(ctx, doc);
    const fixpage *fix = ofd_find_page(doc, number);
    // The tree is taken over even when the call is refused, as in ofd_add_page.
    if (!fix || !annots || listFault(list)) {
        kw_drop_xml_tree(ctx, annots);
        return OFD_ERROR_ARGUMENT;
    }
    const std::string path = newPartPath(ctx, doc, fix->id, number, "Annotation.xml");
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, path.c_str(), annots));
    ofd_update_version_files(ctx, doc);
    return ofd_list_annot_file(ctx, doc, fix->id, path) ? 0 : int(OFD_ERROR_NO_NODE);
}

int ofd_insert_empty_page(fz_context *ctx, ofd_document *doc, int position, const ofd_box &physical_box)
{
    if (!doc || !doc->active || position < 1)
        return OFD_ERROR_ARGUMENT;
    // One ID for the page and one for its only layer, both from the document's counter.
    const int id = ofd_take_unit_id(ctx, doc), layer = ofd_take_unit_id(ctx, doc);
    return ofd_add_page(ctx, doc, emptyPage(ctx, physical_box, layer), nullptr, id, position);
}

int ofd_copy_page_to(fz_context *ctx, ofd_document *doc, int source, int position)
{
    const fixpage *original = ofd_find_page(doc, source);
    if (!original || position < 1)
        return OFD_ERROR_ARGUMENT;
    // Before the first ID is taken, since the page and all its copied elements count on from the
    // document's highest one.
    ofd_check_unit_ids(ctx, doc);
    const int id = ofd_take_unit_id(ctx, doc);
    ofd_xml *content = copyTree(ctx, doc, ofd_find_part(ctx, doc, original->path));
    if (!content || !rootResources(ctx, doc, content, original->folder)) {
        kw_drop_xml_tree(ctx, content);
        return refuse(ctx, "ofd_copy_page_to", OFD_ERROR_RESOURCE, "source page not exist.");
    }
    // Null for a page without annotations; the copy then has none either.
    ofd_xml *annots = copyTree(ctx, doc, ofd_page_get_annot_path(ctx, doc, original));
    ofd_remove_seal_annots(ctx, annots);
    const int code = ofd_add_page(ctx, doc, content, annots, id, position);
    // Read again, because adding the page has written the list anew. `original` is still valid:
    // the vector holds pointers, so an insertion does not move the descriptors themselves.
    std::vector<int> locked = ofd_protected_page_ids(ctx, doc);
    if (!code && std::find(locked.begin(), locked.end(), original->id) != locked.end()) {
        locked.push_back(id); // what is protected stays so in its copy
        ofd_set_protected_page_ids(ctx, doc, locked);
    }
    return code;
}

int ofd_delete_page(fz_context *ctx, ofd_document *doc, int number)
{
    fixpage *fix = ofd_find_page(doc, number);
    if (!fix)
        return OFD_ERROR_ARGUMENT;
    // A page may stand in the list twice.
    const auto shares = [fix](const fixpage *other) { return other != fix && other->path == fix->path; };
    // Asked while the page is still in the list. If another entry shows the same file, only this
    // entry goes and the file stays.
    const bool shared = std::any_of(doc->pages.begin(), doc->pages.end(), shares);
    { // nothing here can raise, other than below
        const PageList list(ctx, doc);
        if (const char *fault = listFault(list))
            return refuse(ctx, "ofd_delete_page", OFD_ERROR_NO_NODE, fault);
        // The index is valid, as ofd_find_page knew the number and listFault found both lists
        // equally long.
        ofd_xml *const element = list.elements()[size_t(number) - 1];
        if (!shared)
            ofd_note_deleted_page(ctx, doc, fix);
        kw_xml_remove(ctx, element);
        // Only out of the list: the descriptor itself lives until the end, since the steps below
        // need its ID and path.
        doc->pages.erase(doc->pages.begin() + number - 1);
        list.finish();
    }
    // Another version may show the page with its annotations.
    const bool older = ofd_has_other_versions(doc);
    const auto isKept = [&](const std::string &part) {
        return ofd_shown_by_others(ctx, doc).count(part) > 0;
    };
    if (!isKept(ofd_get_annotations_path(ctx, doc)))
        ofd_unlist_annot_file(ctx, doc, fix);
    // 0 means that no page with this ID is left. With the IDs 5, 7, 5, deleting the first page
    // keeps the places, tags and form of 5, because the third still uses them.
    if (ofd_page_number_from_id(doc, fix->id) == 0) {
        ofd_forget_places_on_page(ctx, doc, fix->id);
        // The tags are left alone while another version or a signature exists.
        if (!older && doc->signatures.empty())
            ofd_hand_on_customtags(ctx, doc, fix->id, 0, nullptr, 0);
        ofd_remove_form(ctx, doc, fix->id);
    }
    // The file goes only if neither another entry of this list nor something else still shows it.
    if (!shared && !isKept(fix->path))
        ofd_delete_entry(ctx, doc, fix->path.c_str());
    ofd_update_version_files(ctx, doc, shared ? "" : fix->path);
    if (number == 1 && !older)
        ofd_remove_cover(ctx, doc);
    // An open page may outlive its descriptor. With -1, fz_load_page cannot take it for the page
    // that now has its number.
    if (fix->loaded)
        fix->loaded->super.number = -1;
    ofd_drop_fixpage(fix);
    return 0;
}

int ofd_move_page_to(fz_context *ctx, ofd_document *doc, int from, int to)
{
    if (!doc || from < 1 || to < 1)
        return OFD_ERROR_ARGUMENT;
    if (from == to)
        return 0;
    const PageList list(ctx, doc);
    const std::vector<ofd_xml *> elements = list.elements();
    const char *fault = listFault(list);
    // With a single page, two different numbers can never both exist; this only gives the case its
    // own message.
    if (!fault && doc->pages.size() < 2)
        fault = "document.xml just have 1 page";
    if (fault)
        return refuse(ctx, "ofd_move_page_to", OFD_ERROR_NO_NODE, fault);
    // Both numbers must exist, so that the element and the descriptor land in the same place
    // without either being cut to the end.
    if (!ofd_find_page(doc, from) || !ofd_find_page(doc, to))
        return refuse(ctx, "ofd_move_page_to", OFD_ERROR_GENERIC, "failed to find page node");

    // Both lists take the page out before they count: moving 2 to 4 in A, B, C, D gives A, C, D
    // and then A, C, D, B in each.
    list.place(elements[size_t(from) - 1], to);
    fixpage *fix = doc->pages[size_t(from) - 1];
    doc->pages.erase(doc->pages.begin() + from - 1);
    doc->pages.insert(doc->pages.begin() + to - 1, fix);
    list.finish();
    return 0;
}
