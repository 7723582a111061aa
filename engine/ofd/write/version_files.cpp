/*
 * Lets a document go on in a new version while the older ones can still be opened. Adding a
 * version copies the root part and the lists that pages change, then writes a file that lists what
 * belongs to it; that file is brought up to date after pages come or go. Before signing or saving,
 * changed parts that other versions show get new names, and the change of name spreads upwards
 * through the parts that name them. The steps work on the active document's record, whose root
 * path and current version must stay in step with the XML.
 */
#include "engine/ofd/write/version_files.h"

#include "engine/fitz/util.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/sealed.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/parts.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

// Signatures belong to the document, whichever version is shown.
static bool belongsToVersion(const ofd_document *doc, const std::string &path)
{
    // The signatures' folder is left out when its path is longer than the document's own. With
    // "/Doc_0/" and "/Doc_0/Signs/", a page belongs to the version and a part below Signs does
    // not. Were both the same folder, the second test would shut out everything, so it is skipped
    // then.
    const pagewell &body = *doc->active;
    const std::string signatures = body.signatures.empty() ? "" : ofd_path_folder(body.signatures);
    return path.rfind(body.folder, 0) == 0
        && (signatures.size() <= body.folder.size() || path.rfind(signatures, 0) != 0);
}

// "" when it is gone. Locations count from the package's root, but some programs mean the file's own folder.
static std::string partOf(fz_context *ctx, ofd_document *doc, const std::string &list, ofd_xml *file)
{
    const char *location = kw_xml_get_text(file);
    // The root is tried first, so where a part exists under both readings, the one from the root
    // wins.
    for (const std::string &folder : { std::string("/"), ofd_path_folder(list) }) {
        const std::string part = location ? ofd_part_path(ctx, doc, folder, location) : "";
        if (location && ofd_has_part(ctx, doc, part))
            return part;
    }
    return "";
}

// The location of a part that has got that name, and lies where it lay.
static std::string withName(const char *location, const std::string &path)
{
    // Keeps the folder as the location spells it and takes the last name from the path:
    // "Annots/List.xml" with "/Doc_0/Annots/List_1.xml" gives "Annots/List_1.xml". Without a
    // slash, find_last_of answers npos, npos + 1 is 0, and the name stands alone.
    const std::string text = location;
    return text.substr(0, text.find_last_of("/\\") + 1) + path.substr(path.rfind('/') + 1);
}

bool ofd_has_other_versions(const ofd_document *doc)
{
    const pagewell *body = doc->active;
    // The second test finds an older version on show even where the list has a single entry:
    // OFD.xml then names another root than the one that is open.
    return body && (body->versions.size() > 1 || body->doc_root != body->named_root);
}

// ---- a new version ----

// Else the names of a document that grows for decades would, too, until no folder takes them.
static std::string withoutNumber(const std::string &path)
{
    // "/Doc_0/Document_12.xml" becomes "/Doc_0/Document.xml". Digits without an underscore before
    // them, as in "Page12.xml", are part of the name and stay, and so does an underscore with no
    // digits behind it. A path without a dot ends at its size.
    const size_t end = std::min(path.rfind('.'), path.size());
    const size_t last = path.substr(0, end).find_last_not_of("0123456789");
    const bool numbered = last != path.npos && last + 1 < end && path[last] == '_';
    return numbered ? path.substr(0, last) + path.substr(end) : path;
}

// "" when there is none.
static std::string copyOfPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // The tree is copied before the entry is dropped, since it belongs to the entry. The part
    // itself stays as it is, which is what keeps the older version whole.
    ofd_entry *entry = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
    ofd_xml *copy = entry ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    ofd_drop_entry(ctx, entry);
    const std::string name = copy ? ofd_free_part(ctx, doc, withoutNumber(path)) : "";
    if (copy)
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, name.c_str(), copy));
    return name;
}

// The file that says what belongs to a version. It lies outside the document's folder, which seals cover.
static void addVersionFile(fz_context *ctx, ofd_document *doc, ofd_xml *versions, const std::string &root)
{
    pagewell *body = doc->active;
    ofd_version version;
    // One more than the highest index, not the count: after 1 and 3 comes 4, so a gap in the list
    // cannot lead to the same number twice.
    for (const ofd_version &other : body->versions)
        version.index = std::max(version.index, other.index);
    const std::string number = std::to_string(++version.index);
    version.current = true;
    version.doc_root = root;
    version.base_loc = ofd_free_part(ctx, doc, "/Versions/Version_" + number + ".xml");
    ofd_xml *file = ofd_new_root(ctx, "DocVersion");
    kw_xml_set_attribute(ctx, file, "ID", number.c_str());
    kw_xml_set_attribute(ctx, file, "Version", number.c_str());
    ofd_xml *list = ofd_ensure_element(ctx, file, "FileList");
    std::vector<std::string> parts;
    // Parts that are named but do not exist are left out, for the list would otherwise point to
    // nothing.
    for (const auto &[part, role] : ofd_list_shown_parts(ctx, doc))
        if (ofd_has_part(ctx, doc, part))
            parts.push_back(part);
    // Sorted by path, so that the ids 1, 2, 3 follow the names and not the order in which the
    // parts were found.
    std::sort(parts.begin(), parts.end());
    for (size_t i = 0; i < parts.size(); ++i)
        kw_xml_set_text(ctx,
            ofd_add_element(
                ctx, list, "File", kw_xml_new_attribute(ctx, "ID", std::to_string(i + 1).c_str())),
            parts[i].c_str());
    ofd_set_child_text(ctx, file, "DocRoot", root.c_str());
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, version.base_loc.c_str(), file));
    // The mark is taken from the others before the new element is added with "true", so one
    // version is current. The records in memory are changed in the same way just below.
    for (ofd_xml *other = fz_xml_find_down(versions, "Version"); other;
         other = fz_xml_find_next(other, "Version"))
        kw_xml_set_attribute(ctx, other, "Current", "false");
    for (ofd_version &other : body->versions)
        other.current = false;
    ofd_add_element(ctx, versions, "Version",
        kw_xml_new_attribute_list(ctx, 4, "ID", number.c_str(), "Index", number.c_str(), "Current", "true",
            "BaseLoc", version.base_loc.c_str()));
    // Taken before the push, when the size is still the place that the new version will get.
    body->current_version = int(body->versions.size());
    body->versions.push_back(version);
}

int ofd_add_version(fz_context *ctx, ofd_document *doc)
{
    pagewell *body = doc->active;
    ofd_entry *ofd = ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml");
    ofd_xml *element = ofd ? ofd_get_doc_body(ctx, doc, ofd->xml) : nullptr;
    ofd_xml *named = fz_xml_find_down(element, "DocRoot");
    // The copy is made from the version on show, which need not be the one that OFD.xml names. So
    // an older version can be gone on from as well.
    const std::string root = named ? copyOfPart(ctx, doc, body->doc_root) : "";
    // Up to here no element has been changed, so leaving now keeps the document as it was.
    if (root.empty()) {
        ofd_drop_entry(ctx, ofd);
        return OFD_ERROR_NO_PART;
    }
    ofd_xml *versions = ofd_ensure_element(ctx, element, "Versions");
    // A document without versions first gets one for its present state. It must happen while
    // doc_root still names the old root, or the state before could not be opened again.
    if (body->versions.empty())
        addVersionFile(ctx, doc, versions, body->doc_root);
    // Adding pages changes these lists, too.
    ofd_entry *document = ofd_read_entry_push(ctx, doc, nullptr, root.c_str());
    // Each list gets a copy of its own, and the new root is made to name it. A list that is
    // missing, or cannot be copied, keeps its location as it stands. The path of the annotations
    // is held in memory, too, and has to follow.
    for (const char *list : { "Annotations", "PageForm" }) {
        ofd_xml *place = fz_xml_find_down(document->xml, list);
        const char *location = kw_xml_get_text(place);
        const std::string copy = location
            ? copyOfPart(ctx, doc, ofd_part_path(ctx, doc, body->folder, location))
            : "";
        if (!copy.empty())
            kw_xml_set_text(ctx, place, withName(location, copy).c_str());
        if (!copy.empty() && !strcmp(list, "Annotations"))
            body->annotations = copy;
    }
    ofd_drop_entry(ctx, document);
    // From here on OFD.xml leads to the new root. Both paths in memory move along, since a
    // difference between them means that an older version is shown.
    kw_xml_set_text(ctx, named, withName(kw_xml_get_text(named), root).c_str());
    body->doc_root = body->named_root = root;
    // By now the root and its lists are the copies, so this file describes the new state, where
    // the call for the first version described the old one.
    addVersionFile(ctx, doc, versions, root);
    ofd_set_entry_state(ofd, ENTRY_CHANGED);
    ofd_drop_entry(ctx, ofd);
    return 0;
}

// ---- what belongs to a version ----

void ofd_update_version_files(fz_context *ctx, ofd_document *doc, const std::string &unused)
{
    const pagewell *body = doc->active;
    // A negative place means that no version is current, so there is no file to keep up to date.
    if (!body || body->current_version < 0)
        return;
    const std::string path = ofd_part_path(
        ctx, doc, "/", body->versions[size_t(body->current_version)].base_loc.c_str());
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
    ofd_xml *list = entry ? fz_xml_find_down(entry->xml, "FileList") : nullptr;
    std::unordered_set<std::string> listed;
    int last = 0;
    for (ofd_xml *file = fz_xml_down(list), *next; file; file = next) {
        // Fetched before the element may be removed, for its link to the next one goes with it.
        next = fz_xml_next(file);
        const std::string part = partOf(ctx, doc, path, file);
        // Ids of elements that are removed count, too: when 5 is the highest and goes, the next
        // new part gets 6.
        last = std::max(last, ofd_int_attribute(file, "ID", 0));
        if (part.empty() || part == unused) {
            kw_xml_remove(ctx, file);
            ofd_set_entry_state(entry, ENTRY_CHANGED);
        } else {
            listed.insert(part);
        }
    }
    // Looks for parts added since the package was opened that belong to this version and are not
    // listed yet. Without a FileList nothing is added.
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

namespace {

// ---- what one version changes of a part that another one shows ----

// A place where a part names another one.
struct Naming {
    // Borrowed from the tree it was found in. Once that tree may be gone, use nothing but the
    // part, as list() does.
    ofd_xml *node;
    const char *attribute; // null: its text does
    std::string part;
};
using Namings = std::vector<Naming>;
using Parts = std::unordered_set<std::string>;
using Renamed = std::unordered_map<std::string, std::string>;

void addNaming(fz_context *ctx, ofd_document *doc, const std::string &folder, bool resources, ofd_xml *node,
    const char *attribute, Namings *found)
{
    const char *location = attribute ? fz_xml_att(node, attribute) : kw_xml_get_text(node);
    if (!location || !*location)
        return;
    const std::string part = resources ? ofd_resource_part(ctx, doc, folder, location)
                                       : ofd_part_path(ctx, doc, folder, location);
    // Texts and attributes are tried without knowing whether they are locations. The test for an
    // existing part sorts out ordinary text.
    if (ofd_has_part(ctx, doc, part))
        found->push_back({ node, attribute, part });
}

void addNamings(fz_context *ctx, ofd_document *doc, const std::string &folder, bool resources, ofd_xml *node,
    Namings *found)
{
    // Goes through the siblings here and through the children by calling itself, so the whole tree
    // below the first node is searched. Nodes without a tag are pieces of text, which their parent
    // has already given.
    for (; node; node = fz_xml_next(node)) {
        if (!fz_xml_tag(node) || fz_xml_is_tag(node, "CompositeGraphicUnits")) // drawings name no files
            continue;
        for (const char *attribute : { "BaseLoc", "Profile" })
            addNaming(ctx, doc, folder, resources, node, attribute, found);
        addNaming(ctx, doc, folder, resources, node, nullptr, found);
        addNamings(ctx, doc, folder, resources, fz_xml_down(node), found);
    }
}

// Of the parts that say what belongs to a document. Pages name resource files alone.
Namings namingsIn(fz_context *ctx, ofd_document *doc, const std::string &path, ofd_xml *root)
{
    Namings found;
    const bool resources = fz_xml_is_tag(root, "Res");
    const std::string folder = resources ? ofd_resource_base(path, root) : ofd_path_folder(path);
    if (fz_xml_is_tag(root, "Page"))
        for (ofd_xml *node = fz_xml_find_down(root, "PageRes"); node;
             node = fz_xml_find_next(node, "PageRes"))
            addNaming(ctx, doc, folder, false, node, nullptr, &found);
    // The search begins below the root, so a BaseLoc on the root itself, which gives a resource
    // file its folder, is not taken for the name of a part. A null root matches no tag and gives
    // an empty list.
    for (const char *list : { "Document", "Res", "Annotations", "Attachments", "CustomTags", "PageForm" })
        if (fz_xml_is_tag(root, list))
            addNamings(ctx, doc, folder, resources, fz_xml_down(root), &found);
    return found;
}

// A part as the archive has it, for the other versions have not changed.
ofd_xml *readArchived(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // Reads the stored bytes and not the open entry, where this document's changes may already be.
    // Names that are not XML, and empty parts, give null; otherwise the caller drops the tree.
    fz_buffer *bytes = ofd_is_xml_name(path.c_str()) ? ofd_read_stored_part(ctx, doc, path.c_str()) : nullptr;
    unsigned char *data = nullptr;
    const size_t length = bytes ? fz_buffer_storage(ctx, bytes, &data) : 0;
    ofd_xml *root = length ? ofd_parse_bytes(ctx, data, length) : nullptr;
    fz_drop_buffer(ctx, bytes);
    return root;
}

void addShown(fz_context *ctx, ofd_document *doc, const std::string &path, Parts *shown)
{
    // The insertion is also the mark of a visit: parts that name each other in a circle end here,
    // and one named many times is read once. An image has no tree, so the walk stops at it.
    if (path.empty() || !shown->insert(path).second)
        return;
    ofd_xml *root = readArchived(ctx, doc, path);
    for (const Naming &naming : namingsIn(ctx, doc, path, root))
        addShown(ctx, doc, naming.part, shown);
    kw_drop_xml_tree(ctx, root);
}

std::string versionFile(fz_context *ctx, ofd_document *doc, const ofd_version &version)
{
    return ofd_part_path(ctx, doc, "/", version.base_loc.c_str());
}

Parts shownByOthers(fz_context *ctx, ofd_document *doc)
{
    Parts shown;
    for (const pagewell *body : doc->bodies) {
        const bool isActive = body == doc->active;
        // The root that OFD.xml names counts as another's unless it is the very one on show.
        if (!isActive || body->doc_root != body->named_root)
            addShown(ctx, doc, body->named_root, &shown);
        for (size_t i = 0; i < body->versions.size(); ++i) {
            const std::string path = versionFile(ctx, doc, body->versions[i]);
            // The current version's own file is passed over, or its parts would count as shared
            // with itself. With three versions and the third on show, the first two are walked
            // from the DocRoot in their files.
            ofd_xml *root = isActive && int(i) == body->current_version ? nullptr
                                                                        : readArchived(ctx, doc, path);
            if (ofd_xml *named = fz_xml_find_down(root, "DocRoot"))
                addShown(ctx, doc, partOf(ctx, doc, path, named), &shown);
            kw_drop_xml_tree(ctx, root);
        }
    }
    return shown;
}

// Renames the shared parts that the current version has changed, together with those that name them.
class Parting {
public:
    Parting(fz_context *ctx, ofd_document *doc)
        : ctx(ctx)
        , doc(doc)
        , shared(ofd_shown_by_others(ctx, doc))
    {
    }

    // First works out every new name without touching anything, then renames the entries, then
    // corrects the places that name them, and at last the paths held in memory. Whatever may stop
    // it has to come before the first rename, for there is no way back.
    void run()
    {
        std::vector<std::string> changed;
        for (const ofd_entry *entry : doc->entries)
            if (entry->state == ENTRY_CHANGED && shared.count(entry->path))
                changed.push_back(entry->path);
        if (changed.empty())
            return;
        list(doc->active->doc_root);
        // The list grows while it is walked, hence the index. A changed page that is shared gets a
        // new name; the list that names it must then say something else, so if it is shared it
        // joins, and so on up to the root. A part that comes twice keeps its first name.
        for (size_t i = 0; i < changed.size(); ++i) {
            if (!renamed.emplace(changed[i], ofd_free_part(ctx, doc, changed[i])).second)
                continue;
            // A user that nobody else shows keeps its name; just its text is corrected later.
            for (const std::string &user : users[changed[i]])
                if (shared.count(user))
                    changed.push_back(user);
        }
        // Looks at the parts that nothing but the new names would alter. If a seal holds one,
        // everything stays shared and no entry has been renamed yet.
        if (!doc->signatures.empty() && ofd_is_held(ctx, doc, untouched()))
            return; // a seal counts more than what an older version shows
        for (const auto &[path, name] : renamed)
            rename(path, name);
        // Must follow the renaming, as the lists are opened under the names they have now.
        for (const std::string &path : lists)
            nameAnew(path);
        nameRoot();
        follow();
    }

private:
    // The lists of the current version, and who names what.
    void list(const std::string &path)
    {
        // Each part is visited once, which also ends circles. Parts that are not XML name nothing,
        // but whoever names them is still noted by the caller.
        if (!listed.insert(path).second || !ofd_is_xml_name(path.c_str()))
            return;
        ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
        const Namings named = namingsIn(ctx, doc, path, entry ? entry->xml : nullptr);
        ofd_drop_entry(ctx, entry);
        if (!named.empty())
            lists.push_back(path);
        for (const Naming &naming : named) {
            users[naming.part].push_back(path);
            list(naming.part);
        }
    }

    // What would change for the new names alone.
    std::vector<std::string> untouched() const
    {
        // Takes the users of renamed parts that are not in memory or are clean. Those already
        // changed or added are left out, since they are written anew in any case.
        std::vector<std::string> found;
        for (const auto &[part, named] : users)
            for (const std::string &user : renamed.count(part) ? named : std::vector<std::string>()) {
                const auto cached = doc->entry_index.find(user);
                if (cached == doc->entry_index.end() || cached->second->state == ENTRY_CLEAN)
                    found.push_back(user);
            }
        return found;
    }

    void rename(const std::string &path, const std::string &name)
    {
        // Reads the part when it is not open yet: one that gets a new name just because it names
        // another may be still unread.
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        if (!entry)
            return;
        doc->entry_index.erase(path);
        doc->names_taken.erase(kw_ascii_lower(path));
        doc->entry_index[name] = entry;
        doc->names_taken.emplace(kw_ascii_lower(name), 0);
        entry->path = name;
        // As an added part it is written beside the old one, which other versions go on showing.
        // The index and the taken names were keyed by the old path and had to move before.
        entry->state = ENTRY_ADDED;
        fz_drop_buffer(ctx, entry->stored);
        entry->stored = nullptr;
        ofd_drop_entry(ctx, entry);
    }

    std::string nameOf(const std::string &path) const
    {
        // A path without a new name comes back as it is, so callers can pass any path, even an
        // empty one.
        const auto found = renamed.find(path);
        return found == renamed.end() ? path : found->second;
    }

    void nameAnew(ofd_xml *node, const char *attribute, const std::string &path)
    {
        if (attribute)
            kw_xml_set_attribute(ctx, node, attribute, withName(fz_xml_att(node, attribute), path).c_str());
        else
            kw_xml_set_text(ctx, node, withName(kw_xml_get_text(node), path).c_str());
    }

    void nameAnew(const std::string &path)
    {
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, nameOf(path).c_str());
        // Opened under its new name, but its text still holds the old ones. They are looked up
        // from the old path, and the results are the keys of renamed.
        for (const Naming &naming : namingsIn(ctx, doc, path, entry ? entry->xml : nullptr))
            if (renamed.count(naming.part)) {
                nameAnew(naming.node, naming.attribute, renamed[naming.part]);
                ofd_set_entry_state(entry, ENTRY_CHANGED);
            }
        ofd_drop_entry(ctx, entry);
    }

    // In the version's own file, which also lists its parts.
    void nameRoot()
    {
        const std::string path = versionFile(
            ctx, doc, doc->active->versions[size_t(doc->active->current_version)]);
        ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
        ofd_xml *root = entry ? entry->xml : nullptr, *named = fz_xml_find_down(root, "DocRoot");
        // DocRoot and the listed files are handled alike, as each holds a location as its text. A
        // missing DocRoot is a null here and is passed over below.
        std::vector<ofd_xml *> nodes = { named };
        for (ofd_xml *file = fz_xml_down(fz_xml_find_down(root, "FileList")); file; file = fz_xml_next(file))
            nodes.push_back(file);
        for (ofd_xml *node : nodes) {
            const std::string part = node ? partOf(ctx, doc, path, node) : "";
            if (renamed.count(part)) {
                nameAnew(node, nullptr, renamed[part]);
                ofd_set_entry_state(entry, ENTRY_CHANGED);
            }
        }
        ofd_drop_entry(ctx, entry);
    }

    void follow(std::string *path) const { *path = nameOf(*path); }

    // What is open goes on with the new names.
    void follow()
    {
        pagewell *body = doc->active;
        for (std::string *path : { &body->doc_root, &body->annotations, &body->attachments,
                 &body->custom_tags, &body->fields, &body->versions[size_t(body->current_version)].doc_root })
            follow(path);
        for (auto *files : { &body->public_res, &body->document_res })
            for (std::string &path : *files)
                follow(&path);
        // These hold a location as the document writes it, so it is made a full path for the
        // comparison, and a renamed one keeps the full path.
        for (ofd_template_page &page : doc->templates) {
            const std::string path = ofd_part_path(ctx, doc, body->folder, page.base_loc.c_str());
            if (renamed.count(path))
                page.base_loc = renamed[path];
        }
        for (fixpage *page : doc->pages) {
            follow(&page->path);
            if (!page->loaded)
                continue;
            follow(&page->loaded->annotation_path);
            for (std::string &path : page->loaded->resources)
                follow(&path);
        }
        ofd_drop_resources(ctx, doc);
        ofd_history_drop(ctx, doc); // it puts parts back by their names
    }

    fz_context *ctx;
    ofd_document *doc;
    // A copy, since the set that ofd_shown_by_others() answers holds until its next call.
    const Parts shared;
    Parts listed;
    std::vector<std::string> lists;
    std::unordered_map<std::string, std::vector<std::string>> users;
    Renamed renamed;
};

} // namespace

const std::unordered_set<std::string> &ofd_shown_by_others(fz_context *ctx, ofd_document *doc)
{
    auto &known = ofd_keep_answers(ctx, doc)->others;
    // The answer is kept as long as the same root is shown, for finding it means reading the lists
    // of every other version. Another version, another document or a renamed root brings a new
    // search.
    if (known.root != doc->active->doc_root)
        known = { doc->active->doc_root, shownByOthers(ctx, doc) };
    return known.parts;
}

void ofd_part_versions(fz_context *ctx, ofd_document *doc)
{
    const auto isChanged = [](const ofd_entry *entry) { return entry->state == ENTRY_CHANGED; };
    // The place of the current version is used as an index while parting, so it must not be
    // negative. Added parts alone need nothing: no older version shows them.
    if (ofd_has_other_versions(doc) && doc->active->current_version >= 0
        && std::any_of(doc->entries.begin(), doc->entries.end(), isChanged))
        Parting(ctx, doc).run();
}
