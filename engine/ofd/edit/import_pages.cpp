/*
 * Copies chosen pages of one package into another in two stages. First Import reads the source and
 * builds trees, files and tables of old and new IDs, each page drawing in the templates and
 * resources it names. Then the finished parts are handed over inside ofd_change_as_one, which
 * takes them back on an error. All pages must pass through expect() before the first add(), since
 * a link may lead to a later page. In the second stage commitShared() goes before the pages; forms
 * and tags come last, as they look up IDs gathered on the way.
 */
#include "engine/ofd/edit/import_pages.h"

#include "engine/fitz/progress.h"
#include "engine/ofd/edit/custom_tags.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/edit/history.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/page_area.h"
#include "engine/ofd/write/picture_file.h"

#include <algorithm>
#include <cctype>
#include <memory>
#include <utility>

namespace {

// Attributes that name a resource, and the list it stands in.
const struct {
    // adaptReferences picks out the last row by its index, 7, so adding or removing a row above it
    // means changing that index too.
    const char *attribute, *list;
} references[] = { { "Font", "Fonts" }, { "DrawParam", "DrawParams" }, { "Relative", "DrawParams" },
    { "ColorSpace", "ColorSpaces" }, { "Substitution", "MultiMedias" }, { "ImageMask", "MultiMedias" },
    { "Thumbnail", "MultiMedias" }, { "ResourceID", "MultiMedias" } };

// Page numbers run from 1 here and from 0 in ofd_load_page. An error while loading ends as a
// warning and null, which leaves the caller to decide what a missing page means.
ofd_page *loadPage(fz_context *ctx, ofd_document *doc, int number)
{
    ofd_page *page = nullptr;
    fz_var(page);
    fz_try(ctx) page = ofd_load_page(ctx, doc, number - 1);
    fz_catch(ctx)
    {
        fz_warn(ctx, "cannot load page %d: %s", number, fz_caught_message(ctx));
        page = nullptr;
    }
    return page;
}

// Of a resource file and of the folder beside it, where no part lies yet.
std::string freeName(fz_context *ctx, ofd_document *doc)
{
    std::string name;
    // Each round takes a fresh unit ID, so a name that is in use only costs one number. Both must
    // be free: for ID 57, Import_57.xml and the folder Import_57/.
    do {
        name = "Import_" + std::to_string(ofd_take_unit_id(ctx, doc));
    } while (ofd_is_part_taken(ctx, doc, doc->active->folder + name + ".xml")
        || ofd_is_folder_taken(ctx, doc, doc->active->folder + name + "/"));
    return name;
}

// Collects what the new pages need; nothing reaches the document before all of it is there.
class Import {
public:
    Import(fz_context *ctx, ofd_document *doc, ofd_document *source)
        : ctx(ctx)
        , doc(doc)
        , source(source)
        , name(freeName(ctx, doc))
        , resources(ofd_new_root(ctx, "Res"))
    {
        // The resource file can name its files without a folder: "2.png" in Import_57.xml stands
        // for Import_57/2.png, which is where takeFile puts it.
        kw_xml_set_attribute(ctx, resources, "BaseLoc", name.c_str());
    }
    // Frees what is still held. Whatever went to the document was set to null when it was handed
    // over, and `page` is set only if add() was left half-way.
    ~Import()
    {
        fz_drop_page(ctx, page ? &page->super : nullptr);
        kw_drop_xml_tree(ctx, resources);
        for (const File &file : files)
            fz_drop_buffer(ctx, file.bytes);
        for (const Tree &tree : templates)
            kw_drop_xml_tree(ctx, tree.root);
        for (const Tree &page : pages) {
            kw_drop_xml_tree(ctx, page.root);
            kw_drop_xml_tree(ctx, page.annots);
        }
    }
    Import(const Import &) = delete;
    Import &operator=(const Import &) = delete;

    // Reserves the new ID of a page, and by its presence in the map tells adapt() that links to
    // this page may stay. A page listed twice keeps the later ID: if 40 and then 41 are taken, the
    // map holds 41.
    void expect(int number) { pageIds[ofd_page_id_from_number(source, number)] = ofd_take_unit_id(ctx, doc); }

    bool add(int number)
    {
        page = loadPage(ctx, source, number);
        if (!page)
            return false;
        const ofd_entry *content = page->content = ofd_read_page_content(ctx, page);
        if (!content || !content->xml) { // it must not come as a blank one
            fz_warn(ctx, "page %d cannot be read", number);
            fz_drop_page(ctx, &page->super);
            page = nullptr;
            return false;
        }
        // The first copy of a page gets the reserved ID and any further copy a fresh one, so two
        // pages never share an ID. Links, and the objects noted in objectIds, therefore lead to
        // the first copy.
        const int expected = pageIds[page->fix->id];
        const auto isThere = [&](const Tree &other) { return other.id == expected; };
        const bool again = std::any_of(pages.begin(), pages.end(), isThere);
        Tree &tree = pages.emplace_back();
        tree.id = again ? ofd_take_unit_id(ctx, doc) : expected;
        sourceIds[tree.id] = page->fix->id;
        recording = !again;
        // Recording is on for the page's own content only. Annotations are adapted after it is off
        // again, so their IDs do not get among those that tags and forms look up.
        tree.root = copy(content->xml);
        recording = false;
        writeBoxes(tree.root);

        const std::string &path = page->annotation_path;
        ofd_entry *annots = path.empty() ? nullptr : ofd_read_entry(ctx, source, path.c_str());
        if (annots && annots->xml) {
            tree.annots = kw_xml_copy(ctx, nullptr, annots->xml);
            forgetSignatures(tree.annots);
            adapt(tree.annots);
        }
        ofd_drop_entry(ctx, annots);
        fz_drop_page(ctx, &page->super);
        page = nullptr;
        // `incomplete` is not reset between pages: once a template could not be read, each later
        // page is refused as well.
        return tree.root && !incomplete;
    }

    // Puts the first pages onto those that are there; the others become pages behind them.
    int combine(int position)
    {
        // With 5 pages there, position 4 and 3 new pages, this is min(3, 2) = 2: two go onto pages
        // 4 and 5, and the third becomes page 6. At a position behind the last page it is 0, and
        // all are added.
        const int there = std::min(int(pages.size()), int(doc->pages.size()) - position + 1);
        std::vector<ofd_entry *> contents;
        for (int i = 0; i < there; ++i) {
            const std::string path = ofd_find_part(ctx, doc, ofd_find_page(doc, position + i)->path);
            contents.push_back(ofd_read_entry_push(ctx, doc, nullptr, path.c_str()));
        }
        // All target pages are opened and checked before the first change, so one that cannot be
        // read stops the work while nothing has been written.
        const bool readable = std::none_of(
            contents.begin(), contents.end(), [](const ofd_entry *entry) { return !entry || !entry->xml; });
        int code = readable ? commitShared() : int(OFD_ERROR_NO_PART);
        for (int i = 0; i < there; ++i) {
            // After an error the loop still runs to the end, because each opened entry has to be
            // dropped.
            if (!code)
                combineWith(contents[size_t(i)], &pages[size_t(i)], position + i);
            ofd_drop_entry(ctx, contents[size_t(i)]);
        }
        for (size_t i = size_t(std::max(there, 0)); i < pages.size() && !code; ++i)
            code = addPage(&pages[i], position + int(i));
        return code;
    }

    int commit(int position)
    {
        // Templates and resources go in before the pages that name them. The first error ends the
        // work; what was added by then is taken back by ofd_change_as_one around it.
        if (const int code = commitShared())
            return code;
        int code = 0;
        for (size_t i = 0; i < pages.size() && !code; ++i)
            code = addPage(&pages[i], position + int(i));
        return code;
    }

    // The fields of pages that are forms. Their texts and frames came with the pages' content.
    int addForms()
    {
        // Runs after commit(), when the page trees are gone already; only their IDs are needed.
        // sourceIds leads from the new page back to the source page whose form is wanted.
        int code = 0;
        for (const Tree &page : pages) {
            const std::string path = ofd_form_file(ctx, source, sourceIds[page.id]);
            ofd_entry *form = path.empty() ? nullptr : ofd_read_entry(ctx, source, path.c_str());
            ofd_xml *copy = form ? kw_xml_copy(ctx, nullptr, form->xml) : nullptr;
            ofd_drop_entry(ctx, form);
            // An error does not break the loop; later copies are just made and dropped without
            // being put in.
            if (!copy || code) {
                kw_drop_xml_tree(ctx, copy);
                continue;
            }
            // The layer is named by its old object ID, which is unique only together with its
            // page, hence the key made of both.
            if (const char *layer = fz_xml_att(copy, "FieldLayer"))
                setNumber(copy, "FieldLayer", objectIds[ofd_object_key(sourceIds[page.id], fz_atoi(layer))]);
            const std::string number = std::to_string(page.id);
            code = ofd_put_form(
                ctx, doc, page.id, doc->active->folder + name + "/Form_" + number + ".xml", copy);
        }
        return code;
    }

    // What the source's tags say of the new pages, behind the document's own tags.
    void addTags()
    {
        if (source->active->custom_tags.empty())
            return;
        for (const std::string &path : ofd_customtag_files(ctx, source)) {
            ofd_entry *from = ofd_read_entry(ctx, source, path.c_str());
            ofd_xml *copy = from ? kw_xml_copy(ctx, nullptr, from->xml) : nullptr;
            ofd_drop_entry(ctx, from);
            // Tags are cut down on a copy, so the source keeps its own. A file in which no
            // reference to a copied object is left adds nothing.
            if (keepImported(copy))
                ofd_append_customtags(ctx, doc, copy);
            kw_drop_xml_tree(ctx, copy);
        }
    }

private:
    // What showed a seal is a picture from now on: the document may have a signature of that number.
    void forgetSignatures(ofd_xml *annots) const
    {
        for (ofd_xml *annot = fz_xml_down(annots); annot; annot = fz_xml_next(annot)) {
            ofd_xml *const parameters = fz_xml_find_down(annot, "Parameters");
            while (ofd_xml *name = kw_xml_find_child_by_attribute(parameters, "Name", "SignRef"))
                kw_xml_remove(ctx, name);
        }
    }

    // Has the references name the copied objects, and removes those to others with the tags that held only
    // them. Answers whether any is left.
    bool keepImported(ofd_xml *tag)
    {
        // Works from the leaves up: an ObjectRef stays if its object was copied, any other element
        // only if something below it stayed. An element without references is thus removed too.
        bool any = false;
        for (ofd_xml *node = fz_xml_down(tag), *next; node; node = next) {
            // Taken before the node may be removed, since a removed node no longer leads to its
            // sibling.
            next = fz_xml_next(node);
            const char *id = fz_xml_att(node, "PageRef"), *object = kw_xml_get_text(node);
            bool kept;
            if (fz_xml_is_tag(node, "ObjectRef")) {
                const auto found = objectIds.find(
                    ofd_object_key(id ? fz_atoi(id) : 0, object ? fz_atoi(object) : 0));
                kept = found != objectIds.end();
                if (kept) {
                    // After combining, pageIds holds the page that the content was put onto, so
                    // addTags() has to run after combineWith().
                    setNumber(node, "PageRef", pageIds[fz_atoi(id)]);
                    kw_xml_set_text(ctx, node, std::to_string(found->second).c_str());
                }
            } else {
                kept = keepImported(node);
            }
            if (!kept)
                kw_xml_remove(ctx, node);
            any |= kept;
        }
        return any;
    }

    struct File {
        std::string path; // in the document
        fz_buffer *bytes;
    };
    // Serves pages, which use `annots`, and templates, which use `path` and `foreground`. Copying
    // a Tree copies bare pointers and frees nothing, so only the one in the lists may count as the
    // owner.
    struct Tree {
        int id = 0;
        ofd_xml *root = nullptr, *annots = nullptr;
        std::string path;
        bool foreground = false;
    };

    int addPage(Tree *tree, int position) const
    {
        // Both pointers are given up before the call, so the destructor does not free what
        // ofd_add_page was given, even if that raises.
        ofd_xml *const root = std::exchange(tree->root, nullptr),
                       *const annots = std::exchange(tree->annots, nullptr);
        return ofd_add_page(ctx, doc, root, annots, tree->id, position);
    }

    // A page's or template page's tree as the document takes it.
    ofd_xml *copy(ofd_xml *root)
    {
        const auto drop = [this](ofd_xml *tree) { kw_drop_xml_tree(ctx, tree); };
        std::unique_ptr<ofd_xml, decltype(drop)> tree(kw_xml_copy(ctx, nullptr, root), drop);
        while (ofd_xml *own = fz_xml_find_down(tree.get(), "PageRes"))
            kw_xml_remove(ctx, own); // the resources stand with the document's
        adapt(tree.get());
        return tree.release();
    }

    // A page may have had its size from the other document.
    void writeBoxes(ofd_xml *root) const { ofd_ensure_page_area(ctx, root, page->fix->boxes[BOX_PHYSICAL]); }

    // Gives the subtree new IDs and has its references name what was copied.
    void adapt(ofd_xml *node)
    {
        // The old ID is noted together with the source page, as in page 12, object 7 becomes 305.
        // An element without an ID does not get one.
        if (const char *id = fz_xml_att(node, "ID")) {
            const int number = ofd_take_unit_id(ctx, doc);
            if (recording)
                objectIds[ofd_object_key(page->fix->id, fz_atoi(id))] = number;
            setNumber(node, "ID", number);
        }
        adaptReferences(node);
        for (ofd_xml *child = fz_xml_down(node), *next; child; child = next) {
            next = fz_xml_next(child);
            // Looks from the parent at each child that holds a Goto, because the child as a whole
            // must go when its target is not copied. The test uses count(), since the index
            // operator would enter the missing page and make it look like a copied one.
            ofd_xml *destination = fz_xml_find_down(fz_xml_find_down(child, "Goto"), "Dest");
            const char *target = fz_xml_att(destination, "PageID");
            if (target && !pageIds.count(fz_atoi(target))) {
                kw_xml_remove(ctx, child); // leads to a page that stays behind
                continue;
            }
            if (target)
                setNumber(destination, "PageID", pageIds[fz_atoi(target)]);
            adapt(child);
            // Checked after the recursion, which is what may have emptied the element.
            if (fz_xml_is_tag(child, "Actions") && !fz_xml_down(child)) // none of them stayed
                kw_xml_remove(ctx, child);
        }
    }

    // Order matters: the default colour space is first written as the source's ID, and the loop
    // below then turns it into the new one like any ID that was there from the start.
    void adaptReferences(ofd_xml *node)
    {
        // Colours that name no colour space have the document's default one.
        const bool color = fz_xml_is_tag(node, "FillColor") || fz_xml_is_tag(node, "StrokeColor");
        if (color && source->default_colorspace >= 0 && !fz_xml_att(node, "ColorSpace"))
            setNumber(node, "ColorSpace", source->default_colorspace);
        if (const char *id = fz_xml_att(node, "TemplateID"))
            setNumber(node, "TemplateID", takeTemplate(id));
        for (const auto &reference : references) {
            const char *id = fz_xml_att(node, reference.attribute);
            // For a CompositeObject, ResourceID names an entry of CompositeGraphicUnits, not of
            // MultiMedias as for other elements.
            const bool composite = fz_xml_is_tag(node, "CompositeObject")
                && reference.list == references[7].list;
            if (id)
                setNumber(node, reference.attribute,
                    takeResource(composite ? "CompositeGraphicUnits" : reference.list, id));
        }
    }

    void setNumber(ofd_xml *node, const char *attribute, int number) const
    {
        kw_xml_set_attribute(ctx, node, attribute, std::to_string(number).c_str());
    }

    // The new ID of a resource, copied when it is first named. What the source lacks gets an ID that nothing
    // has.
    int takeResource(const char *list, const char *id)
    {
        // The source element itself is the key, not the ID text, so references that lead to the
        // same element share one copy.
        const ofd_res found = ofd_look_up_res(ctx, source, page, list, id);
        const auto known = resourceIds.find(found.element);
        if (found.element && known != resourceIds.end())
            return known->second;
        const int number = ofd_take_unit_id(ctx, doc);
        // Beyond 64 levels a reference gets an unused ID, just as for a resource that is not
        // found; the import goes on.
        if (!found.element || depth == 64) // resources name others, but not in endless chains
            return number;
        ++depth;
        // Noted before the element is adapted, so a resource that leads back to itself finds this
        // number: a DrawParam whose Relative names itself ends here and does not recurse.
        resourceIds[found.element] = number;
        const std::string base = found.base;
        const bool before = recording;
        // Objects inside a resource are not objects of the page; recorded, they could take the
        // place of a page object with the same old ID.
        recording = false;
        ofd_xml *element = kw_xml_copy(ctx, ofd_ensure_element(ctx, resources, list), found.element);
        adapt(element);
        recording = before;
        // adapt() has just given the element another ID. The one noted in resourceIds must win,
        // since references already name it.
        setNumber(element, "ID", number);
        for (const char *file : { "FontFile", "MediaFile" }) {
            ofd_xml *location = fz_xml_find_down(element, file);
            if (const char *text = kw_xml_get_text(location))
                kw_xml_set_text(ctx, location, takeFile(base, text).c_str());
        }
        if (const char *profile = fz_xml_att(element, "Profile"))
            kw_xml_set_attribute(ctx, element, "Profile", takeFile(base, profile).c_str());
        --depth;
        return number;
    }

    // Copies a file that a resource names; answers its new name.
    std::string takeFile(const std::string &base, const char *location)
    {
        // The full path in the source is the key, so a file that several resources name is copied
        // once.
        const std::string path = ofd_part_path(ctx, source, base, location);
        std::string &known = fileNames[path];
        if (!known.empty())
            return known;
        const size_t point = path.rfind('.');
        std::string suffix = point == std::string::npos ? "" : path.substr(point);
        // Keeps only a plain suffix of up to five letters or digits after the dot: ".ttf" stays,
        // while "a.b/c" yields ".b/c", whose slash makes it fall away.
        if (suffix.size() > 6 || !std::all_of(suffix.begin() + !suffix.empty(), suffix.end(), isalnum))
            suffix.clear();
        known = std::to_string(files.size() + 1) + suffix;
        fz_buffer *bytes = ofd_read_entry_buffer(ctx, source, path.c_str());
        if (bytes)
            files.push_back(
                { doc->active->folder + name + "/" + known, ofd_without_camera_words(ctx, bytes) });
        else
            fz_warn(ctx, "the package lacks %s", path.c_str());
        return known;
    }

    int takeTemplate(const char *id)
    {
        const auto known = templateIds.find(fz_atoi(id));
        if (known != templateIds.end())
            return known->second;
        const bool before = recording;
        recording = false;
        // A local Tree, not an element of `templates`: copy() below may take further templates and
        // add to that list, which could move its elements.
        Tree tree;
        // The ID is noted before the content is copied, so templates that name each other in a
        // ring come to an end.
        tree.id = templateIds[fz_atoi(id)] = ofd_take_unit_id(ctx, doc);
        const std::string path = ofd_template_path(ctx, source, id);
        ofd_entry *entry = path.empty() || depth == 64
            ? nullptr
            : ofd_read_entry_push(ctx, source, nullptr, path.c_str());
        ++depth;
        // A template the source does not list only gets an ID that nothing has. One with a path
        // that cannot be read, or that lies beyond 64 levels, makes the page fail.
        incomplete |= !path.empty() && (!entry || !entry->xml);
        if (entry && entry->xml) {
            for (const ofd_template_page &other : source->templates)
                tree.foreground |= other.in_front && other.id == fz_atoi(id);
            tree.root = copy(entry->xml);
            // Relative to the document's folder: commitShared() puts the folder in front for the
            // part, but gives the bare path to the document's template node.
            tree.path = name + "/Template_" + std::to_string(tree.id) + ".xml";
            templates.push_back(tree);
        }
        --depth;
        ofd_drop_entry(ctx, entry);
        recording = before;
        return tree.id;
    }

    void combineWith(ofd_entry *entry, Tree *tree, int number)
    {
        // Works on copies of the nodes, so the page tree stays with Import and is freed by it.
        // Layers keep the IDs from adapt(), which the entries in objectIds rely on.
        ofd_xml *content = ofd_ensure_element(ctx, entry->xml, "Content");
        for (ofd_xml *node = fz_xml_down(tree->root); node; node = fz_xml_next(node)) {
            if (fz_xml_is_tag(node, "Template"))
                kw_xml_copy_renumbered(ctx, content, node, nullptr, XML_BEFORE);
            for (ofd_xml *layer = fz_xml_is_tag(node, "Content") ? fz_xml_down(node) : nullptr; layer;
                 layer = fz_xml_next(layer))
                kw_xml_copy(ctx, content, layer);
        }
        ofd_set_entry_state(entry, ENTRY_CHANGED);

        fixpage *fix = ofd_find_page(doc, number);
        const std::string path = ofd_page_get_annot_path(ctx, doc, fix);
        ofd_entry *annots = path.empty() ? nullptr : ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        // Where the page has an annotation file, copies are added to it. Where it has none, the
        // whole tree is handed over, and the pointer is cleared so that it is not freed twice.
        if (annots) {
            for (ofd_xml *annot = fz_xml_down(tree->annots); annot; annot = fz_xml_next(annot))
                kw_xml_copy(ctx, annots->xml, annot);
            ofd_set_entry_state(annots, ENTRY_CHANGED);
            ofd_drop_entry(ctx, annots);
        } else if (tree->annots) {
            ofd_add_page_annots(ctx, doc, number, tree->annots);
            tree->annots = nullptr;
        }
        pageIds[sourceIds[tree->id]] = fix->id; // what tags refer to
        ofd_refresh_page(ctx, doc, fix);
        if (fix->loaded)
            ofd_reload_page_paths(ctx, fix->loaded);
    }

    // Resources, files and templates.
    int commitShared()
    {
        // Hands over files, templates and the resource file in turn, and clears each pointer after
        // its call. After an error the remaining templates are still put in, but no longer listed
        // in the document.
        const ofd_document_part document(ctx, doc);
        if (!document.root())
            return OFD_ERROR_NO_PART;
        const std::string &folder = doc->active->folder, file = name + ".xml";
        int code = 0;
        for (File &each : files) {
            ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, each.path.c_str(), each.bytes));
            each.bytes = nullptr;
        }
        for (Tree &tree : templates) {
            ofd_drop_entry(
                ctx, ofd_put_xml_entry(ctx, doc, nullptr, (folder + tree.path).c_str(), tree.root));
            tree.root = nullptr;
            if (!code)
                code = ofd_document_add_template_node(ctx, doc, document.root(), tree.id, tree.path.c_str(),
                    tree.foreground ? "Foreground" : nullptr);
        }
        // A resource file is written only if some page or template named a resource that was
        // found.
        if (!code && fz_xml_down(resources)) {
            ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, (folder + file).c_str(), resources));
            resources = nullptr;
            code = ofd_add_res_file(ctx, doc, "DocumentRes", folder + file);
        }
        document.changed();
        return code;
    }

    fz_context *ctx;
    ofd_document *doc, *source;
    // Also tells which source page the lookups and the keys in objectIds belong to, so it must be
    // set while anything is adapted.
    ofd_page *page = nullptr; // being copied
    bool incomplete = false;  // a template cannot be read
    // One count for both kinds, so a chain that alternates between them is limited too.
    int depth = 0;            // of resources and templates that name others
    bool recording = false;   // objects of the page itself, not of what it uses
    const std::string name;   // of the resource file and of the folder beside it
    ofd_xml *resources;
    std::vector<File> files;
    std::vector<Tree> templates, pages;
    std::unordered_map<int, int> pageIds, templateIds; // old, new
    std::unordered_map<int, int> sourceIds;            // of pages: new, old
    // The key joins source page and old object ID; the value is the new object ID.
    std::unordered_map<std::string, int> objectIds;
    std::unordered_map<const ofd_xml *, int> resourceIds;
    std::unordered_map<std::string, std::string> fileNames;
};

} // namespace

int ofd_import_pages(fz_context *ctx, ofd_document *doc, ofd_document *source, const std::vector<int> &pages,
    int position, int flags)
{
    if (!doc || !doc->active || !source || !source->active || pages.empty())
        return OFD_ERROR_ARGUMENT;
    for (const int number : pages) {
        if (!ofd_find_page(source, number))
            return OFD_ERROR_ARGUMENT;
    }
    // Comes before Import is made, whose constructor already takes a unit ID for its name.
    ofd_check_unit_ids(ctx, doc);
    const auto made = new Import(ctx, doc, source);
    const auto drop = [](fz_context *, Import *import) { delete import; };
    return kw_with(ctx, made, drop, [&](Import *import) {
        // A loop of its own: with pages 1 and 2, a link on page 1 to page 2 would be removed if
        // page 2 were not yet known.
        for (const int number : pages)
            import->expect(number);
        for (size_t i = 0; i < pages.size(); ++i) {
            if (!kw_may_go_on(int(i), int(pages.size())))
                return int(OFD_ERROR_RESOURCE);
            if (!import->add(pages[i]))
                kw_refuse_page(ctx, pages[i]);
        }
        doc->idle_letters |= pages.size() < source->pages.size() || ofd_has_lost_words(ctx, source);
        // Any position is brought into range: in a document of 5 pages, 0 becomes 1 and 99 becomes
        // 6, behind the last page.
        const int at = std::max(1, std::min(position, int(doc->pages.size()) + 1));
        return ofd_change_as_one(ctx, doc, [=] {
            int code = flags & IMPORT_COMBINE ? import->combine(at) : import->commit(at);
            // Only for pages that were added; those put onto others bring no form fields along.
            if (!code && !(flags & IMPORT_COMBINE))
                code = import->addForms();
            if (!code && flags & IMPORT_TAGS)
                import->addTags();
            return code;
        });
    });
}
