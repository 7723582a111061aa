/*
 * Collects what deleted content has used, and later removes those resources, templates and files
 * that nothing else needs. The ofd_note functions fill deleted_uses with IDs and deleted_resources
 * with paths, and have to run while the content can still be read. ofd_delete_unused_parts then
 * compares these notes with all remaining parts. When something may come back, left_out keeps the
 * former state for ofd_put_back_left_out, and the notes stay for the next run. Other functions
 * here drop links and bookmarks to a deleted page, remove the cover, and tell whether text in
 * embedded fonts has been lost.
 */
#include "engine/ofd/write/deleted_page.h"

#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/attributes.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/run/resources.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/write/version_files.h"

#include <algorithm>
#include <iterator>
#include <set>

namespace {

using Names = std::unordered_set<std::string>;

// Runs `read(bytes)` on what saving writes of a part.
template <class Read>
void withBytes(fz_context *ctx, ofd_document *doc, const std::string &part, const Read &read)
{
    // A part that cannot be read gives an empty view, and `read` runs all the same. The view ends
    // with the buffer, so `read` must copy what it wants to keep.
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, part.c_str());
    unsigned char *data = nullptr;
    const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
    read(std::string_view(reinterpret_cast<const char *>(data), length));
    fz_drop_buffer(ctx, bytes);
}

// The files that a resource file's elements name, from `element` on.
void addFiles(fz_context *ctx, ofd_document *doc, const std::string &base, ofd_xml *element, Names *files)
{
    for (const char *name : { "MediaFile", "FontFile" })
        if (const char *file = kw_xml_get_text(fz_xml_find_down(element, name)))
            files->insert(ofd_resource_part(ctx, doc, base, file));
    if (const char *profile = fz_xml_att(element, "Profile"))
        files->insert(ofd_resource_part(ctx, doc, base, profile));
}

void addFilesOfResources(fz_context *ctx, ofd_document *doc, const std::string &path, Names *files)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    ofd_xml *root = entry ? entry->xml : nullptr;
    // The path itself goes in even when the file does not open, so that it is a candidate for
    // deletion, too.
    files->insert(path);
    for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
        for (ofd_xml *element = fz_xml_down(list); element; element = fz_xml_next(element))
            addFiles(ctx, doc, ofd_resource_base(path, root), element, files);
    ofd_drop_entry(ctx, entry);
}

// Where a page may get back what it has lost, that needs the part as it was. `state` is from before; the
// tree, too.
void leaveOut(ofd_document *doc, ofd_entry *entry, int state, ofd_xml *xml)
{
    // The list holds a reference of its own, which ofd_put_back_left_out drops. A null tree means
    // that only the state has to be restored.
    doc->left_out.push_back({ ofd_keep_entry(entry), xml, state });
}

void deletePart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = ofd_lookup_entry(doc, path.c_str());
    // Taken before the deletion changes it. If it is negative, putting back makes the document
    // forget the entry.
    const int state = ofd_entry_state(entry);
    ofd_drop_entry(ctx, entry);
    ofd_delete_entry(ctx, doc, path.c_str());
    // Looked up anew, because what has to be kept is the entry as the deletion leaves it.
    entry = ofd_lookup_entry(doc, path.c_str());
    if (entry && ofd_may_come_back(doc))
        leaveOut(doc, entry, state, nullptr);
    ofd_drop_entry(ctx, entry);
}

// Removes the resources of a file that nobody names any more.
void removeResources(
    fz_context *ctx, ofd_document *doc, const std::string &path, const Names &unused, Names *files)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, ofd_find_part(ctx, doc, path).c_str());
    ofd_xml *root = entry ? entry->xml : nullptr;
    bool changed = false;
    for (ofd_xml *list = fz_xml_down(root), *following; list; list = following) {
        // The next node is fetched before anything is removed, here and in the inner loop, so that
        // neither has to go on from a node that is gone.
        following = fz_xml_next(list);
        for (ofd_xml *element = fz_xml_down(list), *next; element; element = next) {
            next = fz_xml_next(element);
            const char *id = fz_xml_att(element, "ID");
            if (!id || !unused.count(id))
                continue;
            // The names of the files stand in the element, so they are collected before it is
            // removed.
            addFiles(ctx, doc, ofd_resource_base(path, root), element, files);
            // One copy per file, taken before the first removal together with the state of that
            // moment; a later copy would already lack elements.
            if (!changed && ofd_may_come_back(doc))
                leaveOut(doc, entry, entry->state, kw_xml_copy(ctx, nullptr, root));
            changed = true;
            ofd_remove_entry(ctx, element);
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        }
    }
    ofd_drop_entry(ctx, entry);
}

// Those that may list what nobody names any more.
std::vector<std::string> resourceFiles(fz_context *ctx, ofd_document *doc)
{
    std::vector<std::string> files = doc->active->resource_files();
    // The result may name a file twice, and the paths of deleted pages are among it, since
    // ofd_note_deleted_page puts them there. Files that others show are taken out, so nothing is
    // removed from them.
    files.insert(files.end(), doc->deleted_resources.begin(), doc->deleted_resources.end());
    const Names &others = ofd_shown_by_others(ctx, doc);
    const auto isShared = [&others](const std::string &file) { return others.count(file) > 0; };
    files.erase(std::remove_if(files.begin(), files.end(), isShared), files.end());
    return files;
}

// The parts that go, or change, with these resources, templates and files.
std::vector<std::string> changedWith(fz_context *ctx, ofd_document *doc, const Names &unused, Names files)
{
    for (const std::string &path : resourceFiles(ctx, doc)) {
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        ofd_xml *root = entry ? entry->xml : nullptr;
        for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
            for (ofd_xml *element = fz_xml_down(list); element; element = fz_xml_next(element)) {
                const char *id = fz_xml_att(element, "ID");
                if (!id || !unused.count(id))
                    continue;
                files.insert(path);
                addFiles(ctx, doc, ofd_resource_base(path, root), element, &files);
            }
        ofd_drop_entry(ctx, entry);
    }
    for (const ofd_template_page &page : doc->templates)
        if (const std::string id = std::to_string(page.id); unused.count(id))
            files.insert(ofd_template_path(ctx, doc, id.c_str()));
    return { files.begin(), files.end() };
}

// What a link may lead to.
struct Places {
    Names pageIds, bookmarks;

    bool has(ofd_xml *jump) const
    {
        const char *id = fz_xml_att(fz_xml_find_down(jump, "Dest"), "PageID");
        const char *name = fz_xml_att(fz_xml_find_down(jump, "Bookmark"), "Name");
        // A page ID decides alone when there is one. Without it the bookmark's name counts, and a
        // jump that has neither is kept, as nothing shows that it is dead.
        return id ? pageIds.count(id) > 0 : !name || bookmarks.count(name) > 0;
    }
};

// What resources and templates use in their turn, by their IDs: a drawing its pictures and fonts, say.
struct Uses {
    std::unordered_map<std::string, Names> byId;
    Names parts; // where they stand

    // Adds all that these lead to.
    void follow(Names *ids) const
    {
        std::vector<std::string> open(ids->begin(), ids->end());
        // An ID is followed only when it is new to the set, so circles come to an end. From {5},
        // with 5 using 8 and 9, and 8 using 5, the set becomes {5, 8, 9}.
        while (!open.empty()) {
            const auto found = byId.find(open.back());
            open.pop_back();
            if (found == byId.end())
                continue;
            for (const std::string &id : found->second)
                if (ids->insert(id).second)
                    open.push_back(id);
        }
    }
};

Uses readUses(fz_context *ctx, ofd_document *doc)
{
    Uses uses;
    for (const std::string &path : resourceFiles(ctx, doc)) {
        const std::string part = ofd_find_part(ctx, doc, path);
        ofd_entry *entry = ofd_read_entry(ctx, doc, part.c_str());
        ofd_xml *root = entry ? entry->xml : nullptr;
        // Deleted pages in the list fail the test for "Res", and the insertion fails for a file
        // met twice.
        if (fz_xml_is_tag(root, "Res") && uses.parts.insert(part).second)
            for (ofd_xml *list = fz_xml_down(root); list; list = fz_xml_next(list))
                for (ofd_xml *element = fz_xml_down(list); element; element = fz_xml_next(element))
                    if (const char *id = fz_xml_att(element, "ID"))
                        ofd_add_used_ids(element, &uses.byId[id]);
        ofd_drop_entry(ctx, entry);
    }
    for (const ofd_template_page &page : doc->templates) {
        const std::string id = std::to_string(page.id);
        const std::string part = ofd_find_part(ctx, doc, ofd_template_path(ctx, doc, id.c_str()));
        uses.parts.insert(part);
        // A template counts like a resource: its content is a use only if the template is used
        // itself.
        withBytes(ctx, doc, part, [&](std::string_view bytes) { ofd_add_used_ids(bytes, &uses.byId[id]); });
    }
    for (const fixpage *fix : doc->pages)
        uses.parts.erase(fix->path); // a page may be a template, too
    return uses;
}

// What one look at every part tells.
struct Remains {
    Names used;                       // by what is neither a resource nor a template
    std::vector<std::string> linking; // parts with links that may lead to deleted pages
};

Remains lookThrough(fz_context *ctx, ofd_document *doc, const Places &places, const Uses &uses)
{
    Remains found;
    // This ID is held as a number in the document, so it is added by hand.
    if (doc->default_colorspace >= 0)
        found.used.insert(std::to_string(doc->default_colorspace));
    for (const std::string &part : ofd_readable_parts(ctx, doc)) {
        if (!ofd_is_xml_name(part.c_str()))
            continue;
        bool links = false;
        withBytes(ctx, doc, part, [&](std::string_view bytes) {
            // What resources and templates use is left to Uses::follow; counted here, an unused
            // drawing would keep its own pictures alive.
            if (!uses.parts.count(part))
                ofd_add_used_ids(bytes, &found.used);
            // A cheap search of the raw text, so that only parts with suspicious links are parsed.
            // A mention of "Bookmark" is enough, as names are compared later by Places::has; a
            // page ID is suspicious only when no page has it.
            if (bytes.find("Goto") == bytes.npos)
                return;
            links = bytes.find("Bookmark") != bytes.npos;
            ofd_scan_attribute(bytes, "PageID",
                [&](std::string_view id) { links |= !places.pageIds.count(std::string(id)); });
        });
        if (links)
            found.linking.push_back(part);
    }
    return found;
}

// Answers whether there were any.
bool removeDeadLinks(fz_context *ctx, ofd_xml *node, const Places &places)
{
    bool any = false;
    for (ofd_xml *child = fz_xml_down(node), *next; child; child = next) {
        next = fz_xml_next(child);
        // The child that holds the Goto goes as a whole, not the Goto alone. Children without one
        // are searched further down.
        ofd_xml *jump = fz_xml_find_down(child, "Goto");
        const bool below = !jump && removeDeadLinks(ctx, child, places);
        // Only an Actions element that has lost something in this run is removed for being empty;
        // one that was empty before stays.
        const bool emptied = below && fz_xml_is_tag(child, "Actions") && !fz_xml_down(child);
        any |= below;
        if (emptied || (jump && !places.has(jump))) {
            kw_xml_remove(ctx, child);
            any = true;
        }
    }
    return any;
}

void removeDeadLinks(fz_context *ctx, ofd_document *doc, const std::string &part, const Places &places)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, part.c_str());
    if (entry && removeDeadLinks(ctx, entry->xml, places))
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
}

// Removes templates that no page shows any more.
void removeTemplates(fz_context *ctx, ofd_document *doc, const Names &unused)
{
    const ofd_document_part document(ctx, doc);
    ofd_xml *common = fz_xml_find_down(document.root(), "CommonData");
    for (ofd_xml *node = fz_xml_down(common), *next; node; node = next) {
        next = fz_xml_next(node);
        const char *id = fz_xml_att(node, "ID");
        if (!id || !fz_xml_is_tag(node, "TemplatePage") || !unused.count(id))
            continue;
        // The id points into the node, so the file and the entry in doc->templates are dealt with
        // before the node is removed.
        if (const std::string part = ofd_template_path(ctx, doc, id);
            !ofd_shown_by_others(ctx, doc).count(part))
            ofd_delete_entry(ctx, doc, part.c_str());
        auto &list = doc->templates;
        list.erase(std::remove_if(list.begin(), list.end(),
                       [id](const ofd_template_page &page) { return page.id == fz_atoi(id); }),
            list.end());
        kw_xml_remove(ctx, node);
        document.changed();
    }
}

// What only deleted pages have used, by way of drawings and templates, too.
Names unusedNow(const ofd_document *doc, const Uses &uses, Names used)
{
    Names candidates = doc->deleted_uses, unused;
    // Suppose a deleted page used 20, and both 20 and 30 use 21. The candidates are 20 and 21.
    // Nothing is known of 30, so what it names counts as used, and 21 stays. Only 20 is answered.
    uses.follow(&candidates);
    for (const auto &[id, named] : uses.byId)
        if (!candidates.count(id)) // nobody knows what it is for, so it stays, with all that it needs
            used.insert(named.begin(), named.end());
    uses.follow(&used);
    std::copy_if(candidates.begin(), candidates.end(), std::inserter(unused, unused.end()),
        [&used](const std::string &id) { return !used.count(id); });
    return unused;
}

// Protected content counts as open once the document has its encryption at hand.
bool isOpen(const ofd_document *doc) { return doc->encryption_state == KWPW_UNPROTECTED || doc->encryption; }

// Pages that nobody has opened may use the same files without our knowledge.
bool isKnown(const ofd_document *doc) { return doc->active && isOpen(doc); }

bool leadsTo(ofd_xml *node, int page_id)
{
    const char *id = fz_xml_att(node, "PageID");
    return id && fz_atoi(id) == page_id;
}

void forgetEntries(fz_context *ctx, ofd_document *doc, kwpw_outline **outline, int page_id,
    const ofd_document_part &document)
{
    // ofd_prune_outline picks between clear and remove by this answer. The place is resolved
    // through ofd_place_of, so an entry that goes by way of a bookmark is judged by the page it
    // reaches.
    const auto stateOf = [=](const kwpw_outline *item) {
        if (ofd_place_of(ctx, doc, item->dest)->page_id == page_id) // a bookmark there goes, too
            return LEADS_THERE;
        return item->actions ? LEADS_ELSEWHERE : LEADS_NOWHERE;
    };
    // Keeps the entry but takes its target away, in the XML and in the loaded outline alike; a
    // change to one alone would leave them at odds.
    const auto clear = [&](kwpw_outline *item) {
        kw_xml_remove(ctx, fz_xml_find_down(item->element, "Actions"));
        document.changed();
        ofd_drop_actions(ctx, item->actions);
        item->actions = nullptr;
        item->dest = ofd_dest();
    };
    const auto remove = [&](kwpw_outline *item) {
        // The element is reached through the item, so the XML goes first and the item last.
        ofd_remove_entry(ctx, item->element);
        document.changed();
        ofd_remove_outline(ctx, outline, item);
    };
    ofd_prune_outline(*outline, stateOf, clear, remove);
}

void deleteUnused(fz_context *ctx, ofd_document *doc)
{
    // Starts with the noted files and all that they name; removeResources adds the files of each
    // resource it removes. None is deleted before the last check for use.
    Names files;
    for (const std::string &path : doc->deleted_resources)
        addFilesOfResources(ctx, doc, path, &files);
    Places places;
    for (const fixpage *fix : doc->pages)
        places.pageIds.insert(std::to_string(fix->id));
    kwpw_outline **bookmarks = ofd_get_bookmarks(ctx, doc);
    // Bookmarks that lead to no page are left out, so links to them count as dead.
    for (const kwpw_outline *mark = bookmarks ? *bookmarks : nullptr; mark; mark = mark->next)
        if (mark->dest.page_id)
            places.bookmarks.insert(mark->title);
    const Uses uses = readUses(ctx, doc);
    const Remains remains = lookThrough(ctx, doc, places, uses);
    // Each part is judged by itself: one that a signature holds keeps its dead links, while the
    // others are still cleared.
    for (const std::string &part : remains.linking)
        if (doc->signatures.empty() || !ofd_is_held(ctx, doc, { part }))
            removeDeadLinks(ctx, doc, part, places);
    const Names unused = unusedNow(doc, uses, remains.used);
    // A signature that leaves out this page may cover the pictures, or the list of them.
    if (!doc->signatures.empty() && ofd_is_held(ctx, doc, changedWith(ctx, doc, unused, files)))
        return;
    if (!unused.empty()) {
        removeTemplates(ctx, doc, unused);
        for (const std::string &path : resourceFiles(ctx, doc))
            removeResources(ctx, doc, path, unused, &files);
    }
    if (!files.empty()) {
        // Listed after the resources and templates have gone, so that their names no longer keep
        // files alive. It is a copy, because deletePart changes the document while the list is in
        // use.
        const ofd_shown_parts shown = ofd_list_shown_parts(ctx, doc);
        for (const std::string &path : files)
            if (!shown.count(ofd_part_name(doc, path)) && !ofd_shown_by_others(ctx, doc).count(path))
                deletePart(ctx, doc, path);
    }
    // What was removed may be put back, and the next run then needs the same notes to remove it
    // again.
    if (!doc->left_out.empty())
        return; // they go anew each time
    doc->deleted_uses.clear();
    doc->deleted_resources.clear();
}

using Words = std::multiset<std::pair<std::string, std::string>>; // with the ID of their font

void addWords(ofd_xml *node, const char *font, Words *words)
{
    // A TextCode belongs to the font of the nearest element above it that names one, so the font
    // is handed down until a child has its own.
    const char *const own = fz_xml_att(node, "Font"), *const text = kw_xml_get_text(node);
    if (text && fz_xml_is_tag(node, "TextCode"))
        words->emplace(font, text);
    for (ofd_xml *child = fz_xml_down(node); child; child = fz_xml_next(child))
        addWords(child, own ? own : font, words);
}

// Who goes on revising the text may need any of its letters again.
bool isBeingRevised(fz_context *ctx, ofd_document *doc)
{
    bool isRevised = false;
    for (const auto &[page, path] : ofd_list_annot_paths(ctx, doc)) {
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        ofd_annot annot;
        for (annot.element = fz_xml_down(entry ? entry->xml : nullptr); annot.element && !isRevised;
             annot.element = fz_xml_next(annot.element))
            isRevised = ofd_annot_is_revision(&annot);
        ofd_drop_entry(ctx, entry);
    }
    return isRevised;
}

} // namespace

// Has to run before the page's part goes, as both its IDs and its own resource files are read from
// it.
void ofd_note_deleted_page(fz_context *ctx, ofd_document *doc, const fixpage *fix)
{
    if (!isKnown(doc))
        return;
    const std::string path = fix->path, annots = ofd_page_get_annot_path(ctx, doc, fix);
    doc->deleted_resources.insert(path); // so that there is something to look for
    ofd_note_deleted_content(ctx, doc, path);
    // The list is copied, so the loop does not depend on what ofd_facts_of holds. The names in it
    // are relative to the page's folder.
    for (const std::string &file : std::vector<std::string>(ofd_facts_of(ctx, doc, path).page_resources))
        doc->deleted_resources.insert(ofd_part_path(ctx, doc, ofd_path_folder(path), file.c_str()));
    if (!annots.empty())
        ofd_note_deleted_content(ctx, doc, annots);
}

void ofd_note_deleted_medium(ofd_document *doc, const char *id)
{
    if (id && isKnown(doc))
        doc->deleted_uses.insert(id);
}

void ofd_note_deleted_element(ofd_document *doc, ofd_xml *element)
{
    if (isKnown(doc))
        ofd_add_used_ids(element, &doc->deleted_uses);
}

// The file is noted along with the ID, because it may no longer be among those of the body when
// unused resources are looked for.
void ofd_note_deleted_unit(ofd_document *doc, const char *id, const std::string &file)
{
    ofd_note_deleted_medium(doc, id);
    if (isKnown(doc))
        doc->deleted_resources.insert(file);
}

void ofd_note_deleted_content(fz_context *ctx, ofd_document *doc, const std::string &part)
{
    if (isKnown(doc))
        withBytes(
            ctx, doc, part, [doc](std::string_view bytes) { ofd_add_used_ids(bytes, &doc->deleted_uses); });
}

// Makes every resource and template a candidate, so none is spared for being unknown. What
// remaining parts use still stays, by way of unusedNow.
void ofd_note_all_resources(fz_context *ctx, ofd_document *doc)
{
    if (isKnown(doc))
        for (const auto &[id, named] : readUses(ctx, doc).byId)
            doc->deleted_uses.insert(id);
}

void ofd_forget_places_on_page(fz_context *ctx, ofd_document *doc, int page_id)
{
    kwpw_outline **outline = ofd_load_outline(ctx, doc), **bookmarks = ofd_get_bookmarks(ctx, doc);
    const ofd_document_part document(ctx, doc);
    // Outline entries come first: those that lead through a bookmark can be resolved only while
    // the bookmark is there.
    if (outline)
        forgetEntries(ctx, doc, outline, page_id, document);
    ofd_xml *list = fz_xml_find_down(document.root(), "Bookmarks");
    for (ofd_xml *mark = fz_xml_down(list), *next; mark; mark = next) {
        next = fz_xml_next(mark);
        if (leadsTo(fz_xml_find_down(mark, "Dest"), page_id)) {
            ofd_remove_entry(ctx, mark);
            document.changed();
        }
    }
    // The loaded list follows the XML, so that links and entries are not matched with bookmarks
    // that are gone.
    for (kwpw_outline *item = bookmarks ? *bookmarks : nullptr, *next; item; item = next) {
        next = item->next;
        if (item->dest.page_id == page_id)
            ofd_remove_outline(ctx, bookmarks, item);
    }
}

void ofd_remove_cover(fz_context *ctx, ofd_document *doc)
{
    const ofd_docinfo docinfo(ctx, doc);
    ofd_xml *const cover = fz_xml_find_down(docinfo.info, "Cover");
    const char *const file = kw_xml_get_text(cover);
    // Resolved into a string of its own, since the text belongs to the element that is removed
    // below. The reference goes before the file is judged.
    const std::string part = file && *file ? ofd_part_path(ctx, doc, "/", file) : "";
    if (!cover)
        return;
    kw_xml_remove(ctx, cover);
    docinfo.changed();
    if (!part.empty())
        ofd_delete_unless_used(ctx, doc, part);
}

void ofd_delete_unless_used(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // The package's root part is kept whatever the lists say.
    if (path != "/OFD.xml" && !ofd_shown_by_others(ctx, doc).count(path)
        && !ofd_list_shown_parts(ctx, doc).count(ofd_part_name(doc, path)))
        ofd_delete_entry(ctx, doc, path.c_str());
}

void ofd_delete_unused_parts(fz_context *ctx, ofd_document *doc)
{
    if (!doc->deleted_uses.empty() || !doc->deleted_resources.empty())
        deleteUnused(ctx, doc);
}

void ofd_put_back_left_out(fz_context *ctx, ofd_document *doc)
{
    // Goes backwards, because an entry may be there twice: a resource file first changed, then
    // deleted. Undoing the deletion first and the change last ends with the earliest state and
    // tree.
    for (; !doc->left_out.empty(); doc->left_out.pop_back()) {
        const auto [entry, xml, state] = doc->left_out.back();
        if (xml) {
            // The kept tree passes to the entry, which is why the present one has to be dropped
            // here.
            kw_drop_xml_tree(ctx, entry->xml);
            entry->xml = xml;
        }
        entry->state = state;
        entry->resources.clear();
        if (state < 0)
            ofd_forget_entry(ctx, doc, entry);
        ofd_drop_entry(ctx, entry);
    }
}

bool ofd_loses_words(fz_context *ctx, ofd_document *doc, const ofd_entry &entry)
{
    fz_buffer *const stored = ofd_is_xml_name(entry.path.c_str())
        ? ofd_read_stored_part(ctx, doc, entry.path.c_str())
        : nullptr;
    ofd_xml *const before = stored ? ofd_parse_bytes(ctx, stored->data, stored->len) : nullptr;
    // Compares the text as stored with the text as it is now. A deleted part has none left, so all
    // its words are lost; a part that is not XML has none to lose.
    Words had, has, lost;
    addWords(before, "", &had);
    if (entry.state != ENTRY_DELETED)
        addWords(entry.xml, "", &has);
    // The words are copies, so the tree and the bytes can go before they are compared.
    kw_drop_xml_tree(ctx, before);
    fz_drop_buffer(ctx, stored);
    std::set_difference(had.begin(), had.end(), has.begin(), has.end(), std::inserter(lost, lost.end()));
    // Only words in a font with a file of its own count, since only there can letters have become
    // needless.
    return std::any_of(lost.begin(), lost.end(), [=](const auto &word) {
        const ofd_res font = ofd_look_up_res(ctx, doc, nullptr, "Fonts", word.first.c_str());
        return fz_xml_find_down(font.element, "FontFile");
    });
}

bool ofd_has_lost_words(fz_context *ctx, ofd_document *doc)
{
    if (!isKnown(doc))
        return false;
    // Starts from idle_letters, so a loss that an earlier call put off is remembered even when no
    // entry shows it any more.
    bool lost = false, revised = doc->idle_letters;
    for (size_t i = 0; i < doc->entries.size(); ++i) { // looking for fonts adds some
        const ofd_entry &entry = *doc->entries[i];
        if (entry.state == ENTRY_DELETED)
            lost = lost || ofd_loses_words(ctx, doc, entry);
        else if (entry.state == ENTRY_CHANGED)
            revised = revised || ofd_loses_words(ctx, doc, entry);
    }
    // Deleted parts count at once. Losses in changed parts wait while any revision mark remains:
    // the first call answers false and sets idle_letters, and a call after the last mark has gone
    // answers true.
    const bool waits = revised && isBeingRevised(ctx, doc); // for the last mark to go
    doc->idle_letters |= waits;
    return lost || (revised && !waits);
}

std::vector<std::string> ofd_readable_parts(fz_context *ctx, ofd_document *doc)
{
    std::vector<std::string> names;
    for (const ofd_saved_part &part : ofd_list_parts(ctx, doc))
        names.push_back(part.path());
    ofd_name_protected_parts(doc, &names);
    const Names &others = ofd_shown_by_others(ctx, doc);
    // Null only when `others` is empty; the test in isTheirs then stops at its first half and
    // never reaches the pointer.
    const ofd_shown_parts *const shown = others.empty() ? nullptr : &ofd_list_shown_parts(ctx, doc);
    const auto isTheirs = [&](const std::string &part) {
        return others.count(part) && !shown->count(ofd_part_name(doc, part));
    };
    names.erase(std::remove_if(names.begin(), names.end(), isTheirs), names.end());
    return names;
}
